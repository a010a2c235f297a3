// Counts how far one send got on the wire, so that support can tell a reply that never left from one whose answer was lost.
import { AsyncLocalStorage } from 'node:async_hooks';
import { subscribe, unsubscribe } from 'node:diagnostics_channel';
import { errorCode } from '../../shared/errors.ts';
import { asRecord, type PlainRecord } from '../../shared/values.ts';

const SEND_NETWORK_ERROR_CODES = new Set([
  'UND_ERR_CONNECT_TIMEOUT',
  'UND_ERR_HEADERS_TIMEOUT',
  'UND_ERR_BODY_TIMEOUT',
  'UND_ERR_SOCKET',
  'UND_ERR_ABORTED',
  'ECONNREFUSED',
  'ECONNRESET',
  'ENOTFOUND',
  'EAI_AGAIN',
  'ETIMEDOUT',
  'EPIPE',
  'ABORT_ERR',
  'CERT_HAS_EXPIRED',
  'UNABLE_TO_VERIFY_LEAF_SIGNATURE',
  'DEPTH_ZERO_SELF_SIGNED_CERT',
  'ERR_TLS_CERT_ALTNAME_INVALID',
]);

const currentSend = new AsyncLocalStorage<object>();

function loggableCode(error: unknown): string {
  if (SEND_NETWORK_ERROR_CODES.has(errorCode(error))) return errorCode(error);
  return asRecord(error).name === 'AbortError' ? 'ABORT_ERR' : 'OTHER';
}

/** The counters stay zero with an HTTP client that publishes nothing. */
export async function observeTransport<Result>(send: () => Promise<Result>) {
  const transport = {
    requestCount: 0,
    sendHeadersCount: 0,
    bodySentCount: 0,
    responseHeadersCount: 0,
    lastStatusCode: null as number | null,
    errorCount: 0,
    lastErrorCode: null as string | null,
  };
  const observers: Record<string, (notice: PlainRecord) => void> = {
    'undici:request:create': () => transport.requestCount++,
    'undici:client:sendHeaders': () => transport.sendHeadersCount++,
    'undici:request:bodySent': () => transport.bodySentCount++,
    'undici:request:headers'({ response }) {
      transport.responseHeadersCount++;
      transport.lastStatusCode = Number(asRecord(response).statusCode) || null;
    },
    'undici:request:error'({ error }) {
      transport.errorCount++;
      transport.lastErrorCode = loggableCode(error);
    },
  };

  // On a reused connection the later notices come in an earlier request's async context, so only the first tells whose it is.
  const ownRequests = new Set<unknown>();
  function observe(message: unknown, channel: string | symbol): void {
    const notice = asRecord(message);
    if (channel === 'undici:request:create' && currentSend.getStore() === transport) ownRequests.add(notice.request);
    if (ownRequests.has(notice.request)) observers[String(channel)]?.(notice);
  }

  for (const channel of Object.keys(observers)) subscribe(channel, observe);
  try {
    return { result: await currentSend.run(transport, send), transport };
  } finally {
    for (const channel of Object.keys(observers)) unsubscribe(channel, observe);
  }
}

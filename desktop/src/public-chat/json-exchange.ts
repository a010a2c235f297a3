// The public chat's one kind of HTTP request. It never fails: a library's error may quote a key, so only an outcome is told.
import { backgroundTimers } from '../base/background-timers.ts';
import { boundedRequest, type BoundedRequest, type ReplyHead } from '../base/bounded-request.ts';
import { TIMED_OUT } from '../shared/async.ts';
import { codedError, errorCode } from '../shared/errors.ts';
import { asRecord, parseJson, roundedBetween, type PlainRecord } from '../shared/values.ts';

const MAX_BODY_BYTES = 1024 * 1024;

/** The code of a failure that only says that the room or the run has ended. */
export const PUBLIC_CHAT_STOPPED = 'public-chat-stopped';

/** A redirect is never followed, and counts as "unreachable". */
export type ExchangeFailure =
  | 'cancelled'
  | 'timed-out'
  | 'unreachable'
  | 'unauthorized'
  | 'too-many'
  | 'other-status'
  | 'not-json';

/** The error's code is the failure. The message is meant for the seller. */
export const exchangeError = (failure: ExchangeFailure, message: string) => codedError(failure, message);

export const isKeyRefusal = (error: unknown) => errorCode(error) === ('unauthorized' satisfies ExchangeFailure);

/** `status` is null when no reply came. */
export type JsonExchange = { readonly status: number | null } & (
  | { readonly failure: null; readonly json: PlainRecord }
  /** `refusal` is the peer's own text, which is neither shown nor logged. */
  | { readonly failure: ExchangeFailure; readonly refusal?: string }
);

export const requestTimeoutMs = (wanted?: number) => roundedBetween(wanted, 2000, 20_000, 10_000);

function failureByStatus(status: number | null): ExchangeFailure {
  if (status === null || (status >= 300 && status < 400)) return 'unreachable';
  if (status === 401 || status === 403) return 'unauthorized';
  if (status === 429) return 'too-many';
  return status < 300 ? 'not-json' : 'other-status';
}

export interface JsonRequest extends Pick<BoundedRequest, 'fetch' | 'signal' | 'timers' | 'timeoutMs'> {
  readonly headers?: Readonly<Record<string, string>>;
  /** Makes the request a POST. */
  readonly json?: PlainRecord;
}

export async function exchangeJson(address: string | URL, request: JsonRequest): Promise<JsonExchange> {
  const { json, timers = backgroundTimers } = request;
  const headers = {
    Accept: 'application/json',
    ...(json && { 'Content-Type': 'application/json' }),
    ...request.headers,
  };
  const sent = json ? { method: 'POST', body: JSON.stringify(json) } : { method: 'GET' };
  let status: number | null = null;
  const checkHead = (head: ReplyHead) => void (status = head.status);
  try {
    const { ok, body } = await boundedRequest(address, {
      ...request,
      ...sent,
      headers,
      timers,
      maxBytes: MAX_BODY_BYTES,
      checkHead,
    });
    const text = body?.toString() ?? '';
    if (!ok) return { status, failure: failureByStatus(status), refusal: text };
    const parsed = parseJson(text);
    return parsed === undefined ? { status, failure: 'not-json' } : { status, failure: null, json: asRecord(parsed) };
  } catch (error) {
    if (request.signal?.aborted) return { status, failure: 'cancelled' };
    return { status, failure: errorCode(error) === TIMED_OUT ? 'timed-out' : failureByStatus(status) };
  }
}

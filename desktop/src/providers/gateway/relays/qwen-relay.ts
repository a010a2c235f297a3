// Connects a page's socket to Qwen. Both use the same events, so most frames are forwarded unchanged.
import type { WebSocket } from 'ws';
import type { Log } from '../../../base/log.ts';
import { systemNetwork, type Dial } from '../../../base/network.ts';
import { errorCode } from '../../../shared/errors.ts';
import { buildQwenRealtimeUrl, buildQwenTtsUrl } from '../../../shared/providers/provider-configs.ts';
import type { Credentials, EndpointPurpose, QwenConfig } from '../../../shared/providers/provider-types.ts';
import {
  classifyQwenServerFrame,
  NO_SPEECH_CODE,
  REFUSED_CONTENT_CODE,
  refusesQwenContent,
  reportsNoSpeech,
  type QwenLegacyErrorMetadata,
} from '../../../shared/providers/qwen-frames.ts';
import { QWEN38_MODEL } from '../../../shared/providers/realtime-events.ts';
import { asRecord, parseJson, textOf, type PlainRecord } from '../../../shared/values.ts';
import { dialOptions, isOpen, MIB, type Timing } from '../../provider-socket.ts';
import { modelOf, normalizedLegacyProviderErrorEvent, sessionForModel } from '../../qwen/qwen-protocol.ts';
import { refusalNote } from '../../refusal.ts';
import { qwenHeaders } from '../headers.ts';
import { safeError, withoutCredentials } from '../safe-error.ts';
import {
  afterPageClose,
  afterProviderClose,
  BINARY_FROM_PAGE,
  CLOSE,
  closeSocket,
  guarded,
  sendError,
  sendJson,
  type Close,
} from '../sockets.ts';
import { createPageBrake } from './page-brake.ts';
import { createQwenUpstream } from './qwen-upstream.ts';

const KINDS = {
  translation: { logPrefix: 'direct.qwen', handshakeMs: 8500, buildUrl: buildQwenRealtimeUrl },
  tts: { logPrefix: 'direct.qwen_tts', handshakeMs: 12_000, buildUrl: buildQwenTtsUrl },
};

interface RelayOptions extends Timing {
  readonly kind: EndpointPurpose;
  readonly config: Partial<QwenConfig>;
  readonly credentials: Credentials;
  readonly logger: Log;
  readonly disableOpeningRetry?: boolean;
  readonly createWebSocket?: Dial;
  /** Sees every event before the page does. If it throws, the relay fails. */
  readonly onProviderFrame?: (frame: PlainRecord) => void;
}

/**
 * On the platform's route the key is the maker's. Of what goes wrong the page learns only what `reasonCodeIn` returns, or an
 * old-style error without its words.
 */
interface PlatformRoute {
  readonly kind: 'translation';
  readonly directCredentialBoundary: true;
  /** Returns the address to dial, or throws when the platform may not send its token there. */
  readonly endpoint: (url: string) => string;
}

export type QwenRelayOptions = RelayOptions & (PlatformRoute | { readonly directCredentialBoundary?: false });

/** After these two, the page does not simply send all speech again. */
function reasonCodeIn(text: string): string | undefined {
  if (refusesQwenContent(text)) return REFUSED_CONTENT_CODE;
  return reportsNoSpeech(text) ? NO_SPEECH_CODE : undefined;
}

export function describeProviderSocketClose(code: number, reason: Buffer | string, initiator = 'provider') {
  const reasonLength = Buffer.byteLength(reason);
  return { closeCode: code, wasClean: code === 1000, reasonLength, initiator, rawCloseReasonPersisted: false };
}

function forQwen38(text: string): string {
  const parsed = parseJson(text);
  if (parsed === undefined) throw new Error('本机界面发送了无效的千问控制消息');
  const message = asRecord(parsed);
  if (message.type !== 'session.update') return text;
  return JSON.stringify({ ...message, session: sessionForModel(message.session, QWEN38_MODEL) });
}

/** Returns the first socket to the provider, or undefined if the page has already disconnected. */
export function createQwenRelay(client: WebSocket, options: QwenRelayOptions): WebSocket | undefined {
  const { kind, config, credentials, createWebSocket = systemNetwork.dial } = options;
  const { logPrefix, handshakeMs, buildUrl } = KINDS[kind];
  const onPlatform = options.directCredentialBoundary === true;
  const url = options.directCredentialBoundary ? options.endpoint(config.realtimeWsUrl ?? '') : buildUrl(config);
  const speaksQwen38 = kind === 'translation' && modelOf(url) === QWEN38_MODEL;
  const socketOptions = dialOptions(qwenHeaders(credentials, config), handshakeMs, 2 * MIB);
  const log: Log = (record, detail) => options.logger(`${logPrefix}.${record}`, detail);
  let closed = false;

  const upstream = createQwenUpstream({
    kind,
    log,
    timers: options.timers,
    now: options.now,
    mayRetry: !options.disableOpeningRetry,
    dial: () => (isOpen(client) ? createWebSocket(url, socketOptions) : undefined),
    onMessage: fromProvider,
    onSent: () => adjustBrake(),
    onFailure: fail,
    onClose(code, reason) {
      log('closed', describeProviderSocketClose(code, reason));
      tellReason(reason.toString());
      end(afterProviderClose(code));
    },
  });

  const adjustBrake = createPageBrake({
    page: client,
    waitingBytes: upstream.waitingBytes,
    onStuck: fail,
    timers: options.timers,
  });

  function tellReason(text: string): void {
    const code = reasonCodeIn(text);
    if (onPlatform) return code ? tellPlatformError(text) : undefined;
    const note = refusalNote(text);
    if (note || code) sendError(client, { code, message: `Closed by the provider${note}` });
  }

  function end(how: Close): void {
    closed = true;
    upstream.close(how);
    closeSocket(client, ...how);
    adjustBrake();
  }

  function fail(error: unknown): void {
    const message = onPlatform ? '平台直连连接中断，请重新连接' : safeError(error, '千问实时接口连接失败');
    sendError(client, { message });
    // A problem report leaves messages out. The code still tells a firewall from a wrong clock.
    log('failed', { message, code: errorCode(error) });
    end(CLOSE.providerFailed);
  }

  function fromPage(data: Buffer, isBinary: boolean): void {
    if (closed) return;
    if (isBinary) throw new Error(BINARY_FROM_PAGE);
    upstream.send(speaksQwen38 ? forQwen38(data.toString()) : data.toString());
    adjustBrake();
  }

  function fromProvider(data: Buffer, isBinary: boolean): void {
    if (!isOpen(client)) return;
    if (isBinary && onPlatform) throw new Error('DIRECT_PROTOCOL_INVALID');
    if (isBinary) return client.send(data);

    const received = data.toString();
    const text = withoutCredentials(received, credentials);
    const frame = parseJson(text);
    if (onPlatform && asRecord(frame).type === 'error') {
      tellPlatformError(text);
      return end(CLOSE.providerError);
    }
    const verdict = classifyQwenServerFrame(frame);
    if (verdict.kind === 'invalid') {
      const { code, message } = asRecord(frame);
      // Whatever has a code is an error, also with other fields than those of its two forms.
      if (typeof code === 'string') tellReason(`${code} ${textOf(message)}`);
      throw new Error('千问返回了无法识别的协议帧');
    }
    if (verdict.kind !== 'event') return endOnLegacyError(verdict.metadata);
    // The hook gets the unredacted frame, so that it can detect a quoted token.
    showToHook(text === received ? verdict.record : asRecord(parseJson(received)));
    client.send(text);
  }

  function showToHook(frame: PlainRecord): void {
    try {
      options.onProviderFrame?.(frame);
    } catch (cause) {
      throw new Error('DIRECT_USAGE_INVALID', { cause });
    }
  }

  function tellPlatformError(text: string): void {
    sendError(client, {
      type: reasonCodeIn(text),
      code: 'DIRECT_PROVIDER_ERROR',
      message: '平台直连服务返回错误，请重试',
    });
  }

  function endOnLegacyError(metadata: QwenLegacyErrorMetadata): void {
    log('provider_error', { outcome: 'failed', ...metadata, rawProviderErrorPersisted: false });
    sendJson(client, normalizedLegacyProviderErrorEvent(metadata));
    end(CLOSE.providerError);
  }

  client
    .on('message', guarded(fromPage, fail))
    .on('error', () => end(CLOSE.pageFailed))
    .on('close', (code) => end(afterPageClose(code)));
  return upstream.open();
}

// Connects a page's socket to one session of Volcengine's speech translation: JSON events to the page, protobuf to the
// provider.
import { randomUUID } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import { WebSocket } from 'ws';
import type { Log } from '../../../base/log.ts';
import { systemNetwork, type Dial } from '../../../base/network.ts';
import { errorCode } from '../../../shared/errors.ts';
import { buildVolcengineRealtimeUrl } from '../../../shared/providers/provider-configs.ts';
import type { Credentials, VolcengineConfig } from '../../../shared/providers/provider-types.ts';
import { asRecord, parseJson } from '../../../shared/values.ts';
import { watchLine } from '../../line-watch.ts';
import { dialOptions, isOpen, MIB, type Timing } from '../../provider-socket.ts';
import { explainRefusal, refusalNote } from '../../refusal.ts';
import {
  decodeResponse,
  encodeAudio,
  encodeFinishSession,
  encodeStartSession,
  VOLCENGINE_AST_EVENTS,
} from '../../volcengine/volcengine-ast-codec.ts';
import { normalizeProviderTraceId, volcengineHeaders } from '../headers.ts';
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
import { createPageBrake, totalLength } from './page-brake.ts';
import { createProviderSender } from './provider-sender.ts';
import { astSessionOf, mapVolcengineAstResponse, volcengineActualDialEvidence } from './volcengine-events.ts';

export interface VolcengineRelayOptions extends Timing {
  readonly config: VolcengineConfig;
  readonly credentials: Credentials;
  readonly targetLanguage: string;
  readonly connectionGeneration: number;
  readonly logger: Log;
  readonly createWebSocket?: Dial;
}

/** Returns the socket to the provider. */
export function createVolcengineRelay(client: WebSocket, options: VolcengineRelayOptions): WebSocket {
  const { config, credentials, logger, createWebSocket = systemNetwork.dial } = options;
  const url = buildVolcengineRealtimeUrl(config);
  const upstream = createWebSocket(
    url,
    dialOptions(volcengineHeaders(credentials, config.resourceId), 12_000, 4 * MIB),
  );
  explainRefusal(upstream, options.timers);
  const stopWatching = watchLine(upstream, options.timers, options.now);
  const sessionId = randomUUID();
  // Work waits in two stages. While the provider socket is connecting, page messages are kept here
  // as raw text. Once it is open, audio waits in `queuedAudio` until the provider reports that the
  // session has started.
  const queuedControl: string[] = [];
  const queuedAudio: Buffer[] = [];
  const adjustBrake = createPageBrake({
    page: client,
    // `sender` is created below and itself takes `adjustBrake`, so the two refer to each other.
    // This closure must not run before `sender` is assigned, or it would throw.
    waitingBytes: () => totalLength(queuedControl) + totalLength(queuedAudio) + sender.waitingBytes(),
    onStuck: fail,
    timers: options.timers,
  });
  const sender = createProviderSender(() => upstream, adjustBrake);
  let configured = false;
  let sessionStarted = false;
  let finishRequested = false;
  let closed = false;
  let providerTraceId = '';

  // Only the first failure is told and logged. The error event goes out before `end`, because
  // `end` closes the page's socket.
  function fail(error: unknown): void {
    if (closed) return;
    const message = safeError(error, '火山引擎实时接口连接失败');
    sendError(client, { message });
    end(CLOSE.providerFailed);
    // A problem report leaves messages out. The code still tells a firewall from a wrong clock.
    logger('direct.volcengine.failed', { message, code: errorCode(error) });
  }

  // `closed` is set before the sockets are closed, so an error that the closing itself causes is
  // not reported as a new failure. The close events of both sockets lead here again, so each step
  // has to bear being repeated.
  function end(how: Close): void {
    closed = true;
    stopWatching();
    closeSocket(client, ...how);
    closeSocket(upstream, ...how);
    adjustBrake();
  }

  function fromPage(data: Buffer, isBinary: boolean): void {
    if (isBinary) throw new Error(BINARY_FROM_PAGE);
    // An open socket takes the message at once and a connecting one leaves it for `handleOpen`. If
    // the socket is closing or closed, the message is dropped.
    if (isOpen(upstream)) handleControl(data.toString());
    else if (upstream.readyState === WebSocket.CONNECTING) queuedControl.push(data.toString());
    adjustBrake();
  }

  function handleControl(text: string): void {
    const message = parseJson(text);
    // Bad JSON is answered with an error event and the session goes on, whereas a binary message
    // throws. Valid messages of an unknown type, or with audio that is not a string, are ignored.
    if (message === undefined) return sendError(client, { message: '本机界面发送了无效 JSON' });
    const { type, session, audio } = asRecord(message);
    if (type === 'session.update') configure(session);
    else if (type === 'input_audio_buffer.append' && typeof audio === 'string') upload(Buffer.from(audio, 'base64'));
    else if (type === 'session.finish') finish();
  }

  function configure(session: unknown): void {
    // The first `session.update` fixes the session. A later one is ignored without an answer, so
    // no second start goes out under the same `sessionId`.
    if (configured) return;
    configured = true;
    sender.send(encodeStartSession({ sessionId, ...astSessionOf(session, options.targetLanguage) }));
  }

  function upload(pcm: Buffer): void {
    if (sessionStarted) sender.send(encodeAudio(sessionId, pcm));
    else queuedAudio.push(pcm);
  }

  // Suppose a page sends an update, two audio chunks and a finish before the socket opens. All
  // four wait in `queuedControl`. `handleOpen` then sends the start, moves both chunks to
  // `queuedAudio` and sets `finishRequested`. `handleSessionStart` sends the two chunks and the
  // finish last, so no queued audio follows it.
  function finish(): void {
    if (sessionStarted) sender.send(encodeFinishSession(sessionId));
    else finishRequested = true;
  }

  // `ws` emits 'upgrade' before 'open', so the id is set before the first provider message is
  // mapped.
  function noteTrace({ headersDistinct }: IncomingMessage): void {
    providerTraceId = normalizeProviderTraceId(headersDistinct['x-tt-logid']);
    if (!providerTraceId) return;
    logger('direct.volcengine.trace', { providerTraceId, providerTraceIdPresent: true, rawHeadersPersisted: false });
  }

  function handleOpen(): void {
    logger('direct.volcengine.actual_dial_observed', volcengineActualDialEvidence(url, options.connectionGeneration));
    // `splice(0)` empties the queue before the replay, so each message is handled once, in order
    // of arrival, and no longer counts as waiting bytes.
    queuedControl.splice(0).forEach(handleControl);
    logger('direct.volcengine.connected', { outcome: 'passed' });
  }

  function fromProvider(data: Buffer): void {
    const response = decodeResponse(data);
    if (response.event === VOLCENGINE_AST_EVENTS.SESSION_STARTED) return handleSessionStart();
    const message = withoutCredentials(response.message, credentials);
    sendJson(client, mapVolcengineAstResponse({ ...response, message }, providerTraceId));
  }

  function handleSessionStart(): void {
    // This comes first because `upload` and `finish` test the flag: otherwise the chunks would go
    // straight back into the queue.
    sessionStarted = true;
    sendJson(client, { type: 'session.started', session: { id: sessionId } });
    queuedAudio.splice(0).forEach(upload);
    if (finishRequested) finish();
  }

  function handleClose(code: number, reason: Buffer): void {
    const refusal = refusalNote(reason.toString());
    if (refusal) sendError(client, { message: `Closed by the provider${refusal}` });
    end(afterProviderClose(code));
  }

  // An error or close on the page's side ends both sockets without a failure report, while an
  // error on the provider's side goes through `fail`.
  client
    .on('message', guarded(fromPage, fail))
    .on('error', () => end(CLOSE.pageFailed))
    .on('close', (code) => end(afterPageClose(code)));
  return upstream
    .on('upgrade', noteTrace)
    .on('open', guarded(handleOpen, fail))
    .on('message', guarded(fromProvider, fail))
    .on('error', fail)
    .on('close', handleClose);
}

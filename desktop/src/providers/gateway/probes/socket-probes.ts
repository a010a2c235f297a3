// The probes that ask a provider to set up a session and disconnect as soon as it agrees. None sends any sound.
import { randomUUID } from 'node:crypto';
import { systemNetwork, type Dial } from '../../../base/network.ts';
import { withDeadline } from '../../../shared/async.ts';
import { newEventId } from '../../../shared/identifiers.ts';
import {
  buildQwenRealtimeUrl,
  buildQwenTtsUrl,
  buildVolcengineRealtimeUrl,
} from '../../../shared/providers/provider-configs.ts';
import type {
  Credentials,
  EndpointPurpose,
  QwenConfig,
  VolcengineConfig,
} from '../../../shared/providers/provider-types.ts';
import { QWEN_DEFAULT_VOICE, speakingAs, TTS_SAMPLE_RATE } from '../../../shared/providers/realtime-events.ts';
import { systemTimers } from '../../../shared/timers.ts';
import { parseJson } from '../../../shared/values.ts';
import { qwenTtsLanguageType } from '../../catalog/provider-catalog.ts';
import { dialOptions, isOpen, MIB, monotonicMs, type Timing } from '../../provider-socket.ts';
import { modelOf, sessionForModel } from '../../qwen/qwen-protocol.ts';
import { explainRefusal, refusalNote } from '../../refusal.ts';
import {
  decodeResponse,
  encodeFinishSession,
  encodeStartSession,
  isAstFailure,
  VOLCENGINE_AST_EVENTS,
} from '../../volcengine/volcengine-ast-codec.ts';
import { qwenHeaders, volcengineHeaders } from '../headers.ts';
import { safeError, withoutCredentials } from '../safe-error.ts';
import { closeSocket, guarded } from '../sockets.ts';
import { classifyQwenProbeFrame, markProbeFailureObservation } from './probe-failures.ts';
import type { PhaseResult } from './probe-phase.ts';

/**
 * Applies twice in runExchange: to the dial options and to the wait for acceptance as a whole.
 */
const PROBE_TIMEOUT_MS = 12_000;

interface ExchangeOptions extends Timing {
  readonly dial?: Dial;
}

/**
 * What differs between the providers' handshakes. runExchange needs nothing else to open a
 * session, recognise the answer and take its leave.
 */
interface Exchange {
  /** What the probe's own failure texts begin with. */
  readonly service: string;
  readonly url: string;
  readonly headers: Record<string, string>;
  readonly opening: string | Buffer;
  /**
   * Sent before the socket is closed, so that the provider is told that the session has ended.
   */
  readonly farewell: string | Buffer;
  /** Throws when the message is a refusal. */
  readonly isAcceptance: (data: Buffer, isBinary: boolean) => boolean;
}

/**
 * Dials, sends the opening message and waits until the provider accepts, refuses, disconnects or
 * lets the time run out. Success means an accepted session and nothing more.
 */
async function runExchange(exchange: Exchange, options: ExchangeOptions): Promise<PhaseResult> {
  const { timers = systemTimers, now = monotonicMs, dial = systemNetwork.dial } = options;
  const { service } = exchange;
  // Whichever event comes first settles this promise, and later ones have no effect. The close
  // that follows an accepted session therefore cannot turn success into failure.
  const { promise: accepted, resolve, reject } = Promise.withResolvers<void>();
  // Taken before dialling, so the latency includes the connection and the handshake.
  const startedAt = now();
  let observed = false;

  function receive(data: Buffer, isBinary: boolean): void {
    // Set before the message is examined, because a refusal makes isAcceptance throw and yet
    // proves that the provider answered.
    observed = true;
    if (exchange.isAcceptance(data, isBinary)) resolve();
  }

  const socket = dial(exchange.url, dialOptions(exchange.headers, PROBE_TIMEOUT_MS, MIB));
  explainRefusal(socket, timers);
  // Sends the opening message once the socket is open and turns every way of failing into a
  // rejection: guarded passes on what receive throws, and a close before acceptance counts as a
  // failure too.
  socket
    .on('open', () => socket.send(exchange.opening))
    .on('message', guarded(receive, reject))
    .on('error', (error) => reject(new Error(safeError(error, `${service}真实接口连接失败`))))
    .on('close', (_code, reason) =>
      reject(new Error(`${service}在鉴权完成前关闭连接${refusalNote(reason.toString())}`)),
    );
  // The first text is classified as a refused key, which would be wrong for a provider that was never reached.
  const timeoutError = () =>
    new Error(isOpen(socket) ? `${service}真实鉴权会话等待超时` : 'Opening handshake has timed out');
  try {
    await withDeadline(() => accepted, { timeoutMs: PROBE_TIMEOUT_MS, timers, timeoutError });
    return { ok: true, latencyMs: now() - startedAt, actualProviderCall: true, providerResponseObserved: true };
  } catch (error) {
    // Carries the observation along with the error, which is how runProbePhase learns whether the
    // provider had answered.
    throw markProbeFailureObservation(error, observed);
  } finally {
    // Runs after success and failure alike. The farewell can only be sent on an open socket; after
    // a failed handshake or a close it is left out, and closeSocket is still called.
    if (isOpen(socket)) socket.send(exchange.farewell);
    closeSocket(socket, 1000, 'probe complete');
  }
}

/**
 * Builds the part that both Qwen sockets share. The caller adds the service name and the address;
 * the phase only affects how a refusal is classified.
 */
function qwenExchange(phase: EndpointPurpose, config: QwenConfig, credentials: Credentials, session: unknown) {
  return {
    headers: qwenHeaders(credentials, config),
    opening: JSON.stringify({ event_id: newEventId(), type: 'session.update', session }),
    farewell: JSON.stringify({ event_id: newEventId(), type: 'session.finish' }),
    isAcceptance(data: Buffer, isBinary: boolean): boolean {
      // Credentials are removed before parsing, so that a frame which repeats the key cannot carry
      // it into an error text. Binary frames are not parsed at all.
      const frame = isBinary ? undefined : parseJson(withoutCredentials(data.toString(), credentials));
      // A frame that cannot be read is neither acceptance nor refusal, so the wait goes on until
      // the deadline.
      if (frame === undefined) return false;
      const verdict = classifyQwenProbeFrame(frame, phase);
      if (verdict instanceof Error) throw verdict;
      // Only the confirmed update counts. Another harmless event, such as one that merely
      // announces a session, leaves the exchange waiting.
      return verdict.type === 'session.updated';
    },
  };
}

export async function probeQwen(
  config: QwenConfig,
  credentials: Credentials,
  targetLanguage: string,
  outputMode: 'voice' | 'subtitles' = 'subtitles',
  options: ExchangeOptions = {},
): Promise<PhaseResult> {
  const url = buildQwenRealtimeUrl(config);
  // A full description of the session, which sessionForModel adapts to the model named in the
  // address. The fields that are sent may therefore differ from these.
  const session = {
    modalities: outputMode === 'voice' ? ['text', 'audio'] : ['text'],
    input_audio_format: 'pcm',
    output_audio_format: 'pcm',
    sample_rate: 16000,
    input_audio_transcription: { model: 'qwen3-asr-flash-realtime', language: 'zh' },
    translation: { language: targetLanguage },
    ...speakingAs(QWEN_DEFAULT_VOICE),
  };
  const exchange = qwenExchange('translation', config, credentials, sessionForModel(session, modelOf(url)));
  const result = await runExchange({ service: '千问', url, ...exchange }, options);
  // The accepted session included audio output, so the integrated voice is ready. Nothing was
  // spoken, so the audio remains unverified.
  return outputMode === 'voice' ? { ...result, integratedAudioSessionReady: true, audioVerified: false } : result;
}

export async function probeQwenTts(
  config: QwenConfig,
  credentials: Credentials,
  targetLanguage: string,
  options: ExchangeOptions = {},
): Promise<PhaseResult> {
  const language_type = qwenTtsLanguageType(targetLanguage);
  // Checked before the exchange is built, so an unsupported target opens no socket.
  if (!language_type) throw new Error('千问独立发声当前不支持该目标语言');
  // Only the session is set up and no text is sent. An accepted session with these settings is the
  // whole proof, which is why no audio is reported for this voice.
  const exchange = qwenExchange('tts', config, credentials, {
    voice: config.voice,
    mode: 'commit',
    language_type,
    response_format: 'pcm',
    sample_rate: TTS_SAMPLE_RATE,
    speech_rate: 1.3,
  });
  return runExchange({ service: '千问独立发声', url: buildQwenTtsUrl(config), ...exchange }, options);
}

/**
 * Looks for a failure before the event, since a refusal may come without an event number. If the
 * service gives no message, the error text falls back to the status code.
 */
function isAstAcceptance(data: Buffer): boolean {
  const response = decodeResponse(data);
  if (isAstFailure(response)) throw new Error(response.message || `火山引擎错误 ${response.statusCode}`);
  return response.event === VOLCENGINE_AST_EVENTS.SESSION_STARTED;
}

export async function probeVolcengine(
  config: VolcengineConfig,
  credentials: Credentials,
  targetLanguage: string,
  options: ExchangeOptions = {},
): Promise<PhaseResult> {
  // The opening and the farewell must carry the same id, so it is created once and encoded into
  // both before dialling.
  const sessionId = randomUUID();
  const exchange = {
    service: '火山引擎',
    url: buildVolcengineRealtimeUrl(config),
    headers: volcengineHeaders(credentials, config.resourceId),
    opening: encodeStartSession({ sessionId, mode: 's2t', targetLanguage }),
    farewell: encodeFinishSession(sessionId),
    isAcceptance: isAstAcceptance,
  };
  return runExchange(exchange, options);
}

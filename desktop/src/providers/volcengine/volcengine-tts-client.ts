// One persistent connection to Seed TTS, over which clauses are spoken one after another, each as a session of its own.
import { randomUUID } from 'node:crypto';
import type { Log } from '../../base/log.ts';
import { systemNetwork, type Dial } from '../../base/network.ts';
import { errorMessage } from '../../shared/errors.ts';
import type { Credentials } from '../../shared/providers/provider-types.ts';
import { TTS_SAMPLE_RATE } from '../../shared/providers/realtime-events.ts';
import { collapseWhitespace } from '../../shared/text.ts';
import { systemTimers } from '../../shared/timers.ts';
import { asRecord, clamp, parseJson } from '../../shared/values.ts';
import { dialOptions, MIB, monotonicMs, type Timing } from '../provider-socket.ts';
import { EVENTS, MESSAGE_TYPES } from './volcengine-tts-codec.ts';
import { refusalBy, SeedTtsConnection, SeedTtsRefusal } from './volcengine-tts-connection.ts';
import {
  boundedIdentifier,
  buildVolcengineTtsHeaders,
  DEFAULT_VOICE,
  MAX_CLAUSE_LENGTH,
  newConnectId,
  normalizeSpeedRatio,
  validateEndpoint,
} from './volcengine-tts-options.ts';

export interface VolcengineTtsClientOptions extends Timing {
  readonly endpoint?: string;
  readonly resourceId?: string;
  readonly speaker?: string;
  /** Only for a speaker that would else read the text as Chinese or English. */
  readonly explicitLanguage?: string;
  readonly sampleRate?: number;
  /** For the opening and for each awaited frame. */
  readonly timeoutMs?: number;
  /** For all the sound of one clause. */
  readonly synthesisTimeoutMs?: number;
  readonly credentials: Credentials;
  readonly socketFactory?: Dial;
  readonly logger?: Log;
  readonly onProviderFrame?: () => void;
}

export interface SynthesisRequest {
  readonly text: string;
  readonly speedRatio?: number;
  readonly requestId?: string;
  /** The next chunk is read only when this has finished. */
  readonly onAudio: (pcm: Buffer, chunkNumber: number) => void | Promise<void>;
}

export interface SynthesisResult {
  readonly sessionId: string;
  readonly requestId: string;
  /**
   * Counted from the call of synthesize, as are the two times below.
   */
  readonly sessionStartAckMs: number;
  /**
   * Null while no sound has come. A clause without sound fails, so a returned result has a number
   * here.
   */
  readonly firstAudioMs: number | null;
  readonly completedMs: number;
  readonly audioChunkCount: number;
  readonly audioBytes: number;
  readonly terminalEvent: number;
}

/**
 * A checked request together with its running count. The count is filled in while listening and
 * read by synthesize, so even a failed clause can report how much was heard.
 */
interface Clause extends Required<SynthesisRequest> {
  readonly sessionId: string;
  readonly startedAt: number;
  readonly heard: { firstAudioMs: number | null; audioChunkCount: number; audioBytes: number };
}

const STATUS_SUCCESS = 20_000_000;

/**
 * A connection goes from idle through connecting to ready, and through closing to closed. A
 * failure reported by the connection sets failed. A new connection can start from idle, closed or
 * failed.
 */
type State = 'idle' | 'connecting' | 'ready' | 'closing' | 'closed' | 'failed';

/**
 * Throws before anything is sent, so a bad request costs the caller nothing but the request. The
 * length is measured after the whitespace is collapsed.
 */
function checkedClause(request: SynthesisRequest, startedAt: number): Clause {
  const text = collapseWhitespace(request.text);
  if (!text) throw new Error('Seed TTS text cannot be empty');
  if (text.length > MAX_CLAUSE_LENGTH) throw new Error('Seed TTS text exceeds the desktop clause limit');
  return {
    text,
    speedRatio: normalizeSpeedRatio(request.speedRatio ?? 1),
    requestId: boundedIdentifier(request.requestId, randomUUID()),
    onAudio: request.onAudio,
    sessionId: randomUUID(),
    startedAt,
    heard: { firstAudioMs: null, audioChunkCount: 0, audioBytes: 0 },
  };
}

/**
 * JSON leaves out what is undefined, so the start of a session carries no text, and the language
 * appears only if it was set.
 */
export function sessionPayload(
  ttsEvent: number,
  clause: Pick<Clause, 'requestId' | 'speedRatio'>,
  speaker: string,
  text?: string,
  explicitLanguage?: string,
): string {
  // The service counts from normal speed in percent: 1 becomes 0, 0.5 becomes -50 and 2 becomes
  // 100. Rounding removes the remainder of the floating-point arithmetic.
  const speech_rate = Math.round((clause.speedRatio - 1) * 100);
  const audio_params = { format: 'pcm', sample_rate: TTS_SAMPLE_RATE, speech_rate };
  // The service wants JSON in a string here, not an object. It would leave out what stands in brackets, such as a size.
  const additions = JSON.stringify({ max_length_to_filter_parenthesis: 0, explicit_language: explicitLanguage });
  return JSON.stringify({
    user: { uid: clause.requestId },
    namespace: 'BidirectionalTTS',
    req_params: { speaker, audio_params, additions, text },
    event: ttsEvent,
  });
}

/** The service may also end a session that it has broken off. Without a status, all went well. */
function requireSuccess(ending: string): void {
  // A status written as a string of digits is accepted too. A null is not missing: it becomes 0
  // and is refused.
  const { status_code = STATUS_SUCCESS } = asRecord(parseJson(ending));
  if (Number(status_code) !== STATUS_SUCCESS) throw refusalBy(ending, 'Seed TTS ended the session without success');
}

/**
 * Callers connect first, then synthesize clauses one at a time, and at the end close, or abort at
 * any moment. The state and the current connection are shared by all of these: #dial sets both,
 * and #end lets go of the connection and sets the state to closed. A clause that fails while it is
 * being spoken takes the connection with it, so the caller has to connect again before the next
 * one.
 */
export class PersistentVolcengineTtsClient {
  readonly endpoint: string;
  readonly speaker: string;
  readonly timeoutMs: number;
  readonly synthesisTimeoutMs: number;
  readonly #headers: Record<string, string>;
  readonly #options: VolcengineTtsClientOptions;
  readonly #now: () => number;
  #state: State = 'idle';
  /**
   * Still set after a failure, until #end drops it.
   */
  #connection: SeedTtsConnection | undefined;
  #connectionId = '';
  /**
   * Set before the first wait of a clause, so a second call in the same turn already sees it.
   */
  #activeSynthesis = false;

  constructor(options: VolcengineTtsClientOptions) {
    const { sampleRate = TTS_SAMPLE_RATE, timeoutMs = 12_000, synthesisTimeoutMs = 30_000 } = options;
    this.endpoint = validateEndpoint(options.endpoint);
    this.speaker = boundedIdentifier(options.speaker, DEFAULT_VOICE);
    if (sampleRate !== TTS_SAMPLE_RATE) throw new Error('Desktop Seed TTS playback requires 24000 Hz PCM');
    this.timeoutMs = clamp(Math.round(timeoutMs), 1000, 60_000);
    // Never shorter than the wait for a single frame: with timeoutMs at 50_000 the default of
    // 30_000 is raised to 50_000.
    this.synthesisTimeoutMs = clamp(Math.round(synthesisTimeoutMs), this.timeoutMs, 120_000);
    // Credentials that cannot be used throw here, at construction, not at the first connection.
    this.#headers = buildVolcengineTtsHeaders(options.credentials, { resourceId: options.resourceId });
    this.#options = options;
    this.#now = options.now ?? monotonicMs;
  }

  get state(): State {
    return this.#state;
  }

  /**
   * The state alone is not enough, as the socket may have closed since it was set.
   */
  get connected(): boolean {
    return this.#state === 'ready' && this.#connection?.isOpen === true;
  }

  async connect(): Promise<{ connectionId: string; warmupMs: number; reused: boolean }> {
    if (this.connected) return { connectionId: this.#connectionId, warmupMs: 0, reused: true };
    if (!['idle', 'closed', 'failed'].includes(this.#state))
      throw new Error(`Seed TTS cannot connect while ${this.#state}`);
    // After a provider error the socket may still be open.
    this.abort();
    const startedAt = this.#now();
    // This sets the state to connecting without waiting, so a second call meanwhile is refused.
    const connection = this.#dial();
    try {
      // The socket must be open before the first message, and the service must confirm that
      // message before sessions can start. Each of the two waits has the full timeout, so by
      // default an opening may take up to 24 seconds.
      await connection.waitForOpen(this.timeoutMs);
      connection.send(EVENTS.START_CONNECTION);
      this.#connectionId = (await connection.receiveExpected(EVENTS.CONNECTION_STARTED, this.timeoutMs)).connectionId;
    } catch (error) {
      // An abort during the wait has already set closed, and another connection may have been
      // dialled since. The failure of this one must not mark that one as failed.
      if (this.#connection === connection) this.#state = 'failed';
      connection.end(1011, 'seed_tts_connect_failed', error);
      throw error;
    }
    // An abort or a failure may have changed the state in the meantime, and must not be
    // overwritten with ready.
    if (this.#state === 'connecting') this.#state = 'ready';
    const warmupMs = this.#now() - startedAt;
    this.#options.logger?.('volcengine.tts.connected', { warmupMs, connectionIdPresent: this.#connectionId !== '' });
    return { connectionId: this.#connectionId, warmupMs, reused: false };
  }

  /** If a clause fails, the connection is closed and the clause is not sent again: part of it may have been heard. */
  async synthesize(request: SynthesisRequest): Promise<SynthesisResult> {
    const connection = this.#connection;
    if (!connection || !this.connected) throw new Error('Seed TTS connection is not ready');
    if (this.#activeSynthesis) throw new Error('Seed TTS only accepts one active synthesis session per connection');
    // Stands outside the try block: a refused text must not end a connection that is still good.
    const clause = checkedClause(request, this.#now());
    const { requestId, sessionId, speedRatio, heard } = clause;
    const named = { requestId, sessionId, characters: clause.text.length };
    this.#activeSynthesis = true;
    try {
      const sessionStartAckMs = await this.#submit(connection, clause);
      await this.#listen(connection, clause);
      // The service can end a session with success and yet send nothing to hear, which is a
      // failure for the caller.
      if (heard.audioBytes === 0) throw new SeedTtsRefusal('Seed TTS returned no PCM audio');
      const completedMs = this.#now() - clause.startedAt;
      this.#options.logger?.('volcengine.tts.synthesis_completed', { ...named, speedRatio, completedMs, ...heard });
      return { sessionId, requestId, sessionStartAckMs, completedMs, ...heard, terminalEvent: EVENTS.SESSION_FINISHED };
    } catch (error) {
      // Logs the length of the text, not the text itself, and at most 300 characters of the error.
      this.#options.logger?.('volcengine.tts.synthesis_failed', {
        ...named,
        audioChunkCount: heard.audioChunkCount,
        audioBytes: heard.audioBytes,
        message: errorMessage(error).slice(0, 300) || 'Seed TTS synthesis failed',
        automaticReplay: false,
      });
      // Comes before the error is passed on, so a caller that catches it can connect again
      // straight away.
      this.abort('seed_tts_synthesis_failed');
      throw error;
    } finally {
      this.#activeSynthesis = false;
    }
  }

  /**
   * Ends the connection in agreement with the service, and refuses while a clause is being spoken;
   * abort does not refuse.
   */
  async close(): Promise<void> {
    const connection = this.#connection;
    if (connection && this.#activeSynthesis) throw new Error('Seed TTS cannot close while synthesis is active');
    this.#state = 'closing';
    try {
      // The finally block runs after this return too, so the state ends as closed even without an
      // open connection.
      if (!connection?.isOpen) return;
      connection.send(EVENTS.FINISH_CONNECTION);
      // The reply is optional: the connection is closed whether or not it arrives.
      await connection.receiveExpected(EVENTS.CONNECTION_FINISHED, this.timeoutMs).catch(() => {});
    } finally {
      this.#end(1000, 'seed_tts_finished', 'Seed TTS connection closed');
    }
  }

  /**
   * Says no goodbye to the service. Without a connection it just sets the state to closed.
   */
  abort(reason = 'seed_tts_aborted'): void {
    this.#end(1001, reason, 'Seed TTS connection aborted');
  }

  #end(code: number, reason: string, toReaders: string): void {
    this.#connection?.end(code, reason, new Error(toReaders));
    this.#connection = undefined;
    this.#state = 'closed';
  }

  #dial(): SeedTtsConnection {
    const { socketFactory = systemNetwork.dial, timers = systemTimers, onProviderFrame } = this.#options;
    // The connect id is made anew for each connection; the other headers stay the same for the
    // life of the client.
    const headers = { ...this.#headers, ...newConnectId() };
    const socket = socketFactory(this.endpoint, dialOptions(headers, this.timeoutMs, 16 * MIB));
    const onFailure = () => void (this.#state = 'failed');
    this.#state = 'connecting';
    this.#connection = new SeedTtsConnection(socket, timers, { onProviderFrame, onFailure });
    return this.#connection;
  }

  /** Opens the clause's session and sends its whole text. Returns how long the opening took. */
  async #submit(connection: SeedTtsConnection, clause: Clause): Promise<number> {
    // The id is the same in all three messages, and frames that carry a different one are refused
    // in #listen.
    const { sessionId } = clause;
    const { explicitLanguage } = this.#options;
    const send = (ttsEvent: number, text?: string) =>
      connection.send(ttsEvent, {
        sessionId,
        payload: sessionPayload(ttsEvent, clause, this.speaker, text, explicitLanguage),
      });
    send(EVENTS.START_SESSION);
    // The text may follow only once the service has confirmed this very session.
    await connection.receiveExpected(EVENTS.SESSION_STARTED, this.timeoutMs, sessionId);
    const sessionStartAckMs = this.#now() - clause.startedAt;
    send(EVENTS.TASK_REQUEST, clause.text);
    // Sent right after the text, without waiting for sound: there is no more text to come in this
    // session.
    connection.send(EVENTS.FINISH_SESSION, { sessionId });
    return sessionStartAckMs;
  }

  /** Only SESSION_FINISHED ends a clause; sound may still follow TTS_ENDED. */
  async #listen(connection: SeedTtsConnection, { sessionId, startedAt, heard, onAudio }: Clause): Promise<void> {
    // Starts when the session is open and its text is sent, so a slow opening does not shorten the
    // time for the sound.
    const deadline = this.#now() + this.synthesisTimeoutMs;
    while (this.#now() < deadline) {
      // Waits for a frame as long as the timeout allows, but not beyond the deadline: with 5
      // seconds left and a timeout of 12, it waits 5. The lower bound is there because time may
      // pass between the check of the loop and this line.
      const frame = await connection.nextFrame(clamp(deadline - this.#now(), 1, this.timeoutMs));
      // A frame without a session id is let through.
      if (frame.sessionId && frame.sessionId !== sessionId)
        throw new Error('Seed TTS returned data for an unexpected session');
      // The type is checked as well as the event, so an audio frame with this event number does
      // not end the clause.
      if (frame.type === MESSAGE_TYPES.FULL_SERVER_RESPONSE && frame.event === EVENTS.SESSION_FINISHED)
        return requireSuccess(frame.payload.toString());
      // Other frames are passed over. Each of them starts a new wait, so the deadline is what
      // stops a service that sends nothing else.
      if (frame.type !== MESSAGE_TYPES.AUDIO_ONLY_SERVER || frame.payload.length === 0) continue;
      heard.firstAudioMs ??= this.#now() - startedAt;
      heard.audioBytes += frame.payload.length;
      // The chunk is counted before it is handed over, and numbers start at 1. An error thrown by
      // the callback fails the clause like an error of the service.
      await onAudio(frame.payload, ++heard.audioChunkCount);
    }
    // Reached as well when the callback itself has used up the time, as the clock is checked again
    // after each chunk.
    throw new Error('Seed TTS synthesis did not finish before the deadline');
  }
}

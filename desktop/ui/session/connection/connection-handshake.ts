// Takes one socket from its opening to the provider's confirmation, or ends it with a reason.
import { errorMessage } from '../../../src/shared/errors.ts';
import { newEventId } from '../../../src/shared/identifiers.ts';
import type { PhraseMap } from '../../../src/shared/memory/term-phrases.ts';
import type { TurnDetection } from '../../../src/shared/providers/realtime-events.ts';
import type { Timer } from '../../../src/shared/timers.ts';
import { parseJson } from '../../../src/shared/values.ts';
import { elapsedMs } from '../events/rounding.ts';
import type { ProviderHearing } from '../hearing/provider-hearing.ts';
import type { OutputGate } from '../output/output-gate.ts';
import {
  normalizeHandshakeFailure,
  ProviderHandshakeFailure,
  type HandshakePhase,
} from '../provider-events/handshake-failure.ts';
import { errorEventFields, ownAccountRefusal } from '../provider-events/provider-error.ts';
import { createProviderEventParser } from '../provider-events/provider-event-parser.ts';
import {
  buildQwenTranslationSessionUpdate,
  confirmedSilenceDurationMs,
  confirmsTurnDetection,
  knowsSpeakerDetection,
} from '../provider-events/session-update.ts';
import { START_CANCELLED, type SessionContext } from '../session-context.ts';
import { ATTEMPT_TIMED_OUT, TRANSLATION_ATTEMPT_TIMEOUT_MS } from './attempt-timeout.ts';
import type { ProviderLink, ReadyConnection } from './provider-link.ts';
import type { TranslationSocket } from './translation-socket.ts';

/** Why a handshake ends, with the error's text; the second text, where there is one, is that of a replacement. */
const ENDS = {
  handshake_timeout: ['真实翻译会话创建超时', '带新译法的会话切换超时，旧会话仍可继续'],
  session_update_failed: ['真实翻译 WebSocket 会话配置发送失败'],
  server_vad_unconfirmed: ['千问会话没有确认服务端语音边界检测，已拒绝启动，避免首句丢失或错误开闸'],
  ready_socket_not_open: ['真实翻译会话在确认就绪前已经开始关闭'],
  previous_session_unavailable: ['旧会话已断开，无法安全完成译法切换'],
  handoff_checkpoint_invalidated: ['会话交接期间检测到新的主播语音，已保留旧会话'],
  socket_error: ['真实翻译 WebSocket 连接失败'],
  socket_closed_before_ready: ['真实翻译会话在准备完成前关闭', '带新译法的会话在准备完成前关闭，旧会话仍可继续'],
  attempt_cancelled: ['translation-attempt-cancelled'],
  session_stop: [START_CANCELLED],
  provider_generation_fault_sealed: [START_CANCELLED],
  fresh_local_candidate_during_handoff: [START_CANCELLED],
} as const satisfies Record<string, readonly [string, string?]>;

/**
 * Taken from the table, so a reason cannot be added without its text.
 */
export type HandshakeEndReason = keyof typeof ENDS;
/**
 * How far the handshake came, for the event log. Decisions rest on the state, not on this.
 */
type Stage = 'gateway_connect' | 'gateway_open_waiting_session' | 'ready' | 'timeout' | 'failed';

export interface HandshakeOptions {
  readonly phase: HandshakePhase;
  readonly phrases: PhraseMap;
  readonly signal?: AbortSignal;
  /** Asked at the provider's confirmation: why the connection must not take over after all. */
  readonly refusal?: () => HandshakeEndReason | null;
  /** Called in the turn of the confirmation, so that the very next frame finds the connection active. */
  readonly commit: (connection: ReadyConnection, latencyMs: number) => void;
}

interface Neighbours {
  readonly ctx: SessionContext;
  readonly gate: OutputGate;
  readonly hearing: ProviderHearing;
  readonly link: ProviderLink;
}

/**
 * Serves one socket once. The state leaves pending a single time, for ready or aborted, and every
 * later frame, timeout or abort then finds nothing to do. Success runs from sendSessionUpdate
 * through receive to the commit; all other ways out while pending meet in #abort.
 */
export class ConnectionHandshake {
  readonly #parts: Neighbours;
  readonly #socket: TranslationSocket;
  readonly #options: HandshakeOptions;
  readonly #outcome = Promise.withResolvers<void>();
  /**
   * Fixed at the start, so that the request, the check of the answer and the notes on a refusal
   * all speak of the same way, even if the hearing has changed its choice meanwhile.
   */
  readonly #turnDetection: TurnDetection['type'];
  readonly #startedAtMs: number;
  readonly #timer: Timer;
  #state: 'pending' | 'ready' | 'aborted' = 'pending';
  #stage: Stage = 'gateway_connect';

  constructor(parts: Neighbours, socket: TranslationSocket, options: HandshakeOptions) {
    const { now, timers } = parts.ctx;
    this.#parts = parts;
    this.#socket = socket;
    this.#options = options;
    this.#turnDetection = parts.hearing.turnDetection.way;
    // Has to be set before the first stage is entered, because the recorded event reckons its
    // elapsed time from here.
    this.#startedAtMs = now();
    this.#enter('gateway_connect');
    this.#timer = timers.setTimer(() => this.end('handshake_timeout'), TRANSLATION_ATTEMPT_TIMEOUT_MS);
    // An abort after the commit changes nothing, since the state is no longer pending.
    options.signal?.addEventListener('abort', () => this.end('attempt_cancelled'), { once: true });
  }

  /** Resolves at the commit, and fails when the handshake is ended. */
  get completion(): Promise<void> {
    return this.#outcome.promise;
  }

  get currentState(): 'pending' | 'ready' | 'aborted' {
    return this.#state;
  }

  /**
   * A handshake that was ended while the socket was still opening sends nothing.
   */
  sendSessionUpdate(): void {
    if (this.#state !== 'pending') return;
    const { settings, provider, qwenOwnVoice, requestedSilenceMs } = this.#parts.ctx;
    this.#enter('gateway_open_waiting_session');
    // Only qwen is asked for a silence duration; for another provider the field stays undefined.
    const options = {
      sourceLanguage: settings.sourceLanguage,
      targetLanguage: settings.targetLanguage,
      outputAudio: qwenOwnVoice,
      turnDetection: this.#turnDetection,
      silenceDurationMs: provider === 'qwen' ? requestedSilenceMs : undefined,
      phrases: this.#options.phrases,
      voice: settings.nativeVoice,
    };
    try {
      this.#socket.send(buildQwenTranslationSessionUpdate(options, newEventId()));
    } catch {
      this.end('session_update_failed');
    }
  }

  /**
   * Text that does not parse, and frames after the end of the handshake, are passed over without
   * an error.
   */
  receive(text: string): void {
    const frame = parseJson(text);
    if (this.#state !== 'pending' || frame === undefined) return;
    const { events, settings, provider, providerLabel } = this.#parts.ctx;
    const { phase } = this.#options;
    // A parser of its own: a connection that may never take over must not touch the sentences of the present one.
    const event = createProviderEventParser(provider).parse(frame);
    if (event.kind === 'session_ready') this.#confirm(frame);
    if (event.kind !== 'error') return;
    events.record('provider.translation_session_rejected', { phase, ...errorEventFields(event) });
    // Nothing was said yet: a refused content is one of the seller's terms.
    const refusesSettings = event.refusesSettings || event.refusesSpeech;
    if (refusesSettings) this.#parts.hearing.turnDetection.noteRefused(this.#turnDetection);
    // Only a first connection marks the link as rejected. A refused replacement leaves the link of
    // the running session untouched.
    if (phase === 'initial-handshake')
      this.#parts.link.noteRejection(ownAccountRefusal(settings, event.accountRefusal), refusesSettings);
    this.#abort('provider_rejected', new ProviderHandshakeFailure(phase, providerLabel, event.providerErrorCode));
  }

  /** Returns false when the handshake was no longer pending. */
  end(reason: HandshakeEndReason): boolean {
    // A reason with one text uses it in both phases. handshake_timeout has two, so a replacement
    // that runs out of time tells the seller that the old session goes on.
    const [text, replacementText = text]: readonly [string, string?] = ENDS[reason];
    return this.#abort(reason, new Error(this.#options.phase === 'replacement-handshake' ? replacementText : text));
  }

  /**
   * The provider's yes is not enough: the turn detection must match, the socket must still be open
   * and the owner must not object. Each failed check ends the handshake before anything is
   * committed.
   */
  #confirm(frame: unknown): void {
    const { ctx } = this.#parts;
    const { phase, phrases, refusal, commit } = this.#options;
    if (ctx.provider === 'qwen' && !confirmsTurnDetection(frame, this.#turnDetection)) {
      ctx.events.record('qwen.server_vad_confirmation_failed', { phase });
      this.#parts.hearing.turnDetection.noteRefused(this.#turnDetection);
      return void this.end('server_vad_unconfirmed');
    }
    // The owner is asked only if the socket is open. No refusal function, or null from it, lets
    // the connection through.
    const refused = this.#socket.isOpen ? refusal?.() : 'ready_socket_not_open';
    if (refused) return void this.end(refused);

    // Set before the commit, so that an abort set off by the commit itself cannot end a connection
    // that has just taken over.
    this.#state = 'ready';
    ctx.timers.clearTimer(this.#timer);
    this.#enter('ready');
    try {
      const connection = {
        socket: this.#socket,
        phrases,
        qwenSilenceDurationMs: confirmedSilenceDurationMs(frame, this.#turnDetection),
        turnDetection: this.#turnDetection,
        knowsSpeakerDetection: ctx.provider === 'qwen' && knowsSpeakerDetection(frame),
      };
      // Runs synchronously, and completion resolves only after it. If it throws, completion fails
      // and the socket is closed, but the state stays ready: success must be read from completion.
      commit(connection, elapsedMs(this.#startedAtMs, ctx.now()));
      this.#outcome.resolve();
    } catch (cause) {
      this.#outcome.reject(new Error('真实翻译会话就绪交接失败，旧会话仍可继续', { cause }));
      this.#giveUpSocket('ready_handoff_failed');
    }
  }

  /**
   * The first reason wins. A timeout closes the socket, and whatever that sets off gets false here
   * and cannot replace the recorded reason.
   */
  #abort(closeReason: HandshakeEndReason | 'provider_rejected', error: Error): boolean {
    if (this.#state !== 'pending') return false;
    const { ctx, gate, hearing } = this.#parts;
    const { phase, signal } = this.#options;
    // Kept before the stage is overwritten, so the final event tells how far it came: a timeout
    // after the update was sent is recorded with gateway_open_waiting_session.
    const reached = this.#stage;
    this.#state = 'aborted';
    ctx.timers.clearTimer(this.#timer);
    if (phase === 'initial-handshake') hearing.turnDetection.noteFailed(this.#turnDetection);
    // Two limits of twenty seconds may run: the timer here and the one that aborts the signal. The
    // second arrives as attempt_cancelled, and only the signal's reason shows that it was a
    // timeout too.
    const timedOut = closeReason === 'handshake_timeout' || errorMessage(signal?.reason) === ATTEMPT_TIMED_OUT;
    this.#enter(timedOut ? 'timeout' : 'failed');
    ctx.events.record('provider.translation_handshake_ended', { ...this.#progress(reached), reasonCode: closeReason });
    const context = { phase, providerLabel: ctx.providerLabel, stopping: gate.stopping, closeReason };
    this.#outcome.reject(normalizeHandshakeFailure(error, context).normalizedFailure);
    // A socket that closed by itself needs no closing.
    if (closeReason !== 'socket_closed_before_ready') this.#giveUpSocket(closeReason);
    return true;
  }

  #giveUpSocket(reason: string): void {
    // Noted before the close, and not waited for.
    void this.#socket.recordCloseRequested();
    this.#socket.close(reason);
  }

  /**
   * Each change of stage is also an event with the time since the start.
   */
  #enter(stage: Stage): void {
    this.#stage = stage;
    this.#parts.ctx.events.record('provider.translation_connection_stage', this.#progress(stage));
  }

  #progress(stage: Stage) {
    const elapsed = elapsedMs(this.#startedAtMs, this.#parts.ctx.now());
    return { connectionGeneration: this.#socket.generation, stage, elapsedMs: elapsed };
  }
}

// Cuts a faulted connection off and makes a new one, while the broadcast goes on and the seller's speech waits.
import { errorMessage } from '../../../src/shared/errors.ts';
import { QUEUE_CAPACITY_MS } from '../../audio/upload/audio-queue.ts';
import { elapsedMs } from '../events/rounding.ts';
import { ExpeditableWait } from '../expeditable-wait.ts';
import type { ProviderHearing } from '../hearing/provider-hearing.ts';
import type { InputStopLifecycle } from '../input/input-stop-lifecycle.ts';
import type { OutputGate } from '../output/output-gate.ts';
import type { SeparateVoice } from '../output/voices/separate-voice.ts';
import type { MessageRouter } from '../sentences/message-router.ts';
import { START_CANCELLED, type SessionContext } from '../session-context.ts';
import { delayForAttempt, PROVIDER_RECONNECT_DELAYS_MS } from '../session-policy.ts';
import type { SessionReadiness } from '../start/session-readiness.ts';
import type { SessionEnding } from '../stop/session-ending.ts';
import { ATTEMPT_TIMED_OUT, TRANSLATION_ATTEMPT_TIMEOUT_MS, withAttemptTimeout } from './attempt-timeout.ts';
import type { AudioUpload } from './audio-upload.ts';
import { tellFault, tellGivenUp, type ReportedFault } from './fault-notices.ts';
import type { ProviderConnector } from './provider-connector.ts';
import type { ProviderLink } from './provider-link.ts';

/** A provider that has never answered gets only these attempts: its key or address is probably wrong. */
const FIRST_READY_DELAYS_MS = [1000, 3000, 8000];
/**
 * A connection that has lasted so long, or has translated something, was sound. Others do not start the delays anew: a
 * provider in trouble may confirm every session and end it at once, and takes only so many connections a minute.
 */
const SOUND_CONNECTION_MS = 15_000;
/** The seller need not hear of a renewal, which usually takes half a second. On a dead line it takes 20 seconds to fail. */
const UNNOTICED_MS = 3000;

interface Neighbours {
  readonly ctx: SessionContext;
  readonly connector: ProviderConnector;
  readonly ending: SessionEnding;
  readonly gate: OutputGate;
  readonly hearing: ProviderHearing;
  readonly input: InputStopLifecycle;
  readonly link: ProviderLink;
  readonly readiness: SessionReadiness;
  readonly router: MessageRouter;
  readonly separateVoice: SeparateVoice;
  readonly upload: AudioUpload;
}

export class ConnectionRecovery {
  readonly #parts: Neighbours;
  readonly #wait: ExpeditableWait;
  #paused = false;
  /** Chooses the delay, and so leaves out those before the first connection. */
  #attempt = 0;
  #shownAttempt = 0;
  /** The latest connections that were ready, and not sound. The failed attempts of an outage say nothing of the provider. */
  #unsoundInARow = 0;
  #resumedAtMs = -Infinity;
  #runningAttempt: AbortController | null = null;
  /** During the last attempt, which may have begun too early for it. */
  #networkReturned = false;
  #isRenewal = false;
  #renewedAtMs = -Infinity;
  #stopWatchingNetwork = () => {};

  constructor(parts: Neighbours) {
    this.#parts = parts;
    this.#wait = new ExpeditableWait(parts.ctx.timers);
  }

  /** The seller has to know of it. */
  get isOutage(): boolean {
    const { ctx, link } = this.#parts;
    const isUnnoticed = this.#isRenewal && ctx.now() - this.#renewedAtMs < UNNOTICED_MS;
    return link.reconnecting && !isUnnoticed;
  }

  get paused(): boolean {
    return this.#paused;
  }

  /** The attempts since the last sound connection, or since the start. */
  get attempt(): number {
    return this.#shownAttempt;
  }

  /** An attempt is under way. */
  get connecting(): boolean {
    return this.#runningAttempt !== null;
  }

  watchNetwork(): void {
    this.#stopWatchingNetwork = this.#parts.ctx.media.onNetworkOnline(() => this.retrySoon());
  }

  /** The network is back. The browser tells only that the computer has one, and not that of a router. */
  retrySoon(): void {
    this.#networkReturned = this.connecting;
    this.#wait.expedite();
  }

  /** For a stop, which cannot wait for long. */
  retryNow(): void {
    this.#attempt = this.#unsoundInARow = 0;
    this.#wait.expedite(0);
  }

  /** There will be no more automatic attempts in this session object. */
  pause(): void {
    this.#paused = true;
    this.#stopWatchingNetwork();
    this.#wait.cancel();
    this.#runningAttempt?.abort(new Error(START_CANCELLED));
  }

  /** The one road for every fault of the connection. */
  sealAndRecover(reported?: ReportedFault): void {
    if (this.#endsInBreak) return this.renew();
    // First the texts: the countdown of the reconnect is what should stay.
    if (reported) tellFault(this.#parts.ctx, reported);
    if (this.#seal()) void this.recover();
  }

  /** The connection was sound, but is over. The seller hears of it only if the first attempt fails or takes long. */
  renew(): void {
    this.#renewedAtMs = this.#parts.ctx.now();
    this.#isRenewal = this.#seal();
    if (this.#isRenewal) void this.recover();
  }

  /**
   * Keeps all that was translated, and the audio of what was not. Returns false when there is nothing to seal, and when
   * the provider owes nothing any more.
   */
  #seal(): boolean {
    const { ctx, connector, hearing, link, readiness, router, upload } = this.#parts;
    router.stream.answerEnds.acceptAll();
    if (link.lost || !this.#wanted || !this.#mayOweTranslation()) return false;
    link.enter('sealed');
    connector.abortPendingReplacementConnection('provider_generation_fault_sealed');
    router.resetTranslationStream({ connectionLost: true });
    upload.disconnect();
    const wasSound = hearing.hasTranslated || ctx.now() - this.#resumedAtMs >= SOUND_CONNECTION_MS;
    this.#attempt = this.#unsoundInARow = wasSound ? 0 : this.#unsoundInARow + 1;
    if (wasSound) {
      this.#shownAttempt = 0;
      link.noteWasSound();
    }
    const { socket, invalidatedGeneration } = link.detach();
    readiness.render();
    this.#recordBoundary('disconnect-recovery-start');
    if (socket && !socket.isClosed) {
      if (invalidatedGeneration > 0) void socket.recordCloseRequested();
      socket.close('runtime_provider');
    }
    ctx.events.record('provider.runtime_fault_generation_sealed', {
      invalidatedGeneration: invalidatedGeneration || null,
    });
    return true;
  }

  /** After a stop's finish the provider may be through with everything, and only its answer is missing. */
  #mayOweTranslation(): boolean {
    const { ending, hearing, router } = this.#parts;
    const { drain } = ending;
    if (!drain?.finishSent) return true;
    if (!drain.receiving) return false;
    const owes = hearing.owesSpeech || !router.stream.nothingLeft;
    if (owes) drain.finishLost();
    else drain.translated('socket_closed');
    return owes;
  }

  /** Once a connection has been ready, it tries until it succeeds or is paused. */
  async recover(): Promise<void> {
    const { ctx, link } = this.#parts;
    if (!this.#mayRetry || link.reconnecting || (!link.lost && !this.#seal())) return;
    link.enter('reconnecting');
    for (let attempt = 1; link.everReady || attempt <= FIRST_READY_DELAYS_MS.length; attempt++) {
      if (this.#mayRetry) await this.#waitBefore(attempt);
      if (!this.#mayRetry) break;
      if (await this.#tryToConnect(attempt)) return;
    }
    link.enter('sealed');
    if (!this.#mayRetry) return;
    ctx.events.record('provider.translation_reconnect_exhausted', { attempts: FIRST_READY_DELAYS_MS.length });
    this.pause();
    tellGivenUp(ctx, FIRST_READY_DELAYS_MS.length);
  }

  /** Qwen also ends connections on which nobody speaks, and does not always say why. No sentence is lost with them. */
  get #endsInBreak(): boolean {
    const { ctx, hearing, link } = this.#parts;
    const hasLasted = ctx.now() - this.#resumedAtMs >= SOUND_CONNECTION_MS;
    return ctx.provider === 'qwen' && link.generation > 0 && hasLasted && !hearing.owesVoice;
  }

  get #wanted(): boolean {
    const { ctx, gate } = this.#parts;
    return ctx.translates && !gate.stopping && ctx.window.facts().liveRunning;
  }

  get #mayRetry(): boolean {
    return this.#wanted && !this.#paused;
  }

  #nextDelayMs(attempt: number): number {
    const { ending, link } = this.#parts;
    if (!link.everReady) return delayForAttempt(FIRST_READY_DELAYS_MS, attempt);
    this.#attempt++;
    const atOnce = this.#attempt === 1 && ending.drain?.receiving && !ending.drain.triesAgain;
    return atOnce ? 0 : delayForAttempt(PROVIDER_RECONNECT_DELAYS_MS, this.#attempt);
  }

  async #waitBefore(attempt: number): Promise<void> {
    if (this.#isRenewal && attempt === 1) return;
    this.#isRenewal = false;
    const { ctx, link, upload } = this.#parts;
    upload.noteOutage();
    const delayMs = this.#nextDelayMs(attempt);
    this.#shownAttempt++;
    ctx.window.showSessionStatus(
      `正在恢复（第 ${attempt} 次连接）`,
      `断线音频在内存中暂存，最多保留 ${QUEUE_CAPACITY_MS / 1000} 秒；连接恢复后优先补发尚未确认的音频。`,
    );
    ctx.window.showWorkbenchMessage(`正在恢复翻译连接，${delayMs / 1000} 秒后重试；网络恢复时会提前连接。`, 'normal');
    const maxAttempts = link.everReady ? null : FIRST_READY_DELAYS_MS.length;
    ctx.events.record('provider.translation_reconnect_attempt', { attempt, maxAttempts, delayMs });
    const elapsed = this.#wait.wait(delayMs);
    if (this.#networkReturned) this.#wait.expedite();
    await elapsed;
  }

  async #tryToConnect(attempt: number): Promise<boolean> {
    const { ctx, connector, link } = this.#parts;
    const startedAtMs = ctx.now();
    const elapsed = () => elapsedMs(startedAtMs, ctx.now());
    this.#runningAttempt = new AbortController();
    this.#networkReturned = false;
    ctx.events.record('provider.translation_reconnect_started', { attempt, timeoutMs: TRANSLATION_ATTEMPT_TIMEOUT_MS });
    try {
      await withAttemptTimeout((signal) => connector.connect(signal), this.#runningAttempt, ctx.timers);
      if (!link.isOpen || !this.#mayRetry) throw new Error('recovered-socket-already-closed');
    } catch (error) {
      if (this.#wanted) this.#abandonAttempt(attempt, elapsed(), errorMessage(error) === ATTEMPT_TIMED_OUT);
      return false;
    } finally {
      this.#runningAttempt = null;
    }
    this.#resume(attempt, elapsed());
    return true;
  }

  #abandonAttempt(attempt: number, elapsedMs: number, timedOut: boolean): void {
    const { ctx, link, upload } = this.#parts;
    upload.disconnect();
    link.detach().socket?.close('reconnect_attempt_failed');
    const reasonCode = timedOut ? 'translation_attempt_timeout' : 'same_provider_reconnect_failed';
    ctx.events.record('provider.translation_reconnect_failed', { attempt, reasonCode, elapsedMs });
  }

  #resume(attempts: number, elapsedMs: number): void {
    const { ctx, link, readiness, separateVoice, upload } = this.#parts;
    this.#recordBoundary('disconnect-recovery-ready');
    link.enter('connected');
    this.#networkReturned = false;
    separateVoice.noteLineRestored();
    this.#resumedAtMs = ctx.now();
    readiness.render();
    if (!this.#isRenewal) this.#tellRestored();
    this.#isRenewal = false;
    ctx.events.record('provider.translation_recovered', { attempts, elapsedMs, ...upload.buffered });
    upload.flushBufferedPcm();
  }

  #tellRestored(): void {
    const { window } = this.#parts.ctx;
    window.countRecovery();
    window.showSessionStatus('真实会话已恢复', '连接已恢复，正在按顺序补发未确认音频和断线期间的暂存音频。');
    window.showWorkbenchMessage('翻译连接已恢复，暂存音频按顺序继续发送。', 'success');
  }

  #recordBoundary(reason: string): void {
    const { ctx, input, link } = this.#parts;
    const detail = { reason, inputPreflightAccepted: input.isOpen, connectionGeneration: link.generation };
    ctx.events.record('media.provider_connection_boundary_reset', detail);
  }
}

// Sends the microphone's audio to the provider in order.
import { bytesToBase64 } from '../../../src/shared/base64.ts';
import type { Timer } from '../../../src/shared/timers.ts';
import { MICROPHONE_BYTES_PER_MS } from '../../audio/pcm16.ts';
import type { AudioClass } from '../../audio/upload/audio-queue.ts';
import type { IngressBufferSnapshot } from '../../audio/upload/ingress-buffer.ts';
import {
  RealtimePcmIngress,
  SOCKET_BACKLOG_LIMIT_BYTES,
  type IngressState,
  type PcmIngressCounters,
  type PcmIngressResult,
} from '../../audio/upload/pcm-ingress.ts';
import { LIVE_NOTICES } from '../../messages/live-notices.ts';
import type { TranslationProgress } from '../diagnostics/translation-progress.ts';
import type { KeptSpeech } from '../hearing/kept-speech.ts';
import { CHECK_INTERVAL_MS, type ProviderHearing } from '../hearing/provider-hearing.ts';
import type { InputStopLifecycle } from '../input/input-stop-lifecycle.ts';
import type { SessionContext } from '../session-context.ts';
import type { SessionEnding } from '../stop/session-ending.ts';
import type { OnConnectionFault } from './fault-notices.ts';
import { LossNotice } from './loss-notice.ts';
import type { ProviderLink } from './provider-link.ts';

const SEND_FAILED = '真实翻译连接在发送音频时中断；音频已暂存，正在恢复';
/**
 * The size of 100 ms of audio, used to turn flushed bytes into a number of chunks.
 */
const CHUNK_BYTES = 100 * MICROPHONE_BYTES_PER_MS;
const PUMP_INTERVAL_MS = 50;
const DROP_REPORT_INTERVAL_MS = 5000;

interface Neighbours {
  readonly ctx: SessionContext;
  readonly ending: SessionEnding;
  readonly hearing: ProviderHearing;
  readonly input: InputStopLifecycle;
  readonly kept: KeptSpeech;
  readonly link: ProviderLink;
  readonly onConnectionFault: OnConnectionFault;
  readonly progress: TranslationProgress;
}

/**
 * One naming for both readers of these counts: the counters getter and the link's witness.
 */
const chunkCounts = (counters: PcmIngressCounters) => ({
  capturedProviderPcmChunks: counters.captured,
  sentProviderPcmChunks: counters.sent,
  sentProviderPcmBytes: counters.sentBytes,
  suppressedProviderPcmChunks: counters.suppressed,
  failedProviderPcmSendChunks: counters.sendFailed,
});

export class AudioUpload {
  readonly #parts: Neighbours;
  readonly #ingress: RealtimePcmIngress;
  readonly #loss = new LossNotice();
  #timers: Timer[] = [];
  #zeroFilledChunks = 0;
  /**
   * The total at the last report and its time. With -Infinity the first drop is reported at once,
   * whatever the clock reads.
   */
  #lastDropReport = { droppedMs: 0, atMs: -Infinity };

  constructor(parts: Neighbours) {
    const { ending, hearing, kept, link } = parts;
    this.#parts = parts;
    // The callbacks in turn put bytes on the socket, say whether audio may go out now, and account
    // for a sent chunk. They look up the link's socket at each call, so a replaced connection is
    // used without building the ingress anew.
    this.#ingress = new RealtimePcmIngress(
      (bytes) => link.socket?.send({ type: 'input_audio_buffer.append', audio: bytesToBase64(bytes) }),
      () => link.usable && this.#socketBacklog <= SOCKET_BACKLOG_LIMIT_BYTES && hearing.takesAudio,
      (chunk) => {
        const durationMs = chunk.pcm.byteLength / MICROPHONE_BYTES_PER_MS;
        hearing.noteSent(chunk);
        // Without a drain there is nothing to tell, and the call is skipped.
        ending.drain?.audioSent(durationMs);
        // Buffered and replayed speech counts too: no handoff is safe before the provider has translated it.
        link.lifecycle.observeTransmittedAudio(chunk.audioClass, durationMs);
      },
      kept.buffer,
    );
  }

  get buffered(): IngressBufferSnapshot {
    return this.#parts.kept.buffer.snapshot();
  }

  /** Nothing waits, neither in the buffer nor in the socket. */
  get allSent(): boolean {
    // Both parts are needed: bytes that have left the buffer can still sit in the socket. Without
    // a socket the backlog counts as 0, and the buffer alone decides.
    return this.buffered.pendingBytes === 0 && this.#socketBacklog === 0;
  }

  /** How far the upload is behind. */
  get unsentMs(): number {
    return this.#parts.kept.buffer.unsentMs;
  }

  /** The line is back, and some of what was said meanwhile is gone. The seller can say it again now. */
  get hasLostSpeech(): boolean {
    return this.#loss.isShown(this.#parts.ctx.now());
  }

  get counters() {
    const counters = this.#ingress.snapshot();
    return {
      localPreflightPcmChunks: counters.localPreflight,
      ...chunkCounts(counters),
      sentProviderAudioMs: Math.round(counters.sentBytes / MICROPHONE_BYTES_PER_MS),
      zeroFilledProviderPcmChunks: this.#zeroFilledChunks,
    };
  }

  /**
   * Call stopTimers before another start: the new array replaces the old handles, and timers
   * without a handle can no longer be cleared.
   */
  start(): void {
    const { ctx, hearing } = this.#parts;
    this.#timers = [
      ctx.timers.setRepeatingTimer(() => this.flushBufferedPcm(), PUMP_INTERVAL_MS),
      ctx.timers.setRepeatingTimer(() => hearing.check(), CHECK_INTERVAL_MS),
    ];
  }

  stopTimers(): void {
    for (const timer of this.#timers) this.#parts.ctx.timers.clearTimer(timer);
  }

  /** Takes no more audio, and drops what it holds. */
  close(): void {
    // Must come before the ingress stops and drops what it holds. Forced, since after closing no
    // later pass would report what the interval held back.
    this.#recordAudioBufferDrops({ force: true });
    this.#noteLostSpeech();
    this.#ingress.stop();
  }

  disconnect(): void {
    const { hearing, kept } = this.#parts;
    // What was pushed out counts as lost only if the provider showed no sign of life, and the
    // buffer has to learn this before it is told of the disconnect.
    if (hearing.signOfLife.hangs) kept.buffer.losePushedOut();
    kept.buffer.disconnect();
    this.#recordAudioBufferDrops();
  }

  /** The seller reads of the outage, and of nothing else. */
  noteOutage(): void {
    this.#loss.hide(this.#parts.ctx.now());
  }

  /** Returns false when there is no connection to send on; the chunk then waits for one. */
  send(chunk: Int16Array, audioClass: AudioClass, zeroFill: boolean): boolean {
    // True means that transport was allowed, not that bytes went out. A failed send gives null
    // here and so false, after the fault has been reported.
    const { ctx, link, progress } = this.#parts;
    const result = this.#execute(chunk, zeroFill, audioClass);
    if (!result?.decision.allowTransport) return false;
    // Progress and the witness follow real sending only, while the lifecycle below hears of the
    // chunk even when 0 bytes were sent.
    if (result.bytesSent > 0) {
      progress.observe('sent', result.frameCounters.sent);
      if (audioClass === 'speech') progress.observe('uploadedSpeech');
      link.witness.observeBoundary(link.generation, chunkCounts(result.frameCounters));
    }
    link.lifecycle.observeAudio(audioClass, ctx.now());
    if (zeroFill) this.#zeroFilledChunks++;
    return true;
  }

  /**
   * Runs on the pump timer, every 50 ms, and sends what had to wait. A failure goes to the fault
   * handler and does not escape into the timer.
   */
  flushBufferedPcm(): void {
    const { hearing, link, onConnectionFault, progress } = this.#parts;
    // Notices about lost or refused speech move on only while the line works and the provider
    // shows life.
    if (link.usable && !hearing.signOfLife.hangs) {
      this.#noteLostSpeech();
      this.#tellRefusedSentence();
    }
    try {
      // What is buffered came from an accepted microphone, and must go out even if that one has been lost since.
      const bytes = this.#ingress.flush({ ...this.#state, inputPreflightAccepted: true });
      // May be a fraction: 150 ms of flushed audio counts as 1.5 chunks.
      progress.observe('sent', bytes / CHUNK_BYTES);
    } catch {
      onConnectionFault();
    }
    // Reached after a failed flush too, so drops during a fault are still reported.
    this.#recordAudioBufferDrops();
  }

  get #socketBacklog(): number {
    return this.#parts.link.socket?.socket.bufferedAmount ?? 0;
  }

  /**
   * Built anew for each call, so that the ingress judges a chunk by the present generation and not
   * by one already replaced.
   */
  get #state(): IngressState {
    const { input, link } = this.#parts;
    return {
      inputPreflightAccepted: input.isOpen,
      reconnecting: link.lost,
      activeConnectionGeneration: link.generation,
    };
  }

  /**
   * Turns a throw into null and a connection fault with its own message, so the caller with the
   * microphone's chunk never has to catch.
   */
  #execute(chunk: Int16Array, zeroFill: boolean, audioClass: AudioClass): PcmIngressResult | null {
    const { ctx, onConnectionFault } = this.#parts;
    try {
      const result = this.#ingress.executeContinuous(ctx.provider, this.#state, chunk, zeroFill, audioClass);
      this.#recordAudioBufferDrops();
      return result;
    } catch {
      onConnectionFault({ message: SEND_FAILED, providerErrorCode: null });
      return null;
    }
  }

  /**
   * A new loss begins the notice; otherwise the one there may be is only carried on with the
   * present time.
   */
  #noteLostSpeech(): void {
    const { ctx, kept } = this.#parts;
    if (kept.takeLostSpeech()) this.#loss.begin(ctx.now());
    else this.#loss.goOn(ctx.now());
  }

  /** Only on a connection that works: in an outage, the standing warning would hide this until its time has passed. */
  #tellRefusedSentence(): void {
    const { ctx, hearing } = this.#parts;
    if (hearing.takeGivenUp()) ctx.window.showWorkbenchMessage(LIVE_NOTICES.sentenceRefused, 'error');
  }

  /**
   * The dropped time is a running total, reported only when it has grown. With 300 ms reported at
   * 1000 and 500 ms reached at 3000, only 2000 ms have passed and nothing is recorded. The old
   * total stays in place, so a call at 6000 still reports the 500.
   */
  #recordAudioBufferDrops({ force = false } = {}): void {
    const { events, now } = this.#parts.ctx;
    const { buffered } = this;
    const droppedMs = buffered.droppedPendingMs + buffered.droppedUnconfirmedMs;
    if (droppedMs <= this.#lastDropReport.droppedMs) return;
    if (!force && now() - this.#lastDropReport.atMs < DROP_REPORT_INTERVAL_MS) return;
    this.#lastDropReport = { droppedMs, atMs: now() };
    events.record('audio.recovery_buffer_overflow', buffered);
  }
}

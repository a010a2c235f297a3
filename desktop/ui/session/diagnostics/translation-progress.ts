// Counts how far the speech has come, from the microphone to the overlay that confirms what it drew.
import type { OverlayDiagnosticContext, OverlayRenderContext, OverlayReply } from '../../../src/shared/host/overlay.ts';
import type {
  ProgressStage,
  TranslationProgressSnapshot,
} from '../../../src/shared/session-control/metrics/progress-point.ts';
import { LIVE_NOTICES } from '../../messages/live-notices.ts';
import type { ProviderLink } from '../connection/provider-link.ts';
import type { AudioOutput } from '../output/audio-output.ts';
import type { OutputGate } from '../output/output-gate.ts';
import type { SessionContext } from '../session-context.ts';
import { PipelineStageMonitor, type PipelineState } from './pipeline-stage-monitor.ts';

/**
 * Passes the steps that speech reaches to a stage monitor and reads its totals back as counters
 * and samples. Subtitles take a round trip: the reply to the newest overlay update sets up an
 * expected render, and the overlay's own event confirms it if it carries the context of this
 * segment. start fixes that segment and subscribes to the overlay, so renders are confirmed only
 * between start and stop. Failed updates and unsaved samples share one notice, shown once.
 */
interface Neighbours {
  readonly ctx: SessionContext;
  readonly gate: OutputGate;
  readonly link: ProviderLink;
  readonly output: AudioOutput;
}

export class TranslationProgress {
  readonly #parts: Neighbours;
  readonly #monitor: PipelineStageMonitor;
  #segmentStartElapsedMs = 0;
  /**
   * Does nothing before start and after stop, so stop may be called early or twice.
   */
  #unsubscribe = () => {};
  /**
   * The promise itself marks the newest update. Null means that no reply is awaited, and a late
   * one is ignored.
   */
  #latestOverlayUpdate: Promise<OverlayReply> | null = null;
  #writeFailureShown = false;
  #unheard = 0;

  constructor(parts: Neighbours) {
    this.#parts = parts;
    this.#monitor = new PipelineStageMonitor(parts.ctx.liveStartedAtMs);
  }

  get overlayContext(): OverlayDiagnosticContext {
    const { ctx, link } = this.#parts;
    return {
      sessionId: ctx.memorySessionId,
      segmentStartElapsedMs: this.#segmentStartElapsedMs,
      generation: link.generation,
    };
  }

  get voiceMissing(): boolean {
    return this.#monitor.voiceMissing;
  }

  /** Grows with every piece of a translation. */
  get translated(): number {
    return this.#monitor.countOf('translation');
  }

  /**
   * Adds two stages, so a piece reported in both counts twice. Use it to see growth, not to count
   * sentences.
   */
  get delivered(): number {
    return this.#monitor.countOf('played') + this.#monitor.countOf('subtitle');
  }

  /** Grows with every piece of voice that is played while the output device is gone, and with every cue that is not spoken. */
  get unheard(): number {
    return this.#unheard;
  }

  start(): void {
    const { host, now, liveStartedAtMs } = this.#parts.ctx;
    // Whole milliseconds, never below zero: a clock at 12345.7 and a live start at 10000 give
    // 2345. Overlay events must match this number exactly, so it stays fixed for the segment.
    this.#segmentStartElapsedMs = Math.max(0, Math.floor(now() - liveStartedAtMs));
    this.#unsubscribe = host.onOverlayRendered((rendered) => this.#onOverlayRendered(rendered));
  }

  stop(): void {
    this.#unsubscribe();
    this.#unsubscribe = () => {};
  }

  observe(stage: ProgressStage, count = 1): void {
    this.#monitor.observe(stage, this.#parts.ctx.now(), count);
  }

  observePlayed(): void {
    this.observe('played');
    // The piece still counts as played while the device is gone, so delivered and unheard grow
    // together.
    if (this.#parts.output.deviceLost) this.#unheard++;
  }

  /** Subtitles stand in for the separate voice. */
  observeUnspoken(cues: number): void {
    this.#unheard += cues;
  }

  observeTranslated(unitId: string): void {
    this.#monitor.observeTranslated(unitId);
  }

  observeScheduled(chunk: { readonly scheduledDelayMs: number; readonly scheduledDurationMs: number }): void {
    this.observe('scheduled');
    // The end lies after the wait plus the sound: a delay of 200 ms and a duration of 1500 ms give
    // 1700 ms from now.
    this.#monitor.expectPlaybackEnd(this.#parts.ctx.now(), chunk.scheduledDelayMs + chunk.scheduledDurationMs);
  }

  resetPending(): void {
    this.#monitor.resetPending();
  }

  /** Replies arrive in any order. Only that to the newest update of the same connection says what will be drawn. */
  watchOverlayUpdate(update: Promise<OverlayReply>, active: boolean): void {
    const { ctx, link } = this.#parts;
    // Read now, so that a connection change before the reply shows up as a difference.
    const { generation } = link;
    // Has to run before the next line. The cancel sets the newest update to null, and in the other
    // order the reply to this very update would be dropped.
    if (!active) this.cancelExpectedSubtitleRender();
    this.#latestOverlayUpdate = update;
    update.then(
      ({ requestId, renderExpected }) => {
        // After updates A and B, a reply to A is dropped whether it comes before or after that to
        // B.
        if (update !== this.#latestOverlayUpdate || generation !== link.generation) return;
        this.#monitor.expectSubtitleRender(ctx.now(), requestId, renderExpected);
      },
      () => this.reportNotSaved(),
    );
  }

  cancelExpectedSubtitleRender(): void {
    this.#latestOverlayUpdate = null;
    this.#monitor.expectSubtitleRender(this.#parts.ctx.now(), 0, false);
  }

  sample(state: PipelineState): TranslationProgressSnapshot & { readonly sessionId: string } {
    const { memorySessionId: sessionId, now } = this.#parts.ctx;
    const sample = this.#monitor.sample(now(), state);
    return { sessionId, segmentStartElapsedMs: this.#segmentStartElapsedMs, ...sample };
  }

  /** Tells the seller once that the diagnostic record has a gap. */
  reportNotSaved(): void {
    const { ctx, gate } = this.#parts;
    // While the session is stopping the notice is skipped and the flag stays unset.
    if (this.#writeFailureShown || gate.stopping) return;
    this.#writeFailureShown = true;
    ctx.window.showWorkbenchMessage(LIVE_NOTICES.diagnosticsNotSaved, 'error');
  }

  #onOverlayRendered({ requestId, sessionId, segmentStartElapsedMs, generation }: OverlayRenderContext): void {
    const own = this.overlayContext;
    // The request number is not enough by itself: a render from another session, segment or
    // connection must not confirm a request of this one.
    const isOwn =
      sessionId === own.sessionId &&
      segmentStartElapsedMs === own.segmentStartElapsedMs &&
      generation === own.generation;
    if (isOwn) this.#monitor.confirmSubtitleRender(this.#parts.ctx.now(), requestId);
  }
}

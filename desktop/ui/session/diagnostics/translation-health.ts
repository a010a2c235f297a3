// Sends the host a sample of the pipeline's progress every five seconds, and tells the seller of a stall and of its end.
import type { OverlayDiagnosticContext, OverlayRenderContext, OverlayReply } from '../../../src/shared/host/overlay.ts';
import { SOCKET_STATES, type ProgressStage } from '../../../src/shared/session-control/metrics/progress-point.ts';
import type { Timer } from '../../../src/shared/timers.ts';
import { LIVE_NOTICES } from '../../messages/live-notices.ts';
import type { Parts } from '../session-parts.ts';
import { PipelineStageMonitor, type PipelineState } from './pipeline-stage-monitor.ts';

const SAMPLE_INTERVAL_MS = 5000;
const NOTICES = {
  anomaly: '翻译进度暂未更新，正在保留诊断记录；这不能确定是网络或翻译服务原因。',
  recovery: '已观察到翻译进度恢复；播放和字幕仍以实际链路记录为准。',
};

type Neighbours = Parts<'gate' | 'handoff' | 'link' | 'output' | 'providerVoice' | 'recovery' | 'separateVoice'>;

export class TranslationHealth {
  readonly #parts: Neighbours;
  readonly #monitor: PipelineStageMonitor;
  #segmentStartElapsedMs = 0;
  #timer: Timer | null = null;
  #unsubscribe = () => {};
  #latestOverlayUpdate: Promise<OverlayReply> | null = null;
  #writeFailureShown = false;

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

  start(): void {
    const { host, now, liveStartedAtMs } = this.#parts.ctx;
    this.#segmentStartElapsedMs = Math.max(0, Math.floor(now() - liveStartedAtMs));
    this.#unsubscribe = host.onOverlayRendered((rendered) => this.#onOverlayRendered(rendered));
  }

  startSampling(): void {
    this.#timer = this.#parts.ctx.timers.setRepeatingTimer(() => this.#sample(), SAMPLE_INTERVAL_MS);
  }

  stop(): void {
    this.#parts.ctx.timers.clearTimer(this.#timer);
    this.#unsubscribe();
    this.#unsubscribe = () => {};
  }

  observe(stage: ProgressStage, count = 1): void {
    this.#monitor.observe(stage, this.#parts.ctx.now(), count);
  }

  observeScheduled(chunk: { readonly scheduledDelayMs: number; readonly scheduledDurationMs: number }): void {
    this.observe('scheduled');
    this.#monitor.expectPlaybackEnd(this.#parts.ctx.now(), chunk.scheduledDelayMs + chunk.scheduledDurationMs);
  }

  resetPending(): void {
    this.#monitor.resetPending();
  }

  /** Replies arrive in any order. Only that to the newest update of the same connection says what will be drawn. */
  watchOverlayUpdate(update: Promise<OverlayReply>, active: boolean): void {
    const { ctx, link } = this.#parts;
    const { generation } = link;
    if (!active) this.cancelExpectedSubtitleRender();
    this.#latestOverlayUpdate = update;
    update.then(
      ({ requestId, renderExpected }) => {
        if (update !== this.#latestOverlayUpdate || generation !== link.generation) return;
        this.#monitor.expectSubtitleRender(ctx.now(), requestId, renderExpected);
      },
      () => this.#writeFailed(),
    );
  }

  cancelExpectedSubtitleRender(): void {
    this.#latestOverlayUpdate = null;
    this.#monitor.expectSubtitleRender(this.#parts.ctx.now(), 0, false);
  }

  #onOverlayRendered({ requestId, sessionId, segmentStartElapsedMs, generation }: OverlayRenderContext): void {
    const own = this.overlayContext;
    const isOwn =
      sessionId === own.sessionId &&
      segmentStartElapsedMs === own.segmentStartElapsedMs &&
      generation === own.generation;
    if (isOwn) this.#monitor.confirmSubtitleRender(this.#parts.ctx.now(), requestId);
  }

  #sample(): void {
    const { events, memorySessionId: sessionId, now, window } = this.#parts.ctx;
    const sample = this.#monitor.sample(now(), this.#pipelineState());
    if (sample.reason !== 'periodic') window.showWorkbenchMessage(NOTICES[sample.reason], 'normal');
    const snapshot = { sessionId, segmentStartElapsedMs: this.#segmentStartElapsedMs, ...sample };
    events.ask('translation.progress_snapshot', snapshot).then(
      (accepted) => accepted || this.#writeFailed(),
      () => this.#writeFailed(),
    );
  }

  #pipelineState(): PipelineState {
    const { ctx, gate, handoff, link, output, providerVoice, recovery, separateVoice } = this.#parts;
    const { translationPaused, inputHeld } = ctx.window.facts();
    const graph = output.stages?.graph;
    const integrated = providerVoice.player?.snapshot();
    const { queue } = separateVoice;
    return {
      generation: link.generation,
      outputMode: ctx.settings.outputMode,
      running: true,
      stopping: gate.stopping,
      paused: translationPaused || inputHeld,
      reconnecting: recovery.active || handoff.inProgress,
      splitTts: ctx.splitTtsEnabled,
      socketState: SOCKET_STATES[link.socket?.socket.readyState ?? -1] ?? 'absent',
      audioContextState: graph?.state ?? 'absent',
      audioContextTimeMs: Math.floor(1000 * (graph?.currentTime ?? 0)),
      pendingItems: integrated?.planCount ?? queue.pendingItems,
      pendingChunks: (integrated ?? queue).pendingChunkCount,
      scheduledSources: (integrated ?? queue).scheduledSourceCount,
      activePlayback: Boolean(integrated?.activeItemId) || queue.activePlayback,
      subtitleOnly: providerVoice.degraded || (integrated?.subtitleOnlyRequested ?? false),
    };
  }

  #writeFailed(): void {
    const { ctx, gate } = this.#parts;
    if (this.#writeFailureShown || gate.stopping) return;
    this.#writeFailureShown = true;
    ctx.window.showWorkbenchMessage(LIVE_NOTICES.diagnosticsNotSaved, 'error');
  }
}

// Sends the host a sample of the pipeline's progress every five seconds. The workbench tells of a stall and of its end.
import { SOCKET_STATES } from '../../../src/shared/session-control/metrics/progress-point.ts';
import type { Timer } from '../../../src/shared/timers.ts';
import type { ConnectionHandoff } from '../connection/connection-handoff.ts';
import type { ProviderLink } from '../connection/provider-link.ts';
import type { AudioOutput } from '../output/audio-output.ts';
import type { OutputGate } from '../output/output-gate.ts';
import type { ProviderVoice } from '../output/voices/provider-voice.ts';
import type { SeparateVoice } from '../output/voices/separate-voice.ts';
import type { SessionContext } from '../session-context.ts';
import type { PipelineState } from './pipeline-stage-monitor.ts';
import type { TranslationProgress } from './translation-progress.ts';

/**
 * Takes a snapshot of the whole pipeline at a fixed beat, hands it to the progress counter and
 * sends the result on to the host. The sample comes back with a reason: 'periodic' stays silent,
 * and another reason picks the workbench notice to show. No sample is kept here. The only state of
 * its own is the timer handle, which startSampling sets and stopSampling uses.
 */
const SAMPLE_INTERVAL_MS = 5000;
const NOTICES = {
  anomaly: '翻译进度暂未更新，正在保留诊断记录；这不能确定是网络或翻译服务原因。',
  recovery: '已观察到翻译进度恢复；播放和字幕仍以实际链路记录为准。',
};

interface Neighbours {
  readonly ctx: SessionContext;
  readonly gate: OutputGate;
  readonly handoff: ConnectionHandoff;
  readonly link: ProviderLink;
  readonly output: AudioOutput;
  readonly progress: TranslationProgress;
  readonly providerVoice: ProviderVoice;
  readonly separateVoice: SeparateVoice;
}

export class TranslationHealth {
  readonly #parts: Neighbours;
  /**
   * Holds only the last timer started, so a start has to be followed by a stop before the next
   * start. Otherwise the first timer keeps running with no handle to clear it by.
   */
  #timer: Timer | null = null;

  constructor(parts: Neighbours) {
    this.#parts = parts;
  }

  startSampling(): void {
    this.#timer = this.#parts.ctx.timers.setRepeatingTimer(() => this.#sample(), SAMPLE_INTERVAL_MS);
  }

  stopSampling(): void {
    this.#parts.ctx.timers.clearTimer(this.#timer);
  }

  #sample(): void {
    const { ctx, progress } = this.#parts;
    const sample = progress.sample(this.#pipelineState());
    // NOTICES needs a text for each reason other than 'periodic', so a new reason needs a new
    // entry.
    if (sample.reason !== 'periodic') ctx.window.showWorkbenchMessage(NOTICES[sample.reason], 'normal');
    // A falsy answer and a rejected promise both end in reportNotSaved. The next sample does not
    // wait for this answer.
    ctx.events.ask('translation.progress_snapshot', sample).then(
      (accepted) => accepted || progress.reportNotSaved(),
      () => progress.reportNotSaved(),
    );
  }

  /**
   * Missing parts become plain values: no socket gives index -1, which reads as 'absent', and no
   * graph gives time 0. Web Audio counts in seconds, so 12.3456 becomes 12345 ms.
   */
  #pipelineState(): PipelineState {
    const { ctx, gate, handoff, link, output, providerVoice, separateVoice } = this.#parts;
    const { translationPaused, inputHeld } = ctx.window.facts();
    const graph = output.stages?.graph;
    // If there is a player, its snapshot supplies the pending counts in place of the queue. Active
    // playback is true if either of them plays.
    const integrated = providerVoice.player?.snapshot();
    const { queue } = separateVoice;
    return {
      generation: link.generation,
      outputMode: ctx.settings.outputMode,
      running: true,
      stopping: gate.stopping,
      paused: translationPaused || inputHeld,
      reconnecting: link.lost || handoff.inProgress,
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
}

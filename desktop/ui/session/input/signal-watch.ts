// Warns the seller when one opening of the microphone clips, hisses, stutters, or hears a poor room.
import { CaptureContinuityMeter } from '../../audio/microphone/capture-continuity.ts';
import type { ChunkHealth } from '../../audio/microphone/chunk-health.ts';
import {
  decideInputContinuity,
  InputQualityMonitor,
  LastingTrouble,
  SustainedHealthMonitor,
  type InputQualitySnapshot,
} from '../../audio/microphone/input-quality.ts';
import type { SpeechDecision } from '../../audio/speech-activity/speech-activity-detector.ts';
import { LIVE_NOTICES, soundInterrupted } from '../../messages/live-notices.ts';
import { microphoneLevelPercent } from '../devices/microphone-level.ts';
import { roundTo } from '../events/rounding.ts';
import type { SessionContext } from '../session-context.ts';
import { inputQualityPolicy } from '../session-policy.ts';
import type { SessionEnding } from '../stop/session-ending.ts';
import { qualityFigures } from './input-reports.ts';
import type { InputStopLifecycle } from './input-stop-lifecycle.ts';
import type { SignalFaults } from './signal-faults.ts';

interface Neighbours {
  readonly ctx: SessionContext;
  readonly ending: SessionEnding;
  readonly input: InputStopLifecycle;
  readonly onMicrophoneFault: () => void;
  readonly faults: SignalFaults;
  /**
   * These come from outside, so neither `noteNewStream` nor `restartQuality` resets what they have
   * gathered.
   */
  readonly troubles: Readonly<Record<'clipping' | 'noisy', LastingTrouble>>;
}
type QualityLevel = InputQualitySnapshot['level'];

export class SignalWatch {
  readonly #parts: Neighbours;
  readonly #health = new SustainedHealthMonitor();
  readonly #continuity = new CaptureContinuityMeter();
  readonly #quality = new InputQualityMonitor(inputQualityPolicy.windowChunks, inputQualityPolicy.minimumChunks);
  /**
   * Null again after a healthy chunk, so a warning that comes back is logged once more.
   */
  #lastWarning: 'clipping' | 'noisy' | null = null;
  #lastDiscontinuities = 0;
  /**
   * Null until a level has been reported since the last restart or signal fault. The next ready
   * level then counts as a change, whichever it is.
   */
  #lastLevel: QualityLevel | null = null;

  constructor(parts: Neighbours) {
    this.#parts = parts;
  }

  get quality(): InputQualitySnapshot {
    return this.#quality.snapshot();
  }

  /**
   * The level display follows every chunk, while the log gets a warning only when it differs from
   * the last one.
   */
  checkHealth(chunk: Int16Array): ChunkHealth {
    const { ctx, troubles } = this.#parts;
    const { window, events } = ctx;
    const { health, warning } = this.#health.push(chunk);
    window.showMicrophoneLevel(microphoneLevelPercent(health.rmsDb));
    for (const trouble of ['clipping', 'noisy'] as const)
      if (troubles[trouble].push(health)) window.showWorkbenchMessage(LIVE_NOTICES[trouble], 'error');
    // Silence leaves `#lastWarning` as it was: clipping, silent, clipping is logged once, but
    // clipping, healthy, clipping twice.
    if (warning === 'silent' || warning === this.#lastWarning) return health;
    this.#lastWarning = warning;
    if (!warning) return health;
    events.record('audio.input_health_warning', {
      classification: warning,
      rmsDb: roundTo(health.rmsDb, 1),
      peak: roundTo(health.peak, 3),
      clippingRatio: roundTo(health.clippingRatio, 4),
    });
    return health;
  }

  checkContinuity(nowMs: number): void {
    const { window, events } = this.#parts.ctx;
    const { discontinuities, maxGapMs, capturedAudioMs } = this.#continuity.record(nowMs);
    // The meter keeps a running total, so only a rise is news: after 2 were reported, another 2
    // returns here and a 3 is shown and logged.
    if (discontinuities <= this.#lastDiscontinuities) return;
    this.#lastDiscontinuities = discontinuities;
    window.showWorkbenchMessage(soundInterrupted(maxGapMs), 'error');
    events.record('audio.input_discontinuity', { discontinuities, maxGapMs, capturedAudioMs });
  }

  /** Another stream of the microphone begins a moment after the last one ends. Neither the computer nor the line is to blame. */
  noteNewStream(): void {
    this.#continuity.reset();
    // Must fall back together with the meter. With an old total of 3 left here, the first three
    // gaps of the new stream would go unreported.
    this.#lastDiscontinuities = 0;
  }

  checkQuality(decision: SpeechDecision, health: ChunkHealth, capturedAtMs: number): void {
    const { ctx, ending, faults } = this.#parts;
    const quality = this.#quality.push(decision, health);
    // Before the fault check, because `mayReopen` counts this chunk too. Only a peak of exactly
    // zero is silence; the faintest noise ends it.
    faults.noteChunk(health.peak === 0);
    // Ahead of the return below, since a fault that lasts keeps the same level and still has to be
    // checked with each chunk.
    this.#recoverFromSignalFault(quality, ctx.now() - capturedAtMs);
    if (!quality.ready || quality.level === this.#lastLevel) return;
    const previousLevel = this.#lastLevel;
    this.#lastLevel = quality.level;
    // Once the session is ending, a change of level is still logged, but the seller is shown
    // nothing and a pending fault stays pending.
    if (!ending.begun) this.#showLevel(quality, previousLevel);
    const { failClosedOnHardwareFaultRuntime, environmentalUnsafeRuntimeAction } = inputQualityPolicy;
    ctx.events.record('audio.input_quality_changed', {
      previousLevel,
      level: quality.level,
      ...qualityFigures(quality),
      failClosedOnHardwareFaultRuntime,
      environmentalUnsafeRuntimeAction,
    });
  }

  /** The room is judged only from chunks after the detector's calibration. */
  restartQuality(): void {
    this.#quality.reset();
    this.#lastLevel = null;
  }

  #recoverFromSignalFault(quality: InputQualitySnapshot, lateMs: number): void {
    const { ctx, ending, faults, onMicrophoneFault } = this.#parts;
    const { continuitySignal, reasonCode } = decideInputContinuity(quality);
    const unwanted = ending.begun || !ctx.window.facts().liveRunning;
    // `mayReopen` has to be asked last: in a long silence its first call past the patience limit
    // fixes how many more chunks are heard, and that must not happen while reopening is unwanted.
    // For a signal that is distorted rather than silent, it refuses as long as an earlier fault is
    // pending.
    if (continuitySignal !== 'background-retry' || unwanted || !faults.mayReopen(lateMs)) return;
    onMicrophoneFault();
    // Otherwise a level equal to the one before the fault would pass for no change and go
    // unreported.
    this.#lastLevel = null;
    ctx.window.showMicrophoneStatus('收音异常，直播继续', '检测到持续信号故障；后台继续观察，恢复后自动继续识别');
    ctx.events.record('audio.input_background_retry_requested', { reasonCode });
  }

  #showLevel(
    { level, reasons, sustainedCandidateRejections }: InputQualitySnapshot,
    previous: QualityLevel | null,
  ): void {
    const { window } = this.#parts.ctx;
    if (level === 'good') return this.#showRecovered(previous);
    if (level === 'unsafe') {
      window.showMicrophoneStatus('收音环境波动较大，已降级运行', '会话继续运行；请让麦克风靠近主播并远离持续噪声源');
      return window.showWorkbenchMessage('环境声较强，字幕与译音继续运行；识别准确率可能下降。', 'normal');
    }
    // A single sustained rejection is enough for the advice about voices, even when the reasons do
    // not name it.
    const advice =
      reasons.includes('repeated-speech-rejection') || sustainedCandidateRejections > 0
        ? '检测到人声候选受环境声干扰，但不会自动停场；请把麦克风靠近主播。'
        : '检测到收音基线波动或持续背景声，但不会自动停场；请尽量远离噪声源。';
    window.showMicrophoneStatus('收音环境较差，已降级运行', '会话继续运行；识别准确率可能下降');
    window.showWorkbenchMessage(advice, 'normal');
  }

  #showRecovered(previous: QualityLevel | null): void {
    const { ctx, faults, input } = this.#parts;
    // Asked before the return, because this also clears the pending fault, and with it the bar to
    // reopening for a distorted signal. A first good level with no fault before it is no recovery,
    // so nothing is shown. After a reopening `previous` may be null as well, and then only the
    // remembered fault tells that there was one.
    const hadFault = faults.noteGoodSignal();
    if (!hadFault && previous === null) return;
    ctx.window.showMicrophoneStatus('正在采集', '输入质量已恢复稳定');
    ctx.window.showWorkbenchMessage('收音环境已恢复稳定。', 'normal');
    if (hadFault) ctx.events.record('audio.input_signal_recovered', { inputGeneration: input.generation });
  }
}

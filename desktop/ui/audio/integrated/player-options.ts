// The settings, callbacks and reports of the player of the provider's own voice.
import { systemTimers, type Timers } from '../../../src/shared/timers.ts';
import type { AudioGraph, AudioStage } from '../playback/audio-graph.ts';

export interface IntegratedSentencePlayerConfig {
  readonly audioContext: AudioGraph;
  readonly audioDestination: AudioStage;
  /** In sequential presentation, the waiting audio above which sentences are dropped. */
  readonly subtitleOnlyQueuedAudioMs: number;
  /** Audio goes onto the graph as it arrives. Otherwise each sentence waits until the one before has ended. */
  readonly directPresentation?: boolean;
  /** A sentence's text may still grow while it plays. */
  readonly streamingAudio?: boolean;
  readonly catchupPlayback?: boolean;
  /** The delay before a chunk starts when no other audio is scheduled. */
  readonly startLeadSeconds?: number;
  /** The longest time between two packets of a sentence. The whole may last for minutes: some sellers never pause. */
  readonly sentenceDoneTimeoutMs?: number;
  readonly maxPendingSentencePlans?: number;
  /** How long a finished sentence that needs its final text waits for it. */
  readonly translationGateTimeoutMs?: number;
  /** With false, deadlines are checked only by `tick`. */
  readonly enableInternalWatchdog?: boolean;
  /** A monotonic clock, in milliseconds. */
  readonly now?: () => number;
  readonly timers?: Timers;
}

export type PlayerSettings = Required<IntegratedSentencePlayerConfig>;

const positiveOr = (value: number | undefined, fallback: number) =>
  value !== undefined && Number.isFinite(value) && value > 0 ? value : fallback;

export function completeConfig(config: IntegratedSentencePlayerConfig): PlayerSettings {
  const capacity = positiveOr(config.maxPendingSentencePlans, 20);
  return {
    ...config,
    directPresentation: config.directPresentation ?? false,
    streamingAudio: config.streamingAudio ?? false,
    catchupPlayback: config.catchupPlayback ?? false,
    startLeadSeconds: Math.max(0.005, config.startLeadSeconds ?? 0.025),
    sentenceDoneTimeoutMs: positiveOr(config.sentenceDoneTimeoutMs, 8000),
    maxPendingSentencePlans: Number.isSafeInteger(capacity) ? Math.min(100, capacity) : 20,
    translationGateTimeoutMs: positiveOr(config.translationGateTimeoutMs, 2000),
    enableInternalWatchdog: config.enableInternalWatchdog ?? true,
    now: config.now ?? (() => performance.now()),
    timers: config.timers ?? systemTimers,
  };
}

export interface IntegratedSentenceItem {
  readonly id: string;
  readonly translatedText: string;
  readonly sourceText: string;
  readonly createdAtMs: number;
  /** The connection that the sentence came on; reports carry it as `generation`. */
  readonly diagnosticGeneration?: number;
}

/** The provider's unit of translation that a sentence's audio and texts belong to. */
export interface TextUnit {
  readonly textUnitId?: string;
  readonly translationFinal?: boolean;
}

export interface SentenceTextUpdate extends TextUnit {
  readonly translatedText?: string;
  readonly sourceText?: string;
}

export type StopReason = 'session-stop' | 'session-handoff';

export type TextFault = 'invalid-text-update' | 'cross-unit-text-update';

/** Each of these also cuts the audio that the sentence already has on the graph. */
export type SentenceFault =
  | TextFault
  | 'overlapping-sentence-start'
  | 'provider-done-timeout'
  | 'webaudio-schedule-failed';

export type CancelReason = SentenceFault | StopReason | 'acoustic-input-recovery';

export type DropReason =
  | SentenceFault
  | `${StopReason}-buffered-audio`
  | 'acoustic-recovery-future-sentence'
  | 'empty-packet'
  | 'missing-translation-text'
  | 'orphan-audio-packet'
  | 'orphan-sentence-done'
  | 'provider-done-without-audio'
  | 'sentence-plan-capacity'
  | 'severe-backlog-future-sentence'
  | 'subtitle-only-audio-packet'
  | 'subtitle-only-new-sentence'
  | 'subtitle-publish-failed'
  | 'text-update-after-playback-start'
  | 'translation-safety-blocked'
  | 'translation-safety-boundary-timeout'
  | 'translation-safety-timeout';

export interface SentenceReference {
  readonly itemId: string;
  readonly generation?: number;
}

export interface IntegratedAudioDrop extends Partial<SentenceReference> {
  readonly reason: DropReason;
  readonly chunkCount: number;
  readonly decodedSamples: number;
}

export interface TimeStretchReport extends SentenceReference {
  readonly requestedRate: number;
  readonly sampleRate: number;
  readonly inputSamples: number;
  readonly outputSamples: number;
  readonly processingDurationMs: number;
}

export interface ScheduledAudioReport extends SentenceReference {
  readonly scheduledDurationMs: number;
  readonly scheduledDelayMs: number;
  readonly sampleRate: number;
  readonly decodedSamples: number;
}

/** Both durations are the time that remained until the chunk's end. */
export interface CancelledAudioReport {
  readonly itemId: string;
  readonly remainingDurationMs: number;
  readonly scheduledDurationMs: number;
  readonly reason: CancelReason;
}

export interface SentenceProgress {
  readonly itemId: string;
  readonly responseDone: boolean;
  readonly acousticRecoverySealed: boolean;
  readonly started: boolean;
  readonly scheduleFailed: boolean;
  readonly scheduledChunkCount: number;
  readonly naturallyEndedChunkCount: number;
  readonly cancelledChunkCount: number;
}

/** Both flags are true when the sentence was heard to its end. */
export interface SentenceOutcome extends SentenceProgress {
  readonly playable: boolean;
  readonly naturalPlaybackCompleted: boolean;
}

export interface SevereBacklogReport {
  readonly queuedAudioMs: number;
  readonly thresholdMs: number;
  readonly protectedItemId: string | null;
  readonly droppedSentenceCount: number;
  readonly droppedChunkCount: number;
}

/** Every callback is called synchronously, and may call back into the player. */
export interface IntegratedPlayerCallbacks {
  /** The sentence that is being heard, again when its text changes, and null when it is over. */
  onSubtitle(item: IntegratedSentenceItem | null): void;
  /** Receives the samples that are about to be scheduled, after compression. */
  onBeforeAudioSchedule?(samples: Int16Array, sampleRate: number): void;
  /** Called after each part of a sentence that was played at one raised speed. */
  onTimeStretch?(stretch: TimeStretchReport): void;
  onAudioScheduled?(chunk: ScheduledAudioReport): void;
  /** Called only for the first chunk that the player schedules. */
  onFirstAudioScheduled?(first: { itemId: string; scheduledDelayMs: number; startAtContextTime: number }): void;
  /** A chunk has played to its end. */
  onNodeEnded?(chunk: SentenceReference & { scheduledDurationMs: number }): void;
  onNodeCancelled?(chunk: CancelledAudioReport): void;
  onDrop?(drop: IntegratedAudioDrop): void;
  /** Not called for the sentences that `stop` ends. */
  onSentenceDone?(outcome: SentenceOutcome): void;
  onSevereBacklog?(backlog: SevereBacklogReport): void;
  /** Called once, when subtitle-only mode was requested and the sentence being heard is over. */
  onSubtitleOnlyReady?(): void;
  onError?(message: string): void;
}

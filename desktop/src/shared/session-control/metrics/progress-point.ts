// A sample of how far each stage of the translation pipeline has come. It holds counts, times and states only.
import type { OutputMode } from '../../host/settings.ts';

export const STAGES = [
  'captured',
  'sent',
  'confirmedSpeech',
  'uploadedSpeech',
  'source',
  'translation',
  'providerAudio',
  'scheduled',
  'played',
  'subtitle',
  'subtitleRendered',
] as const;
export type ProgressStage = (typeof STAGES)[number];

/** Each phase after the first three names a stage that has stalled. */
export const PHASES = [
  'idle',
  'flowing',
  'suppressed',
  'provider-output-not-observed',
  'provider-audio-not-observed',
  'playback-scheduling-not-observed',
  'natural-playback-end-not-observed',
  'subtitle-request-not-observed',
  'subtitle-render-not-observed',
] as const;
export type ProgressPhase = (typeof PHASES)[number];

export const PROGRESS_REASONS = ['periodic', 'anomaly', 'recovery'] as const;

export const SOCKET_STATES = ['connecting', 'open', 'closing', 'closed', 'absent'] as const;

export const AUDIO_CONTEXT_STATES = ['running', 'suspended', 'interrupted', 'closed', 'absent'] as const;

export interface StageProgress {
  readonly count: number;
  /** The `elapsedMs` of the last observation; null before the first. */
  readonly lastAtMs: number | null;
}

/** Every number is a whole number from 0 to 1,000,000,000. */
export interface TranslationProgressSnapshot {
  readonly schemaVersion: 1;
  readonly reason: (typeof PROGRESS_REASONS)[number];
  readonly phase: ProgressPhase;
  readonly elapsedMs: number;
  /** When the page's current session object started, on the clock of `elapsedMs`. */
  readonly segmentStartElapsedMs: number;
  /** Of the provider connection; 0 when there is none. */
  readonly generation: number;
  readonly audioContextTimeMs: number;
  readonly pendingItems: number;
  readonly pendingChunks: number;
  readonly scheduledSources: number;
  readonly running: boolean;
  readonly stopping: boolean;
  readonly paused: boolean;
  readonly reconnecting: boolean;
  readonly splitTts: boolean;
  readonly activePlayback: boolean;
  readonly subtitleOnly: boolean;
  readonly outputMode: OutputMode;
  readonly socketState: (typeof SOCKET_STATES)[number];
  readonly audioContextState: (typeof AUDIO_CONTEXT_STATES)[number];
  readonly stages: Readonly<Record<ProgressStage, StageProgress>>;
  readonly automaticAction: 'none';
  readonly evidenceClass: 'local_boundaries_not_device_observed';
  readonly rawTextPersisted: false;
  readonly rawAudioPersisted: false;
}

export interface TranslationProgressPoint extends TranslationProgressSnapshot {
  /** When the host accepted it. */
  readonly observedAt: string;
}

export interface TranslationProgressTimeline {
  /** Oldest first. */
  readonly history: readonly TranslationProgressPoint[];
  /** Kept even after it has left the history. */
  readonly firstAnomaly: TranslationProgressPoint | null;
}

// The settings, callbacks and reports of the separate-voice player.
import type { Timers } from '../../../src/shared/timers.ts';
import type { AudioGraph, AudioStage } from '../playback/audio-graph.ts';
import type { TtsVoiceConfig } from '../realtime-tts/protocol.ts';
import type { TtsStatus } from '../realtime-tts/session-options.ts';
import type { SpeechItem } from '../speech-core/speech-item.ts';
import type { SocketFactory } from '../text-socket.ts';
import type { LocalTimeStretch, PlaybackBoundaryDecision, TimeStretchMetric } from './catch-up.ts';

export interface SplitTtsPlayerConfig extends Partial<TtsVoiceConfig> {
  /** How many sentences may wait in the queue; as many again may wait for a place in it. */
  readonly maxPendingItems?: number;
  readonly maxCuesPerBatch?: number;
  /** Only for a graph that the player makes itself. */
  readonly outputDeviceId?: string;
  readonly volume?: number;
  /** Without one the player makes its own, and closes it when it stops. */
  readonly audioContext?: AudioGraph;
  readonly audioDestination?: AudioStage;
  readonly localTimeStretch?: LocalTimeStretch;
  /** An opening that the server speaks by itself, before anything else. */
  readonly serverOpeningText?: { readonly text: string; readonly textSha256: string };
  readonly createAudioContext?: () => AudioGraph;
  readonly socketFactory?: SocketFactory;
  /** A monotonic clock, in milliseconds. */
  readonly now?: () => number;
  readonly timers?: Timers;
}

/** One subtitle and its speech. A sentence is a batch of them. */
export interface SpokenCue {
  readonly text: string;
  readonly sourceText?: string;
  /** Since when it waits to be heard, if not just since now. */
  readonly releasedAtMs?: number;
}

/** A cue that will not be heard, handed back to be shown without a voice. */
export interface SubtitleFallbackCue extends SpokenCue {
  readonly sourceText: string;
  readonly structuralKey?: string;
  /** The service has refused this very text. */
  readonly refused?: boolean;
}

/** `pendingItems` and `droppedItems` count sentences, not cues. */
export interface SplitTtsSnapshot {
  readonly pendingItems: number;
  readonly queuedAudioMs: number;
  readonly oldestPendingAgeMs: number;
  readonly droppedItems: number;
  readonly currentText: string;
  readonly activePlayback: boolean;
  readonly scheduledSourceCount: number;
  readonly pendingChunkCount: number;
  readonly protectedParentBatches: number;
  readonly subtitleOnlyReady: boolean;
}

export interface SevereBacklog {
  readonly queuedAudioMs: number;
  readonly oldestPendingAgeMs: number;
  readonly reason: 'severe_backlog_before_synthesis';
  readonly protectedParentBatches: number;
  readonly droppedParentBatches: 0;
  readonly subtitleOnlyReady: false;
}

/** Every callback is called synchronously, and may call back into the player. */
export interface SplitTtsCallbacks {
  /** When a cue's voice starts or its source text arrives late; with "" and null when the voice ends. */
  onSubtitle(text: string, item: SpeechItem | null): void;
  onSnapshot?(snapshot: SplitTtsSnapshot): void;
  /** Called only for the player's first audio. The latency counts from the admission of the cue. */
  onFirstAudio?(latencyMs: number): void;
  onFirstWebAudioScheduled?(first: { scheduledDelayMs: number; startAtContextTime: number }): void;
  onPlaybackUnderflow?(underflow: { itemId: string; underflowMs: number }): void;
  /** Receives the samples that are about to be scheduled, after compression. */
  onAudioChunk?(samples: Int16Array, sampleRate: number): void;
  onProviderAudioReceived?(): void;
  onAudioScheduled?(chunk: { scheduledDelayMs: number; scheduledDurationMs: number }): void;
  /** A chunk has played to its end. */
  onNodeEnded?(): void;
  onPlaybackSourceCount?(count: number): void;
  onPlaybackBoundaryDecision?(decision: PlaybackBoundaryDecision): void;
  onTimeStretchApplied?(metric: TimeStretchMetric): void;
  onTimeStretchLifecycle?(
    phase: 'scheduled' | 'transformed' | 'completed' | 'cancelled',
    metric: TimeStretchMetric,
  ): void;
  /** A sentence was deferred or refused. */
  onQueueOverflow?(queue: { pendingItems: number; maxPendingItems: number }): void;
  /** Called once each time the backlog becomes severe. Despite the name, nothing is rejected. */
  onSevereBacklogRejected?(backlog: SevereBacklog): void;
  /**
   * Cues that will not be spoken: their synthesis was interrupted, or the audio graph refused their audio. They still
   * have their place among the unplayed cues, and the owner may take all of those instead.
   */
  onSubtitleFallback?(cues: SubtitleFallbackCue[], reason: string): void;
  /** The cue that is being heard ends early, unless the owner takes it back with the unplayed ones. */
  onCutShort?(): void;
  onStatus?(status: TtsStatus): void;
  onError?(message: string): void;
}

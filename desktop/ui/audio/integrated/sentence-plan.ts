// One sentence of the provider from its announcement to its last sound: its texts, its audio and how far it has come.
import type { ScheduledChunk } from '../playback/pcm-playback.ts';
import type { PitchPreservingTimeCompressor, SilenceRunCompressor } from '../playback/time-compression.ts';
import type {
  IntegratedSentenceItem,
  SentenceOutcome,
  SentenceProgress,
  SentenceReference,
  TextUnit,
} from './player-options.ts';
import type { Watchdog } from './watchdog.ts';

export interface PcmChunk {
  readonly samples: Int16Array;
  readonly sampleRate: number;
}

export const unitIdOf = ({ textUnitId }: TextUnit) => textUnitId?.trim() || null;

export function pendingAudioMs(plans: Iterable<IntegratedSentencePlan>): number {
  const chunks = [...plans].flatMap((plan) => plan.pendingChunks);
  return chunks.reduce((total, { samples, sampleRate }) => total + (samples.length * 1000) / sampleRate, 0);
}

export class IntegratedSentencePlan {
  item: IntegratedSentenceItem;
  textUnitId: string | null;
  /** Implies a unit id and a translated text. */
  translationFinal: boolean;
  subtitleFrozen = false;

  readonly pendingChunks: PcmChunk[] = [];
  /** On the graph, and neither ended nor cancelled. */
  readonly sources = new Set<ScheduledChunk>();
  compressor: PitchPreservingTimeCompressor | null = null;
  silence: { readonly compressor: SilenceRunCompressor; readonly sampleRate: number } | null = null;
  /** In seconds of the graph's clock. */
  lastScheduledEndAt: number | null = null;
  scheduledChunkCount = 0;
  naturallyEndedChunkCount = 0;
  cancelledChunkCount = 0;

  responseDone = false;
  acousticRecoverySealed = false;
  timedOut = false;
  completed = false;
  /** No further audio of it is scheduled. What it has on the graph may still play. */
  audioAborted = false;
  scheduleFailed = false;
  backlogDropped = false;
  translationSafetyRejected = false;

  readonly watchdog: Watchdog;
  translationGate: Watchdog | null = null;

  constructor(item: IntegratedSentenceItem, unit: TextUnit, watchdog: Watchdog) {
    this.item = { ...item, translatedText: item.translatedText.trim(), sourceText: item.sourceText.trim() };
    this.textUnitId = unitIdOf(unit);
    this.translationFinal = Boolean(unit.translationFinal && this.textUnitId && this.item.translatedText);
    this.watchdog = watchdog;
  }

  get started(): boolean {
    return this.scheduledChunkCount > 0;
  }

  /** More of its audio may be scheduled. */
  get isLive(): boolean {
    return !this.completed && !this.audioAborted;
  }

  /** No more packets will come. */
  get isClosed(): boolean {
    return this.responseDone || this.acousticRecoverySealed;
  }

  get isPlayedOut(): boolean {
    return this.isClosed && this.sources.size === 0 && this.pendingChunks.length === 0 && !this.compressor;
  }

  get reference(): SentenceReference {
    const { id, diagnosticGeneration: generation } = this.item;
    return { itemId: id, ...(generation !== undefined && { generation }) };
  }

  /** Gives the chunks that now never play. */
  abort(): PcmChunk[] {
    this.audioAborted = true;
    this.compressor = this.silence = null;
    return this.pendingChunks.splice(0);
  }

  closeTranslationGate(): void {
    this.translationGate?.clear();
    this.translationGate = null;
  }

  clearTimers(): void {
    this.watchdog.clear();
    this.closeTranslationGate();
  }

  outcome(): SentenceOutcome {
    // Whatever cuts a sentence short also aborts it.
    const playable = this.started && !this.audioAborted;
    return { ...this.#progress(), playable, naturalPlaybackCompleted: playable };
  }

  snapshot() {
    return {
      ...this.#progress(),
      textUnitId: this.textUnitId,
      translationFinal: this.translationFinal,
      subtitleFrozen: this.subtitleFrozen,
      audioAborted: this.audioAborted,
      timedOut: this.timedOut,
      pendingChunkCount: this.pendingChunks.length,
      scheduledSourceCount: this.sources.size,
    };
  }

  #progress(): SentenceProgress {
    return {
      itemId: this.item.id,
      responseDone: this.responseDone,
      acousticRecoverySealed: this.acousticRecoverySealed,
      started: this.started,
      scheduleFailed: this.scheduleFailed,
      scheduledChunkCount: this.scheduledChunkCount,
      naturallyEndedChunkCount: this.naturallyEndedChunkCount,
      cancelledChunkCount: this.cancelledChunkCount,
    };
  }
}

// One sentence of the provider, from its announcement to its last sound: its texts, its audio and its progress.
import type {
  IntegratedSentenceItem,
  SentenceOutcome,
  SentenceProgress,
  SentenceReference,
  SentenceTextUpdate,
  TextUnit,
} from './player-options.ts';
import { SentenceText } from './sentence-text.ts';
import { SentenceTrack, type PcmChunk } from './sentence-track.ts';
import type { Watchdog } from './watchdog.ts';

/** Once set, no flag is cleared again. */
const INITIAL_FLAGS = {
  responseDone: false,
  acousticRecoverySealed: false,
  timedOut: false,
  completed: false,
  /** No further audio is scheduled. Chunks that are already on the graph may still play. */
  audioAborted: false,
  scheduleFailed: false,
  backlogDropped: false,
  translationSafetyRejected: false,
};

export function pendingAudioMs(plans: Iterable<IntegratedSentencePlan>): number {
  const chunks = [...plans].flatMap((plan) => plan.track.pending);
  return chunks.reduce((total, { samples, sampleRate }) => total + (samples.length * 1000) / sampleRate, 0);
}

export class IntegratedSentencePlan {
  readonly id: string;
  readonly text: SentenceText;
  readonly track = new SentenceTrack();
  readonly watchdog: Watchdog;
  /** Limits how long the sentence waits for its final text. */
  #translationGate: Watchdog | null = null;
  readonly #flags = { ...INITIAL_FLAGS };

  constructor(item: IntegratedSentenceItem, unit: TextUnit, watchdog: Watchdog) {
    this.id = item.id;
    this.text = new SentenceText(item, unit);
    this.watchdog = watchdog;
  }

  get flags(): Readonly<typeof INITIAL_FLAGS> {
    return this.#flags;
  }

  get started(): boolean {
    return this.track.lastScheduledEndAt !== null;
  }

  get hasPendingAudio(): boolean {
    return this.track.pending.length > 0;
  }

  /** More of its audio may be scheduled. */
  get isLive(): boolean {
    return !this.#flags.completed && !this.#flags.audioAborted;
  }

  /** No more packets will come. */
  get isClosed(): boolean {
    return this.#flags.responseDone || this.#flags.acousticRecoverySealed;
  }

  get isPlayedOut(): boolean {
    return this.isClosed && this.track.isEmpty;
  }

  get reference(): SentenceReference {
    const generation = this.text.item.diagnosticGeneration;
    return { itemId: this.id, ...(generation !== undefined && { generation }) };
  }

  /** Returns false when the update is refused. */
  updateText(update: SentenceTextUpdate): boolean {
    const accepted = this.text.update(update);
    if (this.text.isFinal) this.#closeTranslationGate();
    return accepted;
  }

  /** The provider has sent the whole sentence. */
  finishResponse(): void {
    this.#flags.responseDone = true;
    this.watchdog.clear();
  }

  /** The connection is lost, so the sentence ends with the audio that has arrived. */
  seal(): void {
    this.#flags.acousticRecoverySealed = true;
  }

  /** Stops the scheduling of its audio, and returns the chunks that will now never play. */
  abort(): PcmChunk[] {
    this.#flags.audioAborted = true;
    return this.track.discardUnscheduled();
  }

  /** Aborts it because the provider did not finish it in time. Returns the chunks that will now never play. */
  timeOut(): PcmChunk[] {
    this.#flags.timedOut = true;
    return this.abort();
  }

  markScheduleFailed(): void {
    this.#flags.scheduleFailed = this.#flags.audioAborted = true;
  }

  markBacklogDropped(): void {
    this.#flags.backlogDropped = true;
  }

  markTranslationRejected(): void {
    this.#flags.translationSafetyRejected = true;
  }

  complete(): void {
    this.#flags.completed = true;
    this.clearTimers();
  }

  /** Does nothing when the gate is open already. */
  openTranslationGate(createWatchdog: () => Watchdog): void {
    this.#translationGate ??= createWatchdog();
  }

  hasTranslationGateExpired(now: number): boolean {
    return this.#translationGate?.hasExpired(now) ?? false;
  }

  clearTimers(): void {
    this.watchdog.clear();
    this.#closeTranslationGate();
  }

  outcome(): SentenceOutcome {
    // Everything that cuts a sentence short also aborts it, so this one flag is enough.
    const playable = this.started && !this.#flags.audioAborted;
    return { ...this.#progress(), playable, naturalPlaybackCompleted: playable };
  }

  snapshot() {
    return {
      ...this.#progress(),
      textUnitId: this.text.unitId,
      translationFinal: this.text.isFinal,
      subtitleFrozen: this.text.isFrozen,
      audioAborted: this.#flags.audioAborted,
      timedOut: this.#flags.timedOut,
      pendingChunkCount: this.track.pending.length,
      scheduledSourceCount: this.track.sources.size,
    };
  }

  #closeTranslationGate(): void {
    this.#translationGate?.clear();
    this.#translationGate = null;
  }

  #progress(): SentenceProgress {
    const { responseDone, acousticRecoverySealed, scheduleFailed } = this.#flags;
    const { id: itemId, started, track } = this;
    return { itemId, responseDone, acousticRecoverySealed, started, scheduleFailed, ...track.counts };
  }
}

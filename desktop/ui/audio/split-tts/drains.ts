// The operations that drop the player's pending work. Each lets the audio that is being heard play to its end.
import type { Timer, Timers } from '../../../src/shared/timers.ts';
import { DRAIN_GRACE_MS } from '../playback/pcm-playback.ts';
import { batchesOf, type Cue, type ParentBatch } from './cue-ledger.ts';
import type { SubtitleFallbackCue } from './player-options.ts';
import type { VoicePipeline } from './voice-pipeline.ts';

/**
 * The one reason that every step of `playReceivedAudio` passes on.
 */
const WALLET_REASON = 'wallet_insufficient';

export class Drains {
  readonly #pipeline: VoicePipeline;
  readonly #timers: Timers;
  /**
   * Running total of dropped sentences, fed only through `#count`.
   */
  #droppedBatches = 0;
  #subtitleOnlyRequested = false;
  /**
   * Set by the first `playReceivedAudio` and never reset, so later calls share its promise.
   */
  #receivedAudioDrain: PromiseWithResolvers<void> | null = null;
  /**
   * Set last in `playReceivedAudio`. Until then `settleIfPlayedOut` does nothing, even if the
   * drops empty the line.
   */
  #drainTimer: Timer | null = null;

  constructor(pipeline: VoicePipeline, timers: Timers) {
    this.#pipeline = pipeline;
    this.#timers = timers;
  }

  get droppedParentBatches(): number {
    return this.#droppedBatches;
  }

  /**
   * Needs all three: the mode was requested, no sentence is active, and no protected one remains.
   */
  get isSubtitleOnlyReady(): boolean {
    return this.#subtitleOnlyRequested && !this.#isSpeaking() && this.#pipeline.ledger.protectedBatchCount === 0;
  }

  /**
   * Waiters are refused either way. With `discardDeferred` false the deferred sentences stay and
   * the result is 0.
   */
  cancelAdmissions(discardDeferred: boolean): number {
    const { admission } = this.#pipeline;
    admission.refuseWaiters();
    return discardDeferred ? this.#count(admission.discardDeferred()) : 0;
  }

  cancelBySource(structuralKey: string, reason: string) {
    const { admission, ledger } = this.#pipeline;
    // An empty key matches nothing, so sentences without a real key are not cancelled together.
    const isOfSource = (sentence: { structuralKey?: string }) =>
      structuralKey !== '' && sentence.structuralKey === structuralKey;
    const cues = ledger.cues.filter((cue) => isOfSource(cue.batch));
    // The visible sentence is spared whole. If a source has three cues and two belong to that
    // sentence, one is dropped and 1 < 3 makes `currentProtected` true.
    const unheard = cues.filter((cue) => cue.batch !== ledger.visibleBatch);
    const droppedParentBatches = this.#count(admission.discardDeferred(isOfSource)) + this.#drop(unheard, reason);
    return { droppedParentBatches, currentProtected: unheard.length < cues.length };
  }

  /** They come again, so they do not count as dropped. */
  withdraw(structuralKeys: readonly string[]): void {
    const { admission, ledger, line } = this.#pipeline;
    const isWithdrawn = ({ structuralKey }: { structuralKey?: string }) =>
      structuralKey !== undefined && structuralKeys.includes(structuralKey);
    admission.discardDeferred(isWithdrawn);
    for (const cue of ledger.cues) if (isWithdrawn(cue.batch)) this.#pipeline.dropCue(cue.id, 'connection_lost');
    // The visible sentence has no exemption above. If the playing cue went, this starts the next
    // plan; otherwise the call does nothing.
    line.startNext();
  }

  /** Keeps only the sentence that is being heard. New ones are still accepted. */
  flush(reason: string) {
    const { admission, ledger } = this.#pipeline;
    // Must precede `#dropUnprotected`, which picks its cues by this protection.
    ledger.protectOnlyVisibleBatch();
    const droppedParentBatches = this.cancelAdmissions(true) + this.#dropUnprotected(reason);
    const protectedParentBatches = ledger.protectedBatchCount;
    return {
      droppedParentBatches,
      currentProtected: protectedParentBatches > 0,
      protectedParentBatches,
      acceptingSpeech: admission.accepting,
    };
  }

  /** For an empty wallet: requests no more speech, and plays only what has arrived of the sentence being heard. */
  playReceivedAudio(onOverdue: () => void): Promise<void> {
    // A repeated call gets the same promise, and its `onOverdue` is ignored.
    if (this.#receivedAudioDrain) return this.#receivedAudioDrain.promise;
    const pipeline = this.#pipeline;
    this.#receivedAudioDrain = Promise.withResolvers();
    pipeline.admission.close();
    this.flush(WALLET_REASON);
    // `flush` spares the visible sentence whole, so its cues that are still queued have to go
    // separately.
    for (const { id } of pipeline.ledger.inState('queued')) pipeline.dropCue(id, WALLET_REASON);
    pipeline.pump.cutShort(WALLET_REASON);
    pipeline.abortClient(WALLET_REASON);
    // Measured after the drops, so it covers only audio that will play: 3000 ms left gives 3000
    // plus the grace. When the timer fires, only `onOverdue` is called; the promise stays open.
    this.#drainTimer = this.#timers.setTimer(onOverdue, pipeline.line.queuedAudioMs + DRAIN_GRACE_MS);
    return this.#receivedAudioDrain.promise;
  }

  /**
   * Has an effect only once the drain timer is set and the line holds no plans. Resolving again
   * changes nothing.
   */
  settleIfPlayedOut(): void {
    if (!this.#drainTimer || !this.#pipeline.line.isEmpty) return;
    this.#timers.clearTimer(this.#drainTimer);
    this.#receivedAudioDrain?.resolve();
  }

  /**
   * For a voice that has failed: removes every cue whose voice the audience will not hear to its end, and returns them
   * as subtitles.
   */
  takeUnplayed(reason: string): SubtitleFallbackCue[] {
    const { admission, client, ledger, pump } = this.#pipeline;
    // A playing cue that the pump is still working on has no complete voice, so it counts as
    // unplayed too.
    const arrived = ledger.playing === pump.currentCue ? undefined : ledger.playing;
    const unplayed = ledger.cues.filter((cue) => cue !== arrived);
    // Built before the drops below, while the ledger still holds the cues. Their creation time
    // goes along, so their wait is not counted afresh.
    const taken = unplayed.map((cue) => ({
      ...ledger.asFallback(cue),
      releasedAtMs: cue.createdAtMs,
      refused: cue.id === client?.refusedRequestId,
    }));
    // The deferred cues must be read before `cancelAdmissions` discards them.
    const subtitles = [...taken, ...admission.deferredCues];
    admission.close();
    this.cancelAdmissions(true);
    for (const { id } of unplayed) this.#pipeline.dropCue(id, reason);
    pump.cutShort(reason);
    return subtitles;
  }

  /**
   * Protects the active sentences first, then drops the rest. `currentProtected` is false if the
   * mode is ready at once.
   */
  subtitleOnlyAfterCurrent(reason: string) {
    this.#requestSubtitleOnly(this.#pipeline.activeBatches);
    const droppedItems = this.cancelAdmissions(true) + this.#dropUnprotected(reason);
    return { droppedItems, currentProtected: !this.isSubtitleOnlyReady };
  }

  /**
   * Protects each sentence that has a cue in the ledger and drops none itself, so the mode becomes
   * ready only after those are done.
   */
  subtitleOnlyAfterExistingQueue() {
    const liveBatches = batchesOf(this.#pipeline.ledger.cues);
    this.#requestSubtitleOnly(liveBatches);
    return { preservedPendingItems: liveBatches.size, currentProtected: this.#isSpeaking() };
  }

  #requestSubtitleOnly(keptBatches: Set<ParentBatch>): void {
    this.#pipeline.admission.close();
    this.#subtitleOnlyRequested = true;
    this.#pipeline.ledger.protect(keptBatches);
  }

  #isSpeaking(): boolean {
    return this.#pipeline.activeBatches.size > 0;
  }

  #dropUnprotected(reason: string): number {
    return this.#drop(this.#pipeline.ledger.unprotectedCues, reason);
  }

  /** Callers always pass all remaining cues of a sentence, so no sentence is counted twice. */
  #drop(cues: readonly Cue[], reason: string): number {
    for (const { id } of cues) this.#pipeline.dropCue(id, reason);
    return this.#count(batchesOf(cues).size);
  }

  /**
   * Returns its argument, so callers can tally and add up in one expression.
   */
  #count(droppedBatches: number): number {
    this.#droppedBatches += droppedBatches;
    return droppedBatches;
  }
}

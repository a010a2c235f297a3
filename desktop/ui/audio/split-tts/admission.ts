// Admits sentences to the speech queue in the order of their arrival: first those that were deferred,
// then those whose callers wait, then new ones.
import { BoundedMap } from '../../../src/shared/bounded.ts';
import { errorMessage } from '../../../src/shared/errors.ts';
import { collapseWhitespace } from '../../../src/shared/text.ts';
import type { Notify } from '../playback/guarded-callbacks.ts';
import type { SpeechItem } from '../speech-core/speech-item.ts';
import { fallbackCue, type CueLedger } from './cue-ledger.ts';
import type { SplitTtsCallbacks, SpokenCue, SubtitleFallbackCue } from './player-options.ts';

export interface CuedSentence {
  readonly cues: readonly SpokenCue[];
  readonly structuralKey?: string;
}

/** The queued items; an empty list when the sentence was deferred; null when it was refused. */
export type AdmissionResult = SpeechItem[] | null;

interface AdmissionOptions {
  readonly ledger: CueLedger;
  readonly maxPendingItems: number;
  readonly maxCuesPerBatch: number;
  readonly pendingBatches: () => number;
  readonly notify: Notify<SplitTtsCallbacks>;
}

export class Admission {
  readonly #options: AdmissionOptions;
  readonly #sourceTexts = new BoundedMap<string, string>(128);
  #deferred: CuedSentence[] = [];
  readonly #waiters: { resume(): void; refuse(): void }[] = [];
  #accepting = true;

  constructor(options: AdmissionOptions) {
    this.#options = options;
  }

  get accepting(): boolean {
    return this.#accepting;
  }

  get deferredCues(): SubtitleFallbackCue[] {
    return this.#deferred.flatMap(({ cues, structuralKey }) => cues.map((cue) => fallbackCue(cue, structuralKey)));
  }

  offer(offered: CuedSentence): AdmissionResult {
    const { maxPendingItems, maxCuesPerBatch, pendingBatches, notify } = this.#options;
    const sentence = this.#normalized(offered);
    const { cues } = sentence;
    if (!this.#accepting || cues.length === 0 || cues.some((cue) => !cue.text)) return null;
    const fits = cues.length <= maxCuesPerBatch;
    if (fits && this.#deferred.length === 0 && this.#queueHasRoom()) return this.#admit(sentence);
    const isDeferred = fits && this.#canDefer();
    if (isDeferred) this.#deferred.push(sentence);
    notify('onQueueOverflow', { pendingItems: pendingBatches(), maxPendingItems });
    return isDeferred ? [] : null;
  }

  /** For one that was admitted before, by a player that is lost. That one may have held more than can wait here. */
  readmit(sentence: CuedSentence): void {
    this.#deferred.push(this.#normalized(sentence));
  }

  /** Settles in a later `admitNext`, when the sentence can be queued or deferred. */
  async offerWhenPossible(sentence: CuedSentence, stillValid: () => boolean): Promise<AdmissionResult> {
    if (!this.#accepting || sentence.cues.length === 0 || !stillValid()) return null;
    return new Promise((resolve) => {
      this.#waiters.push({
        // The offer is made at once, so that no newer sentence takes the place before the caller has woken up.
        resume: () => resolve(Promise.try(() => (stillValid() ? this.offer(sentence) : null))),
        refuse: () => resolve(null),
      });
    });
  }

  /** Moves the next deferred or waiting sentence forward. Returns false when none can move. */
  admitNext(): boolean {
    if (!this.#accepting) return false;
    if (this.#deferred.length > 0 && this.#queueHasRoom()) this.#admit(this.#deferred.shift()!);
    else if (this.#waiters.length > 0 && this.#canDefer()) this.#waiters.shift()!.resume();
    else return false;
    return true;
  }

  bindSourceText(structuralKey: string, sourceText: string): void {
    this.#sourceTexts.set(structuralKey, sourceText);
    this.#deferred = this.#deferred.map((sentence) => this.#normalized(sentence));
  }

  /** Returns the number of discarded sentences. */
  discardDeferred(isUnwanted: (sentence: CuedSentence) => boolean = () => true): number {
    const before = this.#deferred.length;
    this.#deferred = this.#deferred.filter((sentence) => !isUnwanted(sentence));
    return before - this.#deferred.length;
  }

  refuseWaiters(): void {
    for (const waiter of this.#waiters.splice(0)) waiter.refuse();
  }

  /** Refuses all waiting and future sentences. It cannot be opened again. */
  close(): void {
    this.#accepting = false;
    this.refuseWaiters();
  }

  #queueHasRoom(): boolean {
    return this.#options.pendingBatches() < this.#options.maxPendingItems;
  }

  #canDefer(): boolean {
    return this.#deferred.length < this.#options.maxPendingItems;
  }

  #normalized({ cues, structuralKey }: CuedSentence): CuedSentence {
    const knownSource = this.#sourceTexts.get(structuralKey ?? '') ?? '';
    const normalize = ({ text, sourceText = '', releasedAtMs }: SpokenCue) => ({
      text: collapseWhitespace(text),
      sourceText: collapseWhitespace(sourceText) || knownSource,
      releasedAtMs,
    });
    return { cues: cues.map(normalize), structuralKey };
  }

  #admit({ cues, structuralKey }: CuedSentence): AdmissionResult {
    try {
      return this.#options.ledger.add(cues, structuralKey);
    } catch (error) {
      this.#options.notify('onError', errorMessage(error) || '短字幕批次入队失败');
      return null;
    }
  }
}

// The player's unfinished cues in the order of their admission, each with the sentence that it belongs to.
import type { SpeechItem, SpeechItemState } from '../speech-core/speech-item.ts';
import { SynchronizedSpeechQueue } from '../speech-core/speech-queue.ts';
import type { SpokenCue, SubtitleFallbackCue } from './player-options.ts';

/** One sentence. It lives as long as one of its cues does. */
export interface ParentBatch {
  /** Names the source sentence that it translates. */
  readonly structuralKey?: string;
}

export interface Cue {
  readonly id: string;
  readonly text: string;
  readonly createdAtMs: number;
  readonly batch: ParentBatch;
}

interface CueLedgerOptions {
  readonly capacity: number;
  readonly now: () => number;
  readonly onSubtitleChange: (item: SpeechItem | null) => void;
}

export const batchesOf = (cues: readonly (Cue | undefined)[]) => new Set(cues.flatMap((cue) => cue?.batch ?? []));

export function fallbackCue({ sourceText = '', ...cue }: SpokenCue, structuralKey?: string): SubtitleFallbackCue {
  return { ...cue, sourceText, ...(structuralKey && { structuralKey }) };
}

export class CueLedger {
  readonly #queue: SynchronizedSpeechQueue;
  readonly #cues = new Map<string, Cue>();
  #visibleBatch: ParentBatch | undefined;
  /** These sentences are kept when a backlog is dropped. */
  #protectedBatches = new WeakSet<ParentBatch>();

  constructor({ capacity, now, onSubtitleChange }: CueLedgerOptions) {
    this.#queue = new SynchronizedSpeechQueue({ provider: 'qwen', maxPendingItems: capacity, now, onSubtitleChange });
  }

  /** Returns a copy, so that cues may be ended during a loop over it. */
  get cues(): Cue[] {
    return [...this.#cues.values()];
  }

  get playing(): Cue | undefined {
    return this.#cues.get(this.#queue.getSnapshot().activeItemId);
  }

  /** The sentence that the audience hears or heard last, also during the pause between two of its cues. */
  get visibleBatch(): ParentBatch | undefined {
    return this.#visibleBatch;
  }

  get protectedBatchCount(): number {
    return batchesOf(this.cues.filter((cue) => this.#protectedBatches.has(cue.batch))).size;
  }

  get unprotectedCues(): Cue[] {
    return this.cues.filter((cue) => !this.#protectedBatches.has(cue.batch));
  }

  has(id: string): boolean {
    return this.#cues.has(id);
  }

  find(id: string): Cue | undefined {
    return this.#cues.get(id);
  }

  inState(state: SpeechItemState): Cue[] {
    return this.cues.filter((cue) => this.#item(cue).state === state);
  }

  asFallback(cue: Cue): SubtitleFallbackCue {
    return fallbackCue({ text: cue.text, sourceText: this.#item(cue).sourceText }, cue.batch.structuralKey);
  }

  add(cues: readonly SpokenCue[], structuralKey?: string): SpeechItem[] {
    const items = this.#queue.enqueueBatch(cues.map(({ text, sourceText }) => ({ translatedText: text, sourceText })));
    const batch: ParentBatch = { structuralKey };
    for (const [index, { id, translatedText, createdAtMs }] of items.entries()) {
      const { releasedAtMs = createdAtMs } = cues[index]!;
      this.#cues.set(id, { id, text: translatedText, createdAtMs: releasedAtMs, batch });
    }
    return items;
  }

  bindSourceText(structuralKey: string, sourceText: string): void {
    for (const cue of this.#cues.values()) {
      if (cue.batch.structuralKey !== structuralKey || this.#item(cue).sourceText) continue;
      this.#queue.setSourceText(cue.id, sourceText);
    }
  }

  protect(batches: Iterable<ParentBatch>): void {
    for (const batch of batches) this.#protectedBatches.add(batch);
  }

  protectOnlyVisibleBatch(): void {
    this.#protectedBatches = new WeakSet(this.#visibleBatch && [this.#visibleBatch]);
  }

  /** Takes the oldest queued cue. There must be one. */
  startSynthesis(): Cue {
    return this.#cues.get(this.#queue.dequeueForSynthesis()!.id)!;
  }

  markReady(id: string): void {
    this.#queue.markReady(id);
  }

  startPlayback(id: string): void {
    this.#visibleBatch = this.#cues.get(id)!.batch;
    this.#queue.startPlayback(id);
  }

  finish(id: string): void {
    this.#end(id, () => this.#queue.finishPlayback(id));
  }

  fail(id: string, message: string): void {
    this.#end(id, () => this.#queue.fail(id, message));
  }

  /** A cue that is already heard cannot be dropped: it fails. */
  drop(id: string, reason: string): void {
    if (id === this.playing?.id) this.fail(id, reason);
    else this.#end(id, () => this.#queue.drop(id, reason));
  }

  clear(reason: string): void {
    this.#cues.clear();
    this.#queue.clear(reason);
  }

  /** The cue is gone before its subtitle is cleared, because that callback may call the player. */
  #end(id: string, endItem: () => void): void {
    if (!this.#cues.delete(id)) return;
    endItem();
    this.#queue.forget(id);
  }

  #item(cue: Cue): SpeechItem {
    return this.#queue.getItem(cue.id)!;
  }
}

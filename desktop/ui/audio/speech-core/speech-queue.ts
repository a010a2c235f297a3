// A bounded queue of speech items, at most one of them playing, that says which subtitle belongs to the audio.
import {
  createSpeechItem,
  isFinalSpeechItem,
  transitionSpeechItem,
  type SpeechItem,
  type SpeechItemState,
  type SpeechItemText,
} from './speech-item.ts';

/**
 * A plain copy of the queue's figures at one moment; it does not follow later changes.
 */
export interface SpeechQueueSnapshot {
  readonly pendingItems: number;
  readonly droppedItems: number;
  readonly activeItemId: string;
  readonly activeText: string;
  /**
   * Measured from the creation of the oldest waiting item. It is 0 when nothing waits, and not
   * negative even if the clock is set back.
   */
  readonly oldestPendingAgeMs: number;
}

/** An error that a callback throws reaches the caller of the queue's method. */
export interface SpeechQueueOptions {
  readonly provider: string;
  readonly maxPendingItems?: number;
  readonly now?: () => number;
  readonly idFactory?: () => string;
  /**
   * Gets null when the playing item ends, and also on `clear` when nothing was playing.
   */
  readonly onSubtitleChange?: (item: SpeechItem | null) => void;
  readonly onSnapshot?: (snapshot: SpeechQueueSnapshot) => void;
}

/**
 * An id stays in `#pendingIds` from `#append` until its first `#move`, but its item stays in
 * `#items` after it has ended, until `forget` is called. `#activeId` is '' while nothing plays.
 * Methods change the state first, then announce the subtitle, then the snapshot.
 */
export class SynchronizedSpeechQueue {
  readonly #options: SpeechQueueOptions;
  readonly #capacity: number;
  readonly #now: () => number;
  readonly #items = new Map<string, SpeechItem>();
  /** Waiting for synthesis, oldest first. */
  #pendingIds: string[] = [];
  #activeId = '';
  #droppedItems = 0;

  constructor(options: SpeechQueueOptions) {
    this.#options = options;
    this.#capacity = options.maxPendingItems ?? 4;
    this.#now = options.now ?? Date.now;
  }

  /** A full queue drops its oldest waiting item. */
  enqueue(translatedText: string, sourceText = ''): SpeechItem {
    // The item is made before a place is freed for it, so an error here costs no waiting item.
    const item = this.#create({ id: this.#options.idFactory?.(), sourceText, translatedText });
    const [oldest] = this.#pendingIds;
    // One drop is enough because one item is added: with 4 of 4 waiting, a fifth pushes out the
    // first and 4 remain. With a capacity of 0, an empty queue still takes one item, as there is
    // no oldest to drop.
    if (oldest && this.#pendingIds.length >= this.#capacity) this.#move(oldest, 'dropped', 'queue_capacity');
    this.#append(item);
    return this.#changed(item);
  }

  /** Queues all texts or throws. Nothing is dropped to make room. */
  enqueueBatch(texts: readonly SpeechItemText[]): SpeechItem[] {
    if (texts.length === 0) return [];
    // Items in synthesis, ready or playing take no place. With 3 of 4 places taken, a batch of 2
    // throws, since 3 + 2 > 4.
    if (this.#pendingIds.length + texts.length > this.#capacity) {
      throw new Error('Speech queue batch exceeds the remaining physical cue capacity');
    }
    // All items are made before the first is appended, so a throw here leaves the queue as it was.
    const items = texts.map((text) => this.#create(text));
    for (const item of items) this.#append(item);
    return this.#changed(items);
  }

  dequeueForSynthesis(): SpeechItem | null {
    const [oldest] = this.#pendingIds;
    return oldest ? this.#changed(this.#move(oldest, 'synthesizing')) : null;
  }

  markReady(id: string): SpeechItem {
    return this.#changed(this.#move(id, 'ready'));
  }

  startPlayback(id: string): SpeechItem {
    // The active id itself passes this check; whether it may start again is left to
    // `transitionSpeechItem`.
    if (this.#activeId && this.#activeId !== id)
      throw new Error(`Cannot play ${id}; ${this.#activeId} is still active`);
    const item = this.#move(id, 'playing');
    this.#show(item);
    return this.#changed(item);
  }

  finishPlayback(id: string): SpeechItem {
    if (id !== this.#activeId) throw new Error(`Cannot finish inactive speech item: ${id}`);
    const item = this.#move(id, 'finished');
    this.#show(null);
    return this.#changed(item);
  }

  drop(id: string, reason = 'manual_drop'): SpeechItem {
    if (id === this.#activeId) throw new Error('Playing speech items must be finished or failed, not dropped');
    return this.#changed(this.#move(id, 'dropped', reason));
  }

  dropPending(reason?: string): SpeechItem[] {
    return this.dropPendingExcept(new Set(), reason);
  }

  dropPendingExcept(keptIds: ReadonlySet<string>, reason = 'pending_queue_cleared'): SpeechItem[] {
    // The ids are collected before the first move, because each `#move` replaces `#pendingIds`.
    // One snapshot then covers all the drops.
    const unwanted = this.#pendingIds.filter((id) => !keptIds.has(id));
    return this.#changed(unwanted.map((id) => this.#move(id, 'dropped', reason)));
  }

  fail(id: string, message: string): SpeechItem {
    const item = this.#move(id, 'failed', message);
    if (id === this.#activeId) this.#show(null);
    return this.#changed(item);
  }

  clear(reason = 'queue_cleared'): void {
    for (const item of this.#items.values()) {
      // A playing item fails instead, as in `drop`, and so does not count as dropped. Replacing
      // the value of an existing key does not disturb the loop over the map.
      if (!isFinalSpeechItem(item)) this.#move(item.id, item.state === 'playing' ? 'failed' : 'dropped', reason);
    }
    this.#show(null);
    this.#changed(undefined);
  }

  /** For a source text that arrives late. A playing item is announced again. */
  setSourceText(id: string, sourceText: string): void {
    // A new object is stored, so an item handed out earlier keeps its old source text. No snapshot
    // is sent, because snapshots hold no source text.
    const item = { ...this.#known(id), sourceText };
    this.#items.set(id, item);
    if (id === this.#activeId) this.#show(item);
  }

  /** Lets go of an item that has ended, so that a queue that lives for hours does not grow. */
  forget(id: string): void {
    if (isFinalSpeechItem(this.#known(id))) this.#items.delete(id);
  }

  getItem(id: string): SpeechItem | null {
    return this.#items.get(id) ?? null;
  }

  getSnapshot(): SpeechQueueSnapshot {
    const [oldest] = this.#pendingIds;
    return {
      pendingItems: this.#pendingIds.length,
      droppedItems: this.#droppedItems,
      activeItemId: this.#activeId,
      activeText: this.getItem(this.#activeId)?.translatedText ?? '',
      oldestPendingAgeMs: oldest ? Math.max(0, this.#now() - this.#known(oldest).createdAtMs) : 0,
    };
  }

  #create(text: SpeechItemText): SpeechItem {
    return createSpeechItem({ ...text, provider: this.#options.provider, nowMs: this.#now() });
  }

  #append(item: SpeechItem): void {
    this.#items.set(item.id, item);
    this.#pendingIds.push(item.id);
  }

  #known(id: string): SpeechItem {
    const item = this.#items.get(id);
    if (!item) throw new Error(`Unknown speech item: ${id}`);
    return item;
  }

  /**
   * The transition comes first: if it throws, the item, the waiting list and the count are
   * untouched. The filter changes nothing for an item that has already left the waiting list.
   */
  #move(id: string, state: SpeechItemState, reason?: string): SpeechItem {
    const item = transitionSpeechItem(this.#known(id), state, this.#now(), reason);
    this.#items.set(id, item);
    this.#pendingIds = this.#pendingIds.filter((pendingId) => pendingId !== id);
    if (state === 'dropped') this.#droppedItems++;
    return item;
  }

  /**
   * `#activeId` is set before the callback, so a callback that asks the queue sees the new state.
   */
  #show(item: SpeechItem | null): void {
    this.#activeId = item?.id ?? '';
    this.#options.onSubtitleChange?.(item);
  }

  /**
   * The argument is evaluated before the call, so the snapshot already contains the change that
   * produced `result`.
   */
  #changed<Result>(result: Result): Result {
    this.#options.onSnapshot?.(this.getSnapshot());
    return result;
  }
}

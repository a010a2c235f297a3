// A queue whose front is consumed by a moving index, so that taking an item costs the same however long the queue is.

const COMPACT_AFTER = 1024;

export class ArrivalQueue<Item> {
  #items: (Item | undefined)[] = [];
  #start = 0;

  get size(): number {
    return this.#items.length - this.#start;
  }

  get oldest(): Item | undefined {
    return this.#items[this.#start];
  }

  /** The last `count` items, oldest of them first. */
  newest(count: number): Item[] {
    return this.#items.slice(Math.max(this.#start, this.#items.length - count)) as Item[];
  }

  append(item: Item): void {
    this.#items.push(item);
  }

  dropOldest(): void {
    this.#items[this.#start++] = undefined;
    if (this.#start <= COMPACT_AFTER || this.#start <= this.size) return;
    this.#items = this.#items.slice(this.#start);
    this.#start = 0;
  }
}

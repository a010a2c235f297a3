// Collections that forget their oldest entry when they outgrow a limit. Setting a known key again keeps its place.

export class BoundedMap<Key, Value> extends Map<Key, Value> {
  readonly #limit: number;

  constructor(limit: number) {
    super();
    this.#limit = limit;
  }

  override set(key: Key, value: Value): this {
    super.set(key, value);
    if (this.size > this.#limit) this.delete(this.keys().next().value!);
    return this;
  }
}

export class BoundedSet<Value> extends Set<Value> {
  readonly #limit: number;

  constructor(limit: number) {
    super();
    this.#limit = limit;
  }

  override add(value: Value): this {
    super.add(value);
    if (this.size > this.#limit) this.delete(this.values().next().value!);
    return this;
  }
}

// Ages a map from its old end, so that a busy room never walks all of it.

/** The entries must be in the order of their times. One from exactly `limit` stays. */
export function forgetBefore<Value>(
  entries: Map<string, Value>,
  limit: number,
  timeOf: (value: Value) => number,
): void {
  for (const [key, value] of entries) {
    if (timeOf(value) >= limit) return;
    entries.delete(key);
  }
}

/** Sets an entry as the newest, also when its key is known. */
export function setNewest<Value>(entries: Map<string, Value>, key: string, value: Value): void {
  entries.delete(key);
  entries.set(key, value);
}

// Tells a list that its records have changed.

/**
 * Make one for each kind of record, outside the panel: a dialog may outlive the panel that opened it, and the panel that
 * is shown by then must not miss the change.
 */
export function createChangeAnnouncer() {
  const changes = new EventTarget();
  return {
    announce: () => void changes.dispatchEvent(new Event('change')),
    /** Also loads at once. */
    follow(load: () => Promise<void>, signal: AbortSignal): void {
      changes.addEventListener('change', () => void load(), { signal });
      void load();
    },
  };
}

// The listeners of a window or of the lifecycle, typed by their table of events.

type Listener = (...values: never[]) => void;

export class Listeners<Events extends Record<keyof Events, Listener>> {
  readonly #byName = new Map<keyof Events, Listener[]>();

  readonly on = <Name extends keyof Events>(name: Name, listener: Events[Name]): void => {
    this.#byName.set(name, [...(this.#byName.get(name) ?? []), listener]);
  };

  emit<Name extends keyof Events>(name: Name, ...values: Parameters<Events[Name]>): void {
    for (const listener of this.#byName.get(name) ?? []) listener(...values);
  }
}

/** Raises an event whose listeners may hold back what is about to happen, and tells whether one did. */
export function heldBack(raise: (hold: () => void) => void): boolean {
  let held = false;
  raise(() => (held = true));
  return held;
}

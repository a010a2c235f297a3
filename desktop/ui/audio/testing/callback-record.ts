// Stands in for all of a player's callbacks and remembers how each was called.

type Calls<Callbacks> = {
  [Name in keyof Callbacks]-?: NonNullable<Callbacks[Name]> extends (...values: infer Values) => unknown ? Values : [];
};

export class CallbackRecord<Callbacks extends object> {
  readonly #calls: [name: unknown, values: unknown[]][] = [];

  /** The callbacks to hand to the player. Those in `own` are called as well. */
  recording(own: Partial<Callbacks>): Callbacks {
    const record =
      (name: keyof Callbacks) =>
      (...values: unknown[]) => {
        this.#calls.push([name, values]);
        if (typeof own[name] === 'function') Reflect.apply(own[name], null, values);
      };
    return new Proxy({} as Callbacks, { get: (_, name) => record(name as keyof Callbacks) });
  }

  calls<Name extends keyof Callbacks>(name: Name): Calls<Callbacks>[Name][] {
    return this.#calls.filter(([called]) => called === name).map(([, values]) => values) as Calls<Callbacks>[Name][];
  }

  /** The first argument of each call. */
  told<Name extends keyof Callbacks>(name: Name): Calls<Callbacks>[Name][0][] {
    return this.calls(name).map((values) => values[0]);
  }
}

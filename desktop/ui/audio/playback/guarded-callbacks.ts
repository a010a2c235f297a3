// Calls an owner's callbacks so that one that throws is reported and never interrupts the scheduling of audio.

type ArgumentsOf<Callback> = NonNullable<Callback> extends (...values: infer Values) => unknown ? Values : never;

/** Calls the named callback, if there is one. Returns false when it threw. */
export type Notify<Callbacks> = <Name extends keyof Callbacks>(
  name: Name,
  ...values: ArgumentsOf<Callbacks[Name]>
) => boolean;

export function guardCallbacks<Callbacks extends object>(
  callbacks: Callbacks,
  report: (name: keyof Callbacks, error: unknown) => void,
): Notify<Callbacks> {
  return (name, ...values) => {
    try {
      (callbacks[name] as ((...values: unknown[]) => unknown) | undefined)?.(...values);
      return true;
    } catch (error) {
      try {
        if (name !== 'onError') report(name, error);
      } catch {
        // The error callback failed too, so there is nowhere to report this.
      }
      return false;
    }
  };
}

// The computer's clock as one process or page sees it. Timers and `performance.now` go on, as they do in reality.

/** Defines the global `setClockBack()`, which takes an hour off. It is sent to a page as text, so it imports nothing. */
export function installMovableClock(): void {
  const realNow = Date.now;
  let offsetMs = 0;
  Date.now = () => realNow() + offsetMs;
  globalThis.Date = new Proxy(Date, {
    construct: (target, values) => Reflect.construct(target, values.length > 0 ? values : [Date.now()]),
  });
  Object.assign(globalThis, { setClockBack: () => (offsetMs -= 3_600_000) });
}

// How long something lasts that the service has limited. This computer's clock may be wrong by hours, so the service's own
// counts, which it sends along with every answer.

/** A smaller difference is only the delay of the line, and would make a countdown jump. */
const LEAST_DIFFERENCE_MS = 5000;

export type ServiceClock = ReturnType<typeof createServiceClock>;

export function createServiceClock(now: () => number) {
  /** How far this computer's clock is ahead of the service's. */
  let aheadMs = 0;
  return {
    /** Takes the answer's `Date` header. One that is missing or invalid changes nothing. */
    noteDate(date: string | null): void {
      const measuredMs = now() - Date.parse(date ?? '');
      if (Math.abs(measuredMs - aheadMs) > LEAST_DIFFERENCE_MS) aheadMs = measuredMs;
    },

    msUntil: (time: string) => Date.parse(time) + aheadMs - now(),
  };
}

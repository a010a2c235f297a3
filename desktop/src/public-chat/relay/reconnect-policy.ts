// What the relay's close codes mean, and when the next attempt to reach the room comes.

export const RECONNECT_DELAYS_MS = [1000, 2000, 5000, 10_000, 20_000] as const;
export const LIVE_WAIT_WINDOW_MS = 10 * 60_000;
const LIVE_WAIT_INTERVAL_MS = 60_000;

export type CloseMeaning = 'refused' | 'not-live' | 'ended' | 'lost';

const CLOSE_MEANINGS: Readonly<Record<number, CloseMeaning>> = {
  1008: 'refused',
  4401: 'refused',
  4403: 'refused',
  4404: 'not-live',
  4005: 'ended',
};

export const closeMeaning = (code: number) => CLOSE_MEANINGS[code] ?? 'lost';

export const liveWaitDelayMs = (deadline: number, now: number) => Math.min(LIVE_WAIT_INTERVAL_MS, deadline - now);

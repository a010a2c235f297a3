// How far the translated voice trails the seller. For display only.

export const CAUGHT_UP_BELOW_MS = 2000;
export const SLOW_DOWN_FROM_MS = 6000;

export interface AudienceLag {
  readonly level: 'caught-up' | 'behind' | 'slow-down';
  readonly seconds: number;
}

export function audienceLag(queuedMs: number | null): AudienceLag | null {
  if (queuedMs === null || !Number.isFinite(queuedMs) || queuedMs < 0) return null;
  const seconds = Math.round(queuedMs / 1000);
  if (queuedMs < CAUGHT_UP_BELOW_MS) return { level: 'caught-up', seconds };
  return { level: queuedMs < SLOW_DOWN_FROM_MS ? 'behind' : 'slow-down', seconds };
}

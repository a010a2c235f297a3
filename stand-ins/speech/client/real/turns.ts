// Spreads the connections to one provider over time.
import { once } from 'node:events';
import { waitAtMost } from '../../../../desktop/src/shared/async.ts';
import { steadyNow } from '../../../../desktop/src/shared/timers.ts';
import type { ClientOptions } from '../client.ts';

/** Qwen lets in ten. The others are for a sale that begins right after the talk. */
const CONNECTIONS_A_MINUTE = 7;
/** The service counts when they arrive, and some take longer than others. */
const MINUTE_MS = 62_000;

/**
 * Resolves when the next connection may begin; with false when the time for the whole talk is up. After a refusal as one
 * connection too many, `inNextMinute` waits until those before it no longer count.
 */
export type TakeTurn = (inNextMinute?: boolean) => Promise<boolean>;

export function createTurns({ now = steadyNow, timers, signal }: ClientOptions & { signal: AbortSignal }): TakeTurn {
  const turns: number[] = [];
  const timeIsUp = once(signal, 'abort');
  return async (inNextMinute = false) => {
    const nowMs = now();
    const atMs = Math.max(
      nowMs + (inNextMinute ? MINUTE_MS : 0),
      (turns.at(-CONNECTIONS_A_MINUTE) ?? -Infinity) + MINUTE_MS,
    );
    turns.push(atMs);
    await waitAtMost(timeIsUp, atMs - nowMs, timers);
    return !signal.aborted;
  };
}

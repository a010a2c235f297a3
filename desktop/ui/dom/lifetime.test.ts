/*
 * Sets one-shot and repeating timers on a hand-moved clock and records in `ran` which fire before
 * their signal aborts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ManualClock } from '../../src/shared/testing/manual-clock.ts';
import { LatestLifetime, runAfter, runEvery } from './lifetime.ts';

test('timers end with their lifetime: at the next one, at the end of its parent, or before they are set', async () => {
  const timers = new ManualClock();
  const screen = new AbortController();
  const loads = new LatestLifetime(screen.signal);
  const ran: string[] = [];

  runAfter(10, () => ran.push('replaced'), { signal: loads.renew(), timers });
  const signal = loads.renew();
  runAfter(15, () => ran.push('once'), { signal, timers });
  runEvery(10, () => ran.push('tick'), { signal, timers });
  await timers.advance(20);
  screen.abort();
  // The parent has already ended, so `renew` returns an aborted signal and the timer is cleared as
  // soon as it is set.
  runAfter(10, () => ran.push('too late'), { signal: loads.renew(), timers });
  await timers.advance(100);

  // Ticks at 10 and 20, with the single run at 15 between them.
  assert.deepEqual(ran, ['tick', 'once', 'tick']);
});

/*
 * Drives the pending load with a manual clock and counts the calls to `load`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ManualClock } from '../../src/shared/testing/manual-clock.ts';
import { createPendingLoad } from './pending-load.ts';

test('a stream of requests loads at the time of the first, and a load now replaces the pending one', async (t) => {
  const clock = new ManualClock();
  const load = t.mock.fn();
  const { schedule, loadNow } = createPendingLoad(load, 150, clock);
  // Requests come at 0, 50 and 100 ms; the first one's timer fires at 150, within the last
  // advance.
  for (let request = 0; request < 3; request++) {
    schedule();
    await clock.advance(50);
  }
  assert.equal(load.mock.callCount(), 1);

  schedule();
  // Clears the timer just set, so the count ends at 2 and not 3.
  loadNow();
  await clock.advance(1000);
  assert.equal(load.mock.callCount(), 2);
});

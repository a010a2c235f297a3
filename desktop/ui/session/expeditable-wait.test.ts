/*
 * Drives ExpeditableWait with a manual clock, so that the moment at which each wait ends can be
 * checked exactly and without real delays.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ManualClock } from '../../src/shared/testing/manual-clock.ts';
import { ExpeditableWait } from './expeditable-wait.ts';

test('a wait is cut short by the network, and a newer wait or a cancel ends it with false', async () => {
  const clock = new ManualClock();
  const waiting = new ExpeditableWait(clock);
  const ends: string[] = [];
  const wait = (ms: number) => void waiting.wait(ms).then((elapsed) => ends.push(`${elapsed} at ${clock.now()}`));
  assert.equal(waiting.expedite(), false);
  wait(8000);
  wait(30_000);
  await clock.advance(1000);
  assert.equal(waiting.expedite(), true);
  await clock.advance(1000);
  wait(1000);
  waiting.cancel();
  await clock.advance(60_000);
  // The second wait replaces the first at 0. The call at 1000 leaves 300 ms, hence 1300. The
  // cancel comes at 2000, and the last minute adds no second end.
  assert.deepEqual(ends, ['false at 0', 'true at 1300', 'false at 2000']);
});

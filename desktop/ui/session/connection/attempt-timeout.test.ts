/*
 * Drives the attempt time limit on a clock moved by hand, so twenty seconds pass at once, and
 * covers a hang, an early cancel and a success, none of which may leave a timer behind.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ManualClock } from '../../../src/shared/testing/manual-clock.ts';
import { withAttemptTimeout } from './attempt-timeout.ts';

test('an attempt that hangs is aborted after twenty seconds; one cancelled at once never runs', async () => {
  const clock = new ManualClock();
  const hanging = new AbortController();
  const timedOut = assert.rejects(
    withAttemptTimeout(() => new Promise(() => {}), hanging, clock),
    /translation-attempt-timeout/,
  );
  await clock.advance(19_999);
  assert.equal(hanging.signal.aborted, false);
  await clock.advance(1);
  await timedOut;

  const cancelled = new AbortController();
  let ran = false;
  const attempt = withAttemptTimeout(async () => (ran = true), cancelled, clock);
  // Comes in the same turn, before the microtask that would call the function, so ran stays false.
  cancelled.abort('stop');
  await assert.rejects(attempt, /session-start-cancelled/);
  assert.equal(await withAttemptTimeout(async () => 'ready', new AbortController(), clock), 'ready');
  assert.deepEqual([ran, clock.pendingTimers], [false, 0]);
});

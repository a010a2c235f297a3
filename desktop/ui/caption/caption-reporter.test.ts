/*
 * Drives the reporter with a manual clock, a box that a test can swap and a host whose answer it
 * can change. A report goes out only once the clock has advanced by a frame, so the tests await
 * that before they look at `sent`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Rectangle } from '../../src/shared/geometry.ts';
import { ManualClock } from '../../src/shared/testing/manual-clock.ts';
import { CaptionReporter } from './caption-reporter.ts';

const box = { x: 20, y: 150, width: 1000, height: 100 };

function overlayPage() {
  const clock = new ManualClock();
  const page = { box: box as Rectangle | null, answer: async () => ({ accepted: true }) };
  const sent: (Rectangle | null)[] = [];
  const reporter = new CaptionReporter({
    measure: () => page.box,
    send: (bounds) => (sent.push(bounds), page.answer()),
    atNextFrame: (run) => clock.setTimer(run, 16),
  });
  const frame = () => clock.advance(16);
  const reportAndWait = () => (reporter.report(), frame());
  return { page, sent, reporter, frame, reportAndWait };
}

// The second request falls into the same frame and adds nothing. The box is measured in the frame,
// so null is sent and not the earlier rectangle; the next round finds it unchanged.
test('a frame reports the box as it is by then, once, and only when the host does not know it', async () => {
  const { page, sent, reporter, frame, reportAndWait } = overlayPage();
  reporter.report();
  page.box = null;
  await reportAndWait();
  await reportAndWait();
  assert.deepEqual(sent, [null]);
  reporter.reportEvenIfUnchanged();
  await frame();
  assert.deepEqual(sent, [null, null]);
});

test('a refused or failed report is repeated at the next trigger', async (t) => {
  const { page, sent, reportAndWait } = overlayPage();
  const complaints = t.mock.method(console, 'error', () => {});
  const accepts = page.answer;
  // Refused, failed, accepted, accepted: the first three rounds send, the fourth finds the box
  // known. Only the failure is logged.
  for (const answer of [async () => ({ accepted: false }), () => Promise.reject(new Error('no')), accepts, accepts]) {
    page.answer = answer;
    await reportAndWait();
  }
  assert.deepEqual([sent.length, complaints.mock.callCount()], [3, 1]);
});

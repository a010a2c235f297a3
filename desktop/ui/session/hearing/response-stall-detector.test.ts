/*
 * Feeds a detector chunks of sound at made-up times and checks when it says that the provider has
 * stalled. The helper sends one chunk per 100 ms up to a given moment, then asks stalled() for
 * that moment. One detector goes through a whole test, so each step builds on the patience and the
 * unanswered speech that earlier steps have left.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JudgedChunk } from '../../audio/upload/sound-levels.ts';
import { ANSWERS_WITHIN_MS } from './assumptions.ts';
import { ResponseStallDetector } from './response-stall-detector.ts';

/** What the upload tells the detector of ever the same sound. */
function hearing(stall: ResponseStallDetector) {
  const speech = { audioClass: 'speech', level: 4000, isVoice: true, isMusic: false } as const;
  const isNew = { capturedAtMs: 0, replay: false, passedOver: false };
  const pcm = new Int16Array(1600);
  let sentAtMs = 0;
  return (fromMs: number, toMs: number, sound: Partial<JudgedChunk> = {}) => {
    for (let atMs = fromMs + 100; atMs <= toMs; atMs += 100, sentAtMs += 100)
      stall.sent({ ...speech, ...isNew, pcm, sentAtMs, ...sound }, atMs);
    return stall.stalled(toMs);
  };
}

test('a provider has stalled when long speech, or any for too long, has got no answer', () => {
  const stall = new ResponseStallDetector();
  const hear = hearing(stall);
  assert.equal(hear(0, 40_000, { isVoice: false }), false);
  stall.message(40_000);
  assert.equal(hear(40_000, 51_900), false);
  assert.equal(hear(51_900, 52_000), true);
  // The last voice was at 52,000, so 1001 ms later nobody counts as talking. The unanswered speech
  // then has to wait for ANSWERS_WITHIN_MS from its first chunk at 40,100.
  assert.equal(stall.stalled(53_001), false);
  assert.equal(stall.stalled(40_100 + ANSWERS_WITHIN_MS), true);
  stall.connected(71_000);
  assert.equal(hear(71_000, 71_100, { replay: true }), false);
  assert.equal(stall.stalled(140_000), false, 'a cough');
});

test('each stall that a new connection does not mend doubles the patience, until repeated speech is noticed', () => {
  const stall = new ResponseStallDetector();
  const hear = hearing(stall);
  const waits = [1, 2, 3, 4, 5].map((connection) => {
    const fromMs = 200_000 * connection;
    stall.connected(fromMs);
    let atMs = fromMs;
    while (!hear(atMs, atMs + 1000)) atMs += 1000;
    stall.noteStall();
    return atMs + 1000 - fromMs;
  });
  // 12 seconds times 1, 2, 4 and 8, then times 16, which LONGEST_TIMEOUT_MS caps at 96 seconds.
  assert.deepEqual(waits, [12_000, 24_000, 48_000, 96_000, 96_000]);
  stall.connected(2_000_000);
  stall.notices(0, 2_001_000);
  stall.answered();
  assert.equal(hear(2_001_000, 2_013_000), true);
});

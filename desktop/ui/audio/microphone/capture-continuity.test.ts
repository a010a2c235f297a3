/*
 * Feeds the meter gaps of 260, 261 and -5421 ms; the negative one raises neither the maximum nor
 * the count.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CaptureContinuityMeter } from './capture-continuity.ts';

test('only a gap above 260 ms is a discontinuity', () => {
  const meter = new CaptureContinuityMeter();
  for (const at of [5000, 5260, 5521, 100]) meter.record(at);
  assert.deepEqual(meter.snapshot(), { chunks: 4, capturedAudioMs: 400, maxGapMs: 261, discontinuities: 1 });
});

/*
 * Puts chunks next to the limits of the classifier: 16 clipped samples of 1600 are exactly the 1 %
 * that counts as clipping, and -61 and -37 dB lie 1 dB past theirs.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { chunksOf, noise, tone } from '../testing/signals.ts';
import { classifyInputChunk, rmsDbfs } from './chunk-health.ts';

const health = [
  ['clipping', new Int16Array(1600).fill(-32_113, 0, 16)],
  ['silent', new Int16Array(0)],
  ['silent', chunksOf(noise(-61), 1)[0]!],
  ['noisy', chunksOf(noise(-37), 1)[0]!],
  ['healthy', chunksOf(tone(300, -20), 1)[0]!],
] as const;
for (const [expected, chunk] of health)
  test(`a chunk at ${rmsDbfs(chunk).toFixed()} dB is ${expected}`, () =>
    assert.equal(classifyInputChunk(chunk).classification, expected));

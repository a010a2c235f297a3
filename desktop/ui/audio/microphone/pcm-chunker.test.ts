/*
 * Feeds 3300 distinct samples in two uneven pieces: the first 1000 complete nothing, the other
 * 2300 complete two chunks of 1600, and the padded flush returns the last 100 with 1500 zeros.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { concatPcm16 } from '../pcm16.ts';
import { PcmChunker } from './pcm-chunker.ts';

test('the chunker loses and invents no sample, unless asked to pad the tail', () => {
  const input = Int16Array.from({ length: 3300 }, (_, k) => k + 1);
  const chunker = new PcmChunker();
  assert.deepEqual(chunker.push(input.subarray(0, 1000)), []);
  assert.deepEqual(chunker.push(input.subarray(1000)), [input.slice(0, 1600), input.slice(1600, 3200)]);
  assert.deepEqual(chunker.flush(true), concatPcm16([input.subarray(3200), new Int16Array(1500)]));
  assert.equal(chunker.flush(true).length, 0);
});

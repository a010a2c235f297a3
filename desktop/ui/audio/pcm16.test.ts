/*
 * Checks the PCM16 conversions at their edges: clipping, rounding, byte order and input that must
 * be rejected.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decodeBase64Pcm16, floatToPcm16 } from './pcm16.ts';
import { encodeBase64Pcm16 } from './testing/signals.ts';

test('floats reach both ends of the range, round halves upward and never wrap around', () => {
  // 0.5 * 32,767 is 16,383.5, which rounds up to 16,384. Infinity is not clipped like 7 but
  // becomes 0, as NaN does.
  const pcm = floatToPcm16([1, -1, 0.5, 7, -7, Number.NaN, Infinity]);
  assert.deepEqual([...pcm], [32_767, -32_768, 16_384, 32_767, -32_768, 0, 0]);
});

test('a long view into a larger buffer travels as little-endian Base64 and comes back', () => {
  // The view starts 6 bytes into its buffer, so an encoder that ignored the offset would fail.
  const pcm = Int16Array.from({ length: 50_000 }, (_, index) => index * 7919).subarray(3);
  const bytes = Buffer.alloc(pcm.byteLength);
  pcm.forEach((sample, index) => bytes.writeInt16LE(sample, 2 * index));
  assert.equal(encodeBase64Pcm16(pcm), bytes.toString('base64'));
  assert.deepEqual(decodeBase64Pcm16(bytes.toString('base64')), pcm);
});

test('refuses what is not Base64, and half a sample', () => {
  // 'AAAA' is valid Base64 but decodes to three bytes, one and a half samples.
  for (const text of ['***', 'AAAA']) assert.throws(() => decodeBase64Pcm16(text));
});

/*
 * Feeds each decoder 5000 frames from a fixed seed text, and demands that over 100 are read and
 * over 100 refused.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decoders, feed } from '../long/hostile-frames.ts';

for (const [title, decoder] of Object.entries(decoders))
  test(`no random or mutated frame crashes the decoder of ${title}`, () => {
    const { read, refused } = feed(decoder, 5000, 'the same every time');
    assert.ok(read > 100 && refused > 100, `the frames must try both ways: ${read} read, ${refused} refused`);
  });

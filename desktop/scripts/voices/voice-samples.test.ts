/*
 * Reads the sample file of each native voice from the repository and checks its loudness and
 * length.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { durationMs, readWav } from '../../../stand-ins/wav.ts';
import { QWEN38_VOICE_IDS, qwen38VoiceSampleFile } from '../../src/providers/catalog/qwen38-voices.ts';
import { repositoryRoot } from '../repository.ts';

test('every native voice has a short sample that can be heard', () => {
  for (const id of QWEN38_VOICE_IDS) {
    const sample = readWav(qwen38VoiceSampleFile(id, repositoryRoot)!);
    // One value above 3000, of at most 32767, is enough; silence has none.
    const audible = sample.samples.some((value) => value > 3000);
    assert.ok(audible && durationMs(sample) > 800 && durationMs(sample) < 10_000, id);
  }
});

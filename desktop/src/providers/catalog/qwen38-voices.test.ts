/*
 * Checks the voice list against the sample files in the repository, so it needs the real assets on
 * disk.
 */
import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { test } from 'node:test';
import { repositoryRoot } from '../../../scripts/repository.ts';
import { QWEN38_VOICE_IDS, qwen38VoiceSampleFile } from './qwen38-voices.ts';

const sampleOf = (id: string) => qwen38VoiceSampleFile(id, repositoryRoot);

test('each voice has a sample of its own', () => {
  // The set merges equal paths, so two voices sharing one file lower the count just as a missing
  // file does.
  const samples = new Set(QWEN38_VOICE_IDS.map(sampleOf));
  assert.equal([...samples].filter((path) => path && existsSync(path)).length, QWEN38_VOICE_IDS.length);
});

test('only an exact id names a file', () => {
  assert.match(sampleOf('Eliška') ?? '', /eliska\.wav$/);
  for (const id of ['eliska', '../Tina', '']) assert.equal(sampleOf(id), undefined);
});

/*
 * Records Qwen sessions whose voice comes in bursts and checks the cable recording against the
 * marked sentences that were spoken. Both tests share one studio, opened before they are declared,
 * and pass it to recordBursts; heardSentences then finds the sentences in the sound, while the
 * session's own reports show stretches, drops and captions.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { durationMs } from '../../../stand-ins/wav.ts';
import { startDesktop } from '../../harness/desktop.ts';
import { heardSentences } from '../voices/pilot-tones.ts';
import { markedSentences } from '../voices/sentences.ts';
import { openStudio } from '../voices/studio.ts';
import { recordBursts } from './bursts.ts';

const studio = await openStudio(await startDesktop({ after }));

test('speech that comes in bursts reaches the cable once, in order, and at most 1.5 times faster', async () => {
  const sentences = markedSentences(4, 0.6);
  const { recording, captions, stretches, outcomes, drops } = await recordBursts(studio, sentences);

  const heard = heardSentences(recording, sentences.length);
  assert.deepEqual(
    heard.map(({ sentence }) => sentence),
    [...sentences.keys()],
  );
  // A busy machine can only add gaps, which make a sentence longer but do not add to its sounding time.
  for (const { sentence, startMs, endMs, soundingMs } of heard) {
    // A sentence of 3000 ms must span at least 2000 ms from start to end and may sound for at most
    // 3300 ms.
    const spokenMs = durationMs(sentences[sentence]!.sound);
    assert.ok(endMs - startMs >= spokenMs / 1.5, `${spokenMs} ms were over after ${endMs - startMs}`);
    assert.ok(soundingMs <= spokenMs * 1.1, `${spokenMs} ms sounded for ${soundingMs}`);
  }
  // Without a stretch the limit of 1.5 would hold trivially, so at least one is required.
  assert.ok(stretches.length > 0, 'the bursts made no backlog');
  assert.deepEqual(drops, []);
  assert.deepEqual(
    outcomes.map(({ playable }) => playable),
    sentences.map(() => true),
  );
  assert.deepEqual(
    captions,
    sentences.map(({ translation }) => translation),
  );
});

test('a default output in telephone quality does not spoil the voice on the cable', async () => {
  const sentences = markedSentences(1, 0.6);
  await studio.setDefaultRate(8000);
  const { recording } = await recordBursts(studio, sentences);
  // The mark lies above all that a telephone carries.
  assert.equal(heardSentences(recording, 1).length, 1);
});

/*
 * Runs `sessionForModel` on pairs of a page's session and the session that the 3.8 model should
 * get. Each pair is also tried with another model, which must get back the very same object, not a
 * copy.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { QWEN38_MODEL } from '../../shared/providers/realtime-events.ts';
import { sessionForModel } from './qwen-protocol.ts';

const speaking = ['text', 'audio'];
const turn_detection = { type: 'speaker_detection' };
const inVoice = (voice: string) => ({ voice, audio: { output: { voice } } });
/**
 * A voice that the model lacks gives way to the default (`Cherry` to `Tina`), while `Ethan` stays.
 * A session that already has `output_modalities` counts as adapted: it keeps even `Cherry` and
 * unknown fields, and only a blank voice is filled in. What is not a record passes through.
 */
const sessions = [
  [
    { modalities: speaking, voice: 'Cherry', sample_rate: 16000 },
    { output_modalities: speaking, ...inVoice('Tina') },
  ],
  [
    { modalities: ['text'], ...inVoice('Ethan') },
    { output_modalities: ['text'], ...inVoice('Ethan') },
  ],
  [
    { modalities: ['text'], turn_detection },
    { output_modalities: ['text'], voice: 'Tina', audio: { input: { turn_detection }, output: { voice: 'Tina' } } },
  ],
  [
    { translation: { corpus: {}, same_language_skip_options: {} } },
    { translation: { corpus: {} }, ...inVoice('Tina') },
  ],
  [
    { output_modalities: speaking, voice: 'Cherry', more: 1 },
    { output_modalities: speaking, ...inVoice('Cherry'), more: 1 },
  ],
  [
    { output_modalities: speaking, voice: ' ' },
    { output_modalities: speaking, ...inVoice('Tina') },
  ],
  [[], []],
];
for (const [session, adapted] of sessions)
  test(`adapts ${JSON.stringify(session)} to the 3.8 model only`, () => {
    assert.deepEqual(sessionForModel(session, QWEN38_MODEL), adapted);
    assert.equal(sessionForModel(session, 'older-model'), session);
  });

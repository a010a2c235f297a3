import assert from 'node:assert/strict';
import { test } from 'node:test';
import { QWEN38_MODEL } from '../../shared/providers/realtime-events.ts';
import { sessionForModel } from './qwen-protocol.ts';

const speaking = ['text', 'audio'];
const sessions = [
  [
    { modalities: speaking, voice: 'Cherry', sample_rate: 16000 },
    { output_modalities: speaking, voice: 'Tina' },
  ],
  [{ modalities: ['text'], voice: 'Ethan' }, { output_modalities: ['text'] }],
  [{ translation: { corpus: {}, same_language_skip_options: {} } }, { translation: { corpus: {} } }],
  [
    { output_modalities: speaking, voice: 'Cherry', more: 1 },
    { output_modalities: speaking, voice: 'Cherry', more: 1 },
  ],
  [
    { output_modalities: speaking, voice: ' ' },
    { output_modalities: speaking, voice: 'Tina' },
  ],
  [[], []],
];
for (const [session, adapted] of sessions)
  test(`adapts ${JSON.stringify(session)} to the 3.8 model only`, () => {
    assert.deepEqual(sessionForModel(session, QWEN38_MODEL), adapted);
    assert.equal(sessionForModel(session, 'older-model'), session);
  });

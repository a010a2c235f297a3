/*
 * Checks the text the protocol writes and the events it reads from the server's messages. One
 * protocol with a fixed event id serves all tests, so an outgoing message can be compared as a
 * whole string. The refusals are tables of input and expected wording, with one test made from
 * each row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { QwenTtsRealtimeProtocol, type TtsVoiceConfig } from './protocol.ts';

const protocol = new QwenTtsRealtimeProtocol(() => 'event_1');
const config = { voice: ' Cherry ', languageType: 'English', speechRate: 1.1, sampleRate: 24_000 };
const parse = (frame: object) => protocol.parseServerMessage(JSON.stringify(frame));

test('the session update names instructions only when there are some', () => {
  // The comparison is of text, so the order of the fields counts as well as their values.
  const opening =
    '{"event_id":"event_1","type":"session.update","session":{"voice":"Cherry","mode":"commit",' +
    '"language_type":"English","response_format":"pcm","sample_rate":24000,"speech_rate":1.1';
  assert.equal(protocol.sessionUpdate({ ...config, instructions: ' ' }), `${opening}}}`);
  assert.equal(
    protocol.sessionUpdate({ ...config, instructions: ' Warm ' }),
    `${opening},"instructions":"Warm","optimize_instructions":false}}`,
  );
});

/**
 * Each row spoils one field of the valid configuration, mostly just past its limit: 2.01 for a
 * maximum of 2, 3201 characters for 3200.
 */
const badConfigs: [Partial<TtsVoiceConfig>, string][] = [
  [{ voice: ' ' }, 'TTS voice cannot be empty'],
  [{ languageType: 'Thai' }, 'Unsupported TTS language: Thai'],
  [{ speechRate: 2.01 }, 'TTS speechRate must be between 0.5 and 2.0'],
  [{ speechRate: Number.NaN }, 'TTS speechRate must be between 0.5 and 2.0'],
  [{ sampleRate: 16_000 }, 'Qwen realtime TTS requires a 24000 Hz sample rate'],
  [{ instructions: 'x'.repeat(3201) }, 'TTS instruction must not exceed 3200 characters'],
];
for (const [change, message] of badConfigs) {
  test(`refuses a configuration: ${message}`, () => {
    assert.throws(() => protocol.validateConfig({ ...config, ...change }), { message });
  });
}

const done = (fields: object) => JSON.stringify({ type: 'response.done', ...fields });
const badMessages = [
  [new ArrayBuffer(2), 'non-text control data'],
  ['{', 'invalid JSON'],
  ['[]', 'a non-object JSON event'],
  ['{"event":"x"}', 'an invalid event type'],
  [done({ response: null }), 'an invalid response object'],
  [done({ response_id: 7 }), 'a non-text response id'],
  [done({ response: { id: 'a\nb' } }), 'an invalid response id'],
  [done({ response_id: 'a', response: { id: 'b' } }), 'conflicting response ids'],
  [done({ status: 'x'.repeat(65) }), 'an invalid status'],
  [done({ status: 'failed', response: { status: 'completed' } }), 'conflicting response statuses'],
] as const;
for (const [data, fault] of badMessages) {
  test(`a message with ${fault} is a protocol error`, () => {
    const message = `TTS returned ${fault}`;
    // A bad message comes back as an event and is not thrown, so the caller handles it like other
    // server events.
    assert.deepEqual(protocol.parseServerMessage(data), { type: 'response_protocol_error', message });
  });
}

test('audio passes exactly when it is the canonical Base64 of whole samples, with or without padding', () => {
  const deltas = [''];
  // The loop also visits what it appends, so it covers all 87,381 strings of up to eight of these
  // four characters.
  for (const delta of deltas) if (delta.length < 8) deltas.push(...['A', 'Q', 'E', '='].map((next) => delta + next));
  for (const delta of [...deltas, 'AAB=', 'AA-=', 'AA A=']) {
    const bytes = Buffer.from(delta, 'base64');
    const base64 = bytes.toString('base64');
    // Buffer decodes leniently, so only encoding the bytes again shows whether the text was
    // canonical. "AAE=" and "AAE" both pass as two bytes, while "AAB=" has stray low bits, comes
    // back as "AAA=" and is refused.
    const isSound = bytes.length > 0 && bytes.length % 2 === 0 && [base64, base64.replaceAll('=', '')].includes(delta);
    const refusal = { type: 'response_protocol_error', message: 'TTS returned invalid audio data' };
    assert.deepEqual(parse({ type: 'response.audio.delta', delta }), isSound ? { type: 'audio', base64 } : refusal);
  }
});

test('an old-style provider error keeps its category, never its words', () => {
  const event = parse({ code: 'InvalidApiKey', message: 'sk-12345678 is wrong', request_id: 'r' });
  assert.partialDeepStrictEqual(event, { type: 'error', recoverable: false, providerErrorCategory: 'auth' });
  // Searches the whole event, so the key may not slip through in a field that the partial
  // comparison above ignores.
  assert.doesNotMatch(JSON.stringify(event), /sk-12345678/);
});

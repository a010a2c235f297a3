import assert from 'node:assert/strict';
import { test } from 'node:test';
import { astRequest, astResponse } from '../../../../stand-ins/speech/volcengine/ast-messages.ts';
import { decodeResponse, encodeAudio, encodeFinishSession, encodeStartSession } from './volcengine-ast-codec.ts';

const bytes = (hex: string) => Buffer.from(hex.replaceAll(' ', ''), 'hex');
const sourceAudio = { format: 'wav', codec: 'raw', rate: 16000, bits: 16, channel: 1 };

test('writes the known bytes of a finish and of a chunk of sound', () => {
  assert.deepEqual(encodeFinishSession('abc'), bytes('0A 05 32 03 61 62 63 10 66'));
  assert.deepEqual(
    encodeAudio('abc', Buffer.of(1, 2)),
    bytes('0A 05 32 03 61 62 63 10 C8 01 22 15 22 03 77 61 76 2A 03 72 61 77 38 80 7D 40 10 48 01 72 02 01 02'),
  );
  // Without sound the format is still sent, but the field for the sound is left out, so the
  // decoded message has no binaryData.
  assert.deepEqual(astRequest.decode(encodeAudio('abc', Buffer.of())).sourceAudio, sourceAudio);
});

test('sound of any length arrives whole', () => {
  // From 128 bytes on, a length takes two bytes; each nested message comes to that at another size.
  for (let size = 80; size <= 130; size++) {
    const sound = Buffer.alloc(size, 7);
    const { sourceAudio: sent } = astRequest.decode(encodeAudio('abc', sound));
    assert.deepEqual(sent, { ...sourceAudio, binaryData: sound });
  }
});

test('writes a start byte for byte as a protobuf library does', () => {
  // One pair is usable, once trimmed. The blank source and the empty target must both vanish from
  // the glossary. The source language is not given below, so the codec's default has to match the
  // expected zh.
  const phrases = { ' 保温杯 ': ' flask '.repeat(30), ' ': 'no source', 无译文: '' };
  const expected = astRequest.encode({
    requestMeta: { sessionId: 'abc' },
    event: 100,
    user: { uid: 'morvik-live-translation-desktop', did: 'windows' },
    sourceAudio,
    targetAudio: { format: 'pcm', rate: 16000 },
    request: {
      mode: 's2s',
      sourceLanguage: 'zh',
      targetLanguage: 'ja',
      corpus: { glossary: [{ source: '保温杯', target: ' flask '.repeat(30).trim() }] },
    },
  });
  assert.deepEqual(
    encodeStartSession({ sessionId: 'abc', mode: 's2s', targetLanguage: 'ja', phrases }),
    Buffer.from(expected),
  );
});

test('a start for text only has no target audio, and no glossary without a usable pair', () => {
  const start = encodeStartSession({ sessionId: 'abc', mode: 's2t', targetLanguage: 'ru', phrases: { 空: ' ' } });
  const { targetAudio, request } = astRequest.decode(start);
  assert.deepEqual([targetAudio, request], [undefined, { mode: 's2t', sourceLanguage: 'zh', targetLanguage: 'ru' }]);
});

// The session id and the sequence are encoded as well, but AstResponse has no place for them, and
// the strict comparison shows that they are dropped.
test('reads what a protobuf library wrote', () => {
  const fields = {
    event: 655,
    data: Buffer.alloc(300, 7),
    text: '好',
    startTime: 1,
    endTime: 3e5,
    mutedDurationMs: 128,
  };
  const meta = { statusCode: 45_000_001, message: 'no' };
  const message = astResponse.encode({ ...fields, responseMeta: { ...meta, sessionId: 'abc', sequence: 9 } });
  assert.deepEqual(decodeResponse(Buffer.from(message)), { ...fields, ...meta });
});

/**
 * Each row names just the fields that matter to it, as the comparison is partial. Of a repeated
 * field the first value counts, and a skipped field that runs past the end simply ends the
 * reading.
 */
const tolerated = [
  ['nothing', '', { event: 0, text: '', message: '' }],
  ['a repeated field', '10 01 10 02', { event: 1 }],
  ['a field of the other wire type', '12 01 05 10 03', { event: 3 }],
  ['fixed-size fields, the last cut off', '09 0000000000000000 0D 00000000 10 04 09 00', { event: 4 }],
  ['a number beyond 32 bits', '28 80 80 80 80 80 01', { startTime: 2 ** 35 }],
  ['a negative number', '28 FF FF FF FF FF FF FF FF FF 01 10 05', { startTime: 0, event: 5 }],
  ['a key of 63 bits', 'FA FF FF FF FF FF FF FF 7F 01 FF 10 05', { event: 5 }],
  ['broken UTF-8', '22 01 FF', { text: '\ufffd' }],
] as const;
for (const [what, hex, expected] of tolerated)
  test(`reads ${what}`, () => assert.partialDeepStrictEqual(decodeResponse(bytes(hex)), expected));

/**
 * The reader's errors reach the caller of decodeResponse unchanged, so a malformed message throws
 * instead of giving a half-filled response.
 */
const refused = [
  ['10 80', 'Unexpected end of protobuf message'],
  ['10 80 80 80 80 80 80 80 80 80 80 01', 'Invalid protobuf varint'],
  ['22 02 41', 'Invalid protobuf field length'],
  ['0A 01 13', 'Unsupported protobuf wire type: 3'],
] as const;
for (const [hex, message] of refused)
  test(`refuses ${hex}`, () => assert.throws(() => decodeResponse(bytes(hex)), { message }));

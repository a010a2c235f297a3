/*
 * Pins the byte layout of Seed TTS frames in three hex tables: encoder output compared byte for
 * byte, decoded frames compared only on the fields listed, and malformed frames matched to their
 * exact error message. Each row becomes a test titled with its hex, so a failing title shows the
 * frame itself.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decodeTtsFrame, encodeTtsEvent, encodeTtsFrame, EVENTS } from './volcengine-tts-codec.ts';

const bytes = (hex: string) => Buffer.from(hex.replaceAll(' ', ''), 'hex');

/**
 * The last row passes sequence 5, yet none is written: an error frame carries its code instead,
 * here 401 as 00000191.
 */
const written = [
  [encodeTtsEvent(EVENTS.START_CONNECTION), '11141000 00000001 00000002 7B7D'],
  [encodeTtsEvent(EVENTS.FINISH_SESSION, { sessionId: 'abc' }), '11141000 00000066 00000003 616263 00000002 7B7D'],
  [encodeTtsFrame({ type: 11, flag: 3, sequence: -2 }), '11B31000 FFFFFFFE 00000000'],
  [encodeTtsFrame({ type: 15, flag: 1, errorCode: 401, sequence: 5 }), '11F11000 00000191 00000000'],
] as const;
for (const [frame, hex] of written) test(`writes ${hex}`, () => assert.deepEqual(frame, bytes(hex)));

test('writes no value that would spill into its neighbour', () => {
  assert.throws(() => encodeTtsFrame({ flag: 16 }), { message: 'message flag must fit in four bits' });
  assert.throws(() => encodeTtsFrame({ event: 1.5 }), { message: 'Seed TTS event must be an integer' });
});

/**
 * The same word FFFFFFFE reads as -2 in a sequence but as 4294967294 in an error code. In the
 * second row the header claims two words, so AABBCCDD is skipped.
 */
const read = [
  [
    '11B40000 00000160 00000003 616263 00000002 0102',
    { type: 11, event: 352, sessionId: 'abc', payload: bytes('0102') },
  ],
  ['12941100 AABBCCDD 00000032 00000001 63 00000000', { headerSize: 8, compression: 1, event: 50, connectionId: 'c' }],
  ['11C41000 00000032 00000001 63', { event: 50, connectionId: '', payload: bytes('63') }],
  ['11B30000 FFFFFFFE 00000000', { sequence: -2, event: 0 }],
  ['11F01000 FFFFFFFE 00000000', { errorCode: 2 ** 32 - 2 }],
] as const;
for (const [hex, expected] of read)
  test(`reads ${hex}`, () => assert.partialDeepStrictEqual(decodeTtsFrame(bytes(hex)), expected));

/**
 * A length of FFFFFFFF must run past the end, not be taken as -1 and move the reader backwards.
 */
const refused = [
  ['119410', 'Seed TTS frame is too short (3 bytes)'],
  ['21941000', 'Unsupported Seed TTS protocol version 2'],
  ['10941000', 'Invalid Seed TTS header size 0'],
  ['12941000', 'Invalid Seed TTS header size 8'],
  ['11941000 00000096 0000', 'Seed TTS frame ended before session identifier length'],
  ['11941000 00000032 FFFFFFFF', 'Seed TTS frame ended before connection identifier'],
  ['11B00000 00000002 01', 'Seed TTS frame ended before payload'],
  ['11B00000 00000001 01 02', 'Seed TTS frame has 1 unexpected trailing bytes'],
] as const;
for (const [hex, message] of refused)
  test(`refuses ${hex}`, () => assert.throws(() => decodeTtsFrame(bytes(hex)), { message }));

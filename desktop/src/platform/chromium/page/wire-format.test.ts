/*
 * Sends values through the host's wire format and back, and checks that they return unchanged or
 * are refused.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { hostWireFormat } from './wire-format.ts';

const { read, write } = hostWireFormat;

test('a key named __proto__ stays a key', () => {
  // Parsed, because in an object literal this key would set the prototype.
  const record: unknown = JSON.parse('{"__proto__": {"admin": ["yes"]}}');
  assert.deepEqual(read(write(record)), record);
});

test('no list passes for a tag, and the value that is written stays as it was', () => {
  // Built anew at each call, so the written lists are compared with untouched ones. `['absent']`
  // travels as `['list', ['absent']]`.
  const lists = () => [
    ['absent'],
    [['absent']],
    [undefined, 'x'],
    [Number.NaN],
    [1, ['number', '2']],
    { in: [[], ['list']] },
  ];
  const written = lists();
  assert.deepEqual(read(write(written)), lists());
  assert.deepEqual(written, lists());
});

test('of a Buffer in the pool only its own bytes cross, and a buffer stays a buffer', () => {
  const [bytes, buffer] = read(write([Buffer.from('abc'), Uint8Array.of(1, 2).buffer])) as [Uint8Array, ArrayBuffer];
  assert.deepEqual(
    [bytes, bytes.buffer.byteLength, buffer],
    [Uint8Array.of(97, 98, 99), 3, Uint8Array.of(1, 2).buffer],
  );
});

// `JSON.stringify` alone would turn the Set into `{}` and leave the function out.
for (const value of [new Set([1]), new Date(0), new Int16Array(1), 1n, () => {}])
  test(`refuses ${value.constructor.name} in place of sending an empty record`, () => {
    assert.throws(() => write({ value }), /Only plain data/);
  });

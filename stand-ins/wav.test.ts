/*
 * Checks the WAV code in both directions against sox, which serves as an independent reader and
 * writer, and then with headers that must be refused. One sound goes through all the tests. The
 * refusals need no sox and so run on every platform.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { decodeWav, encodeWav, pcmSamples } from './wav.ts';

/**
 * A ramp through nearly the whole 16-bit range, from -32768 to 32752 in steps of 16.
 */
const sound = { sampleRate: 16000, samples: Int16Array.from({ length: 4096 }, (_, index) => index * 16 - 32768) };
/**
 * `-D` turns off dithering, whose noise would spoil the exact comparisons.
 */
const sox = (input: Buffer, output: string) =>
  execFileSync('sox', ['-D', '-V1', '-t', 'wav', '-', ...output.split(' '), '-'], { input });
const readBySox = (file: Buffer) => pcmSamples(sox(file, '-t raw -e signed -b 16'));

const withSox = { skip: process.platform === 'win32' && 'sox is installed only on Linux' };

test('sox reads what was written, and what sox writes into a pipe is read', withSox, () => {
  assert.deepEqual(readBySox(encodeWav(sound)), sound.samples);
  assert.deepEqual(decodeWav(sox(encodeWav(sound), '-t wav')), sound);
});

// µ-law loses precision, so the yardstick is sox's own expansion of the file, not the original
// sound.
test('expands µ-law as sox does', withSox, () => {
  const file = sox(encodeWav(sound), '-t wav -e mu-law');
  assert.deepEqual(decodeWav(file).samples, readBySox(file));
});

function withNumber(offset: number, value: number): Buffer {
  const file = encodeWav(sound);
  file.writeUInt16LE(value, offset);
  return file;
}

const refused = [
  ['stereo', withNumber(22, 2), /not mono/],
  ['24 bits', withNumber(34, 24), /neither/],
  ['a header alone', encodeWav(sound).subarray(0, 36), /no "data" chunk/],
  ['another kind of file', Buffer.from('OggS'), /not a WAV/],
] as const;
for (const [what, file, message] of refused)
  test(`refuses ${what}`, () => assert.throws(() => decodeWav(file), message));

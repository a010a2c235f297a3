// Mono 16-bit PCM, as WAV files and as the bare bytes that cross a socket.
import { readFileSync, writeFileSync } from 'node:fs';

export interface Sound {
  readonly sampleRate: number;
  readonly samples: Int16Array;
}

export const durationMs = ({ samples, sampleRate }: Sound) => (samples.length * 1000) / sampleRate;

/** The same memory, not a copy. Every machine that runs this is little-endian, as the wire is. */
export const pcmBytes = (samples: Int16Array) => Buffer.from(samples.buffer, samples.byteOffset, samples.byteLength);

/** A copy, because the bytes may lie at an odd offset. Half a sample at the end is dropped. */
export function pcmSamples(bytes: Uint8Array): Int16Array {
  return new Int16Array(Uint8Array.from(bytes).buffer, 0, bytes.length >> 1);
}

export function encodeWav({ sampleRate, samples }: Sound): Buffer {
  const header = Buffer.alloc(44);
  header.write('RIFF', 0);
  header.writeUInt32LE(36 + samples.byteLength, 4);
  header.write('WAVEfmt ', 8);
  header.writeUInt32LE(16, 16); // size of the format chunk
  header.writeUInt16LE(1, 20); // PCM
  header.writeUInt16LE(1, 22); // channels
  header.writeUInt32LE(sampleRate, 24);
  header.writeUInt32LE(sampleRate * 2, 28); // bytes a second
  header.writeUInt16LE(2, 32); // bytes a sample
  header.writeUInt16LE(16, 34);
  header.write('data', 36);
  header.writeUInt32LE(samples.byteLength, 40);
  return Buffer.concat([header, pcmBytes(samples)]);
}

function findChunk(file: Buffer, id: string): Buffer {
  for (let offset = 12; offset + 8 <= file.length;) {
    const size = file.readUInt32LE(offset + 4);
    // A program that writes into a pipe declares more than it has written; `subarray` ends where the file does.
    if (file.toString('latin1', offset, offset + 4) === id) return file.subarray(offset + 8, offset + 8 + size);
    offset += 8 + size + (size % 2);
  }
  throw new Error(`The WAV file has no "${id}" chunk.`);
}

export function decodeWav(bytes: Uint8Array): Sound {
  const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (!/^RIFF.{4}WAVE$/s.test(file.toString('latin1', 0, 12))) throw new Error('This is not a WAV file.');
  const format = findChunk(file, 'fmt ');
  const monoPcm16 = format.readUInt16LE(0) === 1 && format.readUInt16LE(2) === 1 && format.readUInt16LE(14) === 16;
  if (!monoPcm16) throw new Error('The WAV file is not mono 16-bit PCM.');
  return { sampleRate: format.readUInt32LE(4), samples: pcmSamples(findChunk(file, 'data')) };
}

export const readWav = (path: string) => decodeWav(readFileSync(path));

export const writeWav = (path: string, sound: Sound) => writeFileSync(path, encodeWav(sound));

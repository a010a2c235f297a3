// Mono 16-bit PCM, as WAV files and as the bare bytes that cross a socket.
import { readFileSync, writeFileSync } from 'node:fs';

const PCM = 1;
const MU_LAW = 7;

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
  header.writeUInt16LE(PCM, 20);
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

const expandedMuLaw = Int16Array.from({ length: 256 }, (_, byte) => {
  const code = ~byte;
  const size = ((((code & 0x0f) << 3) + 132) << ((code >> 4) & 7)) - 132;
  return code & 0x80 ? -size : size;
});

/** Also reads µ-law, in which recordings take half the room. */
export function decodeWav(bytes: Uint8Array): Sound {
  const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (!/^RIFF.{4}WAVE$/s.test(file.toString('latin1', 0, 12))) throw new Error('This is not a WAV file.');
  const format = findChunk(file, 'fmt ');
  const data = findChunk(file, 'data');
  const [encoding, channels, bits] = [0, 2, 14].map((offset) => format.readUInt16LE(offset));
  const sampleRate = format.readUInt32LE(4);
  if (channels !== 1) throw new Error('The WAV file is not mono.');
  if (encoding === PCM && bits === 16) return { sampleRate, samples: pcmSamples(data) };
  if (encoding === MU_LAW) return { sampleRate, samples: new Int16Array(data).map((byte) => expandedMuLaw[byte]!) };
  throw new Error('The WAV file is neither 16-bit PCM nor µ-law.');
}

export const readWav = (path: string) => decodeWav(readFileSync(path));

export const writeWav = (path: string, sound: Sound) => writeFileSync(path, encodeWav(sound));

/*
 * Checks which files are accepted as evidence, using small real recordings and images and altered
 * copies of them. Helper functions patch, cut or join bytes so that each case breaks or stretches
 * one detail of a format. Beyond the verdict, the tests pin down the returned fingerprint, the
 * amount of data read from a long recording, and the refusal of a file that changes while it is
 * being checked.
 */
import assert from 'node:assert/strict';
import fs, {
  appendFileSync,
  mkdirSync,
  readFileSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { dirname, join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { inRepository } from '../../../scripts/repository.ts';
import { sha256Digest } from '../../base/digest.ts';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { inspectLiveEvidenceFile, validateLiveEvidenceFileAsync } from './live-evidence.ts';

const MIB = 1024 * 1024;
const real = (kind: string) => readFileSync(inRepository(`tests/fixtures/media/stream.${kind}`));
const [png, jpg, wav, mp4, mkv] = [real('png'), real('jpg'), real('wav'), real('mp4'), real('mkv')];

function fileWith(t: TestContext, name: string, content: Uint8Array): string {
  // The folder is called 'samples' on purpose: words such as 'sample' are refused in the file name
  // but must not matter in the folder.
  const path = join(temporaryFolder(t), 'samples', name);
  mkdirSync(dirname(path));
  writeFileSync(path, content);
  return path;
}

/**
 * Works on a copy, because the fixtures are shared by all the tests.
 */
function patched(original: Buffer, offset: number, hex: string): Buffer {
  const copy = Buffer.from(original);
  copy.write(hex, offset, 'hex');
  return copy;
}

/**
 * Strings are read as hex, not as text, so '6d6f6f76' adds the four bytes of 'moov'.
 */
const joined = (...parts: (Buffer | string)[]) =>
  Buffer.concat(parts.map((part) => (typeof part === 'string' ? Buffer.from(part, 'hex') : part)));
const CLUSTER = '1f43b675';
const mkvBeforeCluster = mkv.subarray(0, mkv.indexOf(CLUSTER, 0, 'hex'));
/**
 * `Buffer.concat` fills up to the given total length with zeros, which places the cluster id at
 * exactly `offset`.
 */
const clusterAt = (offset: number) => joined(Buffer.concat([mkvBeforeCluster], offset), CLUSTER);
/**
 * A box starts with its four-byte size, followed by its type, so the cut goes 4 bytes before the
 * name 'moov'.
 */
const mp4BeforeMoov = mp4.subarray(0, mp4.indexOf('moov') - 4);

for (const kind of ['mp4', 'mov', 'mkv', 'wav', 'm4a', 'png', 'jpg'])
  test(`a real ${kind} file is fingerprinted, whatever its folder is called`, async (t) => {
    const path = fileWith(t, `live.${kind.toUpperCase()}`, real(kind));
    // The spaces around the path and the upper-case extension must both be normalized: the result
    // has the bare path and a lower-case media type.
    assert.deepEqual(await validateLiveEvidenceFileAsync(` ${path} `), {
      evidencePath: path,
      evidenceClass: 'real-observation',
      mediaType: kind,
      sizeBytes: real(kind).length,
      modifiedAt: statSync(path).mtime.toISOString(),
      sha256: sha256Digest(real(kind)),
    });
  });

const INCOMPLETE = /结构不完整/;
/**
 * A null refusal means the file must be accepted. PNG width is at offset 16, after the 8-byte
 * signature and the chunk's length and type. In the silent WAV, hex 24 is 36, its 44 bytes less 8.
 * The odd chunk holds one byte and one of padding. A box size of 1 announces a 64-bit size: here
 * hex 11, a 16-byte header and one byte of content. Size 0 means up to the end of the file, and 4
 * is less than the 8-byte header. At 1 MiB minus 2, the four-byte cluster id straddles the
 * boundary.
 */
const cases: [what: string, name: string, content: Buffer, refusal: RegExp | null][] = [
  ['a name that says sample', 'Sample.MP4', mp4, /文件名包含模拟/],
  ['a name that says simulated in Chinese', '模拟观众端.wav', wav, /文件名包含模拟/],
  ['another kind of file', 'notes.txt', png, /只接受 MP4/],
  ['an empty file', 'live.png', Buffer.alloc(0), /文件为空/],
  ['a PNG named as a JPEG', 'live.jpg', png, /签名与文件格式不符/],
  ['a PNG of 40 bytes', 'live.png', png.subarray(0, 40), INCOMPLETE],
  ['a PNG without its end', 'live.png', png.subarray(0, -1), INCOMPLETE],
  ['a PNG of width 0', 'live.png', patched(png, 16, '00000000'), INCOMPLETE],
  ['a PNG without image data', 'live.png', patched(png, png.indexOf('IDAT'), '74'), INCOMPLETE],
  ['a PNG with bytes after its end', 'live.png', joined(png, 'ff'.repeat(20)), null],
  ['a cut JPEG', 'live.jpeg', jpg.subarray(0, -1), INCOMPLETE],
  ['a JPEG without a frame', 'live.jpg', patched(jpg, jpg.indexOf('ffc0', 0, 'hex'), 'ffc4'), INCOMPLETE],
  ['a cut WAV', 'live.wav', wav.subarray(0, -2), INCOMPLETE],
  ['a WAV without sound', 'live.wav', patched(patched(wav, 4, '24000000'), 40, '00000000').subarray(0, 44), INCOMPLETE],
  ['a WAV with an odd chunk', 'live.wav', joined(wav.subarray(0, 36), '4c495354010000007800', wav.subarray(36)), null],
  ['a WAV with zeros first', 'live.wav', joined(wav.subarray(0, 36), Buffer.alloc(8200), wav.subarray(36)), null],
  ['an MP4 that was not finished', 'live.mp4', mp4BeforeMoov, INCOMPLETE],
  ['a cut MP4', 'live.mp4', mp4.subarray(0, -1), INCOMPLETE],
  ['a box with a 64-bit size', 'live.mp4', joined(mp4BeforeMoov, '000000016d6f6f76000000000000001100'), null],
  ['a box cut inside its 64-bit size', 'live.mp4', joined(mp4, '000000016d6f6f760000'), INCOMPLETE],
  ['a box that runs to the end', 'live.mp4', patched(mp4, mp4BeforeMoov.length, '00000000'), null],
  ['a box smaller than its header', 'live.mp4', joined(mp4, '0000000466726565'), INCOMPLETE],
  ['a cluster across two blocks', 'live.mkv', clusterAt(MIB - 2), null],
  ['a cluster after 64 MiB', 'live.mkv', clusterAt(64 * MIB), INCOMPLETE],
];
for (const [what, name, content, refusal] of cases)
  test(`${refusal ? 'refuses' : 'accepts'} ${what}`, (t) => {
    const path = fileWith(t, name, content);
    if (refusal) assert.throws(() => inspectLiveEvidenceFile(path), refusal);
    else assert.equal(inspectLiveEvidenceFile(path).sizeBytes, content.length);
  });

test('reads little more than the headers of a recording in many fragments', (t) => {
  // One fragment is a 'moof' box of 1,000 bytes (hex 3e8) and an 'mdat' box of 65,536 (hex 10000).
  // A hundred of them make about 6.6 MB, so staying below 200,000 bytes is possible only by
  // skipping over the contents of boxes.
  const fragment = joined('000003e86d6f6f66', Buffer.alloc(992), '000100006d646174', Buffer.alloc(65_528));
  const path = fileWith(t, 'live.mp4', joined(mp4, ...Array<Buffer>(100).fill(fragment)));
  const reads = t.mock.method(fs, 'readSync').mock;
  // Named imports from `node:fs` keep the old function until this call copies the mock to them.
  // The second call, after the restore, undoes that for later tests.
  syncBuiltinESMExports();
  inspectLiveEvidenceFile(path);
  reads.restore();
  syncBuiltinESMExports();
  // `readSync` returns the number of bytes it read; a call without a result counts as 0.
  const bytesRead = reads.calls.reduce((sum, { result = 0 }) => sum + result, 0);
  assert.ok(bytesRead > 0 && bytesRead < 200_000, `${bytesRead} bytes were read`);
});

test('refuses no path, a missing file and a folder', (t) => {
  const path = join(temporaryFolder(t), 'live.mp4');
  for (const none of [' ', undefined])
    assert.throws(() => inspectLiveEvidenceFile(none as string), /必须选择真实媒体证据文件/);
  assert.throws(() => inspectLiveEvidenceFile(path), /真实存在的证据文件/);
  mkdirSync(path);
  assert.throws(() => inspectLiveEvidenceFile(path), /不能只选文件夹/);
});

/**
 * One change alters the size, the other only the modification time, so comparing just one of the
 * two would miss a case.
 */
const changes: Record<string, (path: string) => void> = {
  grows: (path) => appendFileSync(path, Buffer.alloc(8)),
  'is written again at the same size': (path) => utimesSync(path, 1, 1),
};
for (const [what, change] of Object.entries(changes))
  test(`a file that ${what} during the check is refused, and accepted afterwards`, async (t) => {
    const path = fileWith(t, 'live.wav', wav);
    // Extends the short WAV with zeros to 3 MiB, which gives the check more than one megabyte
    // block to read.
    truncateSync(path, 3 * MIB);
    // Not awaited, so the change on the next line happens while the check is still pending.
    const check = validateLiveEvidenceFileAsync(path);
    change(path);
    await assert.rejects(check, /证据仍在写入/);
    // The refusal must not stick: once the file is at rest, the same path passes with the hash of
    // its new content.
    assert.equal((await validateLiveEvidenceFileAsync(path)).sha256, sha256Digest(readFileSync(path)));
  });

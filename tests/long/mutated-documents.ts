// Sends damaged documents through the reader: a thousand, or as many as the argument says. Each must be read or be
// refused in plain words, and must leave no process and no folder behind.
import assert from 'node:assert/strict';
import { randomInt } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { readProductDocument } from '../../desktop/src/product-knowledge/documents/product-document-reader.ts';
import * as made from '../../desktop/src/product-knowledge/documents/testing/made-documents.ts';
import { errorMessage } from '../../desktop/src/shared/errors.ts';
import { longestStallMs } from '../bench/stalls.ts';

/**
 * Damages real documents at random and passes them to the product document reader in four lanes.
 * Each file is written to a shared folder, read, judged by its outcome and removed. The reader
 * gets the same folder for its temporary files, so once all lanes are done an empty folder shows
 * that both sides cleaned up. The damage has no seed: the file kept after a failure is the only
 * way to repeat it.
 */
const AT_ONCE = 4;
const count = Number(process.argv[2] ?? 1000);
// It stays after a failure, with the document that caused it.
const folder = mkdtempSync(join(tmpdir(), 'tingfan-long-'));

const picture = made.pictureOf(made.PRICE_TAG);
const originals: [name: string, bytes: Buffer][] = [
  ['scan.pdf', await made.scanOf(made.PRICE_TAG)],
  ['black.bmp', made.bmpOf(4, 4)],
];
for (const name of ['leaflet.doc', 'leaflet.docx', 'leaflet.pdf', 'terms.xls', 'terms.xlsx'])
  originals.push([name, readFileSync(made.officeFile(name))]);
for (const format of ['png', 'jpeg', 'webp', 'tiff'] as const)
  originals.push([`tag.${format}`, await picture.toFormat(format).toBuffer()]);

/**
 * At most the length minus 9, so a four-byte overwrite starting here stays inside. The document
 * must be longer than 8 bytes.
 */
const somewhere = (bytes: Buffer) => randomInt(bytes.length - 8);
/**
 * The first keeps at least 8 bytes and loses at least one; the second redraws about eight bytes on
 * average. The third draws its two points separately: 100 and then 60 repeat bytes 60 to 99, while
 * 60 and then 100 drop them.
 */
const mutations: readonly ((bytes: Buffer) => Buffer)[] = [
  (bytes) => bytes.subarray(0, 8 + somewhere(bytes)),
  (bytes) => bytes.map((byte) => (randomInt(bytes.length) < 8 ? randomInt(256) : byte)) as Buffer,
  (bytes) => Buffer.concat([bytes.subarray(0, somewhere(bytes)), bytes.subarray(somewhere(bytes))]),
  (bytes) => {
    const start = somewhere(bytes);
    return Buffer.from(bytes).fill(0xff, start, start + 4);
  },
];

const recognizeImage = async () => ({ lines: [{ text: '字', confidence: 1, box: [] }], model: 'scripted' });
const outcomes = new Map<string, number>();

/**
 * Lane 1 takes documents 1, 5, 9 and so on, so no two lanes share a number or a path.
 */
async function readEvery(first: number): Promise<void> {
  for (let number = first; number < count; number += AT_ONCE) {
    const [name, bytes] = originals[number % originals.length]!;
    const path = join(folder, `${number}-${name}`);
    writeFileSync(path, mutations[randomInt(mutations.length)]!(bytes));
    // Success and refusal both become a text, so one check and one tally serve both.
    const outcome = await readProductDocument(path, { tempRoot: folder, recognizeImage }).then(
      () => '已读取',
      errorMessage,
    );
    assert.match(outcome, /\p{Script=Han}/u, `${path}: ${outcome}`);
    outcomes.set(outcome, (outcomes.get(outcome) ?? 0) + 1);
    // Reached only after the check above has passed, which keeps a failing document in the folder.
    rmSync(path);
  }
}

const { own } = await longestStallMs(() =>
  Promise.all(Array.from({ length: AT_ONCE }, (_, first) => readEvery(first))),
);
assert.deepEqual(readdirSync(folder), []);
// Linux lists the living children of the main thread here, so a process left by the reader would
// show up.
assert.equal(readFileSync(`/proc/self/task/${process.pid}/children`, 'utf8'), '');
rmSync(folder, { recursive: true });
for (const [outcome, times] of outcomes) console.log(`${times}`.padStart(5), outcome);
console.log(`Nothing was left behind, and the longest stall of this process was ${Math.round(own)} ms.`);

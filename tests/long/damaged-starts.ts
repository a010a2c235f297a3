// Damages each page of both databases, and takes, locks or removes each file of the user's folder, before a start and a sale.
// By hand: `npm run long -- damaged-starts [PATTERN]`; all of it takes some ten minutes.
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { chmodSync, mkdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test, type TestContext } from 'node:test';
import { lockDatabase, lockFile, readDatabase, takeAway } from '../starts/other-program.ts';
import { MEMORY, PRODUCTS, returningSeller } from '../starts/returning-seller.ts';

/**
 * Registers one test per kind of damage and target, all through `startAfter`. That function copies
 * the sound folder, lets the case damage the copy, starts and sells on it, and then compares what
 * was told with what is lacking. The loops below supply the targets: first the pages of the two
 * databases, then the files at the top of the folder.
 */
const PAGE_BYTES = 4096;
const MOMENTS_MS = [20, 200, 2000];

const seller = await returningSeller({ after });
const [pattern = ''] = process.argv.slice(2);

/** The folder is a fresh copy. */
function startAfter(
  what: string,
  prepare: (t: TestContext, userData: string) => unknown,
  expect: 'all' | 'told',
): void {
  // A plain part of the title, not an expression. The empty default is contained in every title,
  // so everything runs.
  if (what.includes(pattern))
    test(what, async (t) => {
      const userData = seller.copyFolder(t);
      await prepare(t, userData);
      const { told, lacks } = await seller.startAndSell(t, userData);
      // `all` allows neither a message nor a loss. `told` accepts a loss only together with a
      // message, and also passes when nothing is lacking.
      if (expect === 'all') assert.deepEqual({ told, lacks }, { told: [], lacks: [] });
      else assert.ok(told.length > 0 || lacks.length === 0, `nobody tells that ${lacks.join(' and ')} are gone`);
    });
}

/**
 * Each changes the page it is given in place. The last one flips the lowest bit of byte 4000, so
 * 0x41 would become 0x40.
 */
const PAGE_DAMAGES: Record<string, (page: Buffer) => void> = {
  'is empty': (page) => void page.fill(0),
  'is noise': (page) => void randomBytes(PAGE_BYTES).copy(page),
  'has lost its head': (page) => void page.fill(0xff, 0, 8),
  'has lost its second half': (page) => void page.fill('A', PAGE_BYTES / 2),
  'has 100 other bytes': (page) => void page.fill('z', 3000, 3100),
  'has one other bit': (page) => void page.writeUInt8(page.readUInt8(4000) ^ 1, 4000),
};
for (const database of [MEMORY, PRODUCTS]) {
  const whole = readFileSync(join(seller.sound, database));
  for (const [damage, apply] of Object.entries(PAGE_DAMAGES))
    for (let start = 0; start < whole.length; start += PAGE_BYTES)
      startAfter(
        `page ${start / PAGE_BYTES + 1} of ${database} ${damage}`,
        (_t, userData) => {
          // A copy, because `apply` writes through a view of these bytes and `whole` serves the
          // later cases too. With `start` at 8192, only bytes 8192 to 12287 change, which the
          // title calls page 3.
          const bytes = Buffer.from(whole);
          apply(bytes.subarray(start, start + PAGE_BYTES));
          writeFileSync(join(userData, database), bytes);
        },
        'told',
      );
  startAfter(
    `${database} is read by another program`,
    async (t, userData) => t.after(await readDatabase(join(userData, database), 5000)),
    'all',
  );
}

const files = seller.files.filter((file) => !file.includes('/'));
for (const file of files) {
  const isDatabase = file.endsWith('.sqlite');
  for (const ms of MOMENTS_MS) {
    startAfter(
      `${file} is locked for ${ms} ms`,
      async (t, userData) => {
        const path = join(userData, file);
        t.after(isDatabase ? await lockDatabase(path, ms) : lockFile(path, ms));
      },
      'all',
    );
    startAfter(
      `${file} is away for ${ms} ms`,
      async (t, userData) => t.after(await takeAway(join(userData, file), ms)),
      'all',
    );
  }
  startAfter(`${file} is emptied`, (_t, userData) => truncateSync(join(userData, file)), 'told');
  startAfter(`${file} is gone`, (_t, userData) => rmSync(join(userData, file)), 'told');
  startAfter(`${file} is write-protected`, (_t, userData) => chmodSync(join(userData, file), 0o400), 'all');
  startAfter(
    `${file} is a folder`,
    (_t, userData) => {
      // The file must go first, as no folder can be made at a path that a file holds.
      rmSync(join(userData, file));
      mkdirSync(join(userData, file, 'inner'), { recursive: true });
    },
    'told',
  );
}

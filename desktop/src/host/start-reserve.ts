// Space on the disk that is kept for the next start. On a full disk the browser cannot open the pages' storage, and begins a
// new one: the seller's prepared answers would be gone for good.
import { randomBytes } from 'node:crypto';
import fs from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';

const PIECE_BYTES = 64 * 1024;
const PIECES = 64;
const RESERVE_BYTES = PIECES * PIECE_BYTES;
/** With less, the space is worth more to the sale at hand. */
const AMPLE_BYTES = 16 * RESERVE_BYTES;

const reserveIn = (folder: string) => join(folder, 'start-reserve');

function freeBytes(folder: string): number {
  const { bavail, bsize } = fs.statfsSync(folder);
  return bavail * bsize;
}

/** To be called before the desktop starts. The emptied file stays, so that `keepReserve` fills it again. */
export function giveReserveBack(folder: string): void {
  try {
    if (freeBytes(folder) < RESERVE_BYTES) fs.truncateSync(reserveIn(folder));
  } catch {
    // There is none, or the folder takes no changes: whoever writes there tells of it.
  }
}

/** To be called once the pages' storage is open. */
export async function keepReserve(folder: string): Promise<void> {
  try {
    const kept = fs.statSync(reserveIn(folder), { throwIfNoEntry: false });
    if (kept ? kept.size === RESERVE_BYTES : freeBytes(folder) < AMPLE_BYTES) return;
    // Windows may compress the folder, and zeros would then keep nothing.
    const pieces = Array.from({ length: PIECES }, () => randomBytes(PIECE_BYTES));
    await writeFile(reserveIn(folder), pieces);
  } catch {
    // What still fitted is kept.
  }
}

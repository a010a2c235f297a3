// Keeps a damaged file under another name. It is never deleted: support may still save what it holds.
import fs from 'node:fs';
import { whileHeld, whileScanned } from './held-files.ts';

/** What SQLite writes beside a database. */
export const JOURNALS = ['-wal', '-shm', '-journal'];

export const damagedPathFor = (path: string, detectedAt = new Date().toISOString()) =>
  `${path}.corrupt-${detectedAt.replace(/[^a-z0-9]/gi, '')}`;

const presentParts = (path: string) => ['', ...JOURNALS].filter((suffix) => fs.existsSync(path + suffix));

/** Moves the file out of the way. A database takes its journals along, or SQLite would apply them to the new one. */
export function setAside(path: string): void {
  const aside = damagedPathFor(path);
  for (const suffix of presentParts(path)) whileHeld(path, () => fs.renameSync(path + suffix, aside + suffix));
}

/** For a database that stays in its place until another one takes it. */
export function copyAside(path: string, aside = damagedPathFor(path)): void {
  const parts = presentParts(path);
  try {
    for (const suffix of parts) whileScanned(path, () => fs.copyFileSync(path + suffix, aside + suffix));
  } catch (error) {
    // Otherwise each start on a full disk would leave another half of a copy.
    for (const suffix of parts) fs.rmSync(aside + suffix, { force: true });
    throw error;
  }
}

// Moves a damaged file out of the way. It is never deleted: support may still save what it holds.
import fs from 'node:fs';
import { whileHeld } from './held-files.ts';

export const damagedPathFor = (path: string, detectedAt = new Date().toISOString()) =>
  `${path}.corrupt-${detectedAt.replace(/[^a-z0-9]/gi, '')}`;

/** A database takes its side files along, or SQLite would apply them to the new one. */
export function setAside(path: string, aside = damagedPathFor(path)): void {
  for (const suffix of ['', '-wal', '-shm', '-journal'])
    if (fs.existsSync(path + suffix)) whileHeld(path, () => fs.renameSync(path + suffix, aside + suffix));
}

// Second names for the files of the pages' storage, which holds the seller's prepared answers and the set-up. The browser
// keeps the latest changes in a "….log": cleaning programs delete every file of such a name, and some the whole folder.
import fs from 'node:fs';
import { join } from 'node:path';

const storageIn = (folder: string) => join(folder, 'Local Storage', 'leveldb');
const keptIn = (folder: string) => join(folder, 'page-storage');

function unlessRefused<Result>(work: () => Result): Result | undefined {
  try {
    return work();
  } catch {
    // The name is there already, or no folder is. Windows also keeps each name of an open file: then the old one is right.
    return undefined;
  }
}

const namesIn = (folder: string) => unlessRefused(() => fs.readdirSync(folder)) ?? [];

function link(from: string, to: string, newName: (name: string) => string): void {
  const names = namesIn(from);
  if (names.length > 0) unlessRefused(() => fs.mkdirSync(to, { recursive: true }));
  for (const name of names) unlessRefused(() => fs.linkSync(join(from, name), join(to, newName(name))));
}

/** The browser numbers its files upwards, from one run to the next. */
const lastManifest = (folder: string) => namesIn(folder).findLast((name) => name.startsWith('MANIFEST-')) ?? '';

/** To be called before the desktop starts. The browser itself removes what it had replaced since. */
export function restorePageStorage(folder: string): void {
  const manifest = lastManifest(storageIn(folder));
  // Then it has begun a new storage since, and would take the old one's changes for later ones.
  if (manifest && manifest < lastManifest(keptIn(folder))) return;
  link(keptIn(folder), storageIn(folder), (name) => name.replace('_', '.'));
}

/** To be called once the storage is open, and at the end for the files that are new since. */
export function keepPageStorage(folder: string): void {
  if (namesIn(storageIn(folder)).length === 0) return;
  for (const name of namesIn(keptIn(folder))) unlessRefused(() => fs.unlinkSync(join(keptIn(folder), name)));
  link(storageIn(folder), keptIn(folder), (name) => name.replace('.', '_'));
}

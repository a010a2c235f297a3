// A copy of the file in which Electron keeps the key to the sign-in, the saved keys and the history, on Windows. When that file
// is gone or damaged, or Windows refuses its key once, Electron makes a new key, and nothing older can be read.
import { existsSync, readFileSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { writeFileDurably } from '../base/durable-json.ts';
import { whileHeld } from '../base/held-files.ts';
import { asRecord, parseJson } from '../shared/values.ts';

/** The file's text, or the empty text when it is missing or damaged. */
function soundText(path: string): string {
  const text = existsSync(path) ? whileHeld(path, () => readFileSync(path, 'utf8')) : '';
  return parseJson(text) ? text : '';
}

/** What changes with the key: the whole text where a later Electron keeps it under another name. */
const keyIn = (text: string) => JSON.stringify(asRecord(parseJson(text)).os_crypt ?? text);

/** To be called before the desktop starts, which reads the key. */
export function keepEncryptionKey(folder: string): void {
  const [original, copy] = [join(folder, 'Local State'), join(folder, 'encryption-key-copy.json')];
  try {
    const [current, kept] = [soundText(original), soundText(copy)];
    // Support can bring the old key back. None is ever deleted, because Windows may refuse the new ones too, for days.
    const putOldKeyAside = () => {
      if (!kept || keyIn(current) === keyIn(kept)) return;
      const until = new Date().toISOString().replace(/\W/g, '');
      whileHeld(copy, () => renameSync(copy, `${original}.until-${until}`));
    };
    // Only once the new copy is written: on a full disk, that of the old key stays.
    if (current && current !== kept) writeFileDurably(copy, current, { beforeRename: putOldKeyAside });
    if (!current && kept) writeFileDurably(original, kept);
  } catch {
    // Another program holds one of them, or the disk is full. The key itself may be sound.
  }
}

// A copy of the file in which Electron keeps the key to the sign-in, the saved keys and the history, on Windows. When that file
// is gone or damaged, Electron makes a new key, and nothing older could ever be read again.
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeFileDurably } from '../base/durable-json.ts';
import { whileHeld } from '../base/held-files.ts';
import { parseJson } from '../shared/values.ts';

/** The file's text, or the empty text when it is missing or damaged. */
function soundText(path: string): string {
  const text = existsSync(path) ? whileHeld(path, () => readFileSync(path, 'utf8')) : '';
  return parseJson(text) ? text : '';
}

/** To be called before the desktop starts, which reads the key. */
export function keepEncryptionKey(folder: string): void {
  const [original, copy] = [join(folder, 'Local State'), join(folder, 'encryption-key-copy.json')];
  try {
    const [current, kept] = [soundText(original), soundText(copy)];
    // Whatever a sound file holds counts: a later Electron may keep its key under another name.
    if (current && current !== kept) writeFileDurably(copy, current);
    if (!current && kept) writeFileDurably(original, kept);
  } catch {
    // Another program holds one of them, or the disk is full. The key itself may be sound.
  }
}

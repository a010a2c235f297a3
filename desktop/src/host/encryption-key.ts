// A copy of the key to the sign-in, the saved keys and the history. On Windows, Electron keeps it in a file of its own, where
// Windows protects it. Without that file it makes a new key, and nothing older could ever be read again.
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeFileDurably } from '../base/durable-json.ts';
import { whileHeld } from '../base/held-files.ts';
import { asRecord, parseJson } from '../shared/values.ts';

/** The file's text, or the empty text when it holds no key. */
function textWithKey(path: string): string {
  const text = existsSync(path) ? whileHeld(path, () => readFileSync(path, 'utf8')) : '';
  return asRecord(asRecord(parseJson(text)).os_crypt).encrypted_key ? text : '';
}

/** To be called before the desktop starts, which reads the key. */
export function keepEncryptionKey(folder: string): void {
  const [original, copy] = [join(folder, 'Local State'), join(folder, 'encryption-key-copy.json')];
  try {
    const [current, kept] = [textWithKey(original), textWithKey(copy)];
    if (current && current !== kept) writeFileDurably(copy, current);
    if (!current && kept) writeFileDurably(original, kept);
  } catch {
    // Another program holds one of them, or the disk is full. The key itself may be sound.
  }
}

// Writes a folder's files for a test, and reads them all back afterwards.
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { errorCode } from '../../shared/errors.ts';
import { parseJson, recordOf, type PlainRecord } from '../../shared/values.ts';

/** A string is written unchanged, anything else as JSON. */
export function writeFiles(folder: string, files: PlainRecord): void {
  for (const [name, content] of Object.entries(files))
    writeFileSync(join(folder, name), typeof content === 'string' ? content : JSON.stringify(content));
}

/** JSON files are returned parsed, other files as text. */
export function readFiles(folder: string): PlainRecord {
  const names = readdirSync(folder);
  try {
    return recordOf(names, (name) => {
      const text = readFileSync(join(folder, name), 'utf8');
      return parseJson(text) ?? text;
    });
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
    // A write has just given its temporary file the final name.
    return readFiles(folder);
  }
}

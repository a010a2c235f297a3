// Writes a folder's files for a test, and reads them all back afterwards.
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseJson, recordOf, type PlainRecord } from '../../shared/values.ts';

/** A string is written unchanged, anything else as JSON. */
export function writeFiles(folder: string, files: PlainRecord): void {
  for (const [name, content] of Object.entries(files))
    writeFileSync(join(folder, name), typeof content === 'string' ? content : JSON.stringify(content));
}

/** JSON files are returned parsed, other files as text. */
export function readFiles(folder: string): PlainRecord {
  return recordOf(readdirSync(folder), (name) => {
    const text = readFileSync(join(folder, name), 'utf8');
    return parseJson(text) ?? text;
  });
}

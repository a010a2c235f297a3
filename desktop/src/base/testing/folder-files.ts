// Laying out a folder's files for a test, and looking at all of them afterwards.
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseJson, recordOf, type PlainRecord } from '../../shared/values.ts';

/** A text is written as it stands, anything else as JSON. */
export function writeFiles(folder: string, files: PlainRecord): void {
  for (const [name, content] of Object.entries(files))
    writeFileSync(join(folder, name), typeof content === 'string' ? content : JSON.stringify(content));
}

/** A file that holds JSON comes parsed, any other as its text. */
export function readFiles(folder: string): PlainRecord {
  return recordOf(readdirSync(folder), (name) => {
    const text = readFileSync(join(folder, name), 'utf8');
    return parseJson(text) ?? text;
  });
}

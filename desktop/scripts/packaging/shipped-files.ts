// What every build ships besides its runtime and its bridge scripts: the host's bundle, and the files that it reads.
import { cpSync } from 'node:fs';
import { join } from 'node:path';
import { buildPages, bundle, SHORTENED } from '../build.ts';
import { requireAgreements } from '../legal-manifest.ts';
import { inRepository } from '../repository.ts';
import { buildDocumentReader, readerIn } from './document-reader.ts';

/** The agreements, the tokenizer, the voice samples and the pictures. */
const COPIED_FOLDERS = ['desktop/src/legal', 'desktop/src/assets'];

export const BRIDGES_FOLDER = 'desktop/build/bridges';

/** Returns the folders of the packages in them. */
export async function writeShippedFiles(appPath: string): Promise<string[]> {
  requireAgreements();
  for (const folder of COPIED_FOLDERS) cpSync(inRepository(folder), join(appPath, folder), { recursive: true });
  const packages = [buildDocumentReader(appPath), buildPages(join(appPath, 'desktop/build'), SHORTENED)];
  return (await Promise.all(packages)).flat();
}

/** `readerFolder` is the source text of an expression: see `readerIn`. Returns what `bundle` does. */
export function bundleHost(entry: string, outfile: string, readerFolder: string): Promise<string[]> {
  return bundle({
    entryPoints: [inRepository(entry)],
    outfile,
    platform: 'node',
    format: 'cjs',
    ...SHORTENED,
    // The last two are optional native modules: `ws` works without them.
    external: ['electron', 'bufferutil', 'utf-8-validate'],
    plugins: [readerIn(readerFolder)],
    logOverride: { 'empty-import-meta': 'error' },
  });
}

/*
 * Builds the document reader and a host bundle into one temporary folder, loads the bundle from
 * there and has it parse real files. This covers the path from the host through the separate
 * reader process to its native packages.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../src/base/testing/temporary-folder.ts';
import type * as Isolated from '../../src/product-knowledge/documents/parse-isolated.ts';
import { bmpOf, officeFile } from '../../src/product-knowledge/documents/testing/made-documents.ts';
import { bundle } from '../build.ts';
import { inRepository } from '../repository.ts';
import { buildDocumentReader, readerIn } from './document-reader.ts';

test('a bundled host finds the bundled reader, which needs nothing of the repository', async (t) => {
  const folder = temporaryFolder(t);
  const outfile = join(folder, 'host.cjs');
  const entryPoints = [inRepository('desktop/src/product-knowledge/documents/parse-isolated.ts')];
  await buildDocumentReader(folder);
  // `__dirname` is evaluated inside `host.cjs`, so the reader is sought beside that file. Both
  // builds must therefore write to the same folder.
  await bundle({ entryPoints, outfile, platform: 'node', format: 'cjs', plugins: [readerIn('__dirname')] });
  // The bundle is CommonJS, which this ES module loads through a `require` of its own.
  const { parseIsolated }: typeof Isolated = createRequire(import.meta.url)(outfile);

  for (const format of ['pdf', 'doc', 'docx']) {
    const { blocks, images } = await parseIsolated(readFileSync(officeFile(`leaflet.${format}`)), format);
    assert.match(blocks[0]!.text, /炒锅/);
    assert.equal(images.length, 1);
  }
  assert.equal((await parseIsolated(readFileSync(officeFile('terms.xlsx')), 'xlsx')).blocks.length, 3);
  assert.equal((await parseIsolated(bmpOf(4, 4), 'bmp')).images.length, 1);
});

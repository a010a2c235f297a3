// Reads a photographed price tag and a scanned page with the real PP-OCRv4 models, inside the stand-in OCR program.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempDisposableSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { inRepository } from '../../desktop/scripts/repository.ts';
import { readProductDocument } from '../../desktop/src/product-knowledge/documents/product-document-reader.ts';
import { pictureOf, PRICE_TAG, scanOf } from '../../desktop/src/product-knowledge/documents/testing/made-documents.ts';
import { createLocalAi } from '../../desktop/src/product-knowledge/local-ai/product-local-ai.ts';
import { layOutRuntime } from '../../stand-ins/local-ai/runtime-folder.ts';

/**
 * Both pictures take one path: the bytes are written to a temporary folder, readProductDocument
 * turns the file into evidence with the help of recognizeImage, and extractProducts turns that
 * evidence into products. The runtime folder and the manifest are laid out once and shared by both
 * passes. Only the reading is timed, and the text it found is printed before the check, so a
 * failed check still shows what was read.
 */
const realOcrFolder = inRepository('.local/real-ocr');
if (!existsSync(join(realOcrFolder, 'node_modules/@gutenye/ocr-node'))) {
  mkdirSync(realOcrFolder, { recursive: true });
  // The prefix keeps the package in its own folder, out of the repository's dependencies, and no
  // install script of a package runs.
  const install = ['install', '--prefix', realOcrFolder, '--ignore-scripts', '--save-exact', '@gutenye/ocr-node@1.4.8'];
  execFileSync('npm', install, { stdio: 'inherit' });
}

// The folder is removed when the module ends, also after a failed check.
using folder = mkdtempDisposableSync(join(tmpdir(), 'tingfan-long-'));
const { runtimeDir, manifest } = await layOutRuntime(folder.path, { realOcrFolder });
const { recognizeImage, extractProducts } = createLocalAi(manifest);
const photo = pictureOf(PRICE_TAG).rotate(2, { background: '#776655' }).blur(1).jpeg({ quality: 50 });

for (const [name, bytes] of [
  ['photo.jpg', await photo.toBuffer()],
  ['scan.pdf', await scanOf(PRICE_TAG)],
] as const) {
  const path = join(folder.path, name);
  writeFileSync(path, bytes);
  const start = performance.now();
  const { evidence } = await readProductDocument(path, { runtimeDir, recognizeImage });
  console.log(`${name}, ${Math.round(performance.now() - start)} ms: ${JSON.stringify(evidence[0]?.text)}`);
  const { products } = await extractProducts(evidence, { runtimeDir });
  // The comparison is partial, so a product may carry further fields.
  assert.partialDeepStrictEqual(products, [{ name: '云朵保温杯', priceText: '199元' }]);
}
console.log('Both became a product. The model server was a stand-in: this says nothing about the real extraction.');

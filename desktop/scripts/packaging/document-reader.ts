// What a build ships for reading documents: the reader's process with its native packages, and the local AI's set-up.
import { cpSync, existsSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { Plugin } from 'esbuild';
import { bundle } from '../build.ts';
import { inRepository } from '../repository.ts';

export const LOCAL_AI_MANIFEST = 'desktop/src/product-knowledge/local-ai/product-local-ai-manifest.json';
export const LOCAL_AI_SETUP_FOLDER = 'product-import-setup';
const SETUP_SCRIPT = 'desktop/scripts/setup-product-local-ai.ps1';
export const READER_FOLDER = 'document-reader';
const READER_FILE = 'reader-process.mjs';
const NATIVE_PACKAGES = ['sharp', '@napi-rs/canvas'];
const PDF_DATA = ['package.json', 'LICENSE', 'cmaps', 'standard_fonts', 'wasm', 'iccs'];

/**
 * For the host's CommonJS bundle, which has no `import.meta` to find the reader by. `folder` is the source text of an
 * expression that gives the folder which holds the reader.
 */
export const readerIn = (folder: string): Plugin => ({
  name: 'reader-in',
  setup: (build) =>
    build.onLoad({ filter: /documents[\\/]reader-entry\.ts$/ }, () => ({
      contents: `
        import { join } from 'node:path';
        export const READER_ENTRY = join(${folder}, '${READER_FOLDER}', '${READER_FILE}');`,
    })),
});

/** A package with all that it needs. Of the native builds, only those for this machine are installed. */
function withDependencies(name: string): string[] {
  const manifest = inRepository('node_modules', name, 'package.json');
  if (!existsSync(manifest)) return [];
  const { dependencies, optionalDependencies } = JSON.parse(readFileSync(manifest, 'utf8'));
  return [name, ...Object.keys({ ...dependencies, ...optionalDependencies }).flatMap(withDependencies)];
}

/** Returns the folders of the packages that are copied or bundled. */
export async function buildDocumentReader(appPath: string): Promise<string[]> {
  const folder = join(appPath, READER_FOLDER);
  const native = NATIVE_PACKAGES.flatMap(withDependencies);
  for (const path of new Set([...native, ...PDF_DATA.map((name) => `pdfjs-dist/${name}`)]))
    cpSync(inRepository('node_modules', path), join(folder, 'node_modules', path), { recursive: true });
  const bundled = await bundle({
    entryPoints: [inRepository('desktop/src/product-knowledge/documents/reader-process.ts')],
    outfile: join(folder, READER_FILE),
    platform: 'node',
    // As CommonJS the PDF library does not find the canvas. The CommonJS packages inside still need a `require`.
    format: 'esm',
    banner: { js: "const require = process.getBuiltinModule('node:module').createRequire(import.meta.url);" },
    external: NATIVE_PACKAGES,
  });
  return [...native.map((name) => inRepository('node_modules', name)), ...bundled];
}

/** `folder` is `LOCAL_AI_SETUP_FOLDER` in a packaged build's resources, and otherwise `desktop`. */
export function copyLocalAiSetup(folder: string): void {
  for (const file of [SETUP_SCRIPT, LOCAL_AI_MANIFEST])
    cpSync(inRepository(file), join(folder, 'scripts', basename(file)));
}

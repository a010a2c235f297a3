// The application folder that Electron runs on Windows: the bundled host beside the files that it reads.
import { cpSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import manifest from '../../package.json' with { type: 'json' };
import { writeJsonAtomic } from '../src/base/durable-json.ts';
import { bridgeSources, buildPages, bundle } from './build.ts';
import { buildDocumentReader, copyLocalAiSetup, readerBesideHost } from './document-reader.ts';
import { inRepository } from './repository.ts';

/** A sandboxed preload script must be one CommonJS file. */
function bundlePreload(source: string, folder: string): Promise<void> {
  // The entry module exists only in memory. `JSON.stringify` quotes the source path and escapes
  // the backslashes of a Windows path, which would otherwise be read as escape sequences.
  const contents = `
    import * as bridge from ${JSON.stringify(source)};
    import { exposeBridge } from './bridge-entry.ts';
    exposeBridge(bridge);`;
  // Code from `stdin` has no folder of its own, so `resolveDir` is what lets './bridge-entry.ts'
  // be found.
  return bundle({
    stdin: { contents, resolveDir: inRepository('desktop/src/platform/electron') },
    outfile: join(folder, `${basename(source, '.ts')}.js`),
    format: 'cjs',
    external: ['electron'],
  });
}

export async function buildWindowsFolder(folder: string): Promise<void> {
  // Nothing from an earlier build survives, and `force` lets a first build pass without the
  // folder. This must precede every copy and bundle below.
  rmSync(folder, { recursive: true, force: true });
  const { name, productName, version, description, morvikProductMode } = manifest;
  writeJsonAtomic(join(folder, 'package.json'), {
    name,
    productName,
    version,
    description,
    morvikProductMode,
    main: 'host.cjs',
  });
  for (const files of ['desktop/src/legal', 'desktop/src/assets'])
    cpSync(inRepository(files), join(folder, files), { recursive: true });
  copyLocalAiSetup(join(folder, 'desktop'));
  // These run at the same time, after the synchronous copies are done. For the host, esbuild's
  // warning that `import.meta` is empty in a CommonJS bundle is raised to an error, so such a use
  // fails the build instead of the running host.
  await Promise.all([
    buildDocumentReader(folder),
    buildPages(join(folder, 'desktop/build')),
    ...bridgeSources().map((source) => bundlePreload(source, join(folder, 'desktop/build/bridges'))),
    bundle({
      entryPoints: [inRepository('desktop/src/start-electron.ts')],
      outfile: join(folder, 'host.cjs'),
      platform: 'node',
      format: 'cjs',
      // The last two are optional native modules: `ws` works without them.
      external: ['electron', 'bufferutil', 'utf-8-validate'],
      plugins: [readerBesideHost],
      logOverride: { 'empty-import-meta': 'error' },
    }),
  ]);
}

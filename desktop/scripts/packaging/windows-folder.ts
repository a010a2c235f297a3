// The application folder that Electron runs on Windows: the bundled host beside the files that it reads.
import { rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import manifest from '../../../package.json' with { type: 'json' };
import { writeJsonAtomic } from '../../src/base/durable-json.ts';
import { parseVersion } from '../../src/host/updates/update-manifest.ts';
import { SHELL_TEXT } from '../../ui/messages/shell-text.ts';
import { bridgeSources, bundle } from '../build.ts';
import { inRepository } from '../repository.ts';
import { copyLocalAiSetup } from './document-reader.ts';
import { BRIDGES_FOLDER, bundleHost, writeShippedFiles } from './shipped-files.ts';
import { writeNotices } from './third-party-notices.ts';

/** The installer puts the host into an archive, from which no native library can be loaded. The reader lies beside it. */
const BESIDE_THE_ARCHIVE = String.raw`__dirname.replace(/\.asar$/, '.asar.unpacked')`;

/** A sandboxed preload script must be one CommonJS file. */
function bundlePreload(source: string, folder: string): Promise<string[]> {
  const contents = `
    import * as bridge from ${JSON.stringify(source)};
    import { exposeBridge } from './bridge-entry.ts';
    exposeBridge(bridge);`;
  return bundle({
    stdin: { contents, resolveDir: inRepository('desktop/src/platform/electron') },
    outfile: join(folder, `${basename(source, '.ts')}.js`),
    format: 'cjs',
    external: ['electron'],
  });
}

/** The program compares its version with the latest release's, and does not start with one that it cannot compare. */
function requireVersion(version: string): void {
  try {
    parseVersion(version);
  } catch (cause) {
    const sentence = `No program could start with the version ${version} in package.json`;
    throw new Error(`${sentence}: write three numbers, such as 1.0.0`, { cause });
  }
}

export async function buildWindowsFolder(folder: string): Promise<void> {
  const { name, productName, version, morvikProductMode } = manifest;
  requireVersion(version);
  rmSync(folder, { recursive: true, force: true });
  writeJsonAtomic(join(folder, 'package.json'), {
    name,
    productName,
    version,
    // Windows shows these two: on the shortcut, and as the publisher among the installed applications.
    description: '中文直播带货的实时同声传译',
    author: { name: SHELL_TEXT.company },
    morvikProductMode,
    main: 'host.cjs',
  });
  copyLocalAiSetup(join(folder, 'desktop'));
  const packages = await Promise.all([
    writeShippedFiles(folder),
    ...bridgeSources().map((source) => bundlePreload(source, join(folder, BRIDGES_FOLDER))),
    bundleHost('desktop/src/start-electron.ts', join(folder, 'host.cjs'), BESIDE_THE_ARCHIVE),
  ]);
  writeNotices(folder, packages.flat());
}

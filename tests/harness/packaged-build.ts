// The packaged build, made once for a whole `npm test` by whichever test file asks first.
import { execFile } from 'node:child_process';
import { cpSync, existsSync, linkSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { buildPages } from '../../desktop/scripts/build.ts';
import { buildSingleExecutable, executableIn } from '../../desktop/scripts/packaging/single-executable.ts';
import { temporaryFolder } from '../../desktop/src/base/testing/temporary-folder.ts';

type Scope = Parameters<typeof temporaryFolder>[0];

/** Returns the executable. It lies outside the repository, and other tests use it too: change nothing beside it. */
export async function packagedBuild(scope: Scope): Promise<string> {
  const runFolder = process.env.TINGFAN_TEST_RUN_FOLDER ?? temporaryFolder(scope);
  const folder = join(runFolder, 'packaged');
  // Test files are processes of their own. They take turns under a lock, and all but the first find the build done.
  if (!existsSync(executableIn(folder)))
    await promisify(execFile)('flock', [runFolder, process.execPath, import.meta.filename, folder]);
  return executableIn(folder);
}

/** A file below `desktop/build`, and what becomes of its text. */
export type Plant = readonly [file: string, alter: (text: string) => string];

/** A copy with planted faults. The pages' scripts are given in their readable form. */
export async function alteredBuild(scope: Scope, plants: readonly Plant[]): Promise<string> {
  const original = await packagedBuild(scope);
  const folder = temporaryFolder(scope);
  const buildFolder = join(folder, 'resources/desktop/build');
  linkSync(original, executableIn(folder));
  cpSync(join(dirname(original), 'resources'), join(folder, 'resources'), { recursive: true });
  await buildPages(buildFolder);
  for (const [file, alter] of plants) {
    const path = join(buildFolder, file);
    const text = readFileSync(path, 'utf8');
    const altered = alter(text);
    if (altered === text) throw new Error(`The fault was not planted: ${file} is unchanged`);
    writeFileSync(path, altered);
  }
  return executableIn(folder);
}

if (import.meta.main) {
  const folder = process.argv[2]!;
  if (!existsSync(executableIn(folder))) await buildSingleExecutable(folder);
}

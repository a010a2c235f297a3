// The packaged build for tests on Linux: the host inside a copy of Node, and beside it the folder `resources`.
import { mkdirSync, mkdtempDisposableSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { bridgeSources, bundleBridges } from '../build.ts';
import { copyLocalAiSetup, LOCAL_AI_SETUP_FOLDER } from './document-reader.ts';
import { makeNodeProgram } from './node-program.ts';
import { BRIDGES_FOLDER, bundleHost, writeShippedFiles } from './shipped-files.ts';

export const executableIn = (folder: string) => join(folder, 'tingfan');

/** Returns the path of the executable, which lies in `workFolder`. */
async function injectHost(workFolder: string): Promise<string> {
  const executable = executableIn(workFolder);
  const script = join(workFolder, 'host.cjs');
  await bundleHost('desktop/src/start-single-executable.ts', script, "join(__dirname, 'resources')");
  await makeNodeProgram(script, executable);
  return executable;
}

/** Replaces the folder, and returns the executable's path. The executable is there only when all the rest is. */
export async function buildSingleExecutable(folder: string): Promise<string> {
  if (process.platform !== 'linux') throw new Error('The packaged build for tests is made only on Linux.');
  const resources = join(folder, 'resources');
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(resources, { recursive: true });
  using workFolder = mkdtempDisposableSync(join(folder, 'work-'));
  copyLocalAiSetup(join(resources, LOCAL_AI_SETUP_FOLDER));
  const [executable] = await Promise.all([
    injectHost(workFolder.path),
    writeShippedFiles(resources),
    bundleBridges(bridgeSources(), join(resources, BRIDGES_FOLDER)),
  ]);
  renameSync(executable, executableIn(folder));
  return executableIn(folder);
}

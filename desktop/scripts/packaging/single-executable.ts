// The packaged build for tests on Linux: the host inside a copy of Node, and beside it the folder `resources`.
import { mkdirSync, mkdtempDisposableSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { bridgeSources, bundleBridges } from '../build.ts';
import { copyLocalAiSetup, LOCAL_AI_SETUP_FOLDER } from './document-reader.ts';
import { makeNodeProgram } from './node-program.ts';
import { BRIDGES_FOLDER, bundleHost, writeShippedFiles } from './shipped-files.ts';

export const executableIn = (folder: string) => join(folder, 'tingfan');

export const bundleInjectedHost = (script: string) =>
  bundleHost('desktop/src/start-single-executable.ts', script, "join(__dirname, 'resources')");

/** Returns the path of the executable, which lies in `workFolder`. */
async function injectHost(workFolder: string): Promise<string> {
  const executable = executableIn(workFolder);
  const script = join(workFolder, 'host.cjs');
  await bundleInjectedHost(script);
  await makeNodeProgram(script, executable);
  return executable;
}

export async function writeResources(folder: string): Promise<void> {
  copyLocalAiSetup(join(folder, LOCAL_AI_SETUP_FOLDER));
  await Promise.all([writeShippedFiles(folder), bundleBridges(bridgeSources(), join(folder, BRIDGES_FOLDER))]);
}

/** Replaces the folder, and returns the executable's path. The executable is there only when all the rest is. */
export async function buildSingleExecutable(folder: string): Promise<string> {
  if (process.platform !== 'linux') throw new Error('The packaged build for tests is made only on Linux.');
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true });
  using workFolder = mkdtempDisposableSync(join(folder, 'work-'));
  const [executable] = await Promise.all([injectHost(workFolder.path), writeResources(join(folder, 'resources'))]);
  renameSync(executable, executableIn(folder));
  return executableIn(folder);
}

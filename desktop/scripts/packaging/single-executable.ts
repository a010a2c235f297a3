// The packaged build for tests on Linux: the host inside a copy of Node, and beside it the folder `resources`.
import { execFile } from 'node:child_process';
import { copyFileSync, mkdirSync, mkdtempDisposableSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { writeJsonAtomic } from '../../src/base/durable-json.ts';
import { bridgeSources, bundleBridges } from '../build.ts';
import { inRepository } from '../repository.ts';
import { copyLocalAiSetup, LOCAL_AI_SETUP_FOLDER } from './document-reader.ts';
import { BRIDGES_FOLDER, bundleHost, writeShippedFiles } from './shipped-files.ts';

/** The text in Node's binary whose flag says that a program has been injected. */
const SENTINEL_FUSE = 'NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2';
const POSTJECT = inRepository('node_modules/postject/dist/cli.js');

export const executableIn = (folder: string) => join(folder, 'tingfan');

/** Returns the path of the executable, which lies in `workFolder`. */
async function injectHost(workFolder: string): Promise<string> {
  const node = (...args: string[]) => promisify(execFile)(process.execPath, args, { cwd: workFolder });
  const executable = executableIn(workFolder);
  await bundleHost(
    'desktop/src/start-single-executable.ts',
    join(workFolder, 'host.cjs'),
    "join(__dirname, 'resources')",
  );
  const settings = { main: 'host.cjs', output: 'host.blob', disableExperimentalSEAWarning: true, useCodeCache: true };
  writeJsonAtomic(join(workFolder, 'sea.json'), settings);
  await node('--experimental-sea-config', 'sea.json');
  copyFileSync(process.execPath, executable);
  await node(POSTJECT, executable, 'NODE_SEA_BLOB', 'host.blob', '--sentinel-fuse', SENTINEL_FUSE);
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

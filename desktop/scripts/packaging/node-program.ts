// A program of its own, made of this Node and one script.
import { execFile } from 'node:child_process';
import { copyFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { promisify } from 'node:util';
import { writeJsonAtomic } from '../../src/base/durable-json.ts';
import { inRepository } from '../repository.ts';

/** The text in Node's binary whose flag says that a program has been injected. */
const SENTINEL_FUSE = 'NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2';
const POSTJECT = inRepository('node_modules/postject/dist/cli.js');

/** The script is CommonJS. Two more files are left beside the executable. */
export async function makeNodeProgram(script: string, executable: string): Promise<void> {
  const node = (...args: string[]) => promisify(execFile)(process.execPath, args, { cwd: dirname(executable) });
  const [settings, blob] = [`${executable}.json`, `${executable}.blob`];
  writeJsonAtomic(settings, { main: script, output: blob, disableExperimentalSEAWarning: true, useCodeCache: true });
  await node('--experimental-sea-config', settings);
  copyFileSync(process.execPath, executable);
  await node(POSTJECT, executable, 'NODE_SEA_BLOB', blob, '--sentinel-fuse', SENTINEL_FUSE);
}

// Another program on the seller's computer, such as a virus scanner or a backup, that takes a file for a moment.
import fs from 'node:fs';
import promises from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { Worker } from 'node:worker_threads';
import { codedError } from '../../desktop/src/shared/errors.ts';

/** What Windows refuses while another program has opened a file without sharing it. */
const REFUSED = [
  [fs, ['readFileSync', 'writeFileSync', 'openSync', 'copyFileSync', 'renameSync', 'rmSync', 'unlinkSync']],
  [promises, ['readFile', 'writeFile', 'open', 'copyFile', 'rename', 'rm', 'unlink']],
] as const;

/** Linux has no such locks, so the calls of this process are refused. Returns a function that ends it early. */
export function lockFile(path: string, forMs: number): () => void {
  const until = performance.now() + forMs;
  const restore: (() => void)[] = [];
  for (const [module, names] of REFUSED)
    for (const name of names) {
      const methods = module as unknown as Record<string, (...values: unknown[]) => unknown>;
      const real = methods[name]!;
      methods[name] = (...values) => {
        if (!values.slice(0, 2).includes(path) || performance.now() >= until) return real.apply(module, values);
        const refusal = codedError('EBUSY', `EBUSY: resource busy or locked, ${name} '${path}'`);
        if (module === promises) return Promise.reject(refusal);
        throw refusal;
      };
      restore.push(() => void (methods[name] = real));
    }
  syncBuiltinESMExports();
  return () => {
    for (const undo of restore) undo();
    syncBuiltinESMExports();
  };
}

async function inWorker(script: string, workerData: object): Promise<() => Promise<void>> {
  const worker = new Worker(script, { eval: true, workerData });
  const ended = new Promise<void>((resolve) => worker.once('exit', () => resolve()));
  await new Promise((resolve, reject) => worker.once('message', resolve).once('error', reject));
  return () => ended;
}

const DATABASE_LOCK = `
  const { parentPort, workerData: { path, forMs, sql } } = require('node:worker_threads');
  const { DatabaseSync } = require('node:sqlite');
  const database = new DatabaseSync(path, { timeout: 1000 });
  database.exec(sql);
  parentPort.postMessage('locked');
  setTimeout(() => database.close(), forMs);`;

/** Resolves once the database is locked, against readers too. The result waits for the end of the lock. */
export const lockDatabase = (path: string, forMs: number) =>
  inWorker(DATABASE_LOCK, {
    path,
    forMs,
    sql: 'PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE; COMMIT; BEGIN EXCLUSIVE',
  });

/** Resolves once a reader has the database open in the middle of a query. */
export const readDatabase = (path: string, forMs: number) =>
  inWorker(DATABASE_LOCK, { path, forMs, sql: 'BEGIN; SELECT * FROM sqlite_master' });

const REMOVAL = `
  const { parentPort, workerData: { path, forMs } } = require('node:worker_threads');
  const { renameSync } = require('node:fs');
  renameSync(path, path + '.away');
  parentPort.postMessage('removed');
  setTimeout(() => renameSync(path + '.away', path), forMs);`;

/** Takes the file away, as into quarantine, and puts it back over whatever has taken its place. */
export const takeAway = (path: string, forMs: number) => inWorker(REMOVAL, { path, forMs });

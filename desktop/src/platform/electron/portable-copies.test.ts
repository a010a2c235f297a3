/*
 * Builds launch folders in a temporary folder, runs the cleanup as the program in the first of
 * them, and compares the names that remain.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { removeAbandonedCopies } from './portable-copies.ts';

test('what an ended portable program left is removed, and nothing of another program or of a running one', async (t) => {
  const folder = temporaryFolder(t);
  // The first is the caller's own copy. Only the second may go: the third holds another program,
  // and the name of the fourth lacks `.tmp`.
  const copies = [
    'nsa1.tmp/app/tingfan.exe',
    'nsb2.tmp/app/tingfan.exe',
    'nsc3.tmp/app/other.exe',
    'nsd4/app/tingfan.exe',
  ];
  for (const path of copies) {
    mkdirSync(join(folder, path, '..'), { recursive: true });
    writeFileSync(join(folder, path), '');
  }
  const kept = ['nsa1.tmp', 'nsc3.tmp', 'nsd4'];
  // Only Windows protects the folder in which a process works.
  if (process.platform === 'win32') {
    mkdirSync(join(folder, 'nse5.tmp/app'), { recursive: true });
    writeFileSync(join(folder, 'nse5.tmp/app/tingfan.exe'), '');
    // Its working folder is the copy, so Windows refuses the rename and the folder stays.
    const program = spawn(process.execPath, ['-e', 'console.log(1); setInterval(() => {}, 1e6)'], {
      cwd: join(folder, 'nse5.tmp/app'),
    });
    t.after(() => program.kill());
    // The first output proves that the process is running before the cleanup starts.
    await once(program.stdout, 'data');
    kept.push('nse5.tmp');
  }
  await removeAbandonedCopies(join(folder, copies[0]!));
  assert.deepEqual(readdirSync(folder).sort(), kept.sort());
});

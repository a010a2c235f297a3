// `npm run bench`: runs every `tests/bench/**/*.bench.ts`, one after another so that none disturbs another's figures.
// An argument narrows it to the files whose names contain it.
import { spawnSync } from 'node:child_process';
import { globSync } from 'node:fs';
import { basename } from 'node:path';
import { repositoryRoot } from './repository.ts';

const wanted = process.argv[2] ?? '';
for (const file of globSync('tests/bench/**/*.bench.ts', { cwd: repositoryRoot }).sort()) {
  if (!basename(file).includes(wanted)) continue;
  console.log(`\n${basename(file, '.bench.ts')}`);
  const { status } = spawnSync(process.execPath, [file], { cwd: repositoryRoot, stdio: 'inherit' });
  if (status !== 0) process.exitCode = 1;
}

// `npm run bench`: runs every `tests/bench/**/*.bench.ts`, one after another so that none disturbs another's figures.
// An argument narrows it to the files whose names contain it.
import { spawnSync } from 'node:child_process';
import { globSync } from 'node:fs';
import { basename } from 'node:path';
import { repositoryRoot } from './repository.ts';

const wanted = process.argv[2] ?? '';
const nameOf = (file: string) => basename(file, '.bench.ts');
const files = globSync('tests/bench/**/*.bench.ts', { cwd: repositoryRoot }).sort();
const chosen = files.filter((file) => nameOf(file).includes(wanted));
if (chosen.length === 0) {
  console.error(`Name one of the benches: ${files.map(nameOf).join(', ')}.`);
  process.exitCode = 1;
}
for (const file of chosen) {
  console.log(`\n${nameOf(file)}`);
  const { status } = spawnSync(process.execPath, [file], { cwd: repositoryRoot, stdio: 'inherit' });
  if (status !== 0) process.exitCode = 1;
}

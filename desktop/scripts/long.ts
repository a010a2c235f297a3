// `npm run long -- NAME [ARGUMENT…]`: one of the long runs in `tests/long`, which are started by hand.
import { spawnSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { basename } from 'node:path';
import { inRepository } from './repository.ts';

const [wanted = '', ...args] = process.argv.slice(2);
const runs = readdirSync(inRepository('tests/long')).map((file) => basename(file, '.ts'));
if (runs.includes(wanted)) {
  const script = inRepository('tests/long', `${wanted}.ts`);
  process.exitCode = spawnSync(process.execPath, [script, ...args], { stdio: 'inherit' }).status ?? 1;
} else {
  console.error(`Name one of the long runs: ${runs.join(', ')}.`);
  process.exitCode = 1;
}

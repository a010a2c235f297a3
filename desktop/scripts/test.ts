// `npm test`: types, lint and format, then every test. Arguments narrow it to those test files.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { globSync, mkdtempDisposableSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { run } from 'node:test';
import { spec } from 'node:test/reporters';
import { build } from './build.ts';
import { repositoryRoot } from './repository.ts';

async function passes(...args: string[]): Promise<boolean> {
  const [code] = await once(spawn(process.execPath, args, { cwd: repositoryRoot, stdio: 'inherit' }), 'exit');
  return code === 0;
}

const checks = [
  { command: ['node_modules/typescript/bin/tsc'], advice: 'The types do not fit: mend the errors above.' },
  {
    command: ['node_modules/typescript/bin/tsc', '-p', 'tsconfig.pages.json'],
    advice: 'The types of the pages do not fit: mend the errors above.',
  },
  {
    command: ['node_modules/typescript/bin/tsc', '-p', 'tsconfig.host.json'],
    advice: 'The types of the host do not fit: mend the errors above.',
  },
  { command: ['node_modules/oxlint/bin/oxlint'], advice: 'The linter objects: mend the findings above.' },
  {
    command: ['node_modules/oxfmt/bin/oxfmt', '--check'],
    advice: 'Some files are not formatted: run `npm run format`.',
  },
];

const chosen = process.argv.slice(2);
if (chosen.length === 0) {
  const verdicts = await Promise.all(checks.map(({ command }) => passes(...command)));
  const failed = checks.filter((_, index) => !verdicts[index]);
  for (const { advice } of failed) console.error(advice);
  if (failed.length > 0) process.exit(1);
}

// Windows load the build, and page tests take their pictures from it.
await build();

const onLinux = process.platform === 'linux';
if (!onLinux && chosen.length === 0) console.log('The tests of pages and windows need Linux, and are left out here.');

/** The walks through real windows first: one of them that began last would run on alone for minutes. */
const everyFile = () =>
  (onLinux ? ['tests', 'desktop', 'stand-ins'] : ['desktop/scripts', 'desktop/src', 'stand-ins']).flatMap((folder) =>
    globSync(`${folder}/**/*.test.ts`, { cwd: repositoryRoot, exclude: ['**/node_modules'] }).sort(),
  );

// What several test files share, such as the packaged build, lies here until the run has ended.
using sharedFolder = mkdtempDisposableSync(join(tmpdir(), 'tingfan-run-'));
process.env.TINGFAN_TEST_RUN_FOLDER = sharedFolder.path;
const files = chosen.length > 0 ? { globPatterns: chosen } : { files: everyFile() };
const tests = run({ ...files, cwd: repositoryRoot, concurrency: true, timeout: 180_000 });
tests.on('test:fail', () => (process.exitCode = 1));
await pipeline(tests, new spec(), process.stdout, { end: false });

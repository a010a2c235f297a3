// `npm run release-check [-- EXECUTABLE]`: has a packaged build prove itself. Without an argument it builds `dist/linux`.
import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { errorMessage } from '../src/shared/errors.ts';
import { buildSingleExecutable } from './packaging/single-executable.ts';
import { runSteps, runtimeOf, verdictText } from './release/run-steps.ts';
import { releaseSteps } from './release/steps.ts';
import { inRepository } from './repository.ts';
import { provideDisplay } from './virtual-display.ts';

async function checkRelease(given: string | undefined): Promise<boolean> {
  // npm runs a script in the repository's root, and keeps the caller's folder in this variable.
  const executable = given
    ? resolve(process.env.INIT_CWD ?? '', given)
    : await buildSingleExecutable(inRepository('dist/linux'));
  if (!existsSync(executable)) throw new Error(`There is no program at ${executable}.`);
  await provideDisplay();
  console.log(`Checking ${executable}\nRuntime: ${runtimeOf(executable)}\n`);

  const counts = { passed: 0, FAILED: 0, 'not run': 0 };
  const candidate = { executable, workFolder: inRepository('desktop'), environment: process.env };
  for await (const verdict of runSteps(releaseSteps(executable), candidate)) {
    console.log(verdictText(verdict));
    counts[verdict.result]++;
  }
  console.log(`\n${counts.passed} passed, ${counts.FAILED} failed, ${counts['not run']} not run.`);
  return counts.FAILED === 0;
}

// The virtual display ends with this process, and would otherwise keep it alive.
try {
  process.exit((await checkRelease(process.argv[2])) ? 0 : 1);
} catch (error) {
  console.error(errorMessage(error));
  process.exit(1);
}

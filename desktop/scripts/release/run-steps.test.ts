// The release check's own verdicts, with a few lines of script in place of the application.
import assert from 'node:assert/strict';
import { appendFileSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../src/base/testing/temporary-folder.ts';
import { runStep, runSteps, verdictText, type Step } from './run-steps.ts';

/**
 * Under `node -e` there is no script file, so `process.argv[1]` is the first argument after the
 * script, here the evidence path. `fs` needs no import there.
 */
const writes = (outcome: string) => `fs.writeFileSync(process.argv[1], '{"outcome":"${outcome}"}');`;

const programs: [does: string, script: string, verdict: RegExp][] = [
  ['passes', writes('passed'), /^passed +step\n +stand-in: a peer$/],
  ['ends with 0 and no file', 'console.error("locked")', /^FAILED[^]*ended with 0 and wrote no evidence\.\n +locked/],
  ['reports a failure and ends with 0', writes('failed'), /^FAILED[^]*does not say "passed"/],
  ['reports a pass and ends with 1', `${writes('passed')} process.exit(1)`, /^FAILED[^]*ended with 1/],
  [
    'reports a pass and is killed',
    `${writes('passed')} process.kill(process.pid, 9)`,
    /^FAILED[^]*(SIGKILL|ended with 1)/,
  ],
];
for (const [does, script, expected] of programs)
  test(`the verdict on a program that ${does}`, async (t) => {
    const workFolder = temporaryFolder(t);
    const step: Step = {
      name: 'step',
      standIns: ['a peer'],
      run({ profile, launch }) {
        const evidence = join(profile('candidate-soak').path, 'evidence.json');
        return launch({ args: ['-e', script, evidence] }).passed(evidence);
      },
    };
    // Node itself plays the application. `runStep` is called directly, because `runSteps` would
    // hash every file beside Node's executable.
    const verdict = await runStep(step, { executable: process.execPath, workFolder, environment: {} });
    assert.match(verdictText(verdict), expected);
    // The folder of a failure stays, for its log.
    assert.equal(readdirSync(join(workFolder, 'test-results')).length, verdict.result === 'passed' ? 0 : 1);
  });

test('a program that hangs fails at the deadline, and is ended', async (t) => {
  // Kept outside the step, because a verdict does not carry the process id.
  let pid: number | undefined;
  const step: Step = {
    name: 'step',
    run({ launch }) {
      // The interval keeps the process alive for good, so only the deadline of 1 ms can end the
      // wait.
      const hanging = launch({ args: ['-e', 'setInterval(() => {}, 1000)'], timeoutMs: 1 });
      pid = hanging.pid;
      return hanging.passed('never.json');
    },
  };
  const verdict = await runStep(step, {
    executable: process.execPath,
    workFolder: temporaryFolder(t),
    environment: {},
  });
  // `passed` waits for the exit before it looks for the file, so the remark names the exit. No
  // kept folder is listed, since this step never asked for one.
  assert.deepEqual(verdict.remarks, ['No exit within 1 ms.']);
  // Signal 0 only asks whether the process exists. `ESRCH` proves that it was gone by the time
  // `runStep` returned.
  assert.throws(() => process.kill(pid!, 0), { code: 'ESRCH' });
});

test('a program that cannot start fails, an omitted step is not passed, and a changed program is noticed', async (t) => {
  const program = temporaryFolder(t);
  // The page lies one folder down, so the test also shows that the comparison reaches below the
  // executable's folder.
  const [executable, page] = [join(program, 'not-executable'), join(program, 'resources', 'page.js')];
  mkdirSync(dirname(page));
  for (const file of [executable, page]) writeFileSync(file, 'text');
  // The last step alters the page and still passes, because its `run` does not throw. Only the
  // comparison after all steps can notice it.
  const steps: Step[] = [
    { name: 'start', run: ({ launch }) => launch({ args: [] }).passed('never.json') },
    { name: 'omitted', notRun: 'needs Windows' },
    { name: 'tamper', run: async () => appendFileSync(page, '!') },
  ];
  // The work folder is a separate one. Inside `program`, whatever the steps leave there would
  // count as a change.
  const verdicts = await Array.fromAsync(
    runSteps(steps, { executable, workFolder: temporaryFolder(t), environment: {} }),
  );
  // Three steps give four results: the last is the comparison that `runSteps` adds itself.
  assert.deepEqual(
    verdicts.map(({ result }) => result),
    ['FAILED', 'not run', 'passed', 'FAILED'],
  );
});

// `npm run release-check`, step by step, against the packaged build of this test run.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { runSteps, verdictText } from '../../desktop/scripts/release/run-steps.ts';
import { releaseSteps } from '../../desktop/scripts/release/steps.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import { startDesktop } from '../harness/desktop.ts';
import { packagedBuild } from '../harness/packaged-build.ts';
import { processesWith } from '../harness/processes.ts';

const [{ folder, environment }, executable] = await Promise.all([startDesktop({ after }), packagedBuild({ after })]);
const steps = releaseSteps(executable);
/**
 * Nothing is awaited here: the verdicts are drawn one at a time by the tests below.
 */
const verdicts = runSteps(steps, { executable, workFolder: folder, environment });

// The added name belongs to the last verdict, which follows those of the steps. Each test takes
// the next verdict, so the tests have to run one after another and in this order.
for (const step of [...steps, { name: 'the program is unchanged' }])
  test(step.name, async (t) => {
    const { value: verdict } = await verdicts.next();
    // A step that did not run is shown as skipped, with its reason, and not as passed.
    if (verdict.result === 'not run') return t.skip(verdict.remarks[0]);
    assert.equal(verdict.result, 'passed', verdictText(verdict));
  });

test('no process is left', async () => {
  // Polled, since processes may need a moment to end after the last verdict.
  await until(() => processesWith(folder).length === 0);
});

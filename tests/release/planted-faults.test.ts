// Each mode of the packaged build fails when the fault that it exists for is planted.
import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { describe, test, type TestContext } from 'node:test';
import { realApiSmoke } from '../../desktop/scripts/release/mode-steps.ts';
import { runStep } from '../../desktop/scripts/release/run-steps.ts';
import { writeJsonAtomic } from '../../desktop/src/base/durable-json.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import { acceptAgreement } from '../../desktop/src/host/testing/started-host.ts';
import {
  CONTROLLED_CUE_PLANNER_SMOKE_FLAG,
  PACKAGED_CUE_PLANNER_EVIDENCE_FILE,
} from '../../desktop/src/qa/cue-planner/packaged-cue-planner-smoke.ts';
import { canaryDetail } from '../../desktop/src/qa/security/canaries.ts';
import { scanDiagnosticArtifact } from '../../desktop/src/qa/security/diagnostic-scan.ts';
import {
  CONTROLLED_SECURITY_GATE_FLAG,
  DIAGNOSTIC_EXPORT_NAME,
} from '../../desktop/src/qa/security/packaged-security-gate.ts';
import { isolatedFolder, readRecord } from '../../desktop/src/qa/testing/mode-hosts.ts';
import { prepareSoak, soakEvidenceIn } from '../../desktop/src/qa/testing/soak-fixture.ts';
import { asRecord } from '../../desktop/src/shared/values.ts';
import { startDesktop } from '../harness/desktop.ts';
import { alteredBuild, packagedBuild } from '../harness/packaged-build.ts';
import { processesWith } from '../harness/processes.ts';

const UI_PROFILE = 'packaged-ui-matrix-1/profiles/a';

async function launchIsolated(
  t: TestContext,
  executable: string,
  shape: string,
  switchesFor: (profile: string) => string[],
) {
  const desktop = await startDesktop(t);
  const { path: profile, switches } = isolatedFolder(t, shape);
  acceptAgreement(profile);
  return { ...(await desktop.launch({ executable, args: [...switches, ...switchesFor(profile)] })), profile };
}

describe('a packaged build with a planted fault', { concurrency: 2 }, () => {
  test('the start-up smoke misses one element of the markup', async (t) => {
    const executable = await alteredBuild(t, 'desktop/build/pages/index.html', (html) =>
      html.replace('data-guide-step="device"', ''),
    );
    const { exited, profile } = await launchIsolated(t, executable, UI_PROFILE, (path) => [
      `--smoke-test=${path}/smoke.json`,
    ]);
    assert.equal(await exited, 1);
    const checks = Object.entries(asRecord(readRecord(join(profile, 'smoke.json')).checks));
    assert.equal(checks.length, 23);
    assert.deepEqual(
      checks.filter(([, passed]) => !passed),
      [['unifiedProductIdentity', false]],
    );
  });

  test('the real-API smoke misses the fixed translation of a term that was heard', async (t) => {
    const { folder, environment } = await startDesktop(t);
    const candidate = { executable: await packagedBuild(t), workFolder: folder, environment };
    const { result, remarks } = await runStep(realApiSmoke(['直播间', 'broadcast room']), candidate);
    assert.equal(result, 'FAILED');
    assert.match(remarks.join(), /千问结果未包含固定译法/);
  });

  test("the scan finds a canary in the gate's report", async (t) => {
    const { exited, profile } = await launchIsolated(
      t,
      await packagedBuild(t),
      'packaged-security-gates-1/profile',
      () => [CONTROLLED_SECURITY_GATE_FLAG],
    );
    assert.equal(await exited, 0);
    const report = join(profile, DIAGNOSTIC_EXPORT_NAME);
    writeJsonAtomic(report, { ...readRecord(report), note: canaryDetail().transcript });
    assert.deepEqual(scanDiagnosticArtifact(report).errors, ['$.note: 禁止正文或绝对路径']);
  });

  test('a planner that drops a word leaves no evidence', async (t) => {
    const executable = await alteredBuild(t, 'desktop/build/pages/index.js', (script) =>
      script.replace(/function planSynchronizedCues\((\w+),.*\n/, '$&$1 = $1.replace("deliberately ", "");\n'),
    );
    const { page, profile, quit } = await launchIsolated(t, executable, UI_PROFILE, () => [
      CONTROLLED_CUE_PLANNER_SMOKE_FLAG,
    ]);
    const main = await page('main');
    await main.getByRole('alert').filter({ hasText: '暂时无法准备' }).waitFor();
    const messages = await main.consoleMessages();
    assert.match(
      messages.map((message) => message.text()).join(),
      /plan-english-bilingual-18 的短字幕无法无损重组原输入/,
    );
    await quit();
    assert.equal(existsSync(join(profile, PACKAGED_CUE_PLANNER_EVIDENCE_FILE)), false);
  });

  test('a soak whose page is killed ends with 1, without evidence, and leaves no process', async (t) => {
    const { page, exited, profile } = await launchIsolated(
      t,
      await packagedBuild(t),
      'candidate-soak-1/profile',
      (path) => prepareSoak(path, 600_000),
    );
    const main = await page('main');
    const session = await main.context().newCDPSession(main);
    // The page does not live to answer.
    session.send('Page.crash').catch(() => {});
    assert.equal(await exited, 1);
    assert.equal(existsSync(soakEvidenceIn(profile)), false);
    await until(() => processesWith(profile).length === 0);
  });
});

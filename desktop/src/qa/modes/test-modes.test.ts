/*
 * Starts hosts with different test switches and checks what they print, their exit code and the
 * files they leave. The cases follow a start in order: bad switches end it before a failure record
 * is possible, an unpackaged build is refused next, and after that one mode runs or one records
 * the failure. Directory listings are compared whole, so an unexpected file fails a test as surely
 * as a missing one.
 */
import assert from 'node:assert/strict';
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { startedHost } from '../../host/testing/started-host.ts';
import { CONTROLLED_CUE_PLANNER_SMOKE_FLAG as CUE_FLAG } from '../cue-planner/packaged-cue-planner-smoke.ts';
import { CONTROLLED_SECURITY_GATE_FLAG as GATE_FLAG, GATE_RESULT_NAME } from '../security/packaged-security-gate.ts';
import { isolatedHost, readRecord } from '../testing/mode-hosts.ts';
import { prepareSoak, soakEvidenceIn } from '../testing/soak-fixture.ts';

const GATES = 'packaged-security-gates-1/profile';
/**
 * The one file expected in the profile after a refusal that leaves no evidence.
 */
const RECEIPT = 'startup-privacy-consent.json';
/** An address that fails the start-up after the log exists. */
const brokenStart = { env: { MORVIK_MEMBERSHIP_URL: 'http://members.test' } };
const smokeIn = (profile: string) => `--smoke-test=${join(profile, 'smoke.json')}`;

test('an ordinary start asks the page for nothing and takes no evidence', async (t) => {
  const { ask } = await startedHost(t);
  assert.partialDeepStrictEqual(await ask('getBootstrap'), {
    controlledCuePlannerSmoke: null,
    controlledCandidateSoak: null,
  });
  // The handlers exist in an ordinary start as well, and refuse because no mode was requested.
  await assert.rejects(ask('submitPackagedCuePlannerSmoke', {}), /当前进程没有启用包内短字幕规划烟测/);
  await assert.rejects(ask('submitPackagedCandidateSoak', {}), /当前进程没有启用候选长稳/);
});

/**
 * In the third row the gate's own switch is valid, so the start gets as far as the doubled
 * cue-planner switch. In the last row the quotes are stripped, which leaves an empty path.
 */
const badSwitches = [
  [GATES, [GATE_FLAG, GATE_FLAG], '候选安全门必须且只能在受控 packaged smoke userData 中启用一次'],
  ['candidate-soak-1/profile', [GATE_FLAG], '候选安全门 userData 不属于 packaged-security-gates 专用目录'],
  [GATES, [GATE_FLAG, CUE_FLAG, CUE_FLAG], '包内短字幕规划烟测开关必须且只能提供一次'],
  [GATES, ['--candidate-soak-run-id=x'], '候选包长稳仅允许在受控隔离 userData 中运行'],
  [GATES, ['--smoke-test='], '烟测参数缺少证据文件路径：--smoke-test='],
  [GATES, ['--real-api-smoke=""'], '烟测参数缺少证据文件路径：--real-api-smoke='],
] as const;
for (const [shape, switches, message] of badSwitches)
  test(`${switches.join(' ')} ends the start with 1 and writes nothing, not even a failure record`, async (t) => {
    // The added smoke switch names a place for a failure record. None appears because
    // `readTestModes` throws before it has returned anything that could write one.
    const run = isolatedHost(t, shape, (profile) => [...switches, smokeIn(profile)]);
    await run.start();
    await run.platform.exited;
    assert.deepEqual(run.process.printed, [`${message}\n`]);
    assert.equal(run.process.exitCode, 1);
    assert.deepEqual(readdirSync(run.profile), [RECEIPT]);
    assert.equal(existsSync(run.userData), false);
  });

for (const flag of [GATE_FLAG, CUE_FLAG, '--run-controlled-candidate-soak'])
  test(`${flag} never runs in the seller's own folder`, async (t) => {
    // The build counts as packaged, so the refusal must come from the missing isolated folder.
    const { platform, process, userData } = await startedHost(t, { argv: [flag], packaged: true, firstStart: true });
    await platform.exited;
    assert.match(process.printed.join(), /受控.* userData 中/);
    assert.deepEqual(readdirSync(userData), []);
  });

/**
 * The last column is the file that must hold the refusal. It is null for the cue-planner smoke,
 * which has no entry in `failureRecordings`.
 */
const unpackaged = [
  ['the gate', () => [GATE_FLAG], '候选安全门只允许最终打包应用运行', GATE_RESULT_NAME],
  [
    'the soak',
    (profile: string) => prepareSoak(profile, 100),
    '候选包长稳拒绝在未打包开发进程中运行',
    'soak-evidence.json',
  ],
  ['the cue-planner smoke', () => [CUE_FLAG], '包内短字幕规划烟测拒绝在未打包的开发进程中运行', null],
] as const;
for (const [name, switchesFor, error, file] of unpackaged)
  test(`a build that is not packaged refuses ${name}`, async (t) => {
    const { start, platform, process, profile } = isolatedHost(t, GATES, switchesFor, { packaged: false });
    await start();
    await platform.exited;
    assert.deepEqual(process.printed, [`${error}\n`]);
    assert.equal(process.exitCode, 1);
    if (file) assert.equal(readRecord(join(profile, file)).error, error);
    else assert.deepEqual(readdirSync(profile), [RECEIPT]);
  });

test('of several modes only the first runs, and only the first records a failed start', async (t) => {
  // The smoke switch comes first here, yet the gate runs: the order of the `runs` list decides,
  // not the order of the arguments.
  const gateAndSmoke = isolatedHost(t, GATES, (profile) => [smokeIn(profile), GATE_FLAG]);
  await gateAndSmoke.start();
  await gateAndSmoke.platform.exited;
  assert.equal(readRecord(join(gateAndSmoke.profile, GATE_RESULT_NAME)).outcome, 'passed');
  assert.equal(existsSync(join(gateAndSmoke.profile, 'smoke.json')), false);

  // With the soak added, it leads `failureRecordings`, so it alone records the broken start, and
  // the gate and the smoke leave no file.
  const all = isolatedHost(
    t,
    GATES,
    (profile) => [smokeIn(profile), GATE_FLAG, ...prepareSoak(profile, 100)],
    brokenStart,
  );
  await all.start();
  await all.platform.exited;
  assert.partialDeepStrictEqual(readRecord(soakEvidenceIn(all.profile)), {
    candidateRuntimeExecuted: false,
    outcome: 'FAIL',
    mainProcessMemory: { samples: 2 },
  });
  for (const file of [GATE_RESULT_NAME, 'smoke.json']) assert.equal(existsSync(join(all.profile, file)), false, file);
});

test('a failed start is recorded for the start-up smoke only, and ends with 1 also where it cannot be', async (t) => {
  const folder = temporaryFolder(t);
  // The order matters: the first round leaves `smoke.json` as a file, so the second cannot create
  // anything beneath it. `writeFailureRecord` swallows that error and the exit code stays 1.
  for (const path of ['smoke.json', 'smoke.json/unwritable.json']) {
    const argv = [`--real-api-smoke=${join(folder, 'real.json')}`, `--smoke-test=${join(folder, path)}`];
    const { platform, process } = await startedHost(t, { argv, ...brokenStart });
    await platform.exited;
    assert.equal(process.exitCode, 1);
  }
  // `real.json` is absent although the real-API run comes before the smoke in `runs`, because that
  // run has no failure recording.
  assert.deepEqual(readdirSync(folder), ['smoke.json']);
  // The error text is matched by pattern; the remaining fields must match exactly, so an extra
  // field fails too.
  const { error, ...record } = readRecord(join(folder, 'smoke.json'));
  assert.match(String(error), /必须使用 HTTPS/);
  assert.deepEqual(record, {
    evidenceClass: 'desktop-packaged-startup-smoke-test',
    actualExecutableLaunch: true,
    actualProviderCall: false,
    outcome: 'failed',
  });
});

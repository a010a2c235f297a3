/*
 * Runs the gate in a test host from start to exit and checks the record it leaves and the exit
 * code; the table at the end feeds single records to the network classifier. `runGate` offers two
 * moments to interfere: `prepare` changes the profile before the host starts, and `onStarted`
 * reaches the running host before its exit is awaited. The result is read only after the exit,
 * because the run has to write it first.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { isolatedHost, readRecord } from '../testing/mode-hosts.ts';
import { scanDiagnosticArtifact, scanLogs, scanProfile } from './diagnostic-scan.ts';
import { CONTROLLED_SECURITY_GATE_FLAG, DIAGNOSTIC_EXPORT_NAME, GATE_RESULT_NAME } from './packaged-security-gate.ts';
import { classifyProviderNetworkEvidence } from './provider-network-evidence.ts';

type Gate = ReturnType<typeof isolatedHost>;

async function runGate(
  t: TestContext,
  prepare?: (run: Gate) => void,
  onStarted?: (host: Awaited<ReturnType<Gate['start']>>) => void,
) {
  // The folder names matter: the gate accepts only `profile` inside a folder whose name starts
  // with `packaged-security-gates-`.
  const run = isolatedHost(t, 'packaged-security-gates-1/profile', () => [CONTROLLED_SECURITY_GATE_FLAG]);
  prepare?.(run);
  const host = await run.start();
  onStarted?.(host);
  await run.platform.exited;
  return { ...run, result: readRecord(join(run.profile, GATE_RESULT_NAME)) };
}

test("passes behind a hidden window, with a clean report, and leaves the seller's folder alone", async (t) => {
  const { result, process, profile, userData, platform } = await runGate(t);
  assert.partialDeepStrictEqual(result, {
    invalidEnterpriseProxyBlocked: true,
    unsupportedEnterpriseProxyBlocked: true,
    providerNetworkEventCount: 0,
    outcome: 'passed',
  });
  assert.equal(process.exitCode, 0);
  assert.deepEqual(scanLogs(join(profile, 'logs')), []);
  assert.deepEqual(scanProfile(profile), []);
  assert.deepEqual(scanDiagnosticArtifact(join(profile, DIAGNOSTIC_EXPORT_NAME)).errors, []);
  assert.equal(platform.window('main')?.visible, false);
  assert.equal(existsSync(userData), false);
});

test('fails, still with exit code 0, when a provider was dialled', async (t) => {
  // `connected` counts as an attempt but not as an answer, hence a fallback without a provider
  // call. The gate still ran to its end, so the exit code stays 0.
  const { result, process } = await runGate(t, undefined, (host) => host.log('direct.qwen.connected'));
  assert.partialDeepStrictEqual(result, {
    actualProviderCall: false,
    silentDirectFallbackObserved: true,
    providerNetworkEventTypes: ['direct.qwen.connected'],
    outcome: 'failed',
  });
  assert.equal(process.exitCode, 0);
});

test('a refusal for another reason does not count as blocked', async (t) => {
  const { result } = await runGate(t, ({ profile }) =>
    writeFileSync(join(profile, 'memory-v1.sqlite'), 'damaged'.repeat(999)),
  );
  assert.partialDeepStrictEqual(result, {
    invalidEnterpriseProxyBlocked: false,
    unsupportedEnterpriseProxyBlocked: false,
    outcome: 'failed',
  });
});

test('a report that cannot be written gives the failure record and exit code 1', async (t) => {
  // A folder in the report's place makes the write throw. The result has a file name of its own
  // and can still be written.
  const { result, process } = await runGate(t, ({ profile }) => mkdirSync(join(profile, DIAGNOSTIC_EXPORT_NAME)));
  assert.equal(result.outcome, 'failed');
  assert.match(String(result.error), /controlled-support-report/);
  assert.equal(process.exitCode, 1);
});

/**
 * `frame_dropped` is an attempt only, since `dropped` is not an ending that marks an answer. The
 * text 'true' is not the boolean. `actual_dial_observed` contains no network word, so its detail
 * is never looked at.
 */
const records = [
  // type, detail, attempt, response
  ['direct.qwen.connected', {}, true, false],
  ['direct.qwen_tts.frame_received', {}, true, true],
  ['direct.volcengine.protocol_first_frame', {}, true, true],
  ['direct.volcengine.frame_dropped', {}, true, false],
  ['direct.qwen.probe', { actualProviderCall: true }, true, true],
  ['direct.qwen.closed', { providerResponseObserved: 'true' }, true, false],
  ['direct.volcengine.actual_dial_observed', { actualProviderCall: true }, false, false],
  ['direct.gateway.connected', {}, false, false],
] as const;
// The leading null must be passed over without an error and without being counted.
for (const [type, detail, providerNetworkAttemptObserved, providerResponseObserved] of records)
  test(`classifies ${type} with ${JSON.stringify(detail)}`, () =>
    assert.partialDeepStrictEqual(classifyProviderNetworkEvidence([null, { type, detail }]), {
      providerNetworkAttemptObserved,
      providerResponseObserved,
    }));

// The security gate of a packaged build: a speech session through an enterprise proxy is refused without a dial, and
// the problem report is exported for a scan, after canaries have been stored and logged.
import { basename, dirname, join } from 'node:path';
import { writeJsonAtomic } from '../../base/durable-json.ts';
import { errorCode, errorMessage } from '../../shared/errors.ts';
import type { PlainRecord } from '../../shared/values.ts';
import { isIsolated, type IsolatedUserData } from '../modes/packaged-smoke-user-data.ts';
import { countFlag } from '../modes/switches.ts';
import type { FailureRecording, RunPorts, RunResult, TestRun } from '../modes/test-run.ts';
import { CANARY_RECORD, canaryDetail } from './canaries.ts';
import { classifyProviderNetworkEvidence } from './provider-network-evidence.ts';

export const CONTROLLED_SECURITY_GATE_FLAG = '--run-controlled-packaged-security-gates';
export const DIAGNOSTIC_EXPORT_NAME = 'controlled-support-report.json';
export const GATE_RESULT_NAME = 'controlled-security-gate-result.json';

/**
 * The top-level domain `invalid` is reserved, so no proxy can answer under this name even if a
 * check let the request through.
 */
const PROBE_HOST = 'enterprise-proxy.invalid';
/**
 * Heads the evidence and the failure record alike, so that a reader finds the same class in both.
 */
const EVIDENCE_HEAD = { evidenceClass: 'controlled-packaged-security-gate-run', actualExecutableLaunch: true };
const BOUNDARY =
  '受控包内钩子只验证企业代理启动失败关闭与诊断导出路径；不修改系统代理，不建立供应商连接，不证明真实网络或直播现场。';

export interface SecurityGateRequest {
  readonly evidenceClass: 'controlled-packaged-security-gates';
  readonly profile: string;
  readonly diagnosticPath: string;
  readonly resultPath: string;
}

export interface GatePorts extends RunPorts {
  /** The checks that every session start passes. Rejects when they refuse the request. */
  askStartBoundary(request: PlainRecord): Promise<unknown>;
  /** Puts them where a seller's own keys and texts are: into the vault and the settings. */
  storeCanaries(canaries: Readonly<Record<string, string>>): Promise<unknown>;
  /** Flushes the log first. */
  recentLogRecords(): Promise<unknown[]>;
  buildCurrentSupportReport(): Promise<object>;
}

/**
 * Null means only that the flag is absent. Once the flag is given, anything unfit throws, so that
 * a wrong launch cannot pass for a run without the gate.
 */
export function parseControlledSecurityGate(
  argv: readonly string[],
  controlledUserData: IsolatedUserData | null,
): SecurityGateRequest | null {
  const flags = countFlag(argv, CONTROLLED_SECURITY_GATE_FLAG);
  if (flags === 0) return null;
  if (flags > 1 || !isIsolated(controlledUserData))
    throw new Error('候选安全门必须且只能在受控 packaged smoke userData 中启用一次');
  const profile = controlledUserData.userDataPath;
  // The gate stores canaries and writes files in this folder, so it must be one made for the
  // purpose: `packaged-security-gates-1/profile` passes, `other-1/profile` does not.
  if (basename(profile) !== 'profile' || !basename(dirname(profile)).startsWith('packaged-security-gates-'))
    throw new Error('候选安全门 userData 不属于 packaged-security-gates 专用目录');
  return Object.freeze({
    evidenceClass: 'controlled-packaged-security-gates',
    profile,
    diagnosticPath: join(profile, DIAGNOSTIC_EXPORT_NAME),
    resultPath: join(profile, GATE_RESULT_NAME),
  });
}

/**
 * True only for a rejection with exactly this code. An accepted start and a refusal for another
 * reason both give false, so neither ends the run early.
 */
function isRefusedWith(code: string, proxyBaseUrl: string, ports: GatePorts): Promise<boolean> {
  const request = { connectionMode: 'proxy', outputMode: 'voice', provider: 'qwen', targetLanguage: 'en' };
  return ports.askStartBoundary({ ...request, proxyBaseUrl }).then(
    () => false,
    (error: unknown) => errorCode(error) === code,
  );
}

async function runControlledSecurityGates(request: SecurityGateRequest, ports: GatePorts): Promise<RunResult> {
  if (!ports.lifecycle.packaged) throw new Error('候选安全门只允许最终打包应用运行');
  // One host, two schemes, two reasons: plain http must be refused as an invalid address, while
  // https must get past that check and be refused because speech is unsupported there.
  const invalidBlocked = await isRefusedWith('PROXY_URL_INVALID', `http://${PROBE_HOST}`, ports);
  const unsupportedBlocked = await isRefusedWith('ENTERPRISE_PROXY_SPEECH_UNSUPPORTED', `https://${PROBE_HOST}`, ports);
  // The canaries go in before the report is built; otherwise a scan without finds would say
  // nothing about whether the report leaves them out.
  await ports.storeCanaries(canaryDetail());
  ports.log(CANARY_RECORD, canaryDetail());
  // Read after both refusals, so that a logged dial during them is among the records. The canary
  // record does not count, as its type does not begin with `direct.`.
  const network = classifyProviderNetworkEvidence(await ports.recentLogRecords());
  writeJsonAtomic(request.diagnosticPath, await ports.buildCurrentSupportReport());

  // `outcome` needs both refusals and no attempt: a single `direct.qwen.connected` is enough for
  // `failed`. The content of the report is not judged here, only that it was exported.
  const evidence = {
    ...EVIDENCE_HEAD,
    actualProviderCall: network.actualProviderCall,
    providerNetworkAttemptObserved: network.providerNetworkAttemptObserved,
    providerResponseObserved: network.providerResponseObserved,
    invalidEnterpriseProxyBlocked: invalidBlocked,
    unsupportedEnterpriseProxyBlocked: unsupportedBlocked,
    silentDirectFallbackObserved: network.providerNetworkAttemptObserved,
    providerNetworkEventCount: network.providerNetworkEventCount,
    providerNetworkEventTypes: network.eventTypes,
    diagnosticExportTriggered: true,
    diagnosticFilename: basename(request.diagnosticPath),
    outcome: invalidBlocked && unsupportedBlocked && !network.providerNetworkAttemptObserved ? 'passed' : 'failed',
    boundary: BOUNDARY,
  };
  // Also for a failed gate: whoever launched it reads `outcome`.
  return { evidence, exitCode: 0 };
}

export function securityGateRun(request: SecurityGateRequest): TestRun<GatePorts> & FailureRecording {
  return {
    evidencePath: request.resultPath,
    run: (ports) => runControlledSecurityGates(request, ports),
    // Describes a run that threw, for example because the report could not be written; it carries
    // the error in place of the proxy and network findings.
    failureRecord: (error) => ({
      ...EVIDENCE_HEAD,
      actualProviderCall: false,
      outcome: 'failed',
      error: errorMessage(error),
    }),
  };
}

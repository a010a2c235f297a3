// Which release tests this process was started for. Without their switches nothing here reads a file or sets a timer.
import { writeJsonAtomic } from '../../base/durable-json.ts';
import type { BridgeHandlers } from '../../shared/bridge/bridge-sides.ts';
import { parseBlindTestEnvironment } from '../blind-test/commitments.ts';
import { createCueSubmission, type CueSubmissionPorts } from '../cue-planner/cue-submission.ts';
import { parseControlledCuePlannerSmoke } from '../cue-planner/packaged-cue-planner-smoke.ts';
import { parseMigrationAuditArguments } from '../migration/arguments.ts';
import { migrationAuditRun, type MigrationAuditPorts } from '../migration/migration-gate.ts';
import { parseControlledSecurityGate, securityGateRun, type GatePorts } from '../security/packaged-security-gate.ts';
import { realApiSmokeRun } from '../smoke/real-api-smoke.ts';
import type { RealApiSmokePorts, StartupSmokePorts } from '../smoke/smoke-ports.ts';
import { parseRealApiSmoke, parseStartupSmoke } from '../smoke/smoke-switches.ts';
import { startupSmokeRun } from '../smoke/startup-smoke.ts';
import { parseControlledCandidateSoak } from '../soak/candidate-soak-runtime.ts';
import { createSoakRun, type SoakPorts } from '../soak/soak-run.ts';
import { parseControlledPackagedSmokeUserData } from './packaged-smoke-user-data.ts';
import { carryOut, type FailureRecording, type RunPorts, type TestRun } from './test-run.ts';

/** What all runs together need of the host. */
export type TestRunPorts = Omit<
  SoakPorts & GatePorts & MigrationAuditPorts & RealApiSmokePorts & StartupSmokePorts & CueSubmissionPorts,
  'signal'
>;

/** Throws for a bad switch. Reads the switches in the order in which their errors are reported. */
export function readTestModes(argv: readonly string[], environment: NodeJS.ProcessEnv, applicationData: string) {
  const blindTestCommitments = parseBlindTestEnvironment(environment);
  const isolated = parseControlledPackagedSmokeUserData(argv, applicationData);
  const gateRequest = parseControlledSecurityGate(argv, isolated);
  const auditConfig = parseMigrationAuditArguments(argv);
  if (isolated && auditConfig) throw new Error('受控 packaged smoke userData 与迁移审计 userData 不能同时启用');
  const cueRequest = parseControlledCuePlannerSmoke(argv, isolated);
  const soakConfiguration = parseControlledCandidateSoak(argv, isolated);
  const realApiRequest = parseRealApiSmoke(argv);
  const smokeRequest = parseStartupSmoke(argv);

  const soak = soakConfiguration && createSoakRun(soakConfiguration);
  const gate = gateRequest && securityGateRun(gateRequest);
  const audit = auditConfig && migrationAuditRun(auditConfig);
  const realApi = realApiRequest && realApiSmokeRun(realApiRequest);
  const smoke = smokeRequest && startupSmokeRun(smokeRequest);
  const cueSubmission = cueRequest && createCueSubmission(cueRequest);

  // In each list the first that was asked for counts.
  const runs: (TestRun<TestRunPorts & RunPorts> | null)[] = [soak, gate, audit, realApi, smoke];
  const failureRecordings: (FailureRecording | null)[] = [soak, gate, audit, smoke];
  const run = runs.find(Boolean);
  const quitting = new AbortController();
  let running: Promise<unknown> | undefined;

  return Object.freeze({
    /** The folder to use in place of the ordinary one. */
    userData: (isolated ?? auditConfig)?.userDataPath ?? null,
    mainWindowHidden: Boolean(run),
    blindTestCommitments,
    startUpFields: {
      blindTestRequired: blindTestCommitments.enabled,
      controlledCuePlannerSmoke: cueRequest,
      controlledCandidateSoak: soak?.request ?? null,
    },
    /** What the end marker keeps. */
    runStateFields: () => cueSubmission?.runStateFields(),

    /** For a build that is not packaged, before anything else happens. */
    refuseUnpackaged(): void {
      if (soak) throw new Error('候选包长稳拒绝在未打包开发进程中运行');
      if (cueRequest) throw new Error('包内短字幕规划烟测拒绝在未打包的开发进程中运行');
    },

    handlers: (ports: () => TestRunPorts) =>
      ({
        submitPackagedCuePlannerSmoke(result) {
          if (!cueSubmission) throw new Error('当前进程没有启用包内短字幕规划烟测');
          return cueSubmission.submit(result, ports());
        },
        submitPackagedCandidateSoak(evidence) {
          if (!soak) throw new Error('当前进程没有启用候选长稳');
          return soak.submit(evidence, ports());
        },
      }) satisfies Partial<BridgeHandlers>,

    /** Returns the run's exit code, or null when there is no run; then `ports` is not called. */
    dispatch(ports: () => TestRunPorts): Promise<0 | 1> | null {
      if (!run) return null;
      const exitCode = carryOut(run, { ...ports(), signal: quitting.signal });
      running = Promise.allSettled([exitCode]);
      return exitCode;
    },

    /** For the shutdown: cuts a run short, and waits until it has ended. */
    async endRun(): Promise<void> {
      quitting.abort(new Error('程序在测试结束前退出'));
      await running;
    },

    writeFailureRecord(error: unknown, lifecycle: RunPorts['lifecycle']): void {
      const recording = failureRecordings.find(Boolean);
      try {
        if (recording) writeJsonAtomic(recording.evidencePath, recording.failureRecord(error, lifecycle));
      } catch {
        // The exit code still reports the failure to the caller.
      }
    },
  });
}

export type TestModes = ReturnType<typeof readTestModes>;

// Which release tests this process was started for. Without their switches nothing here reads a file or sets a timer.
import { writeJsonAtomic } from '../../base/durable-json.ts';
import { parseControlledSecurityGate, securityGateRun, type GatePorts } from '../security/packaged-security-gate.ts';
import { parseControlledPackagedSmokeUserData } from './packaged-smoke-user-data.ts';
import { carryOut, type FailureRecording, type RunPorts, type TestRun } from './test-run.ts';

/** What all runs together need of the host. */
export type TestRunPorts = Omit<GatePorts, 'signal'>;

/** Throws for a bad switch. Reads the switches in the order in which their errors are reported. */
export function readTestModes(argv: readonly string[], _environment: NodeJS.ProcessEnv, applicationData: string) {
  const isolated = parseControlledPackagedSmokeUserData(argv, applicationData);
  const gateRequest = parseControlledSecurityGate(argv, isolated);
  const gate = gateRequest && securityGateRun(gateRequest);

  // In each list the first that was asked for counts.
  const runs: (TestRun<TestRunPorts & RunPorts> | null)[] = [gate];
  const failureRecordings: (FailureRecording | null)[] = [gate];
  const run = runs.find(Boolean);
  const quitting = new AbortController();
  let running: Promise<unknown> | undefined;

  return Object.freeze({
    /** The folder to use in place of the ordinary one. */
    userData: isolated?.userDataPath ?? null,
    mainWindowHidden: Boolean(run),
    startUpFields: { blindTestRequired: false, controlledCuePlannerSmoke: null, controlledCandidateSoak: null },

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

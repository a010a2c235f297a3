// A test run: it begins after the start-up, behind a hidden main window, and the application quits when it has ended.
import { writeJsonAtomic } from '../../base/durable-json.ts';
import type { Log } from '../../base/log.ts';
import type { Lifecycle } from '../../platform/platform.ts';
import type { Timers } from '../../shared/timers.ts';
import type { PlainRecord } from '../../shared/values.ts';

/** What every run gets. Each run adds the ports that it needs, and the host fills them in `testRunPorts`. */
export interface RunPorts {
  readonly lifecycle: Pick<Lifecycle, 'packaged' | 'version' | 'executable' | 'userData'>;
  readonly log: Log;
  readonly timers: Timers;
  /** Aborted when the application quits early. The shutdown waits for the run, so that it can undo its changes. */
  readonly signal: AbortSignal;
}

export interface RunResult {
  /** Without it no file is written. */
  readonly evidence?: object;
  /** Logged once the evidence is written. */
  readonly completed?: readonly [type: string, detail: PlainRecord];
  readonly exitCode: 0 | 1;
}

export interface TestRun<Ports extends RunPorts> {
  readonly evidencePath: string;
  /** A rejection counts as a failed start-up. */
  readonly run: (ports: Ports) => Promise<RunResult>;
}

export interface FailureRecording {
  readonly evidencePath: string;
  /** What is written in place of the evidence when the start-up fails. */
  readonly failureRecord: (error: unknown, lifecycle: RunPorts['lifecycle']) => object;
}

/** Carries the run out and records its result. Returns the exit code. */
export async function carryOut<Ports extends RunPorts>({ evidencePath, run }: TestRun<Ports>, ports: Ports) {
  const { evidence, completed, exitCode } = await run(ports);
  if (evidence) writeJsonAtomic(evidencePath, evidence);
  if (completed) ports.log(...completed);
  return exitCode;
}

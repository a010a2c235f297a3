// One launch of the program under test. It needs only a child process, so it works for the Windows program too.
import { spawn } from 'node:child_process';
import { setTimeout as sleep } from 'node:timers/promises';
import { readJson } from '../../src/base/durable-json.ts';
import type { ProcessState } from '../../src/qa/security/candidate-process.ts';
import { waitAtMost, withDeadline } from '../../src/shared/async.ts';
import { asRecord, type PlainRecord } from '../../src/shared/values.ts';
import { complaintsOf } from './demanded-evidence.ts';

const DEFAULT_TIMEOUT_MS = 120_000;
const SHUTDOWN_MS = 20_000;
const POLL_MS = 50;

export interface LaunchOptions {
  readonly args: readonly string[];
  readonly environment?: NodeJS.ProcessEnv;
  /** For each wait on this launch. */
  readonly timeoutMs?: number;
}

export type Launch = ReturnType<typeof launch>;

export function launch(executable: string, { args, environment, timeoutMs = DEFAULT_TIMEOUT_MS }: LaunchOptions) {
  const child = spawn(executable, args, { env: environment, stdio: ['ignore', 'ignore', 'pipe'] });
  let printed = '';
  child.stderr.setEncoding('utf8').on('data', (text: string) => (printed += text));
  /** The exit code, or the name of the signal. */
  const exited = new Promise<number | string>((resolve, reject) => {
    child.on('error', reject).on('exit', (code, signal) => resolve(code ?? signal!));
  });
  const settled = Promise.allSettled([exited]);
  const isRunning = () => child.pid !== undefined && child.exitCode === null && child.signalCode === null;
  const failure = (sentence: string) => new Error(`${sentence}\n${printed}`.trim());

  function inTime<Result>(awaited: string, work: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
    return withDeadline(work, { timeoutMs, timeoutError: () => failure(`No ${awaited} within ${timeoutMs} ms.`) });
  }

  /** Waits for the file, not for the program's end. */
  function written(path: string): Promise<PlainRecord> {
    return inTime('evidence', async (signal) => {
      for (;;) {
        // Asked before the read, or a file written just before the exit would be missed.
        const wasRunning = isRunning();
        const record = readJson(path, null);
        if (record) return asRecord(record);
        if (!wasRunning) throw failure(`The program ended with ${await exited} and wrote no evidence.`);
        await sleep(POLL_MS, undefined, { signal });
      }
    });
  }

  return {
    pid: child.pid,
    written,
    state: (): ProcessState => ({ launched: child.pid !== undefined, processExitConfirmed: !isRunning() }),

    /**
     * Demands the file, its outcome and exit code 0, because none is enough: a locked folder ends with 0 and no file,
     * and a failed security gate with 0 too.
     */
    async passed(path: string, outcome = 'passed'): Promise<PlainRecord> {
      const code = await inTime('exit', () => exited);
      const evidence = await written(path);
      if (evidence.outcome !== outcome)
        throw failure(`The evidence does not say "${outcome}":\n${complaintsOf(evidence) || JSON.stringify(evidence)}`);
      if (code !== 0) throw failure(`The evidence says "${outcome}", but the program ended with ${code}.`);
      return evidence;
    },

    /** Asks for a shutdown, and kills a program that does not follow. On Windows the first signal kills already. */
    async stop(): Promise<void> {
      for (const signal of ['SIGTERM', 'SIGKILL'] as const) {
        if (isRunning()) child.kill(signal);
        await waitAtMost(settled, SHUTDOWN_MS);
      }
    },
  };
}

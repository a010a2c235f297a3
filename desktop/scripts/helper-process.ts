// Starts Linux helper programs for a script or a test. They always end when this process ends.
import { spawn, type ChildProcessByStdio } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';

export interface Helper {
  readonly program: string;
  readonly child: ChildProcessByStdio<null, Readable, Readable>;
  /** Settles with the exit code; null after a signal. */
  readonly exited: Promise<number | null>;
  /** What it has written to its error stream so far. */
  errorOutput(): string;
}

export function startHelper(program: string, args: readonly string[], env = process.env): Helper {
  if (process.platform !== 'linux') throw new Error(`This needs ${program}, and so Linux.`);
  // The kernel sends the signal when we die, even by SIGKILL. A process group of its own keeps Ctrl+C from ending a
  // display under an application that is still shutting down.
  const child = spawn('setpriv', ['--pdeathsig', 'TERM', program, ...args], {
    env,
    detached: true,
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  let errorOutput = '';
  child.stderr.setEncoding('utf8').on('data', (text: string) => (errorOutput += text));
  const exited = once(child, 'exit').then(([code]) => code as number | null);
  return { program, child, exited, errorOutput: () => errorOutput };
}

/** Waits for a line that matches, whatever the helper prints before it. Fails if it exits first. */
export async function helperLine({ program, child, exited, errorOutput }: Helper, expected: RegExp): Promise<string> {
  const printed = new Promise<string>((found) =>
    createInterface(child.stdout).on('line', (line) => expected.test(line) && found(line)),
  );
  const line = await Promise.race([printed, exited]);
  if (typeof line !== 'string') throw new Error(`${program} did not start: ${errorOutput().trim()}`);
  return line;
}

export async function stopHelper({ child, exited }: Helper, signal: NodeJS.Signals = 'SIGTERM') {
  child.kill(signal);
  return exited;
}

// One round of a crash test: a process that writes without end is killed at a random moment.
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import { inRepository } from '../../desktop/scripts/repository.ts';

/**
 * Runs `script` (a path in the repository), which prints one line for each write that it has finished, and kills it
 * at most `withinMs` after the first. Returns the lines: these writes were answered, so they must have survived.
 */
export async function killWhileWriting(script: string, args: readonly string[], withinMs = 40): Promise<string[]> {
  const writer = spawn(process.execPath, [inRepository(script), ...args], { stdio: ['ignore', 'pipe', 'inherit'] });
  const lines: string[] = [];
  createInterface(writer.stdout)
    .once('line', () => setTimeout(() => writer.kill('SIGKILL'), Math.random() * withinMs))
    .on('line', (line) => lines.push(line));
  const [, signal] = await once(writer, 'close');
  assert.equal(signal, 'SIGKILL', `${script} ended by itself`);
  return lines;
}

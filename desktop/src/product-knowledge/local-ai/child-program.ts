// The one way to start and stop the OCR program and the model server.
import { spawn } from 'node:child_process';
import { dirname, win32 } from 'node:path';

export const THREADS = 4;
/** All output of one OCR run, or one reply of the model server. */
export const MAX_RESPONSE_BYTES = 512 * 1024;

const INHERITED = /^(SystemRoot|WINDIR|TEMP|TMP|SystemDrive)$/i;

/** No key and no proxy setting of the host reaches a program, and it finds libraries only in the system's folder. */
function bareEnvironment(): NodeJS.ProcessEnv {
  const inherited = Object.entries(process.env).filter(([name]) => INHERITED.test(name));
  const systemRoot = inherited.find(([name]) => name.toLowerCase() === 'systemroot')?.[1] ?? 'C:\\Windows';
  return { ...Object.fromEntries(inherited), PATH: win32.join(systemRoot, 'System32') };
}

export function startProcess(exe: string, args: readonly string[], signal: AbortSignal, env?: NodeJS.ProcessEnv) {
  const child = spawn(exe, args, { cwd: dirname(exe), env: { ...bareEnvironment(), ...env }, windowsHide: true });
  const closed = new Promise((resolve) => child.on('close', resolve));
  let failed = false;
  const fail = () => (failed = true);
  child.on('error', fail).on('exit', fail);
  // A program that has gone shows by its missing reply.
  child.stdin.on('error', () => {});
  // The error output may quote the seller's document, so nobody reads it.
  child.stderr.resume();

  const kill = () => child.kill('SIGKILL');
  signal.addEventListener('abort', kill);
  if (signal.aborted) kill();

  return {
    input: child.stdin,
    output: child.stdout,
    /** It could not be started, or has exited. */
    hasFailed: () => failed,
    /** Resolves when the program is gone. */
    async stop(): Promise<void> {
      signal.removeEventListener('abort', kill);
      kill();
      // Output that nobody reads any more would keep the process from closing.
      child.stdout.destroy();
      await closed;
    },
  };
}

export type ChildProgram = ReturnType<typeof startProcess>;

// Runs the PowerShell script that downloads the local programs, and ends it with all its children when it must stop.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { withDeadline } from '../../shared/async.ts';
import type { Timers } from '../../shared/timers.ts';

const SETUP_LIMIT_MS = 25 * 60_000;

export interface SetupScriptRun {
  readonly scriptPath: string;
  readonly runtimeDir: string;
  readonly env: NodeJS.ProcessEnv;
  readonly timers: Timers;
  readonly signal: AbortSignal;
}

/** Settles only when the script has ended. */
export async function runSetupScript({ scriptPath, runtimeDir, env, timers, signal }: SetupScriptRun): Promise<void> {
  const start = (program: string, ...args: string[]) =>
    spawn(program, args, { env, stdio: 'ignore', windowsHide: true });
  const policy = ['-NoProfile', '-ExecutionPolicy', 'Bypass'];
  const script = start('powershell.exe', ...policy, '-File', scriptPath, '-RuntimeDir', runtimeDir);
  await once(script, 'spawn').catch((cause) => {
    throw new Error('无法启动本地识别资源准备，请检查系统权限', { cause });
  });
  const closed = new Promise<number | null>((resolve) => script.on('close', resolve));

  async function endProcessTree(): Promise<void> {
    // Without a working taskkill the script alone is ended, so that a cancel or a quit never waits for a download.
    await once(start('taskkill.exe', '/PID', `${script.pid}`, '/T', '/F'), 'close').catch(() => {});
    script.kill('SIGKILL');
    await closed;
  }

  const exitCode = await withDeadline(() => closed, { timeoutMs: SETUP_LIMIT_MS, timers, signal }).catch(async () => {
    // The id of a process that has exited may already belong to another one.
    if (script.exitCode === null && script.signalCode === null) await endProcessTree();
    throw new Error('资源准备已取消，可重新下载继续');
  });
  if (exitCode !== 0) throw new Error('资源下载或校验未完成，请检查网络后重试');
}

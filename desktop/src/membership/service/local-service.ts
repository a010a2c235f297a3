// On a developer's Windows machine: starts the local membership service when it does not run. Elsewhere it does nothing.
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { access, constants } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { buildConfig } from '../../base/build-config.ts';
import { codedError, errorCode } from '../../shared/errors.ts';
import { sleep, type Timers } from '../../shared/timers.ts';
import { asRecord } from '../../shared/values.ts';

/**
 * A probe with no answer by then is aborted. The abort has no `ECONNREFUSED` cause, so it counts
 * as 'not-ready'.
 */
const PROBE_TIMEOUT_MS = 1000;
const PROBE_INTERVAL_MS = 250;
/**
 * The pauses alone add up to 32 × 250 ms = 8 seconds. If every probe also runs into its timeout,
 * the wait grows to about 40 seconds.
 */
const MAX_PROBES = 32;

/**
 * The keys become part of the error codes, the values part of the messages shown: `CONFIG` leads
 * to `LOCAL_CONFIG_MISSING`.
 */
const FILE_NAMES = { CONFIG: '配置文件', LAUNCHER: '启动脚本' };

/**
 * Only 'not-running' leads to a launch. With 'not-ready' something may already hold the port, and
 * a second service could not listen there.
 */
export type Readiness = 'ready' | 'not-running' | 'not-ready';

export interface Launch {
  readonly shell: string;
  readonly launcherPath: string;
  readonly configPath: string;
}

export interface LocalServiceOptions {
  readonly isPackaged: boolean;
  readonly appPath: string;
  /** The folder `desktop` of the repository, or of a bundled copy. */
  readonly desktopRoot: string;
  readonly platform?: NodeJS.Platform;
  readonly environment?: NodeJS.ProcessEnv;
  readonly probe?: () => Promise<Readiness>;
  /** Calls `onEnded` when the launcher could not be run or has ended. */
  readonly launch?: (launch: Launch, onEnded: () => void) => void;
  readonly timers?: Timers;
}

export async function probeLocalService(address: string = buildConfig.developmentMembershipUrl): Promise<Readiness> {
  try {
    const response = await fetch(`${address}/ready`, { signal: AbortSignal.timeout(PROBE_TIMEOUT_MS) });
    // Both the status and the body must agree: `{ "ready": "true" }` is still 'not-ready'. A body
    // that is not JSON throws and ends in the catch below.
    return response.ok && asRecord(await response.json()).ready === true ? 'ready' : 'not-ready';
  } catch (error) {
    // `fetch` rejects with a general error and keeps the system's error code in its `cause`.
    return errorCode(asRecord(error).cause) === 'ECONNREFUSED' ? 'not-running' : 'not-ready';
  }
}

/**
 * The shell parses its arguments again, so it gets the launcher's fixed name only; the paths are not passed as
 * arguments.
 */
function runLauncher({ shell, launcherPath, configPath }: Launch, onEnded: () => void): void {
  const folder = dirname(launcherPath);
  // For `start.cmd` the argument is `.\start.cmd`, found because `cwd` is its folder. `/d` keeps
  // the shell's AutoRun commands out. Both events may fire for one launch, so `onEnded` must bear
  // a second call. `unref` lets the app quit while the launcher runs.
  spawn(shell, ['/d', '/c', `.\\${relative(folder, launcherPath)}`], {
    cwd: folder,
    env: { ...process.env, MEMBERSHIP_STAND_IN_FILE: configPath },
    stdio: 'ignore',
    windowsHide: true,
  })
    .on('error', onEnded)
    .on('exit', onEnded)
    .unref();
}

/**
 * Hands back the path itself, so that `findLaunch` can check a file and fill in its field in one
 * step.
 */
async function requireFile(kind: keyof typeof FILE_NAMES, filePath: string): Promise<string> {
  try {
    await access(filePath, constants.R_OK);
    return filePath;
  } catch (error) {
    const causeCode = errorCode(error);
    const subject = `本机会员服务的${FILE_NAMES[kind]}`;
    if (causeCode === 'EACCES' || causeCode === 'EPERM')
      throw codedError(`LOCAL_${kind}_ACCESS_DENIED`, `没有权限读取${subject}`);
    if (causeCode !== 'ENOENT') throw codedError(`LOCAL_${kind}_UNAVAILABLE`, `暂时无法读取${subject}`);
    // Only a missing file carries this detail, for instance `fileKind: 'launcher'`.
    const startupDetail = { fileKind: kind.toLowerCase(), filePath, causeCode };
    throw Object.assign(codedError(`LOCAL_${kind}_MISSING`, `找不到${subject}：${filePath}`), { startupDetail });
  }
}

/**
 * The configuration is checked first, so when both files are missing the error names that one.
 */
async function findLaunch(appPath: string, { LOCALAPPDATA, SystemRoot = 'C:\\Windows' }: NodeJS.ProcessEnv) {
  if (!LOCALAPPDATA) throw codedError('LOCAL_DATA_DIRECTORY_MISSING', '找不到本机数据目录，无法启动本机会员服务');
  return {
    shell: join(SystemRoot, 'System32', 'cmd.exe'),
    configPath: await requireFile('CONFIG', join(LOCALAPPDATA, 'Tingfan', 'membership-stand-in.json')),
    launcherPath: await requireFile('LAUNCHER', join(appPath, 'stand-ins', 'membership', 'start.cmd')),
  };
}

export async function ensureLocalMembershipService(
  options: LocalServiceOptions,
): Promise<{ status: 'skipped' | 'reused' | 'started' }> {
  const { isPackaged, appPath, desktopRoot, platform = process.platform, environment = process.env } = options;
  const { probe = probeLocalService, launch = runLauncher, timers } = options;
  // The bundled folder runs unpackaged too, but holds neither the sources nor a service to launch.
  const isRepository = existsSync(join(desktopRoot, 'src', 'host'));
  if (isPackaged || platform !== 'win32' || environment.MORVIK_MEMBERSHIP_URL?.trim() || !isRepository)
    return { status: 'skipped' };

  const readiness = await probe();
  if (readiness === 'ready') return { status: 'reused' };
  if (readiness === 'not-ready')
    throw codedError('LOCAL_SERVICE_NOT_READY', '本机会员服务的端口已被占用，或服务尚未就绪');

  let ended = false;
  // `findLaunch` is awaited before `launch` is called, so a missing file throws while nothing has
  // been started.
  launch(await findLaunch(appPath, environment), () => (ended = true));
  for (let attempt = 0; attempt < MAX_PROBES; attempt++) {
    await sleep(PROBE_INTERVAL_MS, timers);
    // The probe comes before the look at `ended`: a service that answers counts as started even if
    // its launcher has already exited.
    if ((await probe()) === 'ready') return { status: 'started' };
    if (ended) throw codedError('LOCAL_LAUNCH_FAILED', '本机会员服务启动失败');
  }
  throw codedError('LOCAL_START_TIMEOUT', '本机会员服务启动超时');
}

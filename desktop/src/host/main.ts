// The entry of the host: one instance for each user-data folder, its start-up, and its handling of desktop events.
import fs from 'node:fs';
import { writeJsonAtomic } from '../base/durable-json.ts';
import type { Platform } from '../platform/platform.ts';
import { readTestModes, type TestModes } from '../qa/modes/test-modes.ts';
import { errorMessage } from '../shared/errors.ts';
import { asRecord } from '../shared/values.ts';
import { appName } from './about-application.ts';
import { keepEncryptionKey } from './encryption-key.ts';
import { createHostState, type HostOptions, type HostState } from './host-state.ts';
import { restorePageStorage } from './page-storage.ts';
import { runningVersion } from './run-state.ts';
import { finalizeShutdown } from './shutdown.ts';
import { giveReserveBack } from './start-reserve.ts';
import { handleStartupFailure } from './startup-failure.ts';

/**
 * The lock is also refused where the folder takes no files. Then no first process has a window to bring forward. One that
 * runs has Chromium's "lockfile" there, and the disk may have become full since.
 */
function whyFolderTakesNoFiles({ appDataPath }: HostState): unknown {
  if (fs.existsSync(appDataPath('lockfile'))) return null;
  try {
    fs.rmdirSync(fs.mkdtempSync(appDataPath('launch-')));
    return null;
  } catch (error) {
    return error;
  }
}

/** Whoever opens a new portable program beside the old one would take the old window, which comes forward, for the new. */
async function tellOfOtherVersion({ platform, appDataPath }: HostState): Promise<void> {
  const { version } = platform.lifecycle;
  const running = runningVersion(appDataPath());
  if (!running || running === version) return;
  const reason = `${appName} ${running} 正在运行，所以 ${version} 没有打开。`;
  const advice = '请先关闭正在运行的窗口，再重新打开；正在直播时，请下播后再操作。';
  await platform.dialogs.showError(appName, reason + advice);
}

async function leaveAsSecondLaunch(host: HostState): Promise<void> {
  const { platform, launch } = host;
  if (launch.secondInstanceProbePath)
    writeJsonAtomic(launch.secondInstanceProbePath, {
      evidenceClass: 'desktop-single-instance-second-launch',
      actualExecutableLaunch: true,
      lockAcquired: false,
      outcome: 'passed',
      executable: platform.lifecycle.executable,
      at: new Date().toISOString(),
    });
  else await tellOfOtherVersion(host);
  platform.lifecycle.quit();
}

/** Delays every quit request until the shutdown, which runs only once, has finished. */
function shutDownBeforeQuitting(host: HostState, modes: TestModes): void {
  const { lifecycle } = host.platform;
  let shutdownComplete = false;
  lifecycle.on('quitRequested', (hold) => {
    if (shutdownComplete) return;
    hold();
    if (host.quitting) return;
    host.quitting = true;
    void finalizeShutdown(host, modes).then(() => {
      shutdownComplete = true;
      lifecycle.quit();
    });
  });
}

function followLifecycle(host: HostState, { mainWindowHidden }: TestModes): void {
  const { platform, services, log } = host;
  const { lifecycle } = platform;
  let reopening = false;

  function frontWindow() {
    if (!host.businessInitialized) return host.startupPrivacyWindow;
    // A test run changes the settings behind its hidden window, where nobody must be able to interfere.
    return mainWindowHidden ? null : host.mainWindow();
  }

  lifecycle.on('secondLaunch', () => {
    log('app.second-instance-blocked', { outcome: 'passed' });
    if (!host.quitting) return frontWindow()?.present();
    // That launch has ended already, and a quit can take seconds: the seller would wait for a window that never opens.
    if (!reopening) lifecycle.relaunch();
    reopening = true;
  });
  lifecycle.on('activated', () => {
    const window = frontWindow();
    if (window) window.show();
    else if (!host.quitting && !mainWindowHidden) services.mainWindow?.createMainWindow();
  });
  lifecycle.on('allWindowsClosed', () => {
    if (process.platform !== 'darwin') lifecycle.quit();
  });
  host.process.on('uncaughtExceptionMonitor', (error) => {
    log('process.uncaught_exception', { name: asRecord(error).name, message: errorMessage(error) });
    services.sessionMetrics?.checkpointSync();
  });
  lifecycle.on('crashing', (waitFor) => waitFor(services.logger?.flush()));
}

/** Resolves when the start-up is over, even if it failed. A failure requests a quit with exit code 1. */
export async function start(platform: Platform, options: HostOptions = {}): Promise<HostState> {
  const { lifecycle } = platform;
  const host = createHostState(platform, options);
  // Null until the switches have been read and the lock is held: a failure before that writes no evidence.
  let activeModes: TestModes | null = null;
  try {
    const modes = readTestModes(host.process.argv, host.process.env, lifecycle.applicationData);
    if (modes.userData) lifecycle.replaceUserData(modes.userData);
    if (!lifecycle.takeSingleInstance()) {
      const failure = whyFolderTakesNoFiles(host);
      const advice = `数据文件夹无法写入，软件不能启动。请检查磁盘空间和这个文件夹的权限，或联系客服。文件夹：${lifecycle.userData()}`;
      if (failure) await handleStartupFailure(host, modes, failure, advice);
      else await leaveAsSecondLaunch(host);
      return host;
    }
    activeModes = modes;
    shutDownBeforeQuitting(host, modes);
    followLifecycle(host, modes);
    giveReserveBack(host.appDataPath());
    restorePageStorage(host.appDataPath());
    keepEncryptionKey(host.appDataPath());
    await lifecycle.launch();
    // Nearly all of the host's code lies behind this import. It loads while the desktop starts.
    const [network, { handleAppReady }] = await Promise.all([
      options.provideNetwork?.(),
      import('./startup.ts'),
      lifecycle.ready(),
    ]);
    await handleAppReady(host, modes, network);
  } catch (error) {
    await handleStartupFailure(host, activeModes, error);
  }
  return host;
}

// The state that exists from the start of the host, and through which early services reach those created later.
import { join } from 'node:path';
import { backgroundTimers } from '../base/background-timers.ts';
import { waitBrieflyWhile } from '../base/held-files.ts';
import type { Log } from '../base/log.ts';
import type { Network } from '../base/network.ts';
import type { PageWindow, Platform } from '../platform/platform.ts';
import type { LocalAiManifest } from '../product-knowledge/local-ai/manifest.ts';
import { createRuntimeState, createSingleFlightStopCoordinator } from '../session-control/lifecycle/runtime-state.ts';
import type { PushEvent } from '../shared/bridge/bridge-events.ts';
import type { RuntimeStopResult } from '../shared/session-control/start-and-stop.ts';
import { steadyNow, type Timers } from '../shared/timers.ts';
import { readLaunchOptions } from './launch-options.ts';
import type { HostServices } from './services.ts';

/** What the host uses of Node's `process`. */
export interface HostProcess extends Pick<NodeJS.Process, 'argv' | 'env' | 'exitCode'> {
  readonly stderr: { write(text: string): unknown };
  on(name: 'uncaughtExceptionMonitor', listener: (error: unknown) => void): unknown;
}

export interface HostOptions {
  readonly process?: HostProcess;
  readonly timers?: Timers;
  /** For development and tests only: no packaged entry passes one, and no setting selects one. */
  readonly provideNetwork?: () => Promise<Network | undefined>;
  /** For tests only, like `provideNetwork`: the programs that a manifest pins are started. */
  readonly localAiManifest?: LocalAiManifest;
}

export function createHostState(platform: Platform, options: HostOptions) {
  const { process = globalThis.process, timers = backgroundTimers } = options;
  const runtime = createRuntimeState(Date.now, steadyNow);
  const isLive = () => runtime.snapshot() !== null;
  waitBrieflyWhile(isLive);
  const services: Partial<HostServices> = {};

  const mainWindow = (): PageWindow | null => services.mainWindow?.window() ?? null;
  const log: Log = (type, detail) => void services.logger?.write(type, detail);
  const push: PushEvent = (kind, payload) => mainWindow()?.send(kind, payload);

  return {
    platform,
    process,
    timers,
    localAiManifest: options.localAiManifest,
    launch: readLaunchOptions(process.argv),
    runtime,
    runtimeStopCoordinator: createSingleFlightStopCoordinator<RuntimeStopResult | null>(),
    /**
     * The services created so far. Used by the shutdown, which may begin at any step, and by callbacks into later
     * services.
     */
    services,

    /** Set once the agreement is accepted; never cleared. */
    businessInitialized: false,
    /** Never cleared. */
    quitting: false,
    startupPrivacyWindow: null as PageWindow | null,

    mainWindow,
    /** Does nothing before the logger exists. */
    log,
    /** Sends an event to the main window's page. */
    push,
    /** Empty while signed out, and before the membership client exists. */
    accountScope: (): string => services.membershipClient?.accountScope() ?? '',
    isLive,
    liveSessionId: () => runtime.snapshot()?.id ?? null,
    appDataPath: (...parts: string[]) => join(platform.lifecycle.userData(), ...parts),
  };
}

export type HostState = ReturnType<typeof createHostState>;

// The whole host inside a test's own process: on the in-memory platform, with the agreement accepted.
import { EventEmitter } from 'node:events';
import { cpSync, globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { inRepository } from '../../../scripts/repository.ts';
import { writeJsonAtomic } from '../../base/durable-json.ts';
import type { Network } from '../../base/network.ts';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { createMemoryPlatform, type MemoryPlatformOptions } from '../../platform/testing/memory-platform.ts';
import type { BridgeCalls } from '../../shared/bridge/bridge-calls.ts';
import type { BridgeEvents } from '../../shared/bridge/bridge-events.ts';
import type { BridgeMember } from '../../shared/bridge/bridge-sides.ts';
import type { OperationalLogRecord } from '../../shared/host/operations.ts';
import { ManualClock } from '../../shared/testing/manual-clock.ts';
import { createPrivacyReceipt, loadPrivacyDocuments } from '../agreement/privacy-documents.ts';
import type { HostOptions } from '../host-state.ts';
import { start } from '../main.ts';
import { builtAppPath } from '../windows/testing/built-app-path.ts';

const LEGAL = 'desktop/src/legal';

/** Writes the agreement receipt, so that a start on any platform goes straight to the main window. */
export function acceptAgreement(userData: string): void {
  const receipt = createPrivacyReceipt(loadPrivacyDocuments(inRepository(LEGAL)));
  writeJsonAtomic(join(userData, 'startup-privacy-consent.json'), receipt);
}

/** The operations log as far as it has been written; after a shutdown that is all of it. */
export function readLog(userData: string): OperationalLogRecord[] {
  return globSync('logs/*.jsonl', { cwd: userData })
    .sort()
    .flatMap((file) => readFileSync(join(userData, file), 'utf8').split('\n').slice(0, -1))
    .map((line) => JSON.parse(line) as OperationalLogRecord);
}

/** A separate `process` object, so that the host does not change the test runner's exit code or listeners. */
export function hostProcess(argv: string[] = [], env: NodeJS.ProcessEnv = {}) {
  const printed: string[] = [];
  const stderr = { write: (text: string) => printed.push(text) };
  return Object.assign(new EventEmitter(), { argv, env, exitCode: undefined as number | undefined, stderr, printed });
}

export interface TestHostOptions extends Partial<MemoryPlatformOptions>, Pick<HostOptions, 'localAiManifest'> {
  readonly network?: Network;
  readonly argv?: string[];
  readonly env?: NodeJS.ProcessEnv;
  /** A first start, which stops at the agreement. */
  readonly firstStart?: boolean;
}

/** Everything up to the start, for a test that first scripts the platform or the folder. */
export function prepareHost(
  t: TestContext,
  { argv, env, network, localAiManifest, firstStart, ...options }: TestHostOptions = {},
) {
  const { userData = temporaryFolder(t), appPath = builtAppPath(t) } = options;
  if (!options.appPath) cpSync(inRepository(LEGAL), join(appPath, LEGAL), { recursive: true });
  if (!firstStart) acceptAgreement(userData);
  const platform = createMemoryPlatform({ ...options, userData, appPath });
  const process = hostProcess(argv, env);
  const clock = new ManualClock();
  async function quit(): Promise<void> {
    platform.lifecycle.quit();
    await platform.exited;
  }
  t.after(quit);

  return {
    platform,
    process,
    clock,
    userData,
    start: () => start(platform, { process, timers: clock, provideNetwork: async () => network, localAiManifest }),
    quit,
    log: () => readLog(userData),
    /** A request of the main page; the values are those that the bridge would send. */
    ask: <Member extends BridgeMember>(member: Member, ...values: unknown[]) =>
      platform.window('main')!.request(member, ...values) as Promise<ReturnType<BridgeCalls[Member]>>,
    /** What the main page has been sent of one event. */
    pushed: <Kind extends keyof BridgeEvents>(wanted: Kind) =>
      platform
        .window('main')!
        .sent.flatMap(({ kind, payload }) => (kind === wanted ? [payload as BridgeEvents[Kind]] : [])),
  };
}

/** Quits when the test ends. `host.runtime.start()` makes it live. */
export async function startedHost(t: TestContext, options?: TestHostOptions) {
  const run = prepareHost(t, options);
  const host = await run.start();
  // What the main page does once its home screen stands.
  await run.platform.window('main')?.request('updateOverlay', { active: false });
  return { ...run, host };
}

// A signed-in host that is ready to start a session on one road, and the check that a session left nothing behind.
import assert from 'node:assert/strict';
import { cpSync } from 'node:fs';
import type { TestContext } from 'node:test';
import { temporaryFolder } from '../../desktop/src/base/testing/temporary-folder.ts';
import { sessionControlPorts } from '../../desktop/src/host/service-wiring/session-control.ts';
import type { HostServices } from '../../desktop/src/host/services.ts';
import { signedInHost } from '../../desktop/src/host/testing/signed-in-host.ts';
import { startedHost, type TestHostOptions } from '../../desktop/src/host/testing/started-host.ts';
import type { SessionControlPorts } from '../../desktop/src/session-control/ports.ts';
import { createSessionControl } from '../../desktop/src/session-control/session-control.ts';
import type { RuntimeStartMetadata } from '../../desktop/src/shared/session-control/start-and-stop.ts';
import { STAND_IN_KEY } from '../../stand-ins/network/routes.ts';
import { ROUTE } from '../membership/platform-route.ts';

export const ROADS = ['byok', 'platform'] as const;
export type Road = (typeof ROADS)[number];

export const GRANT_ROUTE = { byok: 'POST translation-sessions', platform: 'POST platform-sessions' };
export const END_ROUTE = { byok: 'POST translation-sessions/:id/end', platform: 'POST platform-sessions/:id/stop' };

const MAIN_PAGE = { window: 'main', topFrame: true } as const;

type SignedInHost = Awaited<ReturnType<typeof signedInHost>>;

/**
 * Adds the session helpers to a signed-in run, for a new host and for a restarted one. Power
 * blocks are recorded from this point on, so any taken earlier are not seen.
 */
function sessionsOf(t: TestContext, run: SignedInHost, road: Road) {
  const { host, platform, service, ask } = run;
  const services = host.services as HostServices;
  platform.dialogs.answer = () => 1;
  const blocks = t.mock.method(platform.power, 'block');

  /** What the main window would send; on the platform road the price is confirmed first. */
  async function request(difference: RuntimeStartMetadata = {}): Promise<RuntimeStartMetadata> {
    // Each call on the platform road confirms a new quote. `difference` is spread last below, so a
    // test can still replace the quote's id.
    const hostedQuoteId = road === 'platform' ? (await ask('confirmHostedQuote', ROUTE))!.id : null;
    const languages = { sourceLanguage: 'zh', targetLanguage: 'en' };
    return { apiSource: road, hostedQuoteId, provider: 'qwen', outputMode: 'voice', ...languages, ...difference };
  }

  // True while any one of the recorded blocks is still held, so a forgotten block shows even after
  // a later one was lifted.
  const isPowerBlocked = () => blocks.mock.calls.some(({ result }) => platform.power.blocking(result!));
  // Both lists are searched on both roads, because a start on the platform road can take a lease
  // too, as one with original output does.
  const openTasks = () => [...service.state.leases, ...service.state.platformSessions].filter(({ active }) => active);

  return {
    ...run,
    services,
    request,
    isPowerBlocked,
    openTasks,
    start: async (difference?: RuntimeStartMetadata) => ask('startRuntime', await request(difference)),

    /** Replaces session control by one with some other ports. The bridge does not reach it, but the shutdown does. */
    withPorts(change: (real: SessionControlPorts) => Partial<SessionControlPorts>) {
      const real = sessionControlPorts(host, services);
      const sessionControl = createSessionControl({ ...real, ...change(real) });
      // Changes the host's own services, so the shutdown and `assertNothingLeft` meet the new
      // session control. Its handlers get their caller as `this`, here the main page, since no
      // bridge call supplies it.
      Object.assign(services, { sessionControl });
      const { startRuntime, stopRuntime } = sessionControl.handlers;
      return {
        start: (metadata: RuntimeStartMetadata) => startRuntime.call(MAIN_PAGE, metadata),
        stop: stopRuntime.bind(MAIN_PAGE),
      };
    },

    /** The log so far, without the records of other features. */
    async records(wanted = /^runtime\./) {
      // Records may still be waiting in the logger, so it is flushed before the log is read.
      // `wanted` must not have the `g` flag, since `test` would then carry its position over from
      // one record to the next.
      await services.logger.flush();
      return run.log().filter(({ type }) => wanted.test(type));
    },

    // The services are read at the time of the call, so after `withPorts` the new session control
    // is asked. Only the current metrics must be gone; the recent ones may stay for the page to
    // read.
    assertNothingLeft(): void {
      assert.equal(host.runtime.snapshot(), null);
      assert.deepEqual(openTasks(), []);
      assert.equal(services.membershipClient.snapshot().activeTranslation, false);
      assert.equal(services.directTransport.publicView(), null);
      assert.equal(isPowerBlocked(), false);
      assert.equal(services.sessionControl.isRuntimeBusy(), false);
      assert.equal(services.sessionMetrics.getCurrent(), null);
    },
  };
}

export type ReadyHost = ReturnType<typeof sessionsOf>;

export async function sessionHost(t: TestContext, road: Road, options?: TestHostOptions): Promise<ReadyHost> {
  const run = await signedInHost(t, options);
  const { providerConfigs, ...settings } = run.host.services.settings!.current();
  const qwen = { ...providerConfigs.qwen, workspaceId: 'any' };
  // The saved source has to match the road, or the host refuses the start because the source has
  // changed.
  await run.ask('saveSettings', { ...settings, apiSource: road, providerConfigs: { ...providerConfigs, qwen } });
  for (const provider of ['qwen', 'volcengine']) await run.ask('saveCredentials', provider, { apiKey: STAND_IN_KEY });
  return sessionsOf(t, run, road);
}

/** The next run of the application, over the files as they are now. The earlier host is left as a killed one leaves them. */
export async function nextRun(t: TestContext, earlier: ReadyHost, road: Road): Promise<ReadyHost> {
  const { service, standIns, env } = earlier;
  const userData = temporaryFolder(t);
  // The earlier host still exists in this process, so the new one gets a copy and the two cannot
  // write to the same files. The service and the network are shared, so leases and sessions from
  // before are still known there.
  cpSync(earlier.userData, userData, { recursive: true });
  const run = await startedHost(t, { userData, env, network: standIns.network });
  return sessionsOf(t, { ...run, service, standIns, env }, road);
}

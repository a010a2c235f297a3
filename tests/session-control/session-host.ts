// A signed-in host that is ready to start a session on one road, and the check that a session left nothing behind.
import assert from 'node:assert/strict';
import type { TestContext } from 'node:test';
import { sessionControlPorts } from '../../desktop/src/host/service-wiring/session-control.ts';
import type { HostServices } from '../../desktop/src/host/services.ts';
import { signedInHost } from '../../desktop/src/host/testing/signed-in-host.ts';
import type { TestHostOptions } from '../../desktop/src/host/testing/started-host.ts';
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

export async function sessionHost(t: TestContext, road: Road, options?: TestHostOptions) {
  const run = await signedInHost(t, options);
  const { host, platform, service, ask } = run;
  const services = host.services as HostServices;
  const { providerConfigs, ...settings } = services.settings.current();
  const qwen = { ...providerConfigs.qwen, workspaceId: 'any' };
  await ask('saveSettings', { ...settings, apiSource: road, providerConfigs: { ...providerConfigs, qwen } });
  for (const provider of ['qwen', 'volcengine']) await ask('saveCredentials', provider, { apiKey: STAND_IN_KEY });
  platform.dialogs.answer = () => 1;
  const blocks = t.mock.method(platform.power, 'block');

  /** What the main window would send; on the platform road the price is confirmed first. */
  async function request(difference: RuntimeStartMetadata = {}): Promise<RuntimeStartMetadata> {
    const hostedQuoteId = road === 'platform' ? (await ask('confirmHostedQuote', ROUTE))!.id : null;
    const languages = { sourceLanguage: 'zh', targetLanguage: 'en' };
    return { apiSource: road, hostedQuoteId, provider: 'qwen', outputMode: 'voice', ...languages, ...difference };
  }

  const isPowerBlocked = () => blocks.mock.calls.some(({ result }) => platform.power.blocking(result!));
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
      Object.assign(services, { sessionControl });
      const { startRuntime, stopRuntime } = sessionControl.handlers;
      return {
        start: (metadata: RuntimeStartMetadata) => startRuntime.call(MAIN_PAGE, metadata),
        stop: stopRuntime.bind(MAIN_PAGE),
      };
    },

    /** The log so far, without the records of other features. */
    async records(wanted = /^runtime\./) {
      await services.logger.flush();
      return run.log().filter(({ type }) => wanted.test(type));
    },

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

export type SessionHost = Awaited<ReturnType<typeof sessionHost>>;

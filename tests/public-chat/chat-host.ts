// Sets up the public chat through the bridge, as the settings form would.
import type { TestContext } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import { PRIVACY_VERSION } from '../../desktop/src/shared/host/agreements.ts';
import { STAND_IN_KEY } from '../../stand-ins/network/routes.ts';
import { sessionHost, type ReadyHost } from '../session-control/session-host.ts';

/**
 * Plants the chat's credentials in a host and brings it to a live chat. `setUpChat` needs only the
 * bridge's `ask`, while `chatHost` also builds the host and adds the relay and the waits. Each
 * secret has a text of its own, so a search through sent data can tell which one went where.
 */
export const SECRETS = {
  relayKey: `${STAND_IN_KEY}-of-relay`,
  qwenKey: `${STAND_IN_KEY}-of-qwen`,
  login: 'planted-login',
};

export const chatConsent = (granted: boolean) =>
  ({ consent_type: 'vodivezi_channel', granted, text_version: PRIVACY_VERSION }) as const;

export const relayCredentials = {
  apiKey: SECRETS.relayKey,
  sessionCookie: `sessionid=${SECRETS.login}; tt-target-idc=sg`,
};

export async function setUpChat(ask: ReadyHost['ask'], block = {}): Promise<void> {
  await ask('setSeparateConsent', chatConsent(true));
  await ask('saveCredentials', 'vodivezi', relayCredentials);
  await ask('saveCredentials', 'qwen', { apiKey: SECRETS.qwenKey });
  const { settings } = await ask('getBootstrap');
  // The caller's block is spread last and so wins over the values before it: `{ autoReplyEnabled:
  // false }` turns off the automatic reply that is otherwise on.
  const publicChat = { ...settings.publicChat, enabled: true, autoReplyEnabled: true, channel: 'shop.one', ...block };
  const providerConfigs = {
    ...settings.providerConfigs,
    qwen: { ...settings.providerConfigs.qwen, workspaceId: 'any' },
  };
  // The settings go back whole, as just read, with only the key source, the Qwen workspace and the
  // chat changed.
  await ask('saveSettings', { ...settings, apiSource: 'byok', providerConfigs, publicChat });
}

export async function chatHost(t: TestContext, block = {}) {
  const run = await sessionHost(t, 'byok');
  await setUpChat(run.ask, block);
  const reach = (state: string) => until(async () => (await run.ask('getPublicChatStatus')).connectionState === state);
  return {
    ...run,
    relay: run.standIns.chatRelay,
    reach,
    async goLive(): Promise<void> {
      // The start of a session does not wait for the chat, so the connection to the relay has to
      // be awaited separately.
      await run.start();
      await reach('connected');
    },
  };
}

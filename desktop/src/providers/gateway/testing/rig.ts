// A real gateway connected to the speech stand-ins. Every test that uses it ends with a search for the planted secrets.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import type { TestContext } from 'node:test';
import { createCertificate, trustCertificate } from '../../../../../stand-ins/certificate.ts';
import type { StandIn, StandInOptions } from '../../../../../stand-ins/speech/server.ts';
import { startSpeechStandIns } from '../../../../../stand-ins/speech/stand-ins.ts';
import { systemNetwork } from '../../../base/network.ts';
import { until } from '../../../base/testing/until.ts';
import { sanitizeProviderConfigs } from '../../../shared/providers/provider-configs.ts';
import type { GatewayConnection, QwenConfig, VolcengineConfig } from '../../../shared/providers/provider-types.ts';
import { ManualClock } from '../../../shared/testing/manual-clock.ts';
import type { PlainRecord } from '../../../shared/values.ts';
import type { GatewaySettings, ProviderGatewayOptions } from '../options.ts';
import { createProviderGateway } from '../provider-gateway.ts';
import { Page } from './page.ts';

export const certificate = createCertificate();
trustCertificate(certificate);

/**
 * The planted values all contain the word `planted`, which the search at the end of a rig's test
 * looks for. A secret without that word would go unnoticed.
 */
export const KEY = 'planted-key-7c1f5b9e';
export const APP = { appId: 'planted-app-id', appKey: 'planted-app-key', accessKey: 'planted-access-key' };

export interface RigOptions {
  readonly standIns?: StandInOptions;
  readonly gateway?: Partial<ProviderGatewayOptions>;
  readonly settings?: Partial<GatewaySettings>;
  readonly qwen?: Partial<QwenConfig>;
  readonly volcengine?: Partial<VolcengineConfig>;
}

/**
 * One address serves both purposes unless a second is given.
 */
export const customEndpoints = (realtimeWsUrl: string, ttsWsUrl = realtimeWsUrl) => ({
  realtimeWsUrl,
  ttsWsUrl,
  advancedRealtimeWsConfirmed: true,
  advancedTtsWsConfirmed: true,
});

export function pageUrl({ baseUrl, gatewayToken }: GatewayConnection, path: string, query: PlainRecord = {}): string {
  // `query` is spread last, so a test can replace the token or the generation as well as add
  // fields.
  const search = new URLSearchParams({ gateway_token: gatewayToken, connection_generation: '1', ...query });
  // Replaces only the first match, which is in the scheme: `http:` becomes `ws:`, and `https:`
  // becomes `wss:`.
  return `${baseUrl.replace('http', 'ws')}${path}?${search}`;
}

/** A gateway that has the key and a consent for every address. */
export function gatewayFor(configs: object, options: Pick<RigOptions, 'gateway' | 'settings'> = {}) {
  const providerConfigs = sanitizeProviderConfigs(configs);
  // What `gateway` brings is spread last and wins: with a `getSettings` given there, neither
  // `configs` nor `settings` has an effect.
  return createProviderGateway({
    getSettings: () => ({ apiSource: 'byok', targetLanguage: 'en', providerConfigs, ...options.settings }),
    getCredentials: async () => ({ apiKey: KEY }),
    isEndpointConsentGranted: () => true,
    logger: () => {},
    ...options.gateway,
  });
}

/** A clock that jumps leaves no time for the answers to pings, and a line that has never answered one is not judged. */
export const dialWithoutPings: typeof systemNetwork.dial = (address, options) =>
  Object.assign(systemNetwork.dial(address, options), { ping() {} });

export async function startRig(t: TestContext, options: RigOptions = {}) {
  const standIns = await startSpeechStandIns({ certificate, timeScale: 0, ...options.standIns });
  const configs = {
    qwen: { ...customEndpoints(standIns.qwen.url), ...options.qwen },
    volcengine: { ...customEndpoints(standIns.volcengineAst.url, standIns.seedTts.url), ...options.volcengine },
  };
  const clock = new ManualClock();
  const log: { type: string; detail?: PlainRecord }[] = [];
  const logger = (type: string, detail?: PlainRecord) => void log.push({ type, detail });
  const gateway = gatewayFor(configs, {
    settings: options.settings,
    gateway: { dial: dialWithoutPings, logger, timers: clock, now: clock.now, ...options.gateway },
  });
  const connection = await gateway.start();
  const pages: Page[] = [];

  // Searches after both ends have closed, so that what is logged while closing is covered too. It
  // sees the rig's own log and the texts of pages from `openPage`. A `Page` made directly is not
  // searched, nor is what goes to a test's own `logger`.
  t.after(async () => {
    await standIns.close();
    await gateway.close();
    assert.doesNotMatch(JSON.stringify(log) + pages.flatMap((page) => page.texts).join(), /planted/);
  });

  async function openPage(path: string, query?: PlainRecord): Promise<Page> {
    const page = new Page(pageUrl(connection, path, query));
    // Registered before it is open, so a page whose opening fails is searched too.
    pages.push(page);
    // Rejects if the socket reports an error first.
    await once(page.socket, 'open');
    return page;
  }

  const logged = (type: string) => log.filter((record) => record.type === type).map(({ detail }) => detail);
  return { ...standIns, gateway, connection, clock, log, logger, logged, openPage };
}

export type Rig = Awaited<ReturnType<typeof startRig>>;

/** How the provider saw its first connection end. */
export async function closeSeenBy(standIn: StandIn<unknown>): Promise<[code: number, reason: string]> {
  // Waits until the first connection exists and has closed; later connections are not looked at.
  const { code, reason } = await until(() => standIn.connections[0]?.closed);
  return [code, reason];
}

// The platform route without a window: client, transport and gateway between the two stand-ins.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import type { TestContext } from 'node:test';
import { readFiles } from '../../desktop/src/base/testing/folder-files.ts';
import { createDirectTransport } from '../../desktop/src/membership/platform-route/direct-transport.ts';
import { createHostedTransport } from '../../desktop/src/membership/platform-route/hosted-transport.ts';
import { createPlatformSessions } from '../../desktop/src/membership/platform-route/platform-sessions.ts';
import { sessionRequestOf, type QuoteSettings } from '../../desktop/src/membership/platform-route/quote.ts';
import { DEMO_LOGIN, signedInMember } from '../../desktop/src/membership/testing/member.ts';
import { createMemoryDialogs } from '../../desktop/src/platform/testing/memory-platform.ts';
import { createProviderGateway } from '../../desktop/src/providers/gateway/provider-gateway.ts';
import { createQwenRelay } from '../../desktop/src/providers/gateway/relays/qwen-relay.ts';
import { appends, append, Page, update } from '../../desktop/src/providers/gateway/testing/page.ts';
import type { DirectWalletStatus, HostedEvent } from '../../desktop/src/shared/membership/membership-platform-types.ts';
import type { MembershipEvent } from '../../desktop/src/shared/membership/membership-types.ts';
import { DEFAULT_PROVIDER_CONFIGS } from '../../desktop/src/shared/providers/provider-configs.ts';
import { recordOf } from '../../desktop/src/shared/values.ts';
import { createCertificate } from '../../stand-ins/certificate.ts';
import { TOKEN_PREFIX } from '../../stand-ins/membership/state.ts';
import { networkToStandIns } from '../../stand-ins/network/network-to-stand-ins.ts';
import { OFFICIAL_HOSTS, STAND_IN_NAMES } from '../../stand-ins/network/routes.ts';
import { startQwen } from '../../stand-ins/speech/qwen/qwen.ts';
import { mandarinSentences } from '../fixtures/speech/mandarin.ts';

export const ROUTE = { routeId: 'route-qwen-beijing' };

/**
 * Made once when the module loads and shared by the tests that pass no certificate of their own.
 */
const officialCertificate = createCertificate(OFFICIAL_HOSTS);

/** Says one sentence and waits for the provider's account of it. */
export async function speak(page: Page): Promise<void> {
  // Counted before sending, so that an answer to an earlier sentence on the same page is not taken
  // for this one.
  const answered = page.heard('response.done').length;
  page.send(...appends(mandarinSentences[0]!.sound), append(Buffer.alloc(32_000)));
  await page.hear('response.done', answered + 1);
}

export type PlatformRoute = Awaited<ReturnType<typeof platformRoute>>;

/** Every test that uses it ends with a search for the tokens and the password. */
export async function platformRoute(t: TestContext, certificate = officialCertificate, trusted = certificate) {
  const logs: [type: string, detail: unknown][] = [];
  const notices: HostedEvent[] = [];
  const balances: DirectWalletStatus[] = [];
  const events: MembershipEvent[] = [];
  const pages: Page[] = [];
  const log = (type: string, detail?: unknown) => void logs.push([type, detail]);
  // Read before the member's folder goes; judged last, so that a failure leaves no server open.
  let files = {};
  // The member is declared further down, which is no trouble because the hook runs after the test.
  t.after(() => (files = readFiles(member.folder)));

  // The member needs a listener before the sessions exist. This one does nothing and is replaced
  // below, so events from the sign-in itself are not recorded.
  let react = (_event: MembershipEvent) => {};
  const member = await signedInMember(t, {
    endDirectSession: () => transport.stop(),
    onEvent: (event) => react(event),
  });
  const { client, clock, state } = member;
  let sleptMs = 0;
  const qwen = await startQwen({ certificate, timeScale: 0 });
  t.after(qwen.close);
  // The service names the pin of the very certificate that the provider presents. A test that
  // wants a mismatch replaces it before the start.
  state.platform.pins = [certificate.pin];

  const transport = createDirectTransport({
    getAccount: client.accountScope,
    credential: client.getDirectCredential,
    heartbeat: client.heartbeatDirectSession,
    stop: client.stopDirectSession,
    onTerminal: (notice) => notices.push(notice),
    onProgress: (notice) => notices.push(notice),
    onWallet: (balance) => balances.push(balance),
    logger: log,
    createQwenRelay,
    dial: networkToStandIns({ ca: trusted.cert, ports: recordOf(STAND_IN_NAMES, () => qwen.port) }).dial,
    timers: clock,
    // Only the transport sees the slept time. After sleep(60_000) its time is a minute later,
    // while the shared clock and its timers stand where they were.
    now: () => clock.now() + sleptMs,
  });
  const dialogs = createMemoryDialogs();
  dialogs.answer = () => 1;
  // The type lifts the readonly marks so that tests can assign. Sessions and gateway both read
  // this one object at each call, so a change made before a call counts for it.
  const settings: { -readonly [Key in keyof QuoteSettings]: QuoteSettings[Key] } = {
    apiSource: 'platform',
    outputMode: 'subtitles',
    sourceLanguage: 'zh',
    targetLanguage: 'en',
    speechRate: 1,
  };
  const sessions = createPlatformSessions({
    client,
    directTransport: transport,
    hostedTransport: createHostedTransport(),
    settings: () => settings,
    dialogs,
    mainWindow: () => null,
    onSettled: (notice) => notices.push(notice),
    log,
    now: clock.now,
    timers: clock,
  });
  react = (event) => {
    // The sessions handle an event before it is recorded, so a test that finds it in the list
    // knows they have been called.
    sessions.onMembershipEvent(event);
    events.push(event);
  };
  const gateway = createProviderGateway({
    getSettings: () => ({ ...settings, providerConfigs: DEFAULT_PROVIDER_CONFIGS }),
    // With no credentials and no consent for own endpoints, a page can reach a provider only
    // through the hosted upgrade.
    getCredentials: async () => null,
    isEndpointConsentGranted: () => false,
    logger: log,
    hostedUpgrade: sessions.upgrade,
  });
  const gatewayConnection = await gateway.start();
  t.after(gateway.close);
  t.after(() => {
    const seen = JSON.stringify([logs, notices, balances, events, pages.map(({ texts }) => texts), files]);
    assert.doesNotMatch(seen, new RegExp(`${TOKEN_PREFIX}|${DEMO_LOGIN.password}`));
  });

  // Stops short of binding, for tests that look at the grant itself. The quote has to be confirmed
  // first, as there is none to build the request from otherwise.
  async function grant() {
    await sessions.confirmPlatformQuote(ROUTE);
    return client.startDirectSession(sessionRequestOf(sessions.confirmedHostedQuote()!));
  }

  /** Opens a page's socket and, like the window, sends its "session.update" at once. */
  async function open(address = transport.publicView()!.urls.translation): Promise<Page> {
    const page = new Page(address);
    // Kept before the socket opens, so that the final search covers the texts of a page that was
    // refused too.
    pages.push(page);
    // Rejects when the socket reports an error first, which is how a refused upgrade with its 409
    // reaches the test.
    await once(page.socket, 'open');
    page.send(update());
    return page;
  }

  return {
    ...member,
    qwen,
    transport,
    sessions,
    dialogs,
    settings,
    gatewayConnection,
    logs,
    balances,
    events,
    grant,
    open,
    /** Time passes, and no timer runs. */
    sleep: (durationMs: number) => void (sleptMs += durationMs),
    start: async () => transport.bind(await grant(), gatewayConnection),
    codes: () => notices.map(({ code }) => code),
    /** What the service has taken of its newest session. */
    reports: () => state.platformSessions.at(-1)!.reports,

    // Unlike open, this waits until the provider has answered the update, so a connection to the
    // provider stands when it returns.
    async openReady(): Promise<Page> {
      const page = await open();
      await page.hear('session.updated');
      return page;
    },
  };
}

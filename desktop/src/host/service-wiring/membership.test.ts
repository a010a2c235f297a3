import assert from 'node:assert/strict';
import dns, { type LookupOptions } from 'node:dns';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:https';
import { join } from 'node:path';
import { test } from 'node:test';
import { createCertificate, trustCertificate } from '../../../../stand-ins/certificate.ts';
import { newAccount, TOKEN_PREFIX } from '../../../../stand-ins/membership/state.ts';
import { listenLocally } from '../../base/listen-locally.ts';
import { until } from '../../base/testing/until.ts';
import { IDLE_REFRESH_MS } from '../../membership/membership-client.ts';
import { DEMO_LOGIN, OTHER_LOGIN } from '../../membership/testing/member.ts';
import { ERROR_MESSAGES } from '../../shared/membership/membership-errors.ts';
import { asRecord } from '../../shared/values.ts';
import { signedInHost } from '../testing/signed-in-host.ts';
import { prepareHost, startedHost } from '../testing/started-host.ts';

/**
 * An easily recognised value, so that a later test can search the page's record and the log for
 * it.
 */
const API_KEY = 'sk-planted-0123456789abcdef';

test('signing out hides the connections, voids what was under way, and tells the page last', async (t) => {
  const { host, platform, ask, pushed } = await signedInHost(t);
  await ask('saveApiConnection', { name: '千问', protocolKind: 'qwen-livetranslate-realtime', config: {} });
  const { platformSessions, publicChatService } = host.services;
  const cancelPreflight = t.mock.fn();
  // Swaps the chat service inside the running host's services, keeping its other members. This
  // works because signing out looks the service up there at the time.
  Object.assign(host.services, { publicChatService: { ...publicChatService, cancelPreflight } });
  // The number stands for the hosted starts that are still valid. Whoever holds an older one has
  // been overtaken.
  const generation = platformSessions!.hostedStartGeneration();

  await ask('refreshMembership');
  // A mere refresh keeps the same account, so it must not cancel anything that is under way.
  assert.deepEqual([platformSessions!.hostedStartGeneration(), cancelPreflight.mock.callCount()], [generation, 0]);

  assert.deepEqual((await ask('logoutMembership')).apiConnections.connections, []);
  // Signing out raises the number by exactly one and cancels the chat's preflight once.
  assert.deepEqual([platformSessions!.hostedStartGeneration(), cancelPreflight.mock.callCount()], [generation + 1, 1]);
  // The chat reads its setup anew, and tells of that when it is done.
  const told = platform.window('main')!.sent.filter(({ kind }) => kind !== 'onPublicChatEvent');
  // The page reacts to this event by reading the state anew, so it must come after the changes it
  // reports. Events of the chat are set aside, as they may arrive later.
  assert.partialDeepStrictEqual(told.at(-1), { payload: { kind: 'logged-out' } });
  assert.partialDeepStrictEqual(pushed('onContextMemoryStatus'), [{ state: 'idle' }, { state: 'disabled' }]);

  // The connection saved at the beginning is back: signing out hid it and did not delete it.
  assert.equal((await ask('loginMembership', DEMO_LOGIN)).apiConnections.connections.length, 1);
});

test('the price is asked in front, also when the seller has left the window since the press', async (t) => {
  const { ask, platform } = await signedInHost(t);
  const main = platform.window('main')!;
  // Waits for the window to appear first, or its own showing could undo the `hide` on the next
  // line.
  await until(() => main.visible);
  main.hide();
  // Evaluated when the question is put, and agrees only if the main window has the focus by then.
  // Without that the answer is 0 and the quote is not confirmed.
  platform.dialogs.answer = () => Number(main.focused);
  assert.ok(await ask('confirmHostedQuote', { routeId: 'route-qwen-beijing' }));
});

test('a start that is cancelled before the service has told the price asks nothing more', async (t) => {
  const { ask, platform } = await signedInHost(t);
  // Not awaited, so the stop arrives while the price is still being fetched.
  const quote = ask('confirmHostedQuote', { routeId: 'route-qwen-beijing' });
  await ask('stopRuntime', 'user');
  assert.equal(await quote, null);
  assert.deepEqual(platform.dialogs.questions, []);
});

test('a sign-in that ends while the main window starts does not keep it from starting', async (t) => {
  const { ask, platform } = await signedInHost(t);
  // Without a stored key there would be nothing to decrypt, and the sign-out below would never
  // happen.
  await ask('saveCredentials', 'qwen', { apiKey: API_KEY });
  const { decrypt } = platform.protectedStrings;
  // Signs out in the middle of reading the credentials. The first reading then belongs to an
  // account that is gone, and `getBootstrap` has to get its statuses from the second attempt.
  t.mock.method(platform.protectedStrings, 'decrypt', async (bytes: Buffer) => {
    await ask('logoutMembership');
    return decrypt(bytes);
  });
  const { credentialStatuses, membership } = await ask('getBootstrap');
  assert.deepEqual([credentialStatuses.qwen.configured, membership.authenticated], [false, false]);
});

test("the chat and a custom endpoint stay for their member, and never block the next member's saves", async (t) => {
  const { ask, pushed, platform, service } = await signedInHost(t);
  const { identifier: phone, password } = OTHER_LOGIN;
  // Adds a second member to the service, so that two accounts can take turns on the same computer.
  service.state.accounts.push(newAccount({ id: 'account-other', phone, password }));
  const { text_version } = await ask('getSeparateConsents');
  await ask('setSeparateConsent', { consent_type: 'vodivezi_channel', granted: true, text_version });
  await ask('saveCredentials', 'vodivezi', { apiKey: API_KEY, sessionCookie: 'sessionid=a; tt-target-idc=b' });
  const url = 'wss://gateway.example/realtime';
  // Answers each dialog with its second button, which here grants the consent to the endpoint.
  t.mock.method(platform.dialogs, 'ask', async () => 1);
  await ask('requestAdvancedEndpointConsent', { provider: 'qwen', purpose: 'translation', url });
  const chosen = { publicChat: { enabled: true }, providerConfigs: { qwen: { realtimeWsUrl: url } } };
  await ask('saveSettings', chosen);

  // Returns the settings that the page was told of last, which are those fitted to the account
  // that has just signed in.
  async function settingsAfterSignIn(login: typeof OTHER_LOGIN) {
    await ask('logoutMembership');
    await ask('loginMembership', login);
    return pushed('onSettingsChanged').at(-1)!;
  }

  // The same member finds both choices again after signing out and in.
  assert.partialDeepStrictEqual(await settingsAfterSignIn(DEMO_LOGIN), chosen);
  const inherited = await settingsAfterSignIn(OTHER_LOGIN);
  // The consents belong to the first member, so the second starts with the chat off and without
  // the custom address.
  assert.equal(inherited.publicChat.enabled, false);
  assert.equal(inherited.providerConfigs.qwen.realtimeWsUrl, '');
  // Must not be refused: if anything that needs the first member's consent were left in these
  // settings, the second could save nothing at all.
  await ask('saveSettings', inherited);

  // The second member's save had the chat off, and it must not have changed what is remembered for
  // the first.
  assert.equal((await settingsAfterSignIn(DEMO_LOGIN)).publicChat.enabled, true);
  await ask('saveSettings', { publicChat: { enabled: false } });
  await settingsAfterSignIn(OTHER_LOGIN);
  // Switching off is remembered as well. Otherwise the earlier choice would turn the chat on again
  // at the next sign-in.
  assert.equal((await settingsAfterSignIn(DEMO_LOGIN)).publicChat.enabled, false);
});

test('a restart restores the sign-in and the connections, and no secret reaches the page or the log', async (t) => {
  const first = await signedInHost(t);
  const request = { name: '豆包', protocolKind: 'seed-liveinterpret-2.0-ast-v4', config: {} };
  const [saved] = (await first.ask('saveApiConnection', request)).connections;
  await first.ask('saveApiConnectionCredentials', { connectionId: saved!.id, credentials: { apiKey: API_KEY } });
  await first.quit();

  // The same folder and environment make this the next run of the same installation.
  const second = await startedHost(t, { userData: first.userData, env: first.env });
  const record = await second.ask('getBootstrap');
  assert.partialDeepStrictEqual(record.apiConnections.connections, [
    { id: saved!.id, credentialStatus: { configured: true }, directStatus: { configured: true } },
  ]);
  // Quits before the log is read, so that the last entries are in it.
  await second.quit();
  assert.partialDeepStrictEqual(second.log(), [
    { type: 'membership.logged-in', detail: { authenticated: true, reasonCode: 'none' } },
    { type: 'membership.client_initialized', detail: { authenticated: true } },
  ]);
  // Joins what the page received with what was logged, so that one search covers both.
  const written = JSON.stringify([record, second.log()]);
  for (const secret of [API_KEY, DEMO_LOGIN.password, TOKEN_PREFIX]) assert.equal(written.includes(secret), false);
  // The page needs the gateway's token and gets it in the record, so only the log is searched for
  // it.
  assert.equal(JSON.stringify(second.log()).includes(record.directGateway.gatewayToken), false);
});

/**
 * Two different failures: the first file is no valid JSON, while the second has the right form and
 * fails only when its content is decrypted.
 */
const unreadableSignIns = {
  'is cut off': '{',
  'cannot be decrypted': JSON.stringify({ version: 1, ciphertext: btoa('under the key of another Windows account') }),
};
for (const [what, content] of Object.entries(unreadableSignIns))
  test(`with a stored sign-in that ${what} the host starts signed out, and the next sign-in replaces it`, async (t) => {
    const { userData, env, quit } = await signedInHost(t);
    // The host must have ended before its file is overwritten, or it could write its own sign-in
    // back.
    await quit();
    writeFileSync(join(userData, 'membership-session.vault.json'), content);

    const second = await startedHost(t, { userData, env });
    assert.equal((await second.ask('getBootstrap')).membership.authenticated, false);
    await second.clock.advance(0);
    await second.ask('loginMembership', DEMO_LOGIN);
    // Moves the clock on to the idle refresh and waits for its event. This shows that the new
    // sign-in can be renewed and not only that it was accepted.
    second.clock.tick(IDLE_REFRESH_MS);
    await until(() => second.pushed('onMembershipEvent').some(({ kind }) => kind === 'status-refreshed'));
    await second.quit();
    // The failure is noted in the log, where it can be found although the start itself went on.
    const record = second.log().find(({ type }) => type === 'membership.sign_in_unreadable');
    assert.match(JSON.stringify(record?.detail), /会员登录信息无法由当前 Windows 账户读取/);

    const third = await startedHost(t, { userData, env });
    // Still signed in after another restart, so the new sign-in did replace the unreadable file.
    assert.equal((await third.ask('getBootstrap')).membership.authenticated, true);
    await third.quit();
  });

test('a wrong clock and a scanned connection are told each time, but no certificate of a login page', async (t) => {
  // With the date set to 1970 the next two certificates are issued for that time and have long
  // expired today. The clock is set right again before the others are made.
  t.mock.timers.enable({ apis: ['Date'], now: 0 });
  const outdated = createCertificate(['members.test']);
  const oldLoginPage = createCertificate();
  t.mock.timers.reset();
  const valid = createCertificate(['members.test']);
  const loginPage = createCertificate();
  const antivirus = createCertificate(['members.test']);
  // `antivirus` bears the right name but is not made known here, just as a program that scans
  // connections presents a certificate of its own for the address.
  for (const certificate of [outdated, valid]) trustCertificate(certificate);
  // Sends the invented name to this computer. Node asks for either a list of addresses or a single
  // one, depending on `all`, and the two forms answer differently.
  t.mock.method(dns, 'lookup', (_name: string, { all }: LookupOptions, done: (...answer: unknown[]) => void) =>
    all ? done(null, [{ address: '127.0.0.1', family: 4 }]) : done(null, '127.0.0.1', 4),
  );
  // Closes each connection after its answer. A new certificate applies only to new connections, so
  // one that stayed open would go on with the old certificate.
  const server = createServer(outdated, (_request, response) => response.setHeader('connection', 'close').end());
  const port = await listenLocally(server);
  t.after(() => server.close());
  const { ask, pushed, quit, log } = await startedHost(t, {
    env: { MORVIK_MEMBERSHIP_URL: `https://members.test:${port}` },
  });
  const codes = async () => (await ask('getBootstrap')).operationalWarnings.map(({ code }) => code);
  // The two login pages fail as well, one expired and one unknown, but tell the seller nothing. A
  // step with `valid` withdraws the warning before it, and the last step shows that the same
  // warning can come back.
  const steps: [certificate: typeof valid, told: string[]][] = [
    [outdated, ['clock-wrong']],
    [valid, []],
    [oldLoginPage, []],
    [loginPage, []],
    [antivirus, ['connection-scanned']],
    [valid, []],
    [outdated, ['clock-wrong']],
  ];
  for (const [certificate, told] of steps) {
    server.setSecureContext(certificate);
    // Rejected even with the valid certificate, because the server's answer is empty. What differs
    // between the steps is the warning.
    await assert.rejects(ask('loginMembership', DEMO_LOGIN));
    assert.deepEqual(await codes(), told);
  }
  // Two for the clock and one for the scanned connection; the login pages add none.
  assert.equal(pushed('onOperationalWarning').length, 3);
  // The last clock warning still stands at the end, so there are two withdrawals for three
  // warnings.
  assert.deepEqual(pushed('onOperationalWarningWithdrawn'), [{ code: 'clock-wrong' }, { code: 'connection-scanned' }]);
  await quit();
  // Nobody can sign in meanwhile, so only the saved report can show why.
  const failures = log().filter(({ type }) => type === 'membership.request_failed');
  const unknown = 'DEPTH_ZERO_SELF_SIGNED_CERT';
  // The steps with `valid` leave no entry, so five remain of seven. The expired login page has the
  // same code as the wrong clock, and the unknown one the same as the scanned connection: the code
  // alone cannot decide which warning to give.
  assert.deepEqual(
    failures.map(({ detail }) => asRecord(detail).code),
    ['CERT_HAS_EXPIRED', 'CERT_HAS_EXPIRED', unknown, unknown, 'CERT_HAS_EXPIRED'],
  );
});

test("a developer's local service that is not ready is shown once, and looked for again unless live", async (t) => {
  // Makes the host behave as on Windows, whatever system runs the test.
  t.mock.property(process, 'platform', 'win32');
  // The service is reachable but answers 503, so it counts as not ready rather than missing.
  t.mock.method(globalThis, 'fetch', async () => new Response('', { status: 503 }));
  // `prepareHost` leaves the start to the test, because the folder below has to exist before it.
  const { start, platform, ask, quit, log } = prepareHost(t);
  // Only an application that runs from its sources looks for the service.
  mkdirSync(join(platform.lifecycle.appPath, 'desktop/src/host'));
  const host = await start();
  await assert.rejects(ask('getMembershipPlans'), { message: ERROR_MESSAGES.MEMBERSHIP_UNREACHABLE });
  // From here a sale is running, and the next request must not set off another search for the
  // service.
  host.runtime.start();
  await assert.rejects(ask('getMembershipPlans'));
  await quit();
  // One dialog in all, although the log below holds two failures: the seller is not interrupted a
  // second time for the same trouble.
  assert.deepEqual(
    platform.dialogs.errors.map(({ title }) => title),
    ['会员后台未就绪'],
  );
  const failures = log().filter(({ type }) => type === 'membership.local_service_failed');
  assert.deepEqual(
    failures.map(({ detail }) => detail),
    Array(2).fill({ code: 'LOCAL_SERVICE_NOT_READY' }),
  );
});

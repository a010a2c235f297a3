// A member's way through the real application's bridge, on two installations and over a restart.
import assert from 'node:assert/strict';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import { acceptanceOf } from '../../desktop/src/membership/testing/member.ts';
import type { HostBridge } from '../../desktop/src/shared/bridge/bridge-sides.ts';
import type { MembershipEvent } from '../../desktop/src/shared/membership/membership-types.ts';
import { startMembershipService } from '../../stand-ins/membership/server.ts';
import { TOKEN_PREFIX, VERIFICATION_CODE } from '../../stand-ins/membership/state.ts';
import { startQwen } from '../../stand-ins/speech/qwen/qwen.ts';
import { startDesktop } from '../harness/desktop.ts';
import { launchAccepted } from '../harness/started-application.ts';

/**
 * These two names exist only in the page, where the functions given to evaluate run. The
 * declarations are for the type checker.
 */
declare const morvikHost: HostBridge;
declare function heard(event: MembershipEvent): void;

const LOGIN = { identifier: '13712345678', password: 'planted-password-1' };
const KEY = 'planted-key-5d41402a';

const desktop = await startDesktop({ after });
/**
 * The service's file lies in the desktop's folder too, so the last test searches it along with the
 * application's files.
 */
const service = await startMembershipService({ file: join(desktop.folder, 'service.json'), print: () => {} });
const qwen = await startQwen({ keys: [KEY], timeScale: 0 });
after(() => Promise.all([service.close(), qwen.close()]));
const trusted = join(desktop.folder, 'qwen.pem');
// Has to be written before the first launch, because Node reads the extra certificates when the
// process starts.
writeFileSync(trusted, qwen.certificate.cert);

/** All that any run has told its page or printed. */
const told: unknown[] = [];

/**
 * Each installation has a data folder of its own under the desktop's folder and shares the
 * membership service. Launching again with the same name finds the same data, which is how the
 * restart is played through.
 */
async function launch(installation: string) {
  const application = await launchAccepted(desktop, {
    environment: {
      TINGFAN_USER_DATA: join(desktop.folder, installation),
      MORVIK_MEMBERSHIP_URL: service.url,
      NODE_EXTRA_CA_CERTS: trusted,
    },
  });
  const events: MembershipEvent[] = [];
  // The function must exist in the page before the subscription below refers to it. Each event
  // goes both to this run's list and to the common record.
  await application.main.exposeFunction(
    'heard',
    (event: MembershipEvent) => void (events.push(event), told.push(event)),
  );
  await application.main.evaluate(() => void morvikHost.onMembershipEvent(heard));

  // Wraps ask so that each answer is recorded, a rejection as its text. It returns the original
  // promise, so the caller still gets the rejection and can test for it.
  const call: typeof application.ask = async (member, ...values) => {
    const reply = application.ask(member, ...values);
    told.push(await reply.catch(String));
    return reply;
  };

  async function quit(): Promise<void> {
    // Expects exit code 0, then keeps what the process printed. A test that wants that output in
    // the record has to quit first.
    assert.equal(await application.quit(), 0);
    told.push(application.output());
  }
  return { ...application, call, events, quit };
}

/**
 * Not constant, because the restart puts new applications in their place.
 */
let [first, second] = await Promise.all([launch('first'), launch('second')]);

test('a seller registers with a code, signs in and accepts the agreements', async () => {
  const verification = { target: LOGIN.identifier, channel: 'SMS', purpose: 'REGISTER' } as const;
  const challenge = await first.call('requestMembershipVerification', verification);
  assert.ok('challengeId' in challenge);
  // The repeated request comes during the cooldown. It is answered with an error inside the reply
  // and does not reject, so the call can be awaited normally.
  assert.partialDeepStrictEqual(await first.call('requestMembershipVerification', verification), {
    verificationError: { code: 'VERIFICATION_COOLDOWN', message: '验证码发送过于频繁，请稍后再试' },
  });
  const agreements = acceptanceOf((await first.call('getMembershipRegistrationPolicy')).documents);
  const { accountId } = await first.call('registerMembership', {
    phone: LOGIN.identifier,
    password: LOGIN.password,
    challengeId: challenge.challengeId,
    verificationCode: VERIFICATION_CODE,
    agreements,
  });
  // One letter too many makes the password wrong. The planted password is still part of it, so the
  // final search would also find it in a message about the failure.
  await assert.rejects(first.call('loginMembership', { ...LOGIN, password: `${LOGIN.password}x` }), /账号或密码不正确/);
  assert.equal((await first.call('loginMembership', LOGIN)).state.accountId, accountId);

  // The account just registered is the last in the list. With another digest on record, its
  // consent no longer fits the present text and is asked for again.
  service.state.accounts.at(-1)!.agreements.privacy = 'the digest of an older text';
  assert.equal((await first.call('getAccountAgreements')).required, true);
  assert.equal((await first.call('acceptAccountAgreements', agreements)).required, false);
});

test('a connection is saved with its key, and its probe reaches the provider', async () => {
  // Not awaited yet: the call is answered only after the consent dialog, so waiting here would
  // block the press that it needs.
  const saving = first.call('saveApiConnection', {
    name: '我的千问',
    protocolKind: 'qwen-livetranslate-realtime',
    config: { realtimeWsUrl: qwen.url },
  });
  await first.pressDialogButton('我确认授权此接口');
  const connectionId = (await saving).connections[0]!.id;
  const saved = await first.call('saveApiConnectionCredentials', { connectionId, credentials: { apiKey: KEY } });
  assert.equal(saved.connections[0]!.directStatus?.configured, true);

  // The page names only the connection. The host has to find the stored key itself, and the header
  // below shows that it reached the provider.
  const probe = await first.call('probeApiConnection', { connectionId, targetLanguage: 'en', outputMode: 'subtitles' });
  assert.partialDeepStrictEqual(probe, { ok: true, actualProviderCall: true, connectionId, provider: 'qwen' });
  assert.equal(qwen.connections[0]!.headers.authorization, `Bearer ${KEY}`);
});

test('the price dialog says that the beta is free', async () => {
  const { routes } = await first.call('getHostedCatalog');
  // Left pending for the same reason as the saving above: the dialog has to be answered first.
  const quote = first.call('confirmHostedQuote', { routeId: routes[0]!.route_id });
  assert.match(await first.pressDialogButton('开始同传'), /公测期间免费使用/);
  assert.equal((await quote)?.funding_source, 'COMPANY_BETA');
});

test("a sign-in on the second installation ends the first one's, whose connections vanish", async () => {
  // The account is the same, but the connection was saved on the first installation and is not
  // offered on the second.
  assert.deepEqual((await second.call('loginMembership', LOGIN)).apiConnections.connections, []);
  // The first installation learns of its lost session from its next call to the service, so the
  // refresh is what brings the event.
  await assert.rejects(first.call('refreshMembership'), /账号已在另一台设备登录，本机已退出/);
  const lost = await until(() => first.events.find(({ kind }) => kind === 'session-lost'));
  assert.deepEqual([lost.detail.reasonCode, lost.state.authenticated], ['SESSION_REPLACED', false]);
  // The list is empty without a session, though nothing has been deleted: the test after the
  // restart finds the connection again.
  assert.deepEqual((await first.call('getApiConnections')).connections, []);
});

test('after a restart only the second is signed in, and the first still has its key', async () => {
  // Both have to be gone before the new launches, which use the same two data folders.
  await Promise.all([first.quit(), second.quit()]);
  [first, second] = await Promise.all([launch('first'), launch('second')]);
  assert.equal((await first.call('getMembershipStatus')).authenticated, false);
  assert.equal((await second.call('getMembershipProfile')).phone, LOGIN.identifier);
  const { apiConnections } = await first.call('loginMembership', LOGIN);
  // Signing in again is enough to get the connection back with its key, and no key is entered a
  // second time.
  assert.equal(apiConnections.connections[0]!.credentialStatus.configured, true);
});

test('no token, password or key stands in any file, log or message', async () => {
  await Promise.all([first.call('getBootstrap'), second.call('getBootstrap')]);
  // Quitting adds the printed output to the record and ends the writing of files before they are
  // read.
  await Promise.all([first.quit(), second.quit()]);
  const secret = new RegExp([TOKEN_PREFIX, LOGIN.password, KEY].join('|'));
  const files = readdirSync(desktop.folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name));
  // Guards the search below against passing for want of material: at least one log must be among
  // the files and must hold the sign-in.
  assert.ok(
    files.some((file) => file.endsWith('.jsonl') && readFileSync(file, 'utf8').includes('membership.logged-in')),
  );
  assert.deepEqual(
    files.filter((file) => secret.test(readFileSync(file, 'latin1'))),
    [],
  );
  // Covers what left by other ways than files: replies, rejections, events and printed output of
  // all four runs.
  assert.doesNotMatch(JSON.stringify(told), secret);
});

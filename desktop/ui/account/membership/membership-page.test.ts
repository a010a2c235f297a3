/*
 * Drives the account area in a real page and checks what the seller sees against what the host was
 * asked. A test opens its own page with the host's answers and, where it matters, the first
 * membership snapshot. From there `host` holds or changes replies and lists the calls it got,
 * `announce` delivers a membership event, and `window.evaluate` reaches the page's own state and
 * recorded calls. Many tests turn on order: a reply is held, an event overtakes it, and only then
 * is the reply released.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { ERROR_MESSAGES } from '../../../src/shared/membership/membership-errors.ts';
import type { PlatformConnectionView } from '../../../src/shared/membership/membership-platform-types.ts';
import { WALLET_REMINDERS } from '../../messages/known-messages.ts';
import { LIVE_FAULTS } from '../../messages/live-notices.ts';
import type { RunningSession } from '../../state/records/running-session.ts';
import { signedIn, SIGNED_OUT } from '../../state/testing/sample-membership.ts';
import {
  accountChange,
  agreements,
  MASKED_PHONE,
  memberPageTests,
  PHONE,
  refuse,
} from '../testing/member-page-tests.ts';

const openMemberPage = memberPageTests(import.meta);

/**
 * Returns once the key is pressed, not once the host has answered. Callers must wait for a text or
 * a host call before they check the outcome.
 */
async function signIn(page: Page): Promise<void> {
  await page.fill('#member-identifier', PHONE);
  await page.fill('#member-password', 'secret123');
  await page.press('#member-password', 'Enter');
}

test('a sign-in keeps what its reply brings, although its event has changed the account before', async (t) => {
  const { page, host, window, announce, shows } = await openMemberPage(t, {}, SIGNED_OUT);
  await page.click('#member-login-button');
  await shows('#member-message', '请输入邮箱或账号和密码。');

  // Held, so that the second attempt and the event both arrive while the first sign-in is still
  // waiting for its reply.
  const login = host.hold('loginMembership');
  await signIn(page);
  // Not awaited here, because the refusal is checked on the next line. The host's call list below
  // proves that this attempt never reached it.
  const second = window.evaluate(({ account }) => account.signIn({ identifier: 'other', password: 'secret123' }));
  await assert.rejects(second, /登录未完成/);
  await announce('logged-in', signedIn());
  // The event has already brought the same snapshot. The reply must still be taken up, since it
  // hands over more than the snapshot that the event carries.
  login.resolve(accountChange(signedIn()));
  await host.untilCalled('getMembershipPlans');
  await shows('#membership-profile-phone', MASKED_PHONE);

  assert.deepEqual(host.calls('loginMembership'), [[{ identifier: PHONE, password: 'secret123' }]]);
  // The event's snapshot already asks for the missing profile, and the reply must not ask for it a
  // second time.
  assert.equal(host.calls('getMembershipProfile').length, 1);
  assert.equal(await page.inputValue('#member-password'), '');
  const selection = await window.evaluate(({ state }) => state.service.apiConnectionState.selection);
  assert.equal(selection.unifiedConnectionId, 'connection-1');
  assert.deepEqual(await window.evaluate((w) => w.callsOf('invalidatePreflight')), [[{ keepDirectStatuses: true }]]);
});

test('a number as a chat or a web page shows it signs in, too', async (t) => {
  const answers = { loginMembership: () => accountChange(signedIn()) };
  const { page, host, shows } = await openMemberPage(t, answers, SIGNED_OUT);
  // The first three digits are full-width, the gaps are a plain and a no-break space, and the end
  // is an invisible direction mark. The host must get the eleven plain digits 13800000001.
  await page.fill('#member-identifier', '１３８ 0000\u00a00001\u202c');
  await page.fill('#member-password', 'secret123');
  await page.press('#member-password', 'Enter');
  await shows('#membership-profile-phone', MASKED_PHONE);
  assert.deepEqual(host.calls('loginMembership'), [[{ identifier: '13800000001', password: 'secret123' }]]);
});

/**
 * The last column is what the password field holds afterwards. It survives only when the service
 * could not be reached, because then nobody has judged it. The last row fails with a raw system
 * text, and the seller gets a general sentence in its place.
 */
const failedSignIns = [
  [ERROR_MESSAGES.MEMBERSHIP_UNREACHABLE, '账号密码尚未验证。请点击“登录”重试', 'secret123'],
  [ERROR_MESSAGES.INVALID_CREDENTIALS, '账号或密码不正确，请重新输入。', ''],
  ['EIO C:\\vault', '登录未完成，请重试。', ''],
] as const;
for (const [failure, text, password] of failedSignIns)
  test(`a sign-in that fails with "${failure}" ${password ? 'keeps' : 'empties'} the password`, async (t) => {
    const { page, shows } = await openMemberPage(t, { loginMembership: refuse(failure) }, SIGNED_OUT);
    await signIn(page);
    await shows('#member-message.error', text);
    assert.equal(await page.inputValue('#member-identifier'), PHONE);
    assert.equal(await page.inputValue('#member-password'), password);
    assert.equal(await page.isEnabled('#member-login-button'), true);
  });

test('a failed reconnect keeps its hint, and a late one does not bring the account back', async (t) => {
  const answers = { refreshMembership: refuse(ERROR_MESSAGES.MEMBERSHIP_UNREACHABLE) };
  const { page, host, announce, shows } = await openMemberPage(t, answers, { ...signedIn(), serverReachable: false });
  await page.click('#member-reconnect-button');
  await shows('#member-message', '请检查网络后重试。仍失败时请导出问题报告联系客服，无需退出账号');

  // This second reconnect is still under way when the session is lost. Its signed-in snapshot is
  // out of date by the time it is released, so the notice of the other device has to stay.
  const refresh = host.hold('refreshMembership');
  await page.click('#member-reconnect-button');
  await announce('session-lost', SIGNED_OUT, 'SESSION_REPLACED');
  refresh.resolve(signedIn());
  await page.waitForSelector('#member-login-button:enabled');
  await shows('#member-message', '账号已在另一台设备登录');
  assert.equal(await page.isVisible('#member-recovery-actions'), false);
});

test('the complaint of a failed reconnect leaves the live screen once the service answers, another fault stays', async (t) => {
  const unreachable = { ...signedIn(), serverReachable: false };
  const answers = { refreshMembership: refuse(ERROR_MESSAGES.MEMBERSHIP_UNREACHABLE) };
  const { page, window, announce, shows } = await openMemberPage(t, answers, unreachable);
  await page.click('#member-reconnect-button');
  await shows('#runtime-message.error', '请检查网络后重试。');
  // Still unreachable, so the complaint remains true and must not be withdrawn yet.
  await announce('heartbeat', unreachable);
  await shows('#runtime-message.error', '请检查网络后重试。');
  await announce('heartbeat', signedIn());
  // `attached` is enough here: a line without text may take up no room, and the default wait for a
  // visible element could then run out.
  await page.waitForSelector('#runtime-message.normal', { state: 'attached' });

  // The hub calls `reconnected` only when the snapshot it kept was unreachable and the new one is
  // not. Without this step the next heartbeat would not try to withdraw anything, and the check
  // would prove nothing.
  await announce('heartbeat', unreachable);
  // The text goes in as an argument because the function runs in the page, where this module's
  // imports do not exist.
  await window.evaluate(
    ({ messages }, text) => messages.showWorkbenchMessage(text, 'error'),
    LIVE_FAULTS.serviceAway.running,
  );
  await announce('heartbeat', signedIn());
  await shows('#runtime-message.error', LIVE_FAULTS.serviceAway.running);
});

test('the account area outlives a snapshot of the public beta, shows no money, and the shell hears last', async (t) => {
  const { page, window } = await openMemberPage(t);
  // The last call is read in the same turn as the snapshot is applied. The agreements that the hub
  // starts to load cannot answer in between and add calls of their own.
  const lastCall = await window.evaluate(({ account, calls }, snapshot) => {
    account.showPaymentView('more');
    account.applyMembershipState(snapshot);
    return calls.at(-1);
  }, signedIn());
  assert.deepEqual(lastCall, ['notifyShell']);
  assert.equal(await page.isVisible('#member-logout-button'), true);
  await window.evaluate(({ account }) => account.showPaymentView('monthly'));
  for (const id of ['membership-purchase-panel', 'hosted-wallet-panel', 'membership-refund-details', 'payment-back'])
    assert.equal(await page.isVisible(`#${id}`), false, id);
});

test('a press that missed the dialog’s close button signs nobody out', async (t) => {
  const { page, host, window, shows } = await openMemberPage(t, {
    logoutMembership: () => accountChange(SIGNED_OUT),
  });
  await window.evaluate(({ account }) => account.showPaymentView('more'));
  await page.click('#member-logout-button');
  // Enter goes to whatever has the focus after the click on sign-out, and that must not be the
  // button that confirms.
  await page.keyboard.press('Enter');
  // The host refuses nothing before the sale runs.
  await window.evaluate(({ state }) => state.live.beginStart());
  await page.click('#member-logout-button');
  await page.keyboard.press('Enter');
  // Covers both attempts, the one before the start of a session and the one after it.
  assert.deepEqual(host.calls('logoutMembership'), []);
  await page.click('#member-logout-button');
  await page.getByRole('button', { name: '确定' }).click();
  await shows('#member-message', '已退出登录。');
});

test('the microphone that was checked is closed with the sign-out, and not before', async (t) => {
  const { page, window, announce } = await openMemberPage(t);
  await page.context().grantPermissions(['microphone']);
  await window.evaluate(({ account }) => account.refreshAudioDevices(true));
  const listens = () => window.evaluate(({ account }) => account.levelMeterRuns());
  // A heartbeat for the same account must leave the meter running. The sign-out resets the
  // account's panels, and with no account signed in that reset ends by stopping the meter.
  await announce('heartbeat', signedIn());
  assert.equal(await listens(), true);
  await announce('logged-out', SIGNED_OUT);
  assert.equal(await listens(), false);
});

test("the host's events stop only the running session, each with its reason", async (t) => {
  const { host, page, window, announce, shows } = await openMemberPage(t);
  const hosted = (sessionId: string, state: 'ACTIVE' | 'CLOSED', code: string) =>
    host.push('onHostedEvent', { sessionId, state, code });
  // Nothing can be stopped yet, so this reason must be missing from the list at the end.
  await announce('finish-current-sentence-and-stop', signedIn(), 'NOTHING_RUNS');
  await window.evaluate(({ state: { live } }) => {
    live.beginStart();
    live.keepHostedSession({ sessionId: 'live' } as PlatformConnectionView);
  });

  // Names another session, so it must not stop the live one, although the same code does so
  // further down.
  await hosted('earlier', 'CLOSED', 'METER_FAILED');
  await hosted('live', 'ACTIVE', 'DIRECT_RETRYING');
  await shows('#hosted-status', '正在请求同模型的新连接');
  // No session is attached that reports a lost connection, so the retry is told in the hosted
  // status alone. Once `reconnecting` is true, the same event also reaches the live screen.
  assert.equal(await page.textContent('#runtime-message'), '');
  await window.evaluate(({ state: { live } }) => {
    live.attachSession({ translationRecoveryState: { reconnecting: true } } as RunningSession);
  });
  await hosted('live', 'ACTIVE', 'DIRECT_RETRYING');
  await shows('#runtime-message', '恢复后按顺序补上');
  // The one closing code that asks for no stop: it has no entry in the list below.
  await hosted('live', 'CLOSED', 'HOSTED_STOPPED');
  for (const code of [
    'WALLET_INSUFFICIENT',
    'SESSION_BUDGET_EXHAUSTED',
    'MEMBERSHIP_EXPIRED',
    'LEASE_INACTIVE',
    'METER_FAILED',
  ])
    await hosted('live', 'CLOSED', code);
  // A membership event passes its own code on behind `membership_`. The next one has no code and
  // falls back to `inactive`.
  await announce('finish-current-sentence-and-stop', signedIn(), 'WALLET_INSUFFICIENT');
  await announce('finish-current-sentence-and-stop', signedIn());

  // The recorded `requestStop` ends nothing, so the session stays live and the events add up: five
  // hosted reasons, then two from the membership.
  assert.deepEqual(await window.evaluate(({ callsOf }) => callsOf('requestStop').flat()), [
    'hosted_wallet_insufficient',
    'hosted_budget_exhausted',
    'hosted_membership_ended',
    'hosted_ended_by_service',
    'hosted_connection_stopped',
    'membership_WALLET_INSUFFICIENT',
    'membership_inactive',
  ]);
});

test('a running session hears once when the service can be reached again', async (t) => {
  const { window, announce } = await openMemberPage(t);
  // A handle keeps the array in the page, where the session goes on pushing to it. A plain
  // `evaluate` would return a copy, taken while it was still empty.
  const told = await window.evaluateHandle(({ state: { live } }) => {
    const calls: string[] = [];
    const session: Partial<RunningSession> = { noteNetworkReturned: () => calls.push('returned') };
    live.attachSession(session as RunningSession);
    return calls;
  });
  // Only the fourth snapshot follows an unreachable one and is reachable itself. The repeated
  // `false` and the repeated `true` must stay silent.
  for (const serverReachable of [true, false, false, true, true])
    await announce('heartbeat', { ...signedIn(), serverReachable });
  assert.deepEqual(await told.jsonValue(), ['returned']);
});

test('a low balance is told for the running session only, and again in the next one', async (t) => {
  const { window } = await openMemberPage(t);
  const reminders = await window.evaluate(({ account, state: { live } }) => {
    live.keepHostedSession({ sessionId: 'live' } as PlatformConnectionView);
    const amounts = { sessionBalanceMicro: '1', graceLeftMicro: '0', consumptionMicroPerMinute: null };
    // The wallet is reset before each report, as for a new session. The first report names another
    // session and gives no reminder. The other two have 200 seconds left, less than five minutes,
    // and the reset lets the reminder come again.
    return ['earlier', 'live', 'live'].map((sessionId) => {
      account.resetLiveWallet();
      account.handleDirectWallet({ ...amounts, sessionId, graceActive: false, estimatedRemainingSeconds: 200 });
      return live.walletReminder;
    });
  });
  assert.deepEqual(reminders, [null, WALLET_REMINDERS.fiveMinutes, WALLET_REMINDERS.fiveMinutes]);

  const afterTopup = await window.evaluate(({ account, state: { live } }) => {
    // Same session, more money: 9000 seconds are two and a half hours, so the reminder has to go
    // without a reset.
    account.handleDirectWallet({ ...live.liveWallet!, sessionBalanceMicro: '2', estimatedRemainingSeconds: 9000 });
    return live.walletReminder;
  });
  assert.equal(afterTopup, null);
});

test('a registration needs a code for its own phone and the current agreements, and keeps what is typed', async (t) => {
  const answers = { registerMembership: refuse(ERROR_MESSAGES.AGREEMENT_VERSION_MISMATCH) };
  const { page, host, announce, shows } = await openMemberPage(t, answers, SIGNED_OUT);
  async function press(button: string, text: string): Promise<void> {
    await page.click(`#membership-registration-${button}`);
    await shows('#membership-registration-message', text);
  }
  await page.click('#member-register-button');
  // Seven digits fail the page's own check, before any code is requested.
  await page.fill('#membership-registration-phone', '1380000');
  await press('code-button', '请输入正确的 11 位手机号。');
  await page.fill('#membership-registration-phone', PHONE);
  await press('code-button', '验证码已发送');
  // Typed with a leading space, full-width digits and a gap. The request below must carry 246810.
  await page.fill('#membership-registration-code', ' ２４６ 810');
  await page.fill('#membership-registration-password', 'secret123');
  // A signed-out snapshot resets the account's panels but must leave this dialog open and filled
  // in. The later steps rely on what was typed before it.
  await announce('status-refresh-failed', SIGNED_OUT);
  await press('submit', '请分别阅读并勾选同意');
  await page.check('#registration-agreements-accepted');
  // The code was sent to the former number, so it proves nothing for this one.
  await page.fill('#membership-registration-phone', '13900000000');
  await press('submit', '请先获取短信验证码。');

  // Changed only now, so that the dialog has been showing earlier agreements. The refused
  // registration makes it read them anew, and consent to the old version must not count for v2.
  host.answer({ getMembershipRegistrationPolicy: () => ({ documents: agreements(true, 'v2').agreements }) });
  await page.fill('#membership-registration-phone', PHONE);
  await press('submit', '服务条款已更新');
  assert.equal(await page.textContent('#registration-user-agreement-version'), '版本 v2');
  assert.equal(await page.isChecked('#registration-agreements-accepted'), false);
  // The two submits before were stopped in the page, so the host has seen a single registration.
  const requests = host.calls('registerMembership').map(([request]) => request.verificationCode);
  assert.deepEqual(requests, ['246810']);
});

test('agreements that could not be read are read again with the code, which is not sent without them', async (t) => {
  const policy = { getMembershipRegistrationPolicy: refuse('?') };
  const { page, host, shows } = await openMemberPage(t, policy, SIGNED_OUT);
  const version = page.locator('#registration-user-agreement-version');
  await page.click('#member-register-button');
  await shows('#membership-registration-message', '注册协议暂时无法读取，请检查网络后重试。');
  await page.fill('#membership-registration-phone', PHONE);
  await page.check('#registration-agreements-accepted');
  await page.click('#membership-registration-code-button');
  // The opening has already put the same complaint on the line, so its text alone would pass at
  // once. Waiting for the second reading proves that the button asked again.
  await host.untilCalled('getMembershipRegistrationPolicy', 2);
  await shows('#membership-registration-message', '注册协议暂时无法读取');
  assert.deepEqual(host.calls('requestMembershipVerification'), []);

  host.answer({ getMembershipRegistrationPolicy: () => ({ documents: agreements(true).agreements }) });
  await page.click('#membership-registration-code-button');
  await shows('#membership-registration-message', '验证码已发送');
  assert.equal(await version.textContent(), '版本 v1');
  // The tick was set while no agreement could be read, so it is taken back once there is a version
  // to agree to.
  assert.equal(await page.isChecked('#registration-agreements-accepted'), false, 'nothing could be agreed to before');
});

test('a registration whose sign-in fails says both, and leaves its number to the sign-in form', async (t) => {
  const answers = {
    registerMembership: () => ({}) as never,
    loginMembership: refuse(ERROR_MESSAGES.MEMBERSHIP_UNREACHABLE),
  };
  const { page, shows } = await openMemberPage(t, answers, SIGNED_OUT);
  await page.click('#member-register-button');
  await page.fill('#membership-registration-phone', PHONE);
  await page.click('#membership-registration-code-button');
  await shows('#membership-registration-message', '验证码已发送');
  await page.fill('#membership-registration-code', '246810');
  await page.fill('#membership-registration-password', 'secret123');
  await page.check('#registration-agreements-accepted');
  await page.click('#membership-registration-submit');
  // The account exists although the sign-in failed. The warning has to say both, or the seller
  // might try to register again.
  await shows('#member-message.warning', '注册成功，但还没有登录。暂时无法连接会员服务');
  assert.equal(await page.inputValue('#member-identifier'), PHONE);
  assert.equal(await page.isVisible('#membership-registration-dialog'), false);
});

test('a closed dialog forgets its password, and a code that arrives late', async (t) => {
  const { page, host, shows } = await openMemberPage(t, {}, SIGNED_OUT);
  const sending = host.hold('requestMembershipVerification');
  await page.click('#member-forgot-password-button');
  await page.fill('#membership-password-reset-target', PHONE);
  await page.fill('#membership-password-reset-new-password', 'secret123');
  await page.click('#membership-password-reset-code-button');
  await page.keyboard.press('Escape');
  // Opened again before the code's answer is released, so that the answer belongs to an opening
  // that is over.
  await page.click('#member-forgot-password-button');
  sending.resolve({ challengeId: 'late', retryAfterSeconds: 60 });
  // The countdown belongs to the sender and not to one opening, so it runs although the dialog was
  // closed. It also shows that the late answer has arrived before the checks begin.
  await shows('#membership-password-reset-code-button:disabled', '秒后重发');

  assert.equal(await page.inputValue('#membership-password-reset-new-password'), '');
  await page.fill('#membership-password-reset-target', PHONE);
  // The number is the one the late code was sent to. The submit is refused all the same, because
  // the new opening has not taken over that challenge.
  await page.click('#membership-password-reset-submit');
  await shows('#membership-password-reset-message', '请先获取验证码。');
});

// Each state that keeps a seller from selling: what the screens say of it, and the button that leads out of it.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DEMO_LOGIN } from '../../src/membership/testing/member.ts';
import type { MembershipSnapshot } from '../../src/shared/membership/membership-types.ts';
import { RECHECK_AFTER_MS } from '../account/membership/membership-recheck.ts';
import { signedIn, SIGNED_OUT } from '../state/testing/sample-membership.ts';
import { POLL_INTERVAL_MS } from './mount-shell-control.ts';
import { mountedShellTests } from './testing/mounted-shell.ts';

/**
 * Drives a mounted shell window through the states that stop a seller, with the host's answers
 * replaced as each state needs. The first test runs every entry of the states table through one
 * window: enter it, find its sentence on the home and account screens, press its button, let leave
 * finish the job. Since that window is shared, each leave must end with selling possible again
 * before the next enter runs. The other two tests fake a running session with goLive to cover a
 * forced sign-out, an outage, a missing key and a missing microphone.
 */
const openWindow = mountedShellTests();
type Window = Awaited<ReturnType<typeof openWindow>>;

/**
 * A function, so that each call makes its own rejection; a promise rejected up front could count
 * as unhandled before it is awaited.
 */
const away = () => Promise.reject(new Error('暂时无法连接会员服务，请重试；仍失败时可导出问题报告联系客服'));

/**
 * The spread is shallow: membership is replaced whole, and nothing of the sample's own membership
 * shows through.
 */
const EXPIRED: MembershipSnapshot = {
  ...signedIn('with-open-agreements'),
  membership: { status: 'EXPIRED', endsAt: null, hostedAllowed: false, servicePolicy: { mode: 'PUBLIC_BETA' } },
};

interface State {
  /** Puts the window into this state. */
  enter(window: Window): Promise<unknown>;
  /**
   * Matched as a part of the banner's text, and it has to stand on both the home and the account
   * screen.
   */
  readonly says: string;
  /** The button that leads on, pressed by keyboard. */
  readonly wayOut: string;
  /**
   * Runs after wayOut was pressed on the home screen, and supplies whatever that press alone does
   * not. It must end on a screen with an enabled start button and an empty notice.
   */
  leave(window: Window): Promise<unknown>;
}

/**
 * Lacks leave because two states share this way in but recover differently; each spreads it and
 * adds its own.
 */
const SERVICE_AWAY: Omit<State, 'leave'> = {
  async enter({ host, changeAccount }) {
    // Set before the account changes, so that a refresh caused by the change already fails.
    host.answer({ refreshMembership: away });
    await changeAccount({ ...signedIn('with-open-agreements'), serverReachable: false });
  },
  says: '连接暂时不可用，请重新检测',
  wayOut: '重新检测',
};

const states: Record<string, State> = {
  'open agreements': {
    async enter({ host, real, page, changeAccount }) {
      // The real agreements serve twice: copies marked as not accepted open the state, and the
      // untouched list comes back once they are accepted.
      const { agreements } = await real.ask('getAccountAgreements');
      const open = agreements.map((agreement) => ({ ...agreement, accepted: false }));
      host.answer({
        getAccountAgreements: () => ({ required: true, agreements: open }),
        acceptAccountAgreements: () => ({ required: false, agreements }),
      });
      await changeAccount(signedIn('with-open-agreements'));
      // Putting the agreements off closes the question but leaves them open, which is the state
      // the banner has to name.
      await page.getByRole('button', { name: '暂不同意' }).click();
    },
    says: '请先阅读并同意最新协议；同意后才能开始翻译。',
    wayOut: '查看协议',
    // Without exact, the name would also match 暂不同意, which contains it.
    leave: ({ page }) => page.getByRole('button', { name: '同意', exact: true }).press('Enter'),
  },
  'a membership that is renewed in a browser': {
    enter: ({ changeAccount }) => changeAccount(EXPIRED),
    says: '会员已到期，请联系客服。',
    wayOut: '查看账号',
    async leave({ host, page }) {
      host.answer({ refreshMembership: () => signedIn('with-open-agreements') });
      // Time moves on before the focus event, so that the window's return to the front comes when
      // a recheck is due.
      await page.clock.runFor(RECHECK_AFTER_MS);
      await page.evaluate(() => window.dispatchEvent(new Event('focus')));
      // The button led to the account screen, and the loop looks for the start button on the home
      // screen.
      await page.locator('#shell-root').getByRole('button', { name: '返回', exact: true }).click();
    },
  },
  'a membership that has just been renewed': {
    async enter({ host, changeAccount }) {
      await changeAccount(EXPIRED);
      // Set only after the expired account is in place, so the renewal is first seen when the
      // button asks again. That press does all the work, and leave has nothing to add.
      host.answer({ refreshMembership: () => signedIn('with-open-agreements') });
    },
    says: '会员已到期，请联系客服。',
    wayOut: '重新检测',
    leave: async () => {},
  },
  'a service that is away': {
    ...SERVICE_AWAY,
    async leave({ host, page }) {
      await page.locator('.tf-notice', { hasText: '暂时无法连接服务' }).waitFor();
      // Counted before the clock moves, so the wait below is for a further call: with 2 calls so
      // far, it waits for the third. This shows that a failed check is tried again by itself.
      const asked = host.calls('refreshMembership').length;
      await page.clock.runFor(RECHECK_AFTER_MS);
      await host.untilCalled('refreshMembership', asked + 1);
      host.answer({ refreshMembership: () => signedIn('with-open-agreements') });
      await page.clock.runFor(RECHECK_AFTER_MS);
    },
  },
  'a computer that woke before its network': {
    ...SERVICE_AWAY,
    async leave({ host, page }) {
      await page.locator('.tf-notice', { hasText: '暂时无法连接服务' }).waitFor();
      // No time is run here: the online event alone has to cause the next call, so the good answer
      // must be in place before it.
      host.answer({ refreshMembership: () => signedIn('with-open-agreements') });
      const asked = host.calls('refreshMembership').length;
      await page.evaluate(() => window.dispatchEvent(new Event('online')));
      await host.untilCalled('refreshMembership', asked + 1);
    },
  },
  'agreements that could not be read': {
    async enter({ host, changeAccount }) {
      host.answer({ getAccountAgreements: away, refreshMembership: away });
      await changeAccount(signedIn('unknown-agreements'));
    },
    says: '正在确认协议状态，确认后就能开始翻译。一直没有结果时，请重新检测。',
    wayOut: '重新检测',
    async leave({ host, page }) {
      host.answer({
        getAccountAgreements: () => ({ required: false, agreements: [] }),
        // The refreshed membership still does not know the agreements, so it is the agreements'
        // own answer that must clear the banner.
        refreshMembership: () => signedIn('unknown-agreements'),
      });
      await page.clock.runFor(RECHECK_AFTER_MS);
    },
  },
};

test('home and account name what is in the way, and its button leads out', async (t) => {
  // The clock is installed while the page is being prepared, because timers the page starts
  // earlier would not follow runFor.
  const window = await openWindow(t, { preparePage: (page) => page.clock.install() });
  const { page, call, savePictures } = window;
  const button = (name: string) => page.locator('#shell-root').getByRole('button', { name, exact: true });
  await call('setOnboarding', 3, true);
  for (const [name, { enter, says, wayOut, leave }] of Object.entries(states)) {
    await enter(window);
    await page.clock.runFor(POLL_INTERVAL_MS);
    // A locator looks its element up anew at each use, so this one serves the home screen, the
    // account screen and the final check.
    const line = page.locator('main .tf-banner', { hasText: says });
    await line.waitFor();
    assert.equal(await button('开始翻译').isDisabled(), true, name);
    await savePictures(`state-home-${name}`);
    await button('我的').click();
    await line.waitFor();
    await savePictures(`state-account-${name}`);
    await button('返回').click();
    await line.getByRole('button', { name: wayOut }).press('Enter');
    await leave(window);
    await page.clock.runFor(POLL_INTERVAL_MS);
    // Waited for first, because isEnabled reads the button once and does not wait for it to
    // change.
    await line.waitFor({ state: 'hidden' });
    assert.equal(await button('开始翻译').isEnabled(), true, name);
    assert.equal(await page.locator('.tf-notice').innerText(), '', `${name}: an old failure still stands`);
  }
});

const shellOf = ({ page }: Window) => page.locator('#shell-root');

/** By a finger that rests on the key: its repeats must not press whatever has the focus by then. */
async function press({ page }: Window, name: string | RegExp): Promise<void> {
  // A name can match several buttons, and focus would then throw; first settles on one.
  await page.locator('#shell-root').getByRole('button', { name }).first().focus();
  // Until the key is released, the first down is the press and the other three arrive as repeats.
  for (let repeat = 0; repeat < 4; repeat++) await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
}

/** A session that can be stopped, and whose last sentence is never finished unless it is hurried. */
function goLive({ parts }: Window, standingFault: string | null) {
  // The fault goes in as an argument because this function runs in the page and cannot see
  // variables of the test.
  return parts.evaluate(({ state: { live }, script }, fault) => {
    const drain = Promise.withResolvers<void>();
    // The stop waits for this promise, and only finishStopImmediately resolves it. The session
    // therefore stays in its ending state until a test, or the shell itself, hurries it.
    script.drained = drain.promise;
    live.beginStart();
    live.goLive({} as never, { epochMs: Date.now(), monotonicMs: 1 });
    live.endStart();
    const session = {
      standingFault: fault,
      draining: true,
      finishStopImmediately: drain.resolve,
      interruptWalletAudioDrain() {},
    };
    live.attachSession(session as never);
  }, standingFault);
}

test('a seller who is signed out in mid-sale reads why, and signs in again while the session is still ending', async (t) => {
  const window = await openWindow(t);
  const { page, host, real, parts, savePictures } = window;
  await goLive(window, null);
  // Pushed one after the other, so the loss of the sign-in is known before the order to stop
  // arrives.
  for (const kind of ['session-lost', 'finish-current-sentence-and-stop'] as const)
    await host.push('onMembershipEvent', {
      kind,
      state: SIGNED_OUT,
      at: '',
      detail: { reasonCode: 'SESSION_REPLACED' },
    });
  // As the stop does.
  await parts.evaluate(({ messages, shell }) => {
    // This success message comes after the sign-out, and the reason awaited below must still be
    // readable.
    messages.showWorkbenchMessage('本场已停止。', 'success');
    shell.notifyShell();
  });
  const reason = shellOf(window).getByText('账号已在另一台设备登录，本机已退出。');
  await reason.waitFor();
  for (const name of ['设置', '我的'])
    assert.equal(await shellOf(window).getByRole('button', { name }).isDisabled(), true, name);
  await savePictures('state-signed-in-elsewhere');

  // Signs the real host out too, so that the login passed on to it below starts from the same
  // state as the window.
  await real.ask('logoutMembership');
  host.answer({
    // As the host does.
    async loginMembership(request) {
      // Read at the moment of the request: a login that arrives while the session still holds the
      // lock is refused, and the form would stay.
      const sells = await parts.evaluate(({ state }) => state.live.locked);
      return sells ? Promise.reject(new Error('请先停止本场翻译')) : real.ask('loginMembership', request);
    },
  });
  const form = page.locator('.tf-sign-in-form');
  await form.locator('[autocomplete=username]').fill(DEMO_LOGIN.identifier);
  await form.locator('[type=password]').fill(DEMO_LOGIN.password);
  await form.locator('[type=password]').press('Enter');
  await form.waitFor({ state: 'detached' });
  assert.equal(await reason.count(), 0);
});

test('an outage, a missing key and a missing microphone are named, each with its way out', async (t) => {
  const window = await openWindow(t);
  const { page, call, savePictures } = window;
  const shell = shellOf(window);
  await call('setOnboarding', 3, true);
  await goLive(window, 'neverConnected');
  await shell.getByText('连不上翻译服务，现在没有翻译。').waitFor();
  await savePictures('state-outage');
  await press(window, '结束翻译');
  await savePictures('state-outage-ending');
  // The first press only asks for the end, and its key repeats must not hurry it. This second
  // press resolves the drain, and the start button returns.
  await press(window, '正在完成剩余翻译');
  await shell.getByText('开始翻译').waitFor();

  await call('setServiceSource', 'byok');
  await shell.getByText('翻译服务尚未设置，请检查服务设置。').waitFor();
  await savePictures('state-no-key');
  await press(window, '去设置');
  await press(window, /自备接口/);
  await page
    .getByRole('dialog')
    .getByRole('button', { name: /平台服务/ })
    .press('Enter');
  // The dialog must be gone before the next press looks for a button behind it.
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await press(window, '返回');
  await shell.getByText('翻译服务尚未设置').waitFor({ state: 'hidden' });

  // The returned function must stay in the page, since it restores the page's own device list; a
  // handle keeps it callable from here.
  const plugIn = await page.evaluateHandle(() => {
    const { mediaDevices } = navigator;
    // Bound, because the browser's method fails when called without its mediaDevices object.
    const list = mediaDevices.enumerateDevices.bind(mediaDevices);
    mediaDevices.enumerateDevices = async () => (await list()).filter(({ kind }) => kind !== 'audioinput');
    return () => {
      mediaDevices.enumerateDevices = list;
      mediaDevices.dispatchEvent(new Event('devicechange'));
    };
  });
  await press(window, '开始翻译');
  const noMicrophone = shell.getByText('没找到实体麦克风，请插好麦克风后重新检测。');
  await noMicrophone.waitFor();
  await savePictures('state-no-microphone');
  // Restores the full list before announcing the change, so a listener that reads the devices at
  // once finds the microphone.
  await plugIn.evaluate((run) => run());
  await noMicrophone.waitFor({ state: 'hidden' });
});

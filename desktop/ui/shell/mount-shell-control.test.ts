/*
 * Opens the mounted shell in a browser page for each test and checks its snapshot. State is driven
 * from three sides: directly through the page's own objects, through pushes and answers of the
 * host, and through calls of the shell's control. The snapshot is then read for the phase, notice,
 * alert or standing warning that must follow. Tests that depend on the poll install the page's
 * clock first, so that whole poll intervals can be run at will. Long operations are held open by
 * promises, so that the states in between can be seen.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { until } from '../../src/base/testing/until.ts';
import type { BootstrapReply } from '../../src/shared/bridge/bootstrap.ts';
import type { UpdateStatus } from '../../src/shared/host/updates.ts';
import { KNOWN_USER_MESSAGES } from '../messages/known-messages.ts';
import { MESSAGE_PATTERN_RULES } from '../messages/message-patterns.ts';
import { PASS_THROUGH_MESSAGES } from '../messages/pass-through.ts';
import { SIGNED_OUT, signedIn } from '../state/testing/sample-membership.ts';
import { POLL_INTERVAL_MS } from './mount-shell-control.ts';
import { withoutPaidDemand } from './snapshot/balance.ts';
import { mountedShellTests } from './testing/mounted-shell.ts';

/**
 * Each test opens a window of its own through this. `parts` is a handle on objects in the page, so
 * callbacks given to it run there and need their values passed in as arguments.
 */
const openWindow = mountedShellTests();

// Covers the comparison in the poll and the clean-up on `pagehide`. Notifications and document
// changes are counted apart, since a redraw without a notification would be a fault too.
test('the poll notifies once for a change, never for none, and ends with the page', async (t) => {
  const { page, parts, call } = await openWindow(t, { preparePage: (opened) => opened.clock.install() });
  await call('setOnboarding', 3, true);
  // The list of devices comes from the browser and not from the host, so it may be the last to arrive.
  await page.waitForFunction(
    ({ state }) => state.startup.devicesRead && state.service.hostedCatalog && state.account.membershipProfile,
    parts,
  );
  // One poll takes in the loaded state. Its text is what the counted polls below are compared
  // with.
  await page.clock.runFor(POLL_INTERVAL_MS);
  // The handle keeps the counters alive in the page, so each later `jsonValue()` reads their
  // present values.
  const seen = await parts.evaluateHandle(({ shell }) => {
    const counts = { notifications: 0, changes: 0 };
    const everything = { subtree: true, childList: true, attributes: true, characterData: true };
    shell.shellControl.subscribe(() => counts.notifications++);
    new MutationObserver(() => counts.changes++).observe(document, everything);
    return counts;
  });
  // Ten intervals are 2000 ms of page time. With equal text every poll returns before it reaches
  // the subscribers.
  await page.clock.runFor(10 * POLL_INTERVAL_MS);
  assert.deepEqual(await seen.jsonValue(), { notifications: 0, changes: 0 });

  // Of the ten polls that follow, one finds a new text and notifies, and the rest find that text
  // again, so the count is 1 and not 10.
  await call('showOverlay');
  await page.clock.runFor(10 * POLL_INTERVAL_MS);
  assert.equal((await seen.jsonValue()).notifications, 1);

  // Leaving the page ends the poll and empties the subscribers. The hidden overlay is a real
  // change, yet the count has to stay at 1.
  await page.evaluate(() => dispatchEvent(new Event('pagehide')));
  await call('hideOverlay');
  await page.clock.runFor(10 * POLL_INTERVAL_MS);
  assert.equal((await seen.jsonValue()).notifications, 1);
});

// Guards the reset of the polled text in `notifyShell`: a state that is announced and then
// silently undone must still be followed by a second notification.
test('what was shown between two polls does not stay, although the second finds everything as the first did', async (t) => {
  const { page, parts } = await openWindow(t, { preparePage: (opened) => opened.clock.install() });
  await page.waitForFunction(({ state }) => state.service.hostedCatalog && state.account.membershipProfile, parts);
  // Lets the window settle, so that the last polled text describes the idle state.
  await page.clock.runFor(10 * POLL_INTERVAL_MS);
  // The installed clock also goes on by itself, so the next poll may come before the test can look at the page again.
  const shownPhases = await parts.evaluateHandle(({ shell, state }) => {
    // A set holds each phase once, in the order first seen, so additional polls cannot alter the
    // expected list.
    const phases = new Set<string>();
    shell.shellControl.subscribe(() => phases.add(shell.shellControl.getSnapshot().phase));
    // The flag is raised, announced and lowered in one synchronous run. No poll can fall in
    // between, and the return to idle is announced by nobody.
    Object.assign(state.live, { liveStarting: true });
    shell.notifyShell();
    Object.assign(state.live, { liveStarting: false });
    return phases;
  });
  // This poll reads the same snapshot as the one before the start. Had the old text been kept, it
  // would return early and "idle" would be missing from the set.
  await page.clock.runFor(POLL_INTERVAL_MS);
  assert.deepEqual(await shownPhases.evaluate((phases) => [...phases]), ['starting', 'idle']);
});

// The notice depends on who closed the window and when: it appears during a start or a running
// session, and not while idle or after the shell's own switch was used.
test('a subtitle window that was closed outside the main window is no longer called open, and a sale tells of it', async (t) => {
  const { host, parts, call, snapshot } = await openWindow(t);
  // Opens the window through the shell, reports it closed through the host, and waits until the
  // snapshot agrees before it reads the notice.
  async function closeFromOutside(): Promise<string> {
    await call('showOverlay');
    assert.equal((await snapshot()).subtitle.visible, true);
    await host.push('onOverlayClosed', null);
    await until(async () => !(await snapshot()).subtitle.visible);
    return (await snapshot()).notice;
  }
  // Nothing is running yet, so nobody loses subtitles and the notice stays empty.
  assert.equal(await closeFromOutside(), '');
  // Where it covers something, it is closed as soon as it appears.
  await parts.evaluate(({ state: { live } }) => live.beginStart());
  assert.match(await closeFromOutside(), /^字幕窗刚才被关掉了。/);
  // A preflight run after the closing must not wipe the notice.
  await parts.evaluate(({ workbench }) => workbench.runLivePreflight(false));
  assert.match((await snapshot()).notice, /^字幕窗刚才被关掉了。/);
  // Moves from the start to a running session, in which the rest of the test takes place.
  await parts.evaluate(({ state: { live } }) => {
    live.goLive({} as never, { epochMs: Date.now(), monotonicMs: 1 });
    live.endStart();
  });
  // Whoever uses the main window's own switch knows what he does.
  await call('showOverlay');
  // Opening the window again has cleared the notice that was left from the start.
  assert.equal((await snapshot()).notice, '');
  await call('hideOverlay');
  assert.equal((await snapshot()).notice, '');
  assert.match(await closeFromOutside(), /^字幕窗刚才被关掉了。/);
});

// Two sources report updates, the answer to the first question and the host's pushes. The push
// wins even when the answer comes after it.
test('an update that was pushed outlives a late first answer, until it is put off', async (t) => {
  const offer = (latestVersion: string) => ({ status: 'available', latestVersion }) as UpdateStatus;
  // Held back by hand, so that the push of 3.0.0 is certain to arrive before the answer with
  // 2.0.0.
  const firstAnswer = Promise.withResolvers<UpdateStatus>();
  const { host, call, snapshot } = await openWindow(t, { answers: { getUpdateStatus: () => firstAnswer.promise } });
  await host.push('onUpdateStatus', offer('3.0.0'));
  firstAnswer.resolve(offer('2.0.0'));
  assert.equal((await call('checkForUpdates')).status, 'unavailable');
  assert.equal((await snapshot()).update?.latestVersion, '3.0.0');
  // The update is put off by its version, after which the snapshot offers none.
  await call('dismissUpdate', '3.0.0');
  assert.equal((await snapshot()).update, null);
});

// The change of account rebuilds the frame, and the dialog that the same change brings up has to
// survive that.
test('a new account’s agreement dialog stays open when the frame starts afresh for it', async (t) => {
  const { page, host, real, changeAccount } = await openWindow(t, { preparePage: (opened) => opened.clock.install() });
  const { agreements } = await real.ask('getAccountAgreements');
  // The real agreements are kept and only marked as not accepted, so the dialog has genuine
  // entries to show.
  const open = agreements.map((agreement) => ({ ...agreement, accepted: false }));
  host.answer({ getAccountAgreements: () => ({ required: true, agreements: open }) });
  // Stops the page's clock a minute ahead. From here on polls come only from `runFor`, and none
  // can slip in before the dialog is there.
  await page.clock.pauseAt(Date.now() + 60_000);
  await changeAccount(signedIn('another'));
  const dialog = page.getByRole('dialog', { name: '协议更新提示' });
  await dialog.waitFor();
  await page.clock.runFor(2 * POLL_INTERVAL_MS);
  // Exactly one: the two polls have neither closed the dialog nor opened a second.
  assert.equal(await dialog.count(), 1);
});

// Walks one session through starting, live, stopping and summary, and then changes the account
// twice to see that nothing is carried over.
test('the snapshot follows a session through its phases, and shows none of it to the next account', async (t) => {
  const { page, parts, call, snapshot, changeAccount } = await openWindow(t);
  // Compares only the fields that are named, so each step lists just what it is about.
  const expect = async (part: object) => assert.partialDeepStrictEqual(await snapshot(), part);
  // The returned session is the object attached to the live state. Changing it through the handle
  // changes what the next snapshot reads.
  const running = await parts.evaluateHandle(({ state: { live, settings }, workbench }) => {
    const session = { hasTranslationBeenReady: false, draining: false, audienceQueuedMs: 1200 };
    const reply = { id: 'session-1', historyAvailable: false, translationTuning: null, aiOpeningText: null };
    live.beginStart();
    live.acceptStart(reply, settings.loaded, { translation: null, voice: null });
    live.goLive({} as never, { epochMs: Date.now(), monotonicMs: 1 });
    live.attachSession(session as never);
    workbench.recordTranslationHistory('a', '你好', 'Hello');
    workbench.showLine('source', '纯棉');
    workbench.showLine('translation', 'Cotton');
    workbench.showMicrophoneLevel(40);
    return session;
  });
  // Going live is not enough: the phase stays "starting" until the session says that its
  // translation has been ready.
  await expect({ phase: 'starting', locked: true });

  await running.evaluate((session) => void (session.hasTranslationBeenReady = true));
  // The recorded pair comes first as a finished caption. The lines still being shown follow under
  // the id "current".
  const captions = [{ translation: 'Hello' }, { id: 'current', source: '纯棉' }];
  // The level of 40 given to the workbench appears as 0.4 in the snapshot.
  await expect({ phase: 'live', captions, audienceQueuedMs: 1200, microphoneLevel: 0.4, session: { id: 'session-1' } });
  await call('setInputHeld', true);
  // While input is held the queue is reported as null, although the session still carries 1200.
  await expect({ inputHeld: true, audienceQueuedMs: null });
  // Support mode shows it too.
  assert.equal(await page.textContent('#header-runtime'), '翻译已暂停');
  await call('setInputHeld', false);
  assert.notEqual(await page.textContent('#header-runtime'), '翻译已暂停');
  // Pausing by the workbench's own control and resuming by the shell's must act on one and the
  // same state.
  await parts.evaluate(({ session }) => session.toggleTranslationPause());
  await expect({ inputHeld: true });
  await call('setInputHeld', false);
  await expect({ inputHeld: false });

  // The stop waits for this promise, which keeps the "stopping" phase open long enough to be
  // checked.
  const drain = await parts.evaluateHandle(({ state: { live } }) => {
    const held = Promise.withResolvers<void>();
    live.endStart();
    // The end is set 90,000 ms after the start, which gives the 90 elapsed seconds expected in the
    // summary, however long the test really took.
    live.beginStop('', live.sessionStartedAtEpochMs + 90_000);
    void live.sessionStopGate.stop(() => held.promise.then(() => (live.endSession(), live.releaseSessionId())));
    return held;
  });
  await expect({ phase: 'stopping', locked: true });
  await drain.evaluate(({ resolve }) => resolve());
  await expect({ phase: 'summary', session: { id: 'session-1', elapsedSeconds: 90, recap: { sentences: 1 } } });
  assert.match((await snapshot()).notice, /本场翻译记录未保存/);

  // The summary, its notice and its recap belong to the former account, so all of them are emptied
  // for the next one.
  await changeAccount(signedIn('another'));
  await expect({ phase: 'idle', notice: '', session: { id: '', elapsedSeconds: 0, recap: null } });
  await changeAccount(SIGNED_OUT);
  await expect({ account: { id: null, label: '未登录' }, balance: { micro: null, pricingItems: null } });
});

// A start and its stop overlap here. Whichever ends first, the phase must not jump to idle or
// summary while the other is unfinished.
test('a start that is being cancelled stays a start, which says so until it has ended', async (t) => {
  const { parts, snapshot } = await openWindow(t);
  const shown = async () => {
    const { phase, session } = await snapshot();
    return [phase, session.cancelling];
  };
  // The start is accepted, then a stop is requested and held at the gate, so neither has ended
  // when the handle is returned.
  const stopped = await parts.evaluateHandle(({ state: { live, settings } }) => {
    const held = Promise.withResolvers<void>();
    live.beginStart();
    live.acceptStart(
      { id: 'session-1', historyAvailable: true, translationTuning: null, aiOpeningText: null },
      settings.loaded,
      live.apiConnectionPlan,
    );
    live.noteStopRequested();
    live.beginStop('', 0);
    void live.sessionStopGate.stop(() => held.promise);
    return held;
  });
  assert.deepEqual(await shown(), ['starting', true]);
  // Ending the start alone changes nothing, because the stop is still held at the gate.
  await parts.evaluate(({ state }) => state.live.endStart());
  assert.deepEqual(await shown(), ['starting', true]);
  await stopped.evaluate(({ resolve }) => resolve());
  assert.deepEqual(await shown(), ['idle', false]);
  // The cancelled session had gone back to idle. Word of its settlement is what brings up a
  // summary for it.
  await parts.evaluate(({ state }) => state.lastSession.noteSettlement('session-1', 'RECONCILING'));
  assert.deepEqual(await shown(), ['summary', false]);
  await parts.evaluate(({ state }) => state.live.beginStart());
  // A new start must not inherit the mark of the cancelled one.
  assert.deepEqual(await shown(), ['starting', false]);
});

// Errors and warnings become the notice, a success empties it, and a text unfit for users is
// replaced by a general sentence.
test('the notice is the workbench’s last error or warning, and never a technical text', async (t) => {
  const { host, parts, snapshot } = await openWindow(t);
  const noticeAfter = async (text: string, tone: 'success' | 'warning' | 'error') => {
    await parts.evaluate(({ messages }, line) => messages.showWorkbenchMessage(line.text, line.tone), { text, tone });
    return (await snapshot()).notice;
  };
  assert.equal(await noticeAfter('请先登录账号。', 'error'), '请先登录账号。');
  // The general sentence stands in for the system's error code and path, which must not reach the
  // screen.
  assert.match(await noticeAfter('ENOENT C:\\secret', 'warning'), /^操作暂未完成/);
  assert.equal(await noticeAfter('设置已保存', 'success'), '');

  // The first two tables hold the texts themselves. The rules hold pairs, of which the second
  // entry is the text shown to the user.
  const tables = [KNOWN_USER_MESSAGES, PASS_THROUGH_MESSAGES, MESSAGE_PATTERN_RULES.map(([, text]) => text)];
  const texts = tables.flatMap((table) => [...table]);
  // All texts are run in one call to the page, and the snapshot is read right after each failure,
  // before the next one replaces it.
  const shown = await parts.evaluate(
    ({ messages, shell }, told) =>
      told.map((text) => {
        messages.showFailure(new Error(text));
        return shell.shellControl.getSnapshot().notice;
      }),
    texts,
  );
  // Each text must arrive unchanged, except for what `withoutPaidDemand` does to it when no wallet
  // snapshot is known.
  assert.deepEqual(
    shown,
    texts.map((text) => withoutPaidDemand(text, { walletSnapshot: null })),
  );

  // Empties the notice first, so the text checked next can only come from the host's push.
  assert.equal(await noticeAfter('', 'success'), '');
  await host.push('onTranslationHistoryWarning', { message: '本场翻译记录未能完整保存，请检查本机存储空间。' });
  assert.equal((await snapshot()).notice, '本场翻译记录未能完整保存，请检查本机存储空间。');
});

// Three different remedies have to clear the same failure: confirming an alert, changing a
// setting, and reaching the server again.
test('a failure leaves the banner when its cause is mended', async (t) => {
  const { host, parts, call, snapshot, storedSettings, real, changeAccount } = await openWindow(t);
  const sound = await real.ask('getMemory');
  // Recovery that still awaits acknowledgement gives the first remedy an alert to confirm.
  const recovery = { ...sound.recovery, requiresAcknowledgement: true, acknowledged: false };
  await parts.evaluate(({ panels }, memory) => panels.applyMemorySnapshot(memory), { ...sound, recovery });
  host.answer({ acknowledgeMemoryRecovery: () => ({ ...sound, recovery: { ...recovery, acknowledged: true } }) });
  // Needed to pick a language other than the stored one, so that the second remedy really changes
  // the setting.
  const stored = await storedSettings();
  const state = await real.ask('getMembershipStatus');
  const announce = (serverReachable: boolean) => changeAccount({ ...state, serverReachable });
  // The server is made unreachable beforehand, otherwise the third remedy would announce no
  // change.
  await announce(false);

  for (const mend of [
    () => call('confirmAlert', 'memory-rebuilt'),
    () => call('setLanguage', stored.targetLanguage === 'ja' ? 'en' : 'ja'),
    () => announce(true),
  ]) {
    // The failure is shown anew for every remedy and checked to be there, so an empty notice
    // afterwards is the remedy's doing.
    await parts.evaluate(({ messages }) => messages.showFailure(new Error('无法启动真实同传')));
    assert.equal((await snapshot()).notice, '无法启动真实同传');
    await mend();
    assert.equal((await snapshot()).notice, '');
  }
});

test('a seller whose browser profile was lost hears what has to be filled in again', async (t) => {
  // Mounting the shell raises this alert by itself for a signed-in account, so no warning from the
  // host is needed.
  const { snapshot } = await openWindow(t, { preparePage: (page) => page.evaluate(() => localStorage.clear()) });
  assert.equal((await snapshot()).alert, 'profile-lost');
});

test('a seller whose settings were damaged hears at the start what became of them', async (t) => {
  let bootstrap: BootstrapReply;
  const { snapshot } = await openWindow(t, {
    // Takes the real reply before the window asks for it. The answer below then differs from it
    // only in the recovery fields.
    prepareHost: async ({ ask }) => void (bootstrap = await ask('getBootstrap')),
    answers: {
      getBootstrap: () => ({
        ...bootstrap,
        settingsRecovery: { ...bootstrap.settingsRecovery, performed: true, kind: 'defaulted-after-corruption' },
      }),
    },
  });
  assert.equal((await snapshot()).alert, 'settings-reset');
});

// Alerts wait behind one another, and confirming the one that is shown uncovers the next.
test('alerts come one at a time, the most urgent first, and a confirmed one stays away', async (t) => {
  const { host, call, snapshot } = await openWindow(t);
  const warn = (code: string) => host.push('onOperationalWarning', { code, message: '', droppedRecords: 0, at: '' });
  // Not every warning of the host concerns the user: this code raises no alert at all.
  await warn('session-metrics-write');
  assert.equal((await snapshot()).alert, null);
  // The three codes come down to two alerts, which the loop below confirms in turn.
  for (const code of ['queue-overflow', 'products-damaged', 'write-failed']) await warn(code);
  for (const id of ['disk-full', 'products-damaged'] as const) {
    assert.equal((await snapshot()).alert, id);
    await call('confirmAlert', id);
  }
  // Low disk space belongs to the alert "disk-full", which has been confirmed already and so stays
  // away.
  await warn('low-disk');
  assert.equal((await snapshot()).alert, null);
});

test('an alert goes with its cause and comes back with it, but a full disk not to whoever has confirmed it', async (t) => {
  const { host, call, snapshot } = await openWindow(t);
  // The third column is what shows after the alert was confirmed, its cause withdrawn and the
  // warning sent again.
  for (const [code, alert, onceConfirmed] of [
    ['sign-in-unreadable', 'sign-in-unreadable', 'sign-in-unreadable'],
    ['low-disk', 'disk-full', null],
  ] as const) {
    const warn = () => host.push('onOperationalWarning', { code, message: '', droppedRecords: 0, at: '' });
    const withdraw = () => host.push('onOperationalWarningWithdrawn', { code });
    await warn();
    assert.equal((await snapshot()).alert, alert);
    await withdraw();
    assert.equal((await snapshot()).alert, null);
    await warn();
    await call('confirmAlert', alert);
    await withdraw();
    await warn();
    assert.equal((await snapshot()).alert, onceConfirmed);
    // Takes the returned sign-in alert away, which would otherwise still stand in the second
    // round.
    await withdraw();
  }
});

// Both warnings are pending throughout. Only the source in the settings changes, and with it the
// alert that is shown.
test('only whoever uses own keys is told to change to the platform service', async (t) => {
  const { host, parts, snapshot } = await openWindow(t);
  for (const code of ['keys-unreadable', 'unclean-run'])
    await host.push('onOperationalWarning', { code, message: '', droppedRecords: 0, at: '' });
  // With "byok" the unreadable keys come first. With "platform" that alert is passed over and the
  // one for the unclean run appears.
  for (const [apiSource, alert] of [
    ['byok', 'keys-unreadable'],
    ['platform', 'unclean-run'],
  ] as const) {
    await parts.evaluate(({ state: { settings } }, source) => {
      settings.replace({ ...settings.loaded, apiSource: source });
    }, apiSource);
    assert.equal((await snapshot()).alert, alert);
  }
});

// Adds faults to a running session one after another and checks how the standing warning combines
// and orders them.
test('a session’s timer and its lasting faults outlive a clock that is set back and a later message', async (t) => {
  const { page, parts, call, snapshot, changeAccount } = await openWindow(t);
  const membership = await parts.evaluate(({ state: { live, account } }) => {
    live.beginStart();
    // The session is dated 90 seconds back, so it has a length to lose when the clock is changed.
    live.goLive({} as never, { epochMs: Date.now() - 90_000, monotonicMs: 1 });
    live.endStart();
    return account.membershipState!;
  });
  await page.evaluate(() => {
    // An hour back against a start 90 seconds ago would make about minus 3510 seconds by simple
    // subtraction. The timer has to stay above 60.
    const setBack = Date.now() - 3_600_000;
    Date.now = () => setBack;
  });
  assert.ok((await snapshot()).session.elapsedSeconds > 60);

  await changeAccount({ ...membership, serverReachable: false });
  // A passing error takes the message line, while the warning about the membership service must
  // stay.
  await parts.evaluate(({ messages }) => messages.showWorkbenchMessage('请稍后重试', 'error'));
  assert.match((await snapshot()).standingWarning, /暂时连不上会员服务，翻译仍在继续/);
  // Attaches a fresh stand-alone session object each time. The fields passed in come last, so they
  // override the default of not reconnecting.
  const attach = (session: object) =>
    parts.evaluate(({ state: { live } }, running) => live.attachSession(running as never), {
      translationRecoveryState: { reconnecting: false },
      ...session,
    });
  await attach({ translationRecoveryState: { reconnecting: true } });
  assert.match((await snapshot()).standingWarning, /观众收不到新的翻译。恢复后会补上最近两分钟说的话/);
  const hold = (held: boolean) => parts.evaluate(({ state: { live } }, now) => live.setInputHeld(now), held);
  // Holding the input changes the promise made to the user: the two minutes now count for resuming
  // after the pause.
  await hold(true);
  assert.match((await snapshot()).standingWarning, /观众收不到新的翻译。暂停后两分钟内恢复，会补上之前说的话/);
  await attach({ translationRecoveryState: { reconnecting: false } });
  assert.match((await snapshot()).standingWarning, /^暂时连不上会员服务，可以随时继续翻译。/);
  await hold(false);
  await attach({ hasLostSpeech: true });
  assert.match((await snapshot()).standingWarning, /有些话没能翻译，观众没收到/);
  await parts.evaluate(({ state: { live }, messages }) => {
    // The overlay is closed at this point, so losing the output leaves the audience with neither
    // sound nor subtitles, and the warning names both.
    live.setOutputDeviceLost(true);
    messages.showWorkbenchMessage('收音环境已恢复稳定。');
  });
  assert.match((await snapshot()).standingWarning, /^声音输出设备不见了，字幕窗也关着.*请打开“字幕窗”/);
  await attach({ standingFault: 'voiceStopped' });
  assert.match((await snapshot()).standingWarning, /^字幕窗已关闭，观众现在看不到字幕，也听不到译音。/);
  await attach({ standingFault: null });
  // Accepts the start again with another output mode, since the warning depends on the mode the
  // session was started with.
  const plays = (outputMode: 'original' | 'voice') =>
    parts.evaluate(({ state: { live, settings } }, mode) => {
      live.acceptStart({} as never, { ...settings.loaded, outputMode: mode }, live.apiConnectionPlan);
    }, outputMode);
  await plays('original');
  assert.match((await snapshot()).standingWarning, /^声音输出设备不见了，观众现在听不到译音。/);
  await plays('voice');
  await call('showOverlay');
  // An open subtitle window does not silence the fault, for in voice mode the audience still
  // misses the sound.
  assert.match((await snapshot()).standingWarning, /声音输出设备不见了/);
  await call('enterSupportMode');
  // The poll writes the warning into the support banner, hence the wait instead of an immediate
  // check.
  await page.getByRole('alert').getByText('声音输出设备不见了').waitFor();
});

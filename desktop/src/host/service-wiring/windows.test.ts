// When the whole host opens its windows, and what it does when one is closed or its page dies.
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import { until } from '../../base/testing/until.ts';
import type { Question } from '../../platform/platform.ts';
import { prepareHost, startedHost } from '../testing/started-host.ts';

/**
 * Positions of the buttons in the question after a page has crashed. A dialog is answered by
 * returning such a position.
 */
const [OPEN_AGAIN, GIVE_UP] = [0, 1];
/**
 * The same kind of position, but for the question asked when the main window is closed.
 */
const END_AND_QUIT = 1;

test('the overlay opens once the home screen stands, and an earlier request to show it opens no second one', async (t) => {
  const { start, platform, ask } = prepareHost(t);
  const { services } = await start();
  // Right after the start there is no overlay yet, so the request below is what creates it.
  assert.equal(platform.window('overlay'), undefined);
  await ask('showOverlay');
  const shown = services.overlay!.window();
  await ask('updateOverlay', { active: false });
  // Compares the window objects themselves: a second overlay opened in the meantime would be a
  // different one.
  assert.equal(services.overlay!.window(), shown);
  await until(() => shown!.visible);
});

test('closing the main window in a sale asks first, and after a yes leaves the end to the page', async (t) => {
  const { platform, host, pushed } = await startedHost(t);
  const { dialogs } = platform;
  const window = platform.window('main')!;
  // Without a running session the close would not lead to the question that this test is about.
  host.runtime.start({});
  const answers = [
    { key: 'Escape', press: ({ cancelButton }: Question) => cancelButton, confirmations: 0 },
    { key: 'Enter', press: ({ defaultButton }: Question) => defaultButton, confirmations: 0 },
    { key: 'a click', press: () => END_AND_QUIT, confirmations: 1 },
  ];
  // The dialogs are shared by the three rounds, so the counts add up: after round one there is one
  // question, after round three there are three. The confirmations stay at 0 for Escape and Enter
  // and reach 1 with the click.
  for (const [asked, { key, press, confirmations }] of answers.entries()) {
    dialogs.answer = press;
    window.close();
    // The second close comes while the question is still open and must not raise another.
    window.close();
    await until(() => dialogs.questions.length === asked + 1);
    // Gives the answer time to take effect, so that a wrong confirmation after Escape or Enter
    // would show in the check below.
    await new Promise(setImmediate);
    // Even after the yes the window still stands: the page has been told and is left to end the
    // session.
    assert.deepEqual([window.destroyed, pushed('onCloseConfirmed').length], [false, confirmations], key);
  }
  // In a pause, whoever stays would believe that the viewers hear the translation again.
  for (const question of dialogs.questions) assert.doesNotMatch(JSON.stringify(question), /正在翻译|继续翻译/);
  // The page may hang.
  window.close();
  // After the yes a further close quits at once, and the number of questions stays at three.
  await platform.exited;
  assert.equal(dialogs.questions.length, answers.length);
});

test('a page that hangs after the yes keeps the program, and what the sale costs, for no more than minutes', async (t) => {
  const { platform, host, clock, pushed } = await startedHost(t);
  host.runtime.start({});
  platform.dialogs.answer = () => END_AND_QUIT;
  platform.window('main')!.close();
  // Waits until the yes has been carried out before moving the clock, as a limit that starts with
  // it would otherwise miss the time.
  await until(() => pushed('onCloseConfirmed').length);
  // At 120 seconds the program must still run, and at 120 + 30 = 150 it must have quit, so the
  // limit lies between the two.
  clock.tick(120_000);
  assert.equal(host.quitting, false);
  clock.tick(30_000);
  await platform.exited;
});

/**
 * Brings a host into a sale with a hidden main window and a shown overlay, then lets one of the
 * two pages die. The given button answers the question that follows.
 */
async function crashInSale(t: TestContext, role: 'main' | 'overlay', button: number) {
  const run = await startedHost(t);
  const { platform, host } = run;
  host.runtime.start({});
  // A seller in mid-sale has often minimized it.
  platform.window('main')!.hide();
  // The overlay has to be showing, since one that was hidden when its page died is dropped without
  // a question.
  host.services.overlay!.setOverlayVisible(true);
  const asked = Promise.withResolvers<boolean>();
  // Notes whether the window under the question is visible at the moment of asking; looking later
  // could find a changed state.
  platform.dialogs.answer = ({ over }) => {
    asked.resolve(over!.visible);
    return button;
  };
  // Kept from before the crash, because the platform returns the replacement under the same role
  // afterwards. `replaced` compares against it and yields the new window.
  const crashed = platform.window(role)!;
  crashed.events.emit('pageGone', { reason: 'crashed', exitCode: 1 });
  assert.equal(await asked.promise, true, 'the window would hide its question');
  return { ...run, replaced: () => until(() => crashed.destroyed && platform.window(role)) };
}

// The session is over and the overlay hidden, yet the program runs on. An answered getBootstrap
// shows that requests are served again after the replacement.
test('the main page takes its session along, and its new window is trusted', async (t) => {
  const { host, platform, ask, replaced } = await crashInSale(t, 'main', OPEN_AGAIN);
  await replaced();
  assert.equal(host.liveSessionId(), null);
  assert.equal(platform.window('overlay')!.visible, false);
  assert.equal((await ask('getBootstrap')).appName, '汀帆同传');
  assert.equal(host.quitting, false);
});

test('a seller who does not want the main page back has quit', async (t) => {
  const { platform } = await crashInSale(t, 'main', GIVE_UP);
  await platform.exited;
});

// Unlike a crash of the main page, this one leaves the session live, and the new overlay becomes
// visible without a further request.
test('the overlay comes back without ending the session', async (t) => {
  const { host, replaced } = await crashInSale(t, 'overlay', OPEN_AGAIN);
  const overlay = await replaced();
  await until(() => overlay.visible);
  assert.notEqual(host.liveSessionId(), null);
});

// The page has to learn that the overlay is gone, just as if the seller had closed it.
test('an overlay that stays away is reported as closed', async (t) => {
  const { pushed } = await crashInSale(t, 'overlay', GIVE_UP);
  await until(() => pushed('onOverlayClosed').length);
});

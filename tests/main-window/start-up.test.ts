// The main window's start-up in the real application: signed out, signed in, and with a file that cannot be opened.
import assert from 'node:assert/strict';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { Page } from 'playwright-core';
import { signIn } from '../../desktop/src/membership/testing/member.ts';
import { STARTED_MARK } from '../../desktop/src/shared/host/started-mark.ts';
import { declaredElements } from '../../desktop/ui/state/elements/element-table.ts';
import { UI_ELEMENTS } from '../../desktop/ui/state/elements/ui-elements.ts';
import { startTestStandIns } from '../../stand-ins/testing/test-stand-ins.ts';
import { startDesktop } from '../harness/desktop.ts';
import { launchAccepted } from '../harness/started-application.ts';

const desktop = await startDesktop({ after });

/** Loads the page again, since the first load is under way before a test can listen. Returns what it complained of. */
async function startAgain(main: Page): Promise<string[]> {
  // The listeners hold this very array, so it is emptied in place and never replaced. They stay
  // attached after the return: errors that come later still show up in it.
  const errors: string[] = [];
  main.on('pageerror', (error) => errors.push(error.message));
  main.on('console', (message) => message.type() === 'error' && errors.push(message.text()));
  // What the former page says while it unloads is not part of the start.
  main.once('framenavigated', () => errors.splice(0));
  await main.reload();
  // Ends on the start mark or on the loading page's alert. A failed start thus returns its errors
  // for the comparison instead of running into the time limit.
  await main.waitForFunction(
    (mark) => performance.getEntriesByName(mark).length > 0 || document.querySelector('.shell-loading[role=alert]'),
    STARTED_MARK,
  );
  return errors;
}

test('the window starts', async (t) => {
  const standIns = await startTestStandIns();
  const { main, ask, quit } = await launchAccepted(desktop, { standIns });
  // The services are closed even if quitting fails, and only after the application has gone.
  t.after(() => quit().finally(standIns.close));

  await t.test('signed out, with each declared id exactly once', async () => {
    assert.deepEqual(await startAgain(main), []);
    const ids = await main.locator('[id]').evaluateAll((elements) => elements.map(({ id }) => id));
    // indexOf finds the first place of an id, so a later copy differs from it: of a, b, a the
    // third is reported.
    const repeated = ids.filter((id, place) => ids.indexOf(id) !== place);
    const missing = declaredElements(UI_ELEMENTS).filter(({ id }) => !ids.includes(id));
    // Both lists are compared in one go, so a failure names the repeated and the missing ids
    // together.
    assert.deepEqual({ repeated, missing }, { repeated: [], missing: [] });
    assert.equal(await main.isDisabled('#start-button'), true);
  });

  await t.test('signed in, and its form follows a setting that is saved through the bridge', async () => {
    // The sign-in goes through the bridge, and the page is loaded afterwards, so this tests a
    // start with a member already present.
    await signIn(ask);
    const errors = await startAgain(main);
    await main.waitForSelector('#start-button:enabled', { state: 'attached' });
    // Sends the complete settings with one value changed. The page is not loaded again, so the
    // form has to follow the change by itself.
    await ask('saveSettings', { ...(await ask('getBootstrap')).settings, targetLanguage: 'ja' });
    assert.equal(await main.inputValue('#language-select'), 'ja');
    // Covers the save as well as the start, since the array has gone on collecting.
    assert.deepEqual(errors, []);
  });
});

test('a folder in the place of the vault is told of, and the window starts', async (t) => {
  // A folder of that name exists but cannot be read as a file. The call throws if the name is
  // already taken, so nothing may have been stored there before.
  mkdirSync(join(desktop.userData, 'credentials.vault.json'));
  const { main, quit } = await launchAccepted(desktop);
  t.after(quit);
  await main.locator('#shell-root').getByText('有本机数据文件不见了').waitFor();
  // The notice must not hold up the start: the sign-in page is still reached.
  await main.getByText('欢迎使用汀帆同传').waitFor();
});

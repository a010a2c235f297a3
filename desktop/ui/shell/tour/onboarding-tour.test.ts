/*
 * Runs the tour in a real page against the workbench alone, with the shell taken out. The helper
 * seeds the stored state and wraps the page in small probes, so each test reads as a walk: press
 * Next, compare the step number, look at storage. The first test goes through all the steps and
 * the two refusals on the way; the second covers the ways a tour closes early. Both are ordered
 * scripts, in which each assertion depends on the view and focus that the lines before it left
 * behind.
 */
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import { addConnection, useOwnKeys } from '../../account/testing/settings-page.ts';
import { mountedShellTests } from '../testing/mounted-shell.ts';
import { ONBOARDING_STORAGE_KEY } from './onboarding-tour.ts';

const openWindow = mountedShellTests();

/**
 * Any non-blank `stored`, such as 'anything', counts as a tour that was opened before, so it is
 * not offered.
 */
async function openWorkbenchAlone(t: TestContext, stored = '') {
  const opened = await openWindow(t, {
    prepareHost: (real) => useOwnKeys(real).then(() => addConnection(real, 'qwen', { workspaceId: 'ws-demo' })),
    preparePage: (page) =>
      page.evaluate(
        (entry) => {
          document.getElementById('shell-root')!.remove();
          document.getElementById('legacy-workbench')!.hidden = false;
          localStorage.setItem(entry.key, entry.stored);
        },
        { key: ONBOARDING_STORAGE_KEY, stored },
      ),
  });
  const { page } = opened;
  return {
    ...opened,
    isOpen: () => page.isVisible('.onboarding-card'),
    storedState: () => page.evaluate((key) => localStorage.getItem(key), ONBOARDING_STORAGE_KEY),
    /** Returns the number of the step that shows afterwards. */
    async next(): Promise<number> {
      await page.click('#onboarding-next');
      return Number.parseInt((await page.textContent('#onboarding-progress'))!);
    },
  };
}

test('the tour is offered once, and waits for unsaved edits and for the save', async (t) => {
  const { page, next, isOpen, storedState } = await openWorkbenchAlone(t);
  assert.equal(await storedState(), 'seen');
  assert.equal(await page.isDisabled('#onboarding-previous'), true);
  assert.equal(await next(), 2);
  assert.equal(await next(), 3);

  await page.click('[data-settings-target=service]');
  await page.locator('#qwen-api-key').waitFor();
  await page.fill('#qwen-api-key', 'typed');
  // The prepare function of step 4 refuses while the typed key is unsaved, and a refusal leaves
  // the card on step 3.
  assert.equal(await next(), 3);
  assert.match((await page.textContent('#runtime-message'))!, /翻译服务有未保存的修改/);
  await page.fill('#qwen-api-key', '');

  // Step 7 comes twice because Next is refused there: step 8 cannot show while the page is still
  // in its setup view.
  for (const step of [4, 5, 6, 7, 7]) assert.equal(await next(), step);
  assert.match((await page.textContent('#runtime-message'))!, /请先点击“保存设置”/);
  await page.click('#save-button');
  // This is the hint for a target out of view. It shows that the card noticed the save button
  // disappear.
  await page.getByText('当前区域已切换').waitFor();
  assert.equal(await next(), 8);
  await page.getByRole('button', { name: '我知道了' }).click();
  assert.equal(await isOpen(), false);
  assert.equal(await storedState(), 'completed');
  // Each highlighted control must have lost its reference to the tour's description; only the card
  // keeps one.
  assert.equal(await page.locator('[aria-describedby~=onboarding-description]:not(.onboarding-card)').count(), 0);
});

test('Escape belongs to an open dialog first, and a session closes the tour', async (t) => {
  const { page, parts, isOpen, storedState } = await openWorkbenchAlone(t, 'anything');
  assert.equal(await isOpen(), false);
  // Gives the button a description of its own, to check below that closing puts it back unchanged.
  await page.locator('#onboarding-button').evaluate((button) => button.setAttribute('aria-describedby', 'app-name'));
  await page.click('#onboarding-button');
  assert.equal(await page.getAttribute(':focus', 'id'), 'onboarding-title');
  // `void` drops the promise, so that the evaluation does not wait for the dialog it has just
  // opened.
  await parts.evaluate(({ account }) => void account.openPasswordResetDialog());
  await page.keyboard.press('Escape');
  assert.equal(await isOpen(), true);
  await page.keyboard.press('Escape');
  assert.equal(await isOpen(), false);
  assert.equal(await page.getAttribute('#onboarding-button:focus', 'aria-describedby'), 'app-name');

  // Works only because Escape returned the focus to the button. Reopening replaces 'dismissed'
  // with 'seen'.
  await page.keyboard.press('Enter');
  assert.equal(await storedState(), 'seen');
  await parts.evaluate(({ state, workbench }) => (state.live.beginStart(), workbench.showStarting()));
  await page.locator('.onboarding-card').waitFor({ state: 'hidden' });
  assert.equal(await storedState(), 'dismissed');
  // A dispatched event skips Playwright's checks that the button can be clicked, so the tour's own
  // refusal is what gets tested.
  await page.dispatchEvent('#onboarding-button', 'click');
  assert.equal(await isOpen(), false);
});

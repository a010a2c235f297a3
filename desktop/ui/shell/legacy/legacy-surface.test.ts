/*
 * Checks how the shell and the older workbench share one page: the wording of the workbench's
 * dialogs, the way in and out of support mode, and the account area that a dialog borrows. Each
 * test opens its own window, then acts through the page like a seller or through `call`, which
 * reaches the shell's functions by name. Some tests hold back a host's answer to act while a save
 * is under way, so there the order of hold, press and answer is essential.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DEMO_LOGIN } from '../../../src/membership/testing/member.ts';
import { addConnection, useOwnKeys } from '../../account/testing/settings-page.ts';
import { SIGNED_OUT } from '../../state/testing/sample-membership.ts';
import { assertAccessible } from '../../testing/accessibility.ts';
import { mountedShellTests } from '../testing/mounted-shell.ts';

const openWindow = mountedShellTests();

test('the workbench’s dialogs use neutral words, except in support mode and in the member’s own texts', async (t) => {
  const { page, parts, call } = await openWindow(t);
  // Puts the same words into the text and the title of three elements. `read` joins the two, so an
  // expected value such as '接入信息 接入信息' shows that both were rewritten.
  const write = (text: string) =>
    parts.evaluate(({ elements }, written) => {
      const { membershipRegistrationMessage, membershipTicketMessages, membershipTicketDialogTitle } = elements;
      for (const element of [membershipRegistrationMessage, membershipTicketMessages, membershipTicketDialogTitle])
        Object.assign(element, { textContent: written, title: written });
    }, text);
  const read = (id: string) => page.locator(id).evaluate((line: HTMLElement) => `${line.textContent} ${line.title}`);

  await write('API Key');
  assert.equal(await read('#membership-registration-message'), '接入信息 接入信息');
  // The messages of a ticket are the member's own texts, so they keep the words as written.
  assert.equal(await read('#membership-ticket-messages'), 'API Key API Key');
  // A number, which is letters by chance.
  assert.equal(await read('#membership-ticket-dialog-title'), 'API Key API Key');
  // Written before support mode begins, so the next check shows that the original words come back
  // there, and the last one that they are replaced again afterwards.
  await write('千问');
  await call('enterSupportMode');
  assert.equal(await read('#membership-registration-message'), '千问 千问');
  await call('exitSupportMode');
  assert.equal(await read('#membership-registration-message'), '翻译服务 翻译服务');

  // An option without a value would hand its rewritten text to the code.
  const roots = page.locator('#shell-legacy-dialog-root, #simple-topup-root, #payment-secondary');
  assert.equal(await roots.locator('option:not([value])').count(), 0);
  // The dialogs must not remain inside the workbench, which is hidden outside support mode and
  // would hide them with it.
  assert.equal(await page.locator('#legacy-workbench dialog').count(), 0);
});

test('leaving support mode discards unsaved edits and a typed key', async (t) => {
  const { page, parts, call } = await openWindow(t, {
    // The saved workspace differs from the one typed later, so the test can tell a restored field
    // from one that kept its edit.
    prepareHost: (real) => useOwnKeys(real).then(() => addConnection(real, 'qwen', { workspaceId: 'ws-saved' })),
  });
  await call('enterSupportMode');
  assert.equal(await page.isVisible('#shell-root'), false);
  assert.equal(await page.isVisible('#legacy-workbench'), true);
  // Changes the fields without saving, so everything set here has to be gone after support mode is
  // left.
  await parts.evaluate(({ elements }) => {
    elements.language.value = 'ja';
    elements.qwenWorkspaceId.value = 'ws-typed';
    elements.qwenApiKey.value = 'secret';
    elements.publicChatApiKey.value = 'secret';
  });
  await page.getByRole('button', { name: '退出支持模式' }).click();
  // Leaving takes a while, so the fields are read only once the shell's main region is visible
  // again.
  await page.locator('#tf-main').waitFor();
  assert.equal(await page.isVisible('#legacy-workbench'), false);
  assert.equal(await page.inputValue('#language-select'), 'en');
  assert.equal(await page.inputValue('#qwen-workspace-id'), 'ws-saved');
  assert.equal(await page.inputValue('#qwen-api-key'), '');
  assert.equal(await page.inputValue('#public-chat-api-key'), '');
});

test('whoever leaves support mode right after a save takes nothing from it, and stays when it fails', async (t) => {
  const { page, host, parts, real, press, call } = await openWindow(t, {
    async prepareHost(seller) {
      // The consent is granted beforehand with the version of the text that the host reports, so
      // that the save below can turn the public chat on.
      await useOwnKeys(seller, { provider: 'qwen' });
      const { text_version } = await seller.ask('getSeparateConsents');
      await seller.ask('setSeparateConsent', { consent_type: 'vodivezi_channel', granted: true, text_version });
    },
  });
  await call('enterSupportMode');
  await parts.evaluate(({ workbench }) => workbench.showWorkspace('setup'));
  await parts.evaluate(({ elements }) => {
    elements.qwenWorkspaceId.value = 'ws-typed';
    elements.qwenApiKey.value = 'secret';
    elements.publicChatEnabled.checked = true;
  });
  const leave = page.getByRole('button', { name: '退出支持模式' });
  // The hold has to be in place before the button is pressed. It keeps the save unfinished while
  // the seller clicks to leave.
  const refused = host.hold('getSeparateConsents');
  await press('save-button');
  await leave.click();
  refused.reject(new Error('HTTP 500'));
  // The button is enabled again once the save has failed. The typed key must still be there,
  // because a failed save must not discard what was entered.
  await page.locator('#save-button:enabled').waitFor();
  assert.equal(await page.inputValue('#qwen-api-key'), 'secret');

  const answered = host.hold('getSeparateConsents');
  await press('save-button');
  await leave.click();
  // While the save runs and the seller waits to leave, cancelling is not possible, so the edits
  // cannot be thrown away halfway through.
  assert.equal(await page.isDisabled('#settings-cancel-button'), true);
  // Passes on the real host's answer, which lets the save finish and the window leave support
  // mode.
  answered.resolve(await real.ask('getSeparateConsents'));
  await page.locator('#tf-main').waitFor();
  // Asks the real host and not the page, since only the host shows that the edits were stored
  // before the workbench closed.
  const [connection] = (await real.ask('getApiConnections')).connections;
  assert.partialDeepStrictEqual(connection, {
    config: { workspaceId: 'ws-typed' },
    credentialStatus: { configured: true },
  });
  assert.equal((await real.ask('getBootstrap')).settings.publicChat.enabled, true);
});

test('the account dialog borrows the account area, shows no money, and gives it back', async (t) => {
  const { page, parts, call, changeAccount, savePictures } = await openWindow(t);
  await call('openConsumption');
  // With payments hidden, `openAccountArea` returns before it opens anything.
  assert.equal(await page.locator('dialog[open]').count(), 0);

  await call('openHelp');
  // The second request comes while the help is open and must change nothing: there is still one
  // dialog, under the name of the first.
  await call('openMoreAccount');
  const help = page.getByRole('dialog', { name: '联系客服' });
  assert.equal(await page.locator('dialog[open]').count(), 1);
  assert.equal(await page.getAttribute(':focus', 'aria-label'), '关闭');
  assert.equal(await help.locator('#membership-ticket-body').isVisible(), true);
  assert.equal(await help.locator('[data-money]:visible, #payment-back:visible').count(), 0);
  await savePictures('help-dialog');
  await assertAccessible(page);

  // In one task, so that the browser's event for the first dialog arrives when the second is open.
  await parts.evaluate(({ shell }) => {
    document.querySelector<HTMLElement>('dialog[open] header button')!.click();
    return shell.shellControl.openMoreAccount();
  });
  await page.getByRole('dialog', { name: '账号与服务' }).locator('#member-logout-button').waitFor();
  // The tickets were unfolded for the help view, and must be folded again in the account view.
  assert.equal(await page.isVisible('#membership-ticket-body'), false);
  await savePictures('account-dialog');

  // Signing out changes `shownAccountKey`, whereupon the frame closes all dialogs. The section
  // must then be back in its old place.
  await changeAccount(SIGNED_OUT);
  assert.equal(await page.locator('#membership-panel > #payment-secondary').count(), 1);
  await assert.rejects(call('openHelp'), /请先登录账号。/);
});

test('a seller who shares the window shows nobody the whole telephone number', async (t) => {
  const { page, call, savePictures } = await openWindow(t);
  // Completes the set-up, which would otherwise take the place of the home and settings screens.
  await call('setOnboarding', 3, true);
  await page.getByTitle('我的').click();
  await page.getByTitle('138****0000').waitFor();
  await savePictures('account-number');
  await call('openMoreAccount');
  await page.getByText('账号资料与注销').click();
  await page.locator('dd', { hasText: '138****0000' }).waitFor();
  await savePictures('account-number-dialog');
  // The markup also covers titles and other attributes. What an input currently holds is not part
  // of it, so those values are collected separately.
  const written = await page.evaluate(() => document.documentElement.outerHTML);
  const typed = await page.locator('input').evaluateAll((all: HTMLInputElement[]) => all.map(({ value }) => value));
  assert.doesNotMatch(`${written} ${typed.join()}`, new RegExp(DEMO_LOGIN.identifier));
});

test('a problem report is among the tickets, also when they were read before it was sent', async (t) => {
  const { page, call, has } = await openWindow(t);
  await call('openHelp');
  await has('#membership-ticket-summary', '暂无工单');
  // A cancel event that bubbles up from a control inside the dialog must not close it, as Escape
  // does further down.
  await page.locator('#membership-ticket-images').dispatchEvent('cancel');
  assert.equal(await page.locator('dialog[open]').count(), 1);
  await page.keyboard.press('Escape');
  assert.match(await call('sendReport'), /可在“联系客服”中查看处理进度/);
  // Closing the dialog folded its sections, so opening it again reads the tickets anew and finds
  // the report.
  await call('openHelp');
  await has('#membership-ticket-list', '问题报告');

  // What remains of 1920 x 1080 at 150 % and at 125 %: in mid-sale, the subtitles' frame lies on the dialog's end.
  for (const height of [633, 777]) {
    await page.setViewportSize({ width: 1264, height });
    const last = page.getByRole('button', { name: '查看工单' });
    // 2000 lies beyond the end, and the browser stops at the last possible position.
    await last.evaluate((it) => it.closest('.tf-dialog-content')!.scrollTo(0, 2000));
    const box = (await last.boundingBox())!;
    // At height 633 the button must end above 529, and at 777 above 673.
    assert.ok(box.y + box.height < height - 104, `${box.y + box.height} of ${height}`);
  }
});

test('the routing dialog gives the focus back also when another output has built the screen anew', async (t) => {
  const { page, call, snapshot, has } = await openWindow(t);
  const shell = page.locator('#shell-root');
  await has('#output-select option[value=default]');
  await call('setOnboarding', 3, true);
  await shell.getByRole('button', { name: '设置', exact: true }).click();
  await shell.getByRole('button', { name: '声音设备' }).click();
  const opener = shell.getByRole('button', { name: '检查声音接入' });
  // A handle stays with this very element, whereas the locator would find whichever button has
  // taken its place.
  const old = await opener.elementHandle();
  await opener.press('Enter');
  const { id } = (await snapshot()).output;
  await page.locator('.routing-output input:enabled:not(:checked)').last().click();
  // The output is one of the tracked fields, so choosing another changes the render key and the
  // screen is rebuilt behind the dialog. The old button leaves the page.
  await page.waitForFunction((button) => !button!.isConnected, old);
  assert.notEqual((await snapshot()).output.id, id);
  await page.keyboard.press('Escape');
  // The element that opened the dialog no longer exists, so the focus has to reach its successor,
  // which is recognised by the focus key.
  await page.waitForFunction(() => (document.activeElement as HTMLElement).dataset.focusKey === 'route-test');
});

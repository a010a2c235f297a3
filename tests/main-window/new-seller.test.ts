// A new seller's way through the account panels: in the real application, against the stand-in of the membership service.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { after, afterEach, test } from 'node:test';
import { savePictures } from '../../desktop/ui/testing/page-tests.ts';
import { startMembershipService } from '../../stand-ins/membership/server.ts';
import { DEMO_ACCOUNT, VERIFICATION_CODE } from '../../stand-ins/membership/state.ts';
import { startDesktop } from '../harness/desktop.ts';
import { launchAccepted } from '../harness/started-application.ts';

const PHONE = '13712345678';
/**
 * The form in which the panels show the number: the first three and the last four digits stay, the
 * four between are masked.
 */
const SHOWN_PHONE = '137****5678';

const desktop = await startDesktop({ after });
/**
 * Kept apart because the service is started twice with the same file. The second start has to find
 * the accounts that the first one wrote.
 */
const serviceOptions = { file: join(desktop.folder, 'service.json'), print() {} };
/**
 * Replaced when the service comes back, so the hooks and tests below read the variable anew and do
 * not keep the first object.
 */
let service = await startMembershipService(serviceOptions);
after(() => service.close());
/**
 * The address is handed over once, at launch. A service that is started later has to listen on the
 * same port to be found.
 */
const { main, pressDialogButton, takeProblems } = await launchAccepted(desktop, {
  environment: { MORVIK_MEMBERSHIP_URL: service.url },
});
afterEach(() => assert.deepEqual(takeProblems(), []));

/** Loads the page again, which also ends the countdown of the code buttons, and shows the membership panel. */
async function openPanels(): Promise<void> {
  await main.reload();
  // The shell offers support mode only after a sign-in, so the test swaps the two roots itself.
  await main.waitForSelector('#tf-main');
  // Both roots are in the page from the start, so it is enough to swap which one is hidden.
  await main.evaluate(() => {
    document.getElementById('shell-root')!.hidden = true;
    document.getElementById('legacy-workbench')!.hidden = false;
  });
  await main.click('#header-membership-button');
}

const shows = (selector: string, text: string) => main.locator(selector, { hasText: text }).waitFor();
const press = (name: string) => main.getByRole('button', { name, exact: true }).click();
/**
 * Reads the button once without waiting, so it suits a state that has already settled. Where the
 * state is still to come, untilStartAllowed is needed.
 */
const startAllowed = () => main.isEnabled('#start-button');
/**
 * Waits for the attached state only, as the start button need not be visible while a panel is
 * open.
 */
const untilStartAllowed = () => main.waitForSelector('#start-button:enabled', { state: 'attached' });

async function signIn(identifier: string, password: string): Promise<void> {
  await main.fill('#member-identifier', identifier);
  await main.fill('#member-password', password);
  await main.click('#member-login-button');
}

/**
 * Returns only after the page has reported the sign-out, so a caller may check the signed-out
 * state straight away.
 */
async function signOut(): Promise<void> {
  await main.click('#member-logout-button');
  await press('确定');
  await shows('#member-message', '已退出登录。');
}

/**
 * The three forms name their elements alike, so the prefix is enough: "membership-cancel" leads to
 * #membership-cancel-code-button, #membership-cancel-message and #membership-cancel-code. The code
 * is filled in only after the page says that it was sent.
 */
async function enterCode(form: string): Promise<void> {
  await main.click(`#${form}-code-button`);
  await shows(`#${form}-message`, '验证码已发送');
  await main.fill(`#${form}-code`, VERIFICATION_CODE);
}

// The tests of this file build on each other. The account that is registered here has its password
// reset, signs in after an outage and is cancelled further down.
test('a seller registers with a phone number, is signed in and may start', async () => {
  await openPanels();
  await savePictures(main, 'member-signed-out');
  await main.click('#member-register-button');
  await main.fill('#membership-registration-phone', PHONE);
  await enterCode('membership-registration');
  await main.fill('#membership-registration-password', 'first-password-1');
  // Opening the policy brings up a native dialog. pressDialogButton returns the dialog's text, so
  // one call both closes it and shows which document was named.
  await main.click('#registration-privacy-policy-open');
  assert.match(await pressDialogButton('取消'), /《隐私政策》/);
  await main.check('#registration-agreements-accepted');
  await savePictures(main, 'registration');
  await main.click('#membership-registration-submit');
  await shows('#membership-profile-summary', SHOWN_PHONE);
  // Registration alone signs the seller in; no separate login is made before the start button is
  // enabled.
  await untilStartAllowed();
  await signOut();
  assert.equal(await startAllowed(), false);
});

test('an account with open agreements may start only after it has agreed, also after a new start-up', async () => {
  await signIn(DEMO_ACCOUNT.phone, DEMO_ACCOUNT.password);
  await shows('dialog[open]', '协议更新提示');
  // The sign-in has succeeded by now, yet starting stays barred until the agreements are accepted.
  assert.equal(await startAllowed(), false);
  await press('同意');
  await untilStartAllowed();
  // The reload makes the page start anew with the member still signed in. The start button has to
  // become enabled again without a second consent.
  await openPanels();
  await untilStartAllowed();
});

test('a ticket is written with pictures, answered and closed', async () => {
  await main.click('#membership-ticket-details summary');
  await main.fill('#membership-ticket-body', '开播十分钟后译音中断了一次，字幕还在继续显示，请帮忙看看原因。');
  const picture = { name: 'screen.png', mimeType: 'image/png', buffer: await main.screenshot() };
  // The same picture is handed over twice, and both copies have to arrive as attachments of their
  // own.
  await main.setInputFiles('#membership-ticket-images', [picture, picture]);
  await main.click('#membership-ticket-create');
  await shows('.ticket-row', '处理中');
  await savePictures(main, 'tickets');
  const { view } = service.state.tickets[0]!;
  // Support's answer is written straight into the service's state. It has to be there before the
  // ticket is opened in the next step.
  view.messages.push({ author: 'support', body: '已收到，请问当时使用的是哪个输出设备？', at: view.created_at });

  await main.click('.ticket-row button');
  // An image element exists before its data does, and its naturalWidth stays 0 if loading fails.
  // Counting widths above 0 therefore shows that both pictures were really delivered.
  await main.waitForFunction(() => {
    const pictures = document.querySelectorAll<HTMLImageElement>('#membership-ticket-attachments img');
    return Array.from(pictures).filter((picture) => picture.naturalWidth > 0).length === 2;
  });
  await savePictures(main, 'ticket-open');
  await main.fill('#membership-ticket-reply', '用的是虚拟声卡，重新开始之后就恢复了。');
  await main.click('#membership-ticket-reply-submit');
  await shows('#membership-ticket-messages', '重新开始之后就恢复了');
  await main.click('#membership-ticket-close');
  await press('确定');
  await shows('#membership-ticket-dialog-status', '已关闭');
  await savePictures(main, 'ticket-closed');
  // Closes the ticket's dialog, so that the row in the list behind it can be checked for the new
  // status too.
  await main.keyboard.press('Escape');
  await shows('.ticket-row', '已关闭');
  // This is the object that was taken from the service before the ticket was closed, so the check
  // relies on the service changing it in place.
  assert.equal(view.status, 'CLOSED');
  await signOut();
});

// Needs a signed-out page, which the ticket test leaves, and the account from the registration
// test.
test('a forgotten password is reset', async () => {
  await main.click('#member-forgot-password-button');
  await main.fill('#membership-password-reset-target', PHONE);
  await enterCode('membership-password-reset');
  await main.fill('#membership-password-reset-new-password', 'second-password-2');
  await savePictures(main, 'password-reset');
  await main.click('#membership-password-reset-submit');
  await shows('#member-message', '密码已重置');
  // The old password has to be refused after the reset. The new one is proved by the next test,
  // which signs in with it.
  await signIn(PHONE, 'first-password-1');
  await shows('#member-message', '账号或密码不正确');
});

test('a sign-in says that the service is away, and works when it is back', async () => {
  await service.close();
  await signIn(PHONE, 'second-password-2');
  await shows('#member-message', '暂时无法连接会员服务，账号密码尚未验证。');
  // The port is read from the old address, since the application still calls that one. The file
  // brings back the account together with its new password.
  service = await startMembershipService({ ...serviceOptions, port: Number(new URL(service.url).port) });
  // Only the button is pressed, so the failed attempt must have left the identifier and the
  // password in their fields.
  await main.click('#member-login-button');
  await untilStartAllowed();
});

test('the account is cancelled', async () => {
  // The reload also ends the countdown on the code buttons, so the cancellation form can ask for a
  // code.
  await openPanels();
  await main.click('#membership-profile-details summary');
  await shows('#membership-profile-phone', SHOWN_PHONE);
  await enterCode('membership-cancel');
  await main.fill('#membership-cancel-password', 'second-password-2');
  await main.check('#membership-cancel-confirmed');
  await main.click('#membership-notification-details summary');
  // Waits for the box to be ticked, not merely to exist.
  await main.waitForSelector('#membership-expiry-sms-enabled:checked');
  await savePictures(main, 'cancellation');
  await main.click('#membership-cancel-submit');
  await shows('#member-message', '账号已注销。');
  // The service keeps a cancelled account and marks it. If the account were gone, find would give
  // undefined and the check would fail.
  assert.equal(service.state.accounts.find(({ phone }) => phone === PHONE)?.cancelled, true);
});

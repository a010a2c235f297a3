/*
 * Drives the member page in a window, from tickets and reminders to the cancellation of the
 * account, while a scripted host answers its requests. Each test opens the page through
 * openMemberPage or a helper built on it, acts as a member would, and then compares the messages
 * shown with the calls that reached the host. host.answer changes an answer halfway through a
 * test. host.hold keeps a request pending until the test settles it, which is how late answers,
 * closed dialogs and changes of account are made to overlap.
 */
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import { ERROR_MESSAGES } from '../../../src/shared/membership/membership-errors.ts';
import type { Ticket } from '../../../src/shared/membership/membership-types.ts';
import { signedIn, SIGNED_OUT } from '../../state/testing/sample-membership.ts';
import type { Answers } from '../../testing/scripted-host.ts';
import { MASKED_PHONE, memberPageTests, PHONE, refuse } from '../testing/member-page-tests.ts';

const openMemberPage = memberPageTests(import.meta);

const BODY = '开播十分钟后译音中断了一次。';
const ATTACHMENT = { id: 'image-1' };
/**
 * Two of the three allowed pictures are taken, so one more fits and two do not.
 */
const TICKET: Ticket = {
  id: 'ticket-1',
  ticketNo: 'T001',
  category: 'SERVICE',
  status: 'OPEN',
  createdAt: '2026-03-05T12:00:00Z',
  messages: [{ author: 'member', body: BODY, at: '2026-03-05T12:00:00Z' }],
  attachments: [ATTACHMENT, { ...ATTACHMENT, id: 'image-2' }],
};
/**
 * The content is only zeros, which is enough because the upload code looks at the type and the
 * size and not at the picture itself.
 */
const file = (mimeType = 'image/png', size = 8) => ({ name: 'picture', mimeType, buffer: Buffer.alloc(size) });

/**
 * Opens the page with its ticket section unfolded. The given answers are spread last, so a test
 * can replace any of the defaults.
 */
async function openTickets(t: TestContext, answers: Answers = {}) {
  const tested = await openMemberPage(t, {
    listMembershipTickets: () => [TICKET],
    createMembershipTicket: () => TICKET,
    getMembershipTicket: () => TICKET,
    uploadMembershipTicketAttachment: () => ATTACHMENT,
    getMembershipTicketAttachment: () => ({ mediaType: 'image/png', bytes: new Uint8Array(8) }),
    ...answers,
  });
  await tested.page.click('#membership-ticket-details summary');
  return tested;
}

/**
 * Each row holds a name, the text, the pictures, the expected message, and how many tickets and
 * uploads reach the host. In the third row the first picture goes up, the GIF ends the loop and
 * the last is not tried, hence 1/3 and one upload. An oversized picture is refused before its
 * upload, but after the ticket was created.
 */
const submissions = [
  ['a short text', '太短', [], '请填写 10～2000 个字', 0, 0],
  ['four pictures', BODY, [file(), file(), file(), file()], '每个工单最多上传 3 张图片。', 0, 0],
  [
    'a second picture of another type',
    BODY,
    [file(), file('image/gif'), file()],
    '工单已提交；已上传 1/3 张图片，其余图片失败：图片无效',
    1,
    1,
  ],
  [
    'a picture over 5 MB',
    BODY,
    [file('image/png', 5 * 2 ** 20 + 1)],
    '工单已提交；已上传 0/1 张图片，其余图片失败：图片无效',
    1,
    0,
  ],
] as const;
for (const [what, body, files, text, tickets, uploads] of submissions)
  test(`a new ticket with ${what}`, async (t) => {
    const { page, host, shows } = await openTickets(t);
    await page.fill('#membership-ticket-body', body);
    await page.setInputFiles('#membership-ticket-images', files);
    const chosenNames = () => page.getAttribute('#membership-ticket-form .ticket-chooser', 'data-chosen');
    // Without pictures the attribute is absent and reads as null, so the empty join is turned into
    // null as well.
    const names = files.map(({ name }) => name).join('、') || null;
    assert.equal(await chosenNames(), names);
    await page.click('#membership-ticket-create');
    await shows('#membership-ticket-message', text);
    assert.equal(host.calls('createMembershipTicket').length, tickets);
    assert.equal(host.calls('uploadMembershipTicketAttachment').length, uploads);
    // A refused ticket keeps its text and pictures for another try. A created one clears both even
    // if pictures failed, since submitting them again would make a second ticket.
    assert.equal(await page.inputValue('#membership-ticket-body'), tickets ? '' : body);
    assert.equal(await chosenNames(), tickets ? null : names);
  });

test('while its pictures are under way, a new ticket is said to have arrived', async (t) => {
  const { page, host, shows } = await openTickets(t);
  // Held before the click, so that the message shown between the creation and the end of the
  // upload stays long enough to be seen.
  const upload = host.hold('uploadMembershipTicketAttachment');
  await page.fill('#membership-ticket-body', BODY);
  await page.setInputFiles('#membership-ticket-images', [file()]);
  await page.click('#membership-ticket-create');
  await shows('#membership-ticket-message', `工单 ${TICKET.ticketNo} 已提交，正在上传图片…`);
  upload.resolve(ATTACHMENT);
  await shows('#membership-ticket-message', '客服的回复会显示在工单里');
});

test('the next account gets neither the uploads nor the list of the former one', async (t) => {
  const { page, host, announce, settled } = await openTickets(t);
  const upload = host.hold('uploadMembershipTicketAttachment');
  await page.fill('#membership-ticket-body', BODY);
  await page.setInputFiles('#membership-ticket-images', [file(), file()]);
  // The second click of the pair must not create a second ticket, which the call count below
  // checks.
  await page.dblclick('#membership-ticket-create');
  // The account changes while the first of two pictures is under way, so the second has not been
  // sent yet.
  await host.untilCalled('uploadMembershipTicketAttachment');
  const list = host.hold('listMembershipTickets');
  await page.click('#membership-ticket-refresh');
  await announce('logged-in', signedIn('second'));
  // Both answers belong to the former account and arrive only after the next one has signed in.
  upload.resolve(ATTACHMENT);
  list.resolve([TICKET]);
  // Attached is enough here, because the button need not be visible after the change of account.
  await page.waitForSelector('#membership-ticket-create:enabled', { state: 'attached' });
  await settled();
  assert.equal(host.calls('createMembershipTicket').length, 1);
  // The one upload is the picture sent before the change. The loop checks the account again before
  // each picture and stops at the second.
  assert.equal(host.calls('uploadMembershipTicketAttachment').length, 1);
  assert.equal(await page.textContent('#membership-ticket-list'), '');
  assert.equal(await page.textContent('#membership-ticket-message'), '');
});

test('an open ticket keeps a reply that failed, counts its pictures, and releases them at the end', async (t) => {
  const { page, host, announce, shows } = await openTickets(t, { replyMembershipTicket: refuse('HTTP 500') });
  async function press(button: string, text: string): Promise<void> {
    await page.click(`#membership-ticket-${button}`);
    await shows('#membership-ticket-dialog-message', text);
  }
  await page.click('.ticket-row button');
  // The address of the second picture is kept, to check at the end that it was released.
  const address = await page.locator('#membership-ticket-attachments img').nth(1).getAttribute('src');
  await page.fill('#membership-ticket-reply', BODY);
  await press('reply-submit', '工单回复失败。');
  assert.equal(await page.inputValue('#membership-ticket-reply'), BODY);

  // Two attached and two chosen make four, over the limit of three, so nothing is uploaded.
  await page.setInputFiles('#membership-ticket-attachment-input', [file(), file()]);
  await press('attachment-upload', '每个工单最多上传 3 张图片。');
  // The upload succeeds and only the reading of the ticket afterwards fails, so the message must
  // say that the pictures were dealt with.
  host.answer({ getMembershipTicket: refuse(ERROR_MESSAGES.MEMBERSHIP_UNREACHABLE) });
  await page.setInputFiles('#membership-ticket-attachment-input', [file()]);
  await press('attachment-upload', '图片已处理，但工单详情刷新失败。');
  // Now the upload fails while the ticket still cannot be read. The failed upload is the one to be
  // reported.
  host.answer({ uploadMembershipTicketAttachment: refuse('HTTP 500') });
  await page.setInputFiles('#membership-ticket-attachment-input', [file()]);
  await press('attachment-upload', '已上传 0/1 张图片，其余图片失败：请稍后重试');

  // The replacement records addresses in an array inside the page, and the handle lets the test
  // read it after sign-out. The failed reloads did not redraw the pictures, so the address is
  // still in use here.
  const released = await page.evaluateHandle(() => {
    const addresses: string[] = [];
    URL.revokeObjectURL = (url) => void addresses.push(url);
    return addresses;
  });
  await announce('logged-out', SIGNED_OUT);
  assert.equal(await page.locator('dialog[open]').count(), 0);
  assert.ok((await released.jsonValue()).includes(address!));
});

test('a reply that was typed outlives a stray Escape and a lost request, and one that was sent does not come back', async (t) => {
  const { page, host } = await openTickets(t);
  // The field is disabled until a ticket is drawn, so asking for the enabled one also waits for
  // the ticket.
  const reply = page.locator('#membership-ticket-reply:enabled');
  const reopen = async () => {
    await page.keyboard.press('Escape');
    await page.click('.ticket-row button');
    // Closing empties the status, so this text can only come from the ticket that was loaded
    // again.
    await page.locator('#membership-ticket-dialog-status', { hasText: '处理中' }).waitFor();
  };
  await page.click('.ticket-row button');
  await reply.fill(BODY);
  await reopen();
  assert.equal(await reply.inputValue(), BODY);
  // The first round loses the request and the second lets it arrive. The index gives the number of
  // calls to wait for: 1, then 2.
  for (const [number, arrives] of [false, true].entries()) {
    const sent = host.hold('replyMembershipTicket');
    await page.click('#membership-ticket-reply-submit');
    await host.untilCalled('replyMembershipTicket', number + 1);
    await reopen();
    // In both rounds the answer comes after the dialog was closed and opened again, so the action
    // that sent the reply no longer owns the dialog.
    if (arrives) sent.resolve(TICKET);
    else sent.reject(new Error('HTTP 500'));
    assert.equal(await reply.inputValue(), arrives ? '' : BODY);
    // Opening once more shows that the stored draft agrees with the field: kept after the loss,
    // gone after the arrival.
    await reopen();
    assert.equal(await reply.inputValue(), arrives ? '' : BODY);
  }
});

test('a closed ticket offers no choice of pictures', async (t) => {
  const { page, host } = await openTickets(t);
  const choose = page.locator('#membership-ticket-dialog').getByText('选择图片');
  await page.click('.ticket-row button');
  // Seeing the choice on an open ticket first proves that the locator finds it, so its absence
  // later means something.
  await choose.waitFor();
  await page.keyboard.press('Escape');
  host.answer({ getMembershipTicket: () => ({ ...TICKET, status: 'CLOSED' }) });
  await page.click('.ticket-row button');
  // isVisible does not wait, so the closed status must be on display before it is asked.
  await page.locator('#membership-ticket-dialog-status', { hasText: '已关闭' }).waitFor();
  assert.equal(await choose.isVisible(), false);
});

test('reminders cannot be saved before they were read', async (t) => {
  const { page, host, shows } = await openMemberPage(t, {
    getMembershipNotificationPreferences: refuse('HTTP 500'),
    updateMembershipNotificationPreferences: () => ({ expirySmsEnabled: true, expiryEmailEnabled: true }),
  });
  await page.click('#membership-notification-details summary');
  await shows('#membership-notification-message', '提醒设置读取失败。');
  assert.equal(await page.isEnabled('#membership-notification-save'), false);

  host.answer({ getMembershipNotificationPreferences: () => ({ expirySmsEnabled: true, expiryEmailEnabled: false }) });
  // Two clicks close the section and open it again, which reads the preferences a second time.
  await page.dblclick('#membership-notification-details summary');
  await page.check('#membership-expiry-email-enabled');
  // The warning comes with the tick, before anything is saved, and the save below is still
  // accepted.
  await shows('#membership-notification-message', '还没有绑定邮箱');
  await page.click('#membership-notification-save');
  await shows('#membership-notification-message', '提醒设置已保存。');
  const saved = host.calls('updateMembershipNotificationPreferences');
  assert.deepEqual(saved, [[{ expirySmsEnabled: true, expiryEmailEnabled: true }]]);
});

/**
 * Leaves the page with the cancellation form filled in and a code requested for the first account.
 */
async function openCancellation(t: TestContext) {
  const tested = await openMemberPage(t);
  const { page, shows } = tested;
  async function press(button: string, text: string): Promise<void> {
    await page.click(`#membership-cancel-${button}`);
    await shows('#membership-cancel-message', text);
  }
  async function fillIn(): Promise<void> {
    await page.click('#membership-profile-details summary');
    await shows('#membership-profile-phone', MASKED_PHONE);
    await page.fill('#membership-cancel-password', 'secret123');
    await page.fill('#membership-cancel-code', '246810');
    await page.check('#membership-cancel-confirmed');
  }
  await fillIn();
  await press('code-button', `验证码已发送至 ${MASKED_PHONE}`);
  // The page shows the number masked, but the request must carry it in full.
  assert.equal(tested.host.calls('requestMembershipVerification')[0]?.[0].target, PHONE);
  return { ...tested, press, fillIn };
}

test("a cancellation is refused with another account's code, and during a session", async (t) => {
  const { page, window, announce, press, fillIn } = await openCancellation(t);
  await announce('logged-in', signedIn('second'));
  assert.equal(await page.inputValue('#membership-cancel-password'), '');
  // Everything is filled in again but no new code is requested, so the only code belongs to the
  // former account.
  await fillIn();
  await press('submit', '旧验证码不能继续使用');
  // Starts the session in the page's state directly. Both asking for a code and submitting must
  // then be refused, each with its own message.
  await window.evaluate(({ state }) => state.live.beginStart());
  await press('code-button', '请先停止翻译，再申请账号注销。');
  await press('submit', '请先停止翻译，再注销账号。');
});

test('a member whose number the service writes with spaces sees it masked, and gets the code all the same', async (t) => {
  const profile = { accountId: 'account-1', phone: '138 0000 0000', email: null, emailVerified: false };
  const { page, host, shows } = await openMemberPage(t, { getMembershipProfile: () => profile });
  await page.click('#membership-profile-details summary');
  await shows('#membership-profile-phone', '138 **** 0000');
  await page.click('#membership-cancel-code-button');
  await shows('#membership-cancel-message', '验证码已发送至');
  // The spaces stay in the masked number on display, but not in the number the code is sent to.
  assert.equal(host.calls('requestMembershipVerification')[0]?.[0].target, PHONE);
});

test('a cancellation that must wait tells its date', async (t) => {
  const { page, host, press } = await openCancellation(t);
  // A time without an offset counts as local time, so the expected day does not depend on the time
  // zone of the machine.
  const dates = { requestedAt: '', completionDueAt: '2026-03-20T12:00:00' };
  const cancellation = { cancelled: false, status: 'SUBMITTED', principalRefundOptional: true, ...dates } as const;
  host.answer({ cancelMembershipAccount: () => ({ ...signedIn(), cancellation }) });
  await press('submit', '2026 年 3 月 20 日');
  assert.equal(await page.inputValue('#membership-cancel-password'), '');
});

test('a completed cancellation is told, although its event has signed the window out before', async (t) => {
  const { page, host, window, announce, shows } = await openCancellation(t);
  // The reply is held so that the sign-out event overtakes it. The message must then appear on a
  // page that is already signed out.
  const reply = host.hold('cancelMembershipAccount');
  await page.click('#membership-cancel-submit');
  await announce('account-cancelled', SIGNED_OUT);
  reply.resolve({ ...SIGNED_OUT, cancellation: { cancelled: true } });
  await shows('#member-message.warning', '账号已注销。');
  // The event and the reply both tell of the same cancellation, yet the call is made once.
  assert.equal(await window.evaluate(({ callsOf }) => callsOf('invalidatePreflight').length), 1);
});

/*
 * Drives the chat side of the workbench in a page, with a host whose calls a test can answer, hold
 * open, reject or count. The feed tests start from `openChat`, which brings the window to a
 * running sale with the chat enabled; the settings and readiness tests open the window themselves.
 * Chat events then reach the panels either directly in batches or through the host's event
 * channel. A call has to be held before the click that makes it, so that the window can be
 * observed while the answer is pending.
 */
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import { PRIVACY_VERSION } from '../../../src/shared/host/agreements.ts';
import type { PublicChatEvent } from '../../../src/shared/public-chat/public-chat-events.ts';
import { windowTests } from '../../startup/testing/window-tests.ts';
import { SIGNED_OUT } from '../../state/testing/sample-membership.ts';
import { assertAccessible } from '../../testing/accessibility.ts';
import {
  asked,
  chatEvent,
  CONNECTED,
  DELIVERED,
  previewFor,
  replied,
  translated,
  untranslated,
  comment,
} from './testing/sample-events.ts';

const openWindow = windowTests(import.meta);

/**
 * Changes a copy of the real settings and pushes it as the host would, so no form has to be filled
 * in. The `size` answer given here is the text that a later test expects in its preview request.
 */
async function openChat(t: TestContext) {
  const opened = await openWindow(t);
  const { page, host, parts, real } = opened;
  const { settings } = await real.ask('getBootstrap');
  const answers = { ...settings.publicChat.answers, order: '点击下方链接下单', size: '有 S、M、L 三个尺码' };
  await host.push('onSettingsChanged', { ...settings, publicChat: { ...settings.publicChat, enabled: true, answers } });
  await opened.showWorkbench();
  await parts.evaluate(({ workbench }) => {
    workbench.showWorkspace('anchor');
    workbench.setRuntimeState('running', '真实同传中');
  });
  // One evaluation applies the whole batch, so no click or timer of the page comes between two of
  // its events.
  const push = (...events: PublicChatEvent[]) =>
    parts.evaluate(({ panels }, all) => all.forEach((event) => panels.applyPublicChatEvent(event)), events);
  await host.push('onPublicChatEvent', chatEvent('status', {}));
  // The text is matched as a part of the card's text. The signs around the number keep it exact:
  // 第1问 does not match 第11问.
  const card = (hasText: string) => page.locator('#public-chat-feed .chat-card', { hasText });
  // Filling waits for a visible field, so the composer must be open before this is called; the
  // tests click its summary first.
  async function draft(question: string, text: string): Promise<void> {
    await card(question).click();
    await page.fill('#public-chat-reply-chinese', text);
  }
  return { ...opened, push, card, draft };
}

/**
 * Numbers run from `from` to `from + count - 1` and serve as message ids too: `questions(5, 28)`
 * asks 5 to 32.
 */
const questions = (from: number, count: number) =>
  Array.from({ length: count }, (_, index) => from + index).flatMap((n) => asked(`${n}`, `question ${n}`, `第${n}问`));

test('a reply under way cannot be sent again, and its end leaves the next question alone', async (t) => {
  const { page, host, push, draft, has } = await openChat(t);
  // Question 3 comes without its translation and its card takes the focus. `chatTextKey` prefers a
  // translation to the original, so the group's key goes from question3 to 第3问, and the focus has
  // to survive that change.
  await push(...questions(1, 2), comment('3', 'question 3'));
  await page.locator('.chat-card').first().focus();
  await push(translated('3', '第3问'));
  await has('.chat-card:focus', '第3问');
  await page.click('#public-chat-reply-composer summary');
  host.answer({ preparePublicChatReply: ({ messageId }) => previewFor(messageId) });

  // Both endings of a send must treat the other question alike, so the same steps run once with a
  // delivery and once with a failure.
  for (const [question, delivered] of [
    ['第1问', true],
    ['第2问', false],
  ] as const) {
    await draft(question, '有现货');
    await page.click('#public-chat-translate-reply');
    const sending = host.hold('sendPreparedPublicChatReply');
    await page.click('#public-chat-send-reply');
    // A status redraws the panel in the middle of the send. It must not enable the button again,
    // or a second click could post the reply twice.
    await push(chatEvent('status', {}));
    assert.equal(await page.isDisabled('#public-chat-send-reply'), true);
    // The seller moves on while the first reply is still pending. He may write, but not translate
    // until that send has ended.
    await draft('第3问', '正在写的回答');
    assert.equal(await page.isDisabled('#public-chat-translate-reply'), true);
    if (delivered) sending.resolve({ ...DELIVERED, previewId: 'preview', status: CONNECTED });
    else sending.reject(new Error('发送超时'));
    // The reads below do not wait, so this waits for the end of the send first. After it, the
    // draft, the selection and the empty preview must still be those of question 3.
    await has('#public-chat-translate-reply:enabled');
    await has('#runtime-message', delivered ? '确认送达' : '发送超时。软件不会自动重试');
    assert.equal(await page.inputValue('#public-chat-reply-chinese'), '正在写的回答');
    assert.equal(await page.textContent('#public-chat-selected-message'), 'Lan：第3问');
    assert.match(await page.innerText('#public-chat-reply-preview'), /^翻译结果会显示在这里/);
  }
  // One call for each of the two questions: the failed one was not repeated by itself.
  assert.equal(host.calls('sendPreparedPublicChatReply').length, 2);
});

test('only the text that was previewed and ticked is sent, and a failure needs a new preview', async (t) => {
  const { page, host, push, draft, has, savePictures } = await openChat(t);
  await savePictures('chat-empty');
  // The first item strains the layout: 45 tags of 11 characters make 495, the translation has 40
  // and the nickname 96. The second stays without a translation, and the third has a category that
  // fits a stored answer.
  await push(
    ...asked('long', '<img src=x>'.repeat(45), '很长的留言'.repeat(8), { nickname: 'a-very-long-name'.repeat(6) }),
    comment('odd', 'ukuran apa'),
    untranslated('odd', '本场公屏翻译额度已用完'),
    ...asked('a', 'what size should I get', '我该选什么尺码', { categoryId: 'size' }),
  );
  await page.click('#public-chat-reply-composer summary');
  await draft('尺码', '先写一句');
  // Holds the first preview until the text it was made for has been replaced by the stored size
  // answer. The late result then belongs to words no longer in the field, so it must be dropped
  // with a message.
  const late = host.hold('preparePublicChatReply');
  await page.click('#public-chat-translate-reply');
  assert.equal(await page.getByRole('button', { name: '如何下单' }).isDisabled(), true);
  await page.getByRole('button', { name: '规格尺码' }).click();
  late.resolve(previewFor('a', true));
  await has('#public-chat-reply-preview', '输入内容已经变化');

  await page.click('#public-chat-translate-reply');
  await page.check('#public-chat-safety-confirmation');
  // Index 1 is the second request; index 0 carried 先写一句, whose preview was dropped.
  assert.equal(host.calls('preparePublicChatReply')[1]?.[0].chineseText, '有 S、M、L 三个尺码');
  // A single typed character makes the preview stale although the box had been ticked. The next
  // preview has to come with the box unticked, so a confirmation never passes from one text to
  // another.
  await page.locator('#public-chat-reply-chinese').pressSequentially('!');
  assert.equal(await page.isDisabled('#public-chat-send-reply'), true);
  await page.click('#public-chat-translate-reply');
  await has('#public-chat-safety-confirmation:enabled:not(:checked)');
  await page.check('#public-chat-safety-confirmation');
  await savePictures('chat-composer');
  await assertAccessible(page);

  // The rejection is in place before the click. The failure then arrives twice, from the call and
  // as a chat event, and the preview must end in the error state.
  host.hold('sendPreparedPublicChatReply').reject(new Error('发送超时'));
  await page.click('#public-chat-send-reply');
  await push(replied('a', 'manual', '发送超时'));
  await has('#public-chat-reply-preview[data-state=error]', '发送超时。软件不会自动重试');
  // The call names the preview and carries no text, so what is sent cannot differ from what was
  // previewed.
  assert.deepEqual(host.calls('sendPreparedPublicChatReply'), [
    [{ previewId: 'preview', confirmedSafetyReview: true }],
  ]);
  assert.equal(await page.isDisabled('#public-chat-send-reply'), true);
  // The long comment spelled out image tags; they must have stayed text, with no element made of
  // them.
  assert.equal(await page.locator('#public-chat-feed img').count(), 0);
  await page.click('#public-chat-cancel-reply');
  await page.click('#public-chat-reply-composer summary');
  await savePictures('chat-failures');
  await assertAccessible(page);
});

test('the pause button follows the host, and a refusal leaves it as it was', async (t) => {
  const { page, host, has } = await openChat(t);
  // Echoes the requested state in the status, which is where the window takes the button's new
  // label from.
  host.answer({ setPublicChatPaused: (paused) => ({ ...CONNECTED, paused }) });
  await page.click('#public-chat-pause');
  await has('#runtime-message.success', '公屏自动回复已暂停');
  assert.equal(await page.textContent('#public-chat-live-status'), '已连接 · 自动回复暂停');
  await page.getByRole('button', { name: '继续自动回复' }).click();
  await has('#runtime-message.success', '公屏自动回复已继续。');

  // The refused call asked for a pause, so the button must offer the pause again and be enabled.
  // The three calls are therefore true, false, true.
  host.hold('setPublicChatPaused').reject(new Error('当前没有运行中的公屏连接'));
  await page.click('#public-chat-pause');
  await has('#runtime-message.error');
  await has('#public-chat-pause:enabled', '暂停自动回复');
  assert.deepEqual(host.calls('setPublicChatPaused'), [[true], [false], [true]]);
  // The connection state still says connected here; `running: false` alone must disable the button
  // and hide the live status.
  await host.push('onPublicChatEvent', { ...chatEvent('status', {}), status: { ...CONNECTED, running: false } });
  await has('#public-chat-pause:disabled');
  assert.equal(await page.isVisible('#public-chat-live-status'), false);

  // `chatNotice` puts the restart advice after the error text, so the pattern looks for both in
  // one notice.
  const failed = { ...CONNECTED, running: false, connectionState: 'error', lastError: '没有密钥' } as const;
  await host.push('onPublicChatEvent', { ...chatEvent('startup-error', { error: '没有密钥' }), status: failed });
  await page.getByText(/^没有密钥。.*结束翻译并重新开始/).waitFor();
});

test('a question counts as answered aloud only while nobody writes its answer', async (t) => {
  const { page, parts, push, card } = await openChat(t);
  await push(...questions(1, 1));
  // Stands in for a finished sentence of the speech translation, under its own unit id.
  const saySentence = (unit: string) =>
    parts.evaluate(({ panels }, id) => panels.markSelectedQuestionAnswered('qwen', id, null, null), unit);
  const spokenCount = () => page.textContent('#public-chat-spoken-count');
  await card('第1问').click();
  await page.click('#public-chat-reply-composer summary');
  await saySentence('before the first letter');
  await page.fill('#public-chat-reply-chinese', '今天 79 元');
  // Takes the focus out of the field but leaves the draft. The count is read after both sentences:
  // neither the one said over an open, empty composer nor the one after the draft was left may
  // count.
  await page.focus('#public-chat-feed .chat-card');
  await saySentence('after it');
  assert.equal(await page.inputValue('#public-chat-reply-chinese'), '今天 79 元');
  assert.equal(await spokenCount(), '0');
  await card('第1问').click();
  await saySentence('the answer');
  assert.equal(await spokenCount(), '1');

  await push(...questions(2, 1));
  await card('第2问').click();
  await page.fill('#public-chat-reply-chinese', '今天 79 元');
  // The automatic reply comes while a draft is being written. Once the field is emptied and left,
  // the next sentence must find the question answered and end with nothing selected.
  await push(replied('2', 'automatic'));
  await page.fill('#public-chat-reply-chinese', '');
  await page.locator('#public-chat-reply-chinese').blur();
  await saySentence('after the automatic reply');
  assert.match((await page.textContent('#public-chat-selected-message'))!, /^未选择/);
});

test('a question that arrives while the seller aims at another one waits until after the click', async (t) => {
  const { page, push, card } = await openChat(t);
  await push(...questions(1, 3));
  // Moving onto the card starts the aim, so question 4 waits in `late`. Pressing the bare mouse
  // buttons keeps the pointer where it is; a locator's click would look for the card again and
  // hide a shift.
  await card('第2问').hover();
  await push(...questions(4, 1));
  await page.mouse.down();
  await page.mouse.up();
  assert.equal(await page.textContent('#public-chat-selected-message'), 'Lan：第2问');
  // The held draw is not lost: it runs when the aim has lasted `AIM_MS`.
  await card('第4问').waitFor();

  // A crowd, for longer than the cards can stand still.
  const first = page.locator('#public-chat-feed .chat-card').first();
  await first.hover();
  // With a comment and a translation for each question, 28 questions make 56 changes. The 31st
  // exceeds `MOST_LATE` and draws them all; the other 25 wait. Question 33 brings them to 27, so
  // nothing moves before the click.
  await push(...questions(5, 28));
  // Read after the crowd, since the card under the pointer may have been replaced by then.
  const [aimedAt] = (await first.innerText()).match(/\d+/)!;
  await push(...questions(33, 1));
  await page.mouse.down();
  await page.mouse.up();
  assert.equal(await page.textContent('#public-chat-selected-message'), `Lan：第${aimedAt}问`);
});

test('new comments leave the card being read in place, and are counted only in the waiting view', async (t) => {
  const { page, push, card, has, parts, host, savePictures } = await openChat(t);
  // Question 18 is answered by hand, which leaves 17 waiting and gives the no-reply detail its one
  // entry.
  await push(...questions(1, 18), replied('18', 'manual'));
  await page.$eval('#public-chat-feed', (feed) => void (feed.scrollTop = 300));
  const read = card('第13问');
  await read.focus();
  const before = await read.boundingBox();
  // These four are the only ones counted as unseen. Question 23 comes during the spoken view and
  // 24 behind the open detail, where `addNewComment` draws in place without counting, so the
  // button still says 4 at the end.
  await push(...questions(19, 4));
  assert.deepEqual(await read.boundingBox(), before);
  assert.equal(await read.evaluate((element) => element === document.activeElement), true);
  await savePictures('chat-unseen');

  await page.click('[data-public-chat-view=spoken]');
  await push(...questions(23, 1));
  assert.equal(await page.isVisible('#public-chat-new-items'), false);
  await page.click('[data-public-chat-view=waiting]');
  await page.click('#public-chat-no-reply-detail-button');
  await push(...questions(24, 1));
  // The arrival of question 24 redraws the open detail too, and that must not take the focus from
  // its back button.
  await has('#public-chat-detail-back:focus');
  assert.equal(await page.textContent('#public-chat-detail-count'), '1 条');
  await savePictures('chat-no-reply');
  await assertAccessible(page);
  await page.click('#public-chat-detail-back');
  // The place has now survived a change of view and the covering detail, two separate ways back.
  assert.deepEqual(await read.boundingBox(), before);
  assert.equal(await page.innerText('#public-chat-new-items'), '新增 4 个待回复问题｜查看最新');

  // Enter selects the focused card. Answering it aloud moves it to the spoken view and takes the
  // list back to its top.
  await read.press('Enter');
  await parts.evaluate(({ panels }) => panels.markSelectedQuestionAnswered('qwen', 'unit-1', null, null));
  assert.equal(await page.$eval('#public-chat-feed', (feed) => feed.scrollTop), 0);
  assert.equal(await page.textContent('#public-chat-spoken-count'), '1');
  assert.equal((await host.untilCalled('recordEvent'))[0], 'public_chat.presenter_response_observed');
  await parts.evaluate(({ panels }) => panels.clearChatFeed('stop'));
  await has('#public-chat-feed', '目前没有待回复问题');
  assert.equal(await page.textContent('#public-chat-waiting-count'), '0');
});

test('the settings save, check and remove the credentials, and a status does not free a busy button', async (t) => {
  const { page, host, real, has, parts, showWorkbench, savePictures } = await openWindow(t);
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  await showWorkbench();
  await parts.evaluate(({ workbench }) => workbench.showWorkspace('setup'));
  await press('公屏');
  await savePictures('chat-settings-off');
  await page.check('#public-chat-enabled');
  await page.getByText('连接公屏').click();
  // Without the consent, the check opens a dialog. Leaving it with Escape must neither start the
  // check nor change the text beside it.
  await press('开播前检查公屏');
  await has('dialog[open]');
  await page.keyboard.press('Escape');
  await has('#public-chat-preflight-result', '检查文字翻译与服务授权，不会公开发送评论。');
  assert.equal(await page.textContent('#public-chat-live-status'), '未启用');

  // With the consent recorded, the later check gets as far as `probePublicChat`, where a rejection
  // awaits it.
  await real.ask('setSeparateConsent', {
    consent_type: 'vodivezi_channel',
    granted: true,
    text_version: PRIVACY_VERSION,
  });
  await page.fill('#public-chat-api-key', 'relay-key');
  // A zero-width space, easily copied along with a cookie, sits after the first value. The saved
  // cookie must come without it.
  await page.fill('#public-chat-session-cookie', 'sessionid=1\u200b; tt-target-idc=sg');
  const saving = host.hold('saveCredentials');
  await press('加密保存公屏凭证');
  // A status arrives while the save is pending and redraws the buttons; the busy one has to stay
  // disabled until the save ends.
  await host.push('onPublicChatEvent', { ...chatEvent('status', {}), status: { ...CONNECTED, running: false } });
  assert.equal(await page.isDisabled('#public-chat-save-credentials'), true);
  saving.resolve({ configured: true } as never);
  await has('#public-chat-credential-status', '已保存');
  const typed = { apiKey: 'relay-key', sessionCookie: 'sessionid=1; tt-target-idc=sg' };
  assert.deepEqual(host.calls('saveCredentials'), [['vodivezi', typed]]);
  // Saved credentials do not stay readable in the form.
  assert.equal(await page.inputValue('#public-chat-api-key'), '');
  assert.equal(await page.inputValue('#public-chat-session-cookie'), '');

  host.hold('probePublicChat').reject(new Error('公屏服务没有响应'));
  await press('开播前检查公屏');
  await has('#public-chat-preflight-result[data-state=error]', '公屏服务没有响应');
  assert.equal(await page.getByText('安全限速').isVisible(), false);
  await savePictures('chat-settings');
  await page.getByText('配置自动直发').click();
  await savePictures('chat-answers');
  await assertAccessible(page);

  await press('删除本机凭证');
  await press('确定');
  await has('#settings-message', '本机公屏连接凭证已删除。');
  // Disabled because nothing is left to remove, not because the removal is still running; hence
  // the check for `aria-busy`.
  await has('#public-chat-remove-credentials:disabled:not([aria-busy])');
  // Once a start has begun, the whole chat configuration is locked.
  await parts.evaluate(({ state, workbench }) => {
    state.live.beginStart();
    workbench.showStarting();
  });
  assert.equal(await page.locator('#public-chat-config-panel :enabled').count(), 0);
});

test('“保存设置” also saves typed chat keys, and the card names what is still missing until it is there', async (t) => {
  const { page, host, real, has, press, showWorkbench, savePictures } = await openWindow(t);
  const pressButton = (name: string) => page.getByRole('button', { name, exact: true }).click();
  // Passes on the status that the real host reports, so the card shows what is actually stored and
  // not a sample.
  async function hearOfSetup(): Promise<void> {
    await real.ask('getPublicChatConfiguration');
    const status = await real.ask('getPublicChatStatus');
    await host.push('onPublicChatEvent', { ...chatEvent('status', {}), status });
  }
  await real.ask('setSeparateConsent', {
    consent_type: 'vodivezi_channel',
    granted: true,
    text_version: PRIVACY_VERSION,
  });
  await showWorkbench();
  await pressButton('设置');
  await pressButton('公屏');
  await page.check('#public-chat-enabled');
  await page.fill('#public-chat-channel', 'shop.one');
  await page.getByText('连接公屏').click();
  await page.fill('#public-chat-api-key', 'relay-key');
  // A key without its cookie is refused, and the window stays in the settings. The second attempt
  // saves both and leads to the anchor view.
  await pressButton('保存设置');
  await has('#settings-message.error', '请填写一行有效的 TikTok 登录 Cookie');
  await page.fill('#public-chat-session-cookie', 'sessionid=1; tt-target-idc=sg');
  await pressButton('保存设置');
  await has('body[data-workspace-view=anchor]');
  assert.equal((await real.ask('getCredentialStatuses')).vodivezi.configured, true);

  await hearOfSetup();
  // The missing key is named, yet the title still says that translation can start: an incomplete
  // chat does not block it.
  await has('#readiness-summary.needs-setup', '请先加密保存千问 API Key');
  assert.match(await page.innerText('#readiness-title'), /^可以开始翻译/);
  await savePictures('chat-card-without-key');
  await press('readiness-action');
  await has('body[data-workspace-view=setup][data-settings-section=service]');
  // Saved past the form, so the window learns of the key from the status pushed next.
  await real.ask('saveCredentials', 'qwen', { apiKey: 'qwen-key' });
  await hearOfSetup();
  await has('#readiness-summary.configured', '可以开始');
});

test('a check that fails says why, also to a seller who is signed out', async (t) => {
  const { host, has, press, showWorkbench, savePictures } = await openWindow(t);
  await showWorkbench();
  // Both ways of asking for the membership give the same answer, so a refresh during the check
  // cannot sign the seller in again.
  host.answer({ getMembershipStatus: () => SIGNED_OUT, refreshMembership: () => SIGNED_OUT });
  await host.push('onMembershipEvent', { kind: 'logged-out', state: SIGNED_OUT, at: '', detail: {} });
  await press('preflight-button');
  await has('#readiness-summary.error', '尚未登录，请点击“登录会员”后再开始翻译。');
  await savePictures('check-signed-out');
  // The action follows the reason shown: here it opens the membership section, in the test above
  // the service section.
  await press('readiness-action');
  await has('body[data-settings-section=membership]');
});

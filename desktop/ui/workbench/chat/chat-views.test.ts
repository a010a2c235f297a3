/*
 * Checks what the chat's view functions say and which controls they enable, without a page or a
 * host. Tables of cases feed loops that register one test per row, and a row of the composer, the
 * status line or the check lists just its difference from a working baseline. The card rows
 * instead send their events through a real ChatFeed, so grouping and item states are tested along
 * with the card. Apart from one pattern for the waiting notice, the texts are compared exactly, so
 * new wording in a view needs the same change here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PublicChatEvent } from '../../../src/shared/public-chat/public-chat-events.ts';
import { CHAT_UNPAID, type PublicChatPreflightChecks } from '../../../src/shared/public-chat/public-chat-status.ts';
import { chatCardView } from './chat-card-view.ts';
import { ChatFeed } from './chat-feed.ts';
import { chatDisplayState } from './chat-grouping.ts';
import { chatNotice } from './chat-notice.ts';
import { composerView, type ComposerFacts } from './composer-view.ts';
import { chatStatusLine, preflightResultLine, type StatusFacts } from './status-view.ts';
import { asked, chatEvent, comment, CONNECTED, previewFor, replied, untranslated } from './testing/sample-events.ts';

/**
 * The closing line of the cards about a viewer's message or a reply: nickname, language and time.
 * It relies on the defaults of the sample events.
 */
const META = 'Lan · 英语 · 00:05:09';
/**
 * The events are applied in the order listed. In the question of two, the translations "多少钱？" and
 * "多少钱" differ by a question mark and still form one group. The empty nickname of the first asker
 * comes out as "观众", and the failed reply to that one sets the badge for both.
 */
const cards: [name: string, events: PublicChatEvent[], badge: string, lines: string[]][] = [
  [
    'a new comment',
    [comment('a', 'size?', { outcome: 'matched' })],
    '自动回复中',
    ['待回复｜size?', 'Lan：size?', '中文：正在翻译…', META],
  ],
  [
    'a failed translation',
    [comment('a', 'size?'), untranslated('a', '额度已用完')],
    '待回复',
    ['待回复｜size?', 'Lan：size?', '翻译失败：额度已用完', META],
  ],
  [
    'a question of two, one of whom got no reply',
    [
      ...asked('a', 'giá?', '多少钱？', { nickname: '' }),
      ...asked('b', 'combien', '多少钱'),
      replied('a', 'manual', '超时'),
    ],
    '发送失败',
    ['待回复｜多少钱｜2 人问', '原文：combien', '发送失败 · 未确认送达（观众）：超时', META],
  ],
  [
    'a reply without its comment',
    [replied('gone', 'automatic')],
    '已自动回复',
    ['已自动回复｜In stock', '中文：有现货', '发出：In stock', META],
  ],
  [
    'a failed start',
    [chatEvent('startup-error', { error: '没有密钥' })],
    '无需回复',
    ['无需回复｜没有密钥', '中文：—', '未送达：没有密钥', '公屏回复 · 00:05:09', '原因：系统提示，不是观众问题'],
  ],
];
for (const [name, events, badge, lines] of cards)
  test(`the card of ${name}`, () => {
    // A new feed for every case, so no item or selection carries over from the one before.
    const feed = new ChatFeed();
    for (const event of events) feed.apply(event);
    // Looks up the first kept item's display state and takes the first group in that state, so a
    // case need not name the list its card lands in.
    const view = chatCardView(feed.groups(chatDisplayState(feed.keptItems()[0]!))[0]!);
    // Blank lines are dropped, and the rest are compared in the order of the keys in view.lines.
    // Reordering those keys breaks the test even when the texts are right.
    assert.deepEqual(Object.values(view.lines).filter(Boolean), lines);
    assert.equal(view.badge.text, badge);
  });

/**
 * Everything needed to send is present: a selected question, text, a language, a harmless preview
 * for that same question and a connected chat. A case that changes one fact therefore shows what
 * that fact alone decides.
 */
const readyToSend: ComposerFacts = {
  message: { id: 'a', nickname: 'Lan', originalText: 'stock?', translatedText: '有货吗', categoryId: 'stock' },
  askers: 1,
  chineseText: '有现货',
  targetLanguage: 'en',
  box: { state: 'ready', preview: previewFor('a') },
  reviewTicked: false,
  chat: CONNECTED,
  answers: undefined,
};
/**
 * The second argument makes the sample preview one that requires the safety confirmation.
 */
const risky = { state: 'ready', preview: previewFor('a', true) } as const;
const note = { state: 'note', text: '' } as const;
/**
 * The last column names the enabled controls in the key order of composerView. A lost connection
 * still allows writing and translating, because the chat is running, but not sending. A stopped
 * chat leaves nothing but cancel.
 */
const composers: [name: string, difference: Partial<ComposerFacts>, enabled: string][] = [
  ['a harmless preview', {}, 'fields cancel translate send'],
  ['a risky preview', { box: risky }, 'fields cancel translate review'],
  ['a risky preview that is ticked', { box: risky, reviewTicked: true }, 'fields cancel translate review send'],
  ['a preview for another comment', { box: { state: 'ready', preview: previewFor('b') } }, 'fields cancel translate'],
  ['a lost connection', { chat: { running: true, connectionState: 'reconnecting' } }, 'fields cancel translate'],
  ['a stopped chat', { chat: { running: false, connectionState: 'stopped' } }, 'cancel'],
  ['no language', { box: note, targetLanguage: '' }, 'fields cancel'],
  ['no text', { box: note, chineseText: '' }, 'fields cancel'],
  ['no selection', { box: note, message: null }, ''],
];
for (const [name, difference, enabled] of composers)
  test(`with ${name} the composer offers: ${enabled || 'nothing'}`, () => {
    const controls = Object.entries(composerView({ ...readyToSend, ...difference }).enabled);
    // A disabled control contributes an empty array, which flatMap removes, so just the names of
    // the usable ones are joined.
    assert.equal(controls.flatMap(([control, usable]) => (usable ? control : [])).join(' '), enabled);
  });

const WAY_BACK = '处理好后（可请客服协助），结束翻译并重新开始，公屏就会恢复；语音翻译不受影响。';
const WITHOUT_BUDGET = '没翻译过的评论只显示原文，也不再回复外语评论。语音翻译不受影响；重新开始一场后，额度重新计算。';
const problem = { text: '密钥被拒绝', area: 'chat-translation' } as const;
/**
 * Differs from the problem above in its text alone, with the same area, so the special wording for
 * it must come from the text.
 */
const unpaid = { ...problem, text: CHAT_UNPAID };
const loggedOut = { text: '登录过期', area: 'public-chat' } as const;
/**
 * Merges into the connected sample's usage. The test spreads the difference at the top level, so a
 * bare partial would replace the whole usage object and lose its other counts.
 */
const usage = (difference: Partial<StatusFacts['translationUsage']>) => ({
  translationUsage: { ...CONNECTED.translationUsage, ...difference },
});
/**
 * Rows with two causes fix which one wins: reconnecting hides a problem, a used-up budget hides an
 * expired login, and an unpaid service is named together with a used-up budget. The rows at 899,
 * 900 and 1000 requests hold both sides of the warning and the end of the budget.
 */
const statuses: [difference: Partial<StatusFacts>, text: string, state: string | null][] = [
  [{}, '已接入公屏 · 等待留言', 'connected'],
  [{ receivedCount: 1 }, '公屏已收到留言 · 自动回复已开启', 'connected'],
  [{ paused: true, failedCount: 1 }, '已连接 · 自动回复暂停 · 本场发送失败 1 次', 'error'],
  [{ connectionState: 'stopped', enabled: false }, '未启用', null],
  [{ connectionState: 'reconnecting', problem }, '连接中断 · 正在有限重连', null],
  [{ connectionState: 'error' }, `公屏连接失败。${WAY_BACK}`, 'error'],
  [{ connectionState: 'error', lastError: '密钥无效。' }, `密钥无效。${WAY_BACK}`, 'error'],
  [{ connectionState: 'error', lastError: 'CONSENT_REQUIRED' }, `请先阅读并完成该功能的单独同意。${WAY_BACK}`, 'error'],
  [{ receivedCount: 1, problem }, `密钥被拒绝。${WAY_BACK}`, 'error'],
  [{ problem: loggedOut }, '登录过期。评论照常翻译，只是发不出回复；可以等这场结束后再更新（可请客服协助）。', 'error'],
  [
    { problem: loggedOut, ...usage({ sessionRequestCount: 1000 }) },
    `本场公屏翻译额度已用完：${WITHOUT_BUDGET}`,
    'error',
  ],
  [{ problem: unpaid }, `${CHAT_UNPAID}。充好后，公屏翻译会自动恢复。`, 'error'],
  [
    { problem: unpaid, ...usage({ sessionRequestCount: 1000 }) },
    `${CHAT_UNPAID}。本场公屏翻译额度也已用完：充好后重新开始一场，公屏翻译才会恢复。`,
    'error',
  ],
  [usage({ sessionRequestCount: 899 }), '已接入公屏 · 等待留言', 'connected'],
  [usage({ sessionRequestCount: 900 }), `本场公屏翻译额度快用完了。用完后，${WITHOUT_BUDGET}`, 'error'],
  [usage({ budgetUnitsUsed: 180_000 }), `本场公屏翻译额度快用完了。用完后，${WITHOUT_BUDGET}`, 'error'],
  [usage({ sessionRequestCount: 1000 }), `本场公屏翻译额度已用完：${WITHOUT_BUDGET}`, 'error'],
  [
    usage({ degradationReasonCounts: { 'session-budget-limit': 1 } }),
    `本场公屏翻译额度已用完：${WITHOUT_BUDGET}`,
    'error',
  ],
  [usage({ degradationReasonCounts: { 'incoming-minute-limit': 9 } }), '已接入公屏 · 等待留言', 'connected'],
];
// The difference itself goes into the test's name, which tells the many rows apart. Text and mark
// are compared together.
for (const [difference, text, state] of statuses)
  test(`the status line with ${JSON.stringify(difference)}`, () =>
    assert.deepEqual(chatStatusLine({ ...CONNECTED, ...difference }), { text, state }));

test('a wait for a stream asks for the account only before any room was found', () => {
  const waiting = { ...CONNECTED, connectionState: 'waiting', lastError: '直播间尚未开播' } as const;
  // An empty lastConnectedAt stands for no connection so far. The pattern fixes the start and the
  // end of the text and leaves the middle free.
  assert.match(chatNotice({ ...waiting, lastConnectedAt: '' })!.text, /^直播间尚未开播。.*核对设置里的 TikTok 号。$/);
  assert.equal(chatNotice({ ...waiting, lastConnectedAt: '2026-05-01' })!.text, '直播间尚未开播');
});

const pass = { status: 'pass', message: '正常' } as const;
const passed = { configuration: pass, translation: pass, transport: pass, replyPermission: pass, delivery: pass };
/**
 * A pass needs both the flag and the checks. With ok true, one failed check still reads as not
 * passed; with ok false and no failed check, a general text stands in for the missing cause. Open
 * points are joined with the transport before the delivery.
 */
const results: [ok: boolean, difference: Partial<PublicChatPreflightChecks>, text: string][] = [
  [true, {}, '公屏文字翻译与服务授权已检查；直播间收发仍需确认'],
  [
    true,
    { delivery: { status: 'not_run', message: '乙' }, transport: { status: 'unknown', message: '甲' } },
    '公屏文字翻译与服务授权已检查；甲；乙',
  ],
  [true, { translation: { status: 'failed', message: '甲' } }, '公屏检查未通过：甲'],
  [false, {}, '公屏检查未通过：未取得有效检查结果'],
];
for (const [ok, difference, text] of results)
  test(`the check reads "${text}"`, () =>
    assert.equal(preflightResultLine({ ok, checks: { ...passed, ...difference } }).text, text));

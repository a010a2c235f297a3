/*
 * Checks the texts and switches of the materials panel as pure functions of the facts, without a
 * page. A prepared state serves as the base, and each case changes a few of its fields and lists
 * only the results that matter to it. The cases together follow the order in which the view weighs
 * sign-in, activity, session and settings against each other.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { materialFileRow, materialsView, type MaterialsFacts } from './materials-view.ts';

const file = {
  id: 'a',
  name: '目录.pdf',
  targetLanguage: 'en',
  termCount: 0,
  status: 'no-terms',
  entries: [],
  notices: [],
} as const;
/**
 * The total of 3 stands beside a file with 0 terms on purpose or not, it makes no difference: the
 * status reads only the snapshot's total and does not add up the files.
 */
const snapshot = { revision: 1, busy: false, files: [file], termCount: 3 };
/**
 * Signed in, idle, unlocked and switched on, so each case below shows the effect of its own
 * difference.
 */
const prepared: MaterialsFacts = {
  targetLanguage: 'en',
  provider: 'qwen',
  locked: false,
  authenticated: true,
  enabled: true,
  accountKey: '0:true',
  submitted: false,
  includedCount: 0,
  activity: 'idle',
  snapshot,
};

/**
 * Each pair is a change to `prepared` and the part of the view expected from it. The code `a_1` is
 * not well formed, so it reaches the text unchanged, while `th` becomes a Chinese language name.
 */
const cases: [Partial<MaterialsFacts>, Partial<ReturnType<typeof materialsView>>][] = [
  [{}, { statusText: '已准备 · 3 条译法', statusState: 'ready', addText: '继续添加', addDisabled: false, busy: false }],
  [
    { authenticated: false },
    { statusText: '登录后添加资料（可选）', hint: '登录后可以添加本场资料。', addDisabled: true },
  ],
  [{ activity: 'working' }, { statusState: 'busy', addDisabled: true, filesLocked: true, cancelDisabled: false }],
  [{ activity: 'cancelling' }, { statusText: '正在取消处理…', cancelText: '正在取消…', cancelDisabled: true }],
  [{ snapshot: { ...snapshot, busy: true } }, { statusText: '正在整理资料里的名称与译法…', busy: true }],
  [{ locked: true }, { hint: '结束翻译后可以调整资料。', addDisabled: true, filesLocked: true }],
  [
    { submitted: true, includedCount: 2 },
    { statusText: '已随本场提交 · 2 条', statusState: 'submitted' },
  ],
  [{ submitted: true }, { statusText: '本场未使用资料译法', statusState: 'empty' }],
  [
    { enabled: false },
    {
      statusText: '已准备，专用译法已关闭，本场不会提交',
      hint: '目标语言：英语。开启上方“开播时使用专用译法”后，资料译法才会随本场提交。',
    },
  ],
  [
    { provider: 'disabled' },
    { hint: '目标语言：英语。当前翻译服务暂不使用这些译法。', addDisabled: true, filesLocked: false },
  ],
  [{ snapshot: { ...snapshot, termCount: 0 }, targetLanguage: 'th' }, { statusText: '未发现可用于泰语的明确译法' }],
  [{ snapshot: { ...snapshot, termCount: 0 }, targetLanguage: 'a_1' }, { statusText: '未发现可用于a_1的明确译法' }],
  [{ snapshot: { ...snapshot, termCount: 0, files: [] } }, { statusText: '尚未添加资料', addText: '添加资料' }],
];
// The comparison is partial: fields that a case does not list may have any value.
for (const [difference, shown] of cases)
  test(`the materials show ${JSON.stringify(shown)}`, () =>
    assert.partialDeepStrictEqual(materialsView({ ...prepared, ...difference }), shown));

test('a document without pairs names the language that it lacks', () =>
  assert.deepEqual(materialFileRow(file).lines, [{ text: '未发现对应英语的明确译法' }]));

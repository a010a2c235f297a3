// The list of saved sessions, and reading, exporting and deleting one.
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import { SMALLEST_WINDOW } from '../../../testing/page-tests.ts';
import { IDLE, LIVE } from '../../testing/sample-snapshots.ts';
import { shellTests, type ControlAnswers } from '../../testing/shell-tests.ts';

/**
 * Works the history screen through the page with prepared answers in place of the real store.
 * openHistory gives three records and a reader that serves 128 entries a page; a test swaps single
 * answers while the shell runs to bring about a failure, a deletion or a late result. press
 * returns the text of the status lines, so most steps check in one line what the user is told.
 */
const openShell = shellTests(import.meta);
/**
 * The message matches no known cause, so the screen's own general text is expected.
 */
const refuse = () => Promise.reject(new Error('refused'));
/**
 * 300 entries at 128 a page make 3 pages, and every second entry is a translation, which makes
 * 150.
 */
const LONG = {
  id: 'long',
  startedAt: '2026-12-25T20:00:12',
  sourceLanguage: 'zh',
  targetLanguage: 'en',
  status: 'ended',
  rehearsal: false,
  entryCount: 300,
  pageCount: 3,
  translationCount: 150,
  preview: 'Welcome to the live stream, everyone. Our first item today is the Green Pine thermos. It holds 500 m',
};
/**
 * Has no pages at all, yet the record view still asks for page 0 and must then finish.
 */
const EMPTY = {
  ...LONG,
  id: 'empty',
  targetLanguage: 'ja',
  status: 'interrupted',
  rehearsal: true,
  entryCount: 0,
  pageCount: 0,
  translationCount: 0,
  preview: '',
};
const ARABIC = { ...LONG, id: 'arabic', targetLanguage: 'ar', preview: 'السعر الأصلي 129 يوانًا، واليوم 79 يوانًا فقط.' };
/**
 * Entries are 5 seconds apart. Number 13 is the only unfinished one; at 65 seconds it is shown as
 * 01:05.
 */
const ENTRIES = Array.from({ length: 300 }, (_, index) => {
  const kind = index % 2 === 0 ? 'source' : 'translation';
  return { kind, text: LIVE.captions[index % 3]![kind], final: index !== 13, atMs: index * 5000 };
});

/**
 * The pages of the long record hold 128, 128 and 44 entries.
 */
const readPage = (id: string, page = 0) =>
  id === 'long' ? { ...LONG, entries: ENTRIES.slice(page * 128, (page + 1) * 128) } : { ...EMPTY, entries: [] };

/**
 * Answers passed in replace the defaults of the same name.
 */
async function openHistory(t: TestContext, answers: ControlAnswers = {}) {
  const shell = await openShell(t, IDLE, {
    answers: { listTranslationHistory: () => [LONG, EMPTY, ARABIC], getTranslationHistory: readPage, ...answers },
  });
  async function press(label: string): Promise<string> {
    // A dialog's button comes after those of the page, so the last match for 删除 is the one that
    // confirms. Enter shows that the keyboard is enough.
    await shell.page.getByRole('button', { name: label }).last().press('Enter');
    await shell.takeCalls();
    // An open record has a status line for the export and another for the pages; their texts are
    // joined in page order.
    return (await shell.page.locator('main [role=status]').allTextContents()).join('');
  }
  return { ...shell, press };
}

test('a long record is read page by page, and a failed page is asked for again', async (t) => {
  const { page, answers, button, press, focusKey, bannerText, inspect } = await openHistory(t);
  assert.equal(await press('翻译记录'), '共 3 场，点击查看完整原文与译文。');
  await inspect('history');
  await page.setViewportSize(SMALLEST_WINDOW);
  assert.equal(await press('Welcome'), '已显示 128 / 300 段文字。');
  assert.equal(await page.getByText('01:05 · 未完成').count(), 1);
  await inspect('history-record');
  answers.getTranslationHistory = refuse;
  assert.equal(await press('加载后续记录'), '读取未成功，点击重试。');
  answers.getTranslationHistory = readPage;
  // Had the failed page been skipped, the last 44 entries would follow and the count would be 172.
  assert.equal(await press('加载后续记录'), '已显示 256 / 300 段文字。');
  assert.equal(await press('加载后续记录'), '本场文字已全部显示。');
  assert.equal(await page.locator('.tf-record-columns p').count(), 300);
  assert.equal(await button('加载后续记录').count(), 0);
  await press('返回');
  assert.equal(await focusKey(), 'record-long');
  assert.equal(await bannerText(), '');
});

test('a translation is found beside its sentence to the end of a long sale, and the headings stay in sight', async (t) => {
  // 192 sentences, one every 7 seconds, each with a translation 1 second later and 40 times as
  // long. The 384 entries fill exactly the 3 pages that LONG names.
  const entries = Array.from({ length: 384 }, (_, index) => {
    const [sentence, kind] = [index >> 1, index % 2 === 0 ? 'source' : 'translation'];
    const text = `${sentence} `.repeat(kind === 'source' ? 1 : 40);
    return { kind, text, final: true, atMs: sentence * 7000 + (index % 2) * 1000 };
  });
  const { page, press } = await openHistory(t, {
    getTranslationHistory: (_, at = 0) => ({ ...LONG, entries: entries.slice(at * 128, (at + 1) * 128) }),
  });
  await press('翻译记录');
  await press('Welcome');
  // Opening the record has already loaded the first page.
  for (const _ of [1, 2]) await press('加载后续记录');
  const [sources, translations] = (await page
    .locator('.tf-record-columns section')
    .evaluateAll((columns) =>
      columns.map((column) => Array.from(column.querySelectorAll('p'), (line) => line.getBoundingClientRect().top)),
    )) as [number[], number[]];
  assert.equal(translations.length, 192);
  // Source lines must still run downwards, so levelling the columns has not changed their order.
  assert.deepEqual(
    sources,
    sources.toSorted((a, b) => a - b),
  );
  // Some distance is expected: sentence 2 is said at 14 seconds and translated at 15, which falls
  // into the next span. What must not happen is that the distance grows with the length of the
  // sale.
  const apart = translations.map((top, sentence) => Math.abs(top - sources[sentence]!));
  assert.ok(Math.max(...apart) < 200, `${Math.max(...apart)} px apart`);
  await page.locator('.tf-record-columns p').last().scrollIntoViewIfNeeded();
  for (const heading of await page.locator('.tf-record-columns h2').all()) {
    const { y } = (await heading.boundingBox())!;
    assert.ok(y >= 0 && y < 100, `a heading at ${y}`);
  }
});

test('an empty record is exported and deleted; each failure is told in place', async (t) => {
  const { page, answers, press, bannerText, inspect } = await openHistory(t, { removeTranslationHistory: refuse });
  await press('翻译记录');
  await press('日语 · 试讲 · 0 段译文');
  assert.deepEqual(await page.locator('.tf-record-columns p').allTextContents(), [
    '本场未收到原文。',
    '本场未收到译文。',
  ]);
  // The order matters: the cancelled export follows a failure, and must leave no trace of that
  // message.
  for (const [answer, text] of [
    [refuse, '导出未成功，请重试。'],
    [
      () => Promise.reject(new Error('ENOSPC: no space left on device, write')),
      '磁盘空间不足，这次操作没有完成。请清理磁盘后重试。',
    ],
    [() => ({ canceled: true }), ''],
    [() => ({ canceled: false }), '已导出。导出的文件不加密，请自行保管。'],
  ] as const) {
    answers.exportTranslationHistory = answer;
    assert.equal(await press('导出文字'), `${text}本场文字已全部显示。`);
  }
  await press('删除本场记录');
  // The refused dialog stays open, so the later attempt presses its button again without reopening
  // it.
  await press('删除');
  assert.equal(await page.getByRole('alert').textContent(), '删除未成功，请重试。');
  // A wrong id would make the deletion fail, and the list would not come back.
  answers.removeTranslationHistory = (id) => assert.equal(id, 'empty');
  answers.listTranslationHistory = () => [];
  assert.match(await press('删除'), /^结束一场翻译后/);
  await inspect('history-empty');
  answers.listTranslationHistory = refuse;
  assert.equal(await press('翻译记录'), '翻译记录未能读取，请重试。');
  assert.equal(await bannerText(), '');
});

test('an unreadable record says so, and can only be deleted', async (t) => {
  const { answers, button, press, focusKey, inspect } = await openHistory(t);
  answers.listTranslationHistory = () => [LONG, { ...EMPTY, status: 'unreadable' }];
  await press('翻译记录');
  await inspect('history-unreadable');
  await press('这场记录无法读取');
  await inspect('history-record-unreadable');
  assert.equal(await button('导出文字').count(), 0);
  answers.removeTranslationHistory = (id) => assert.equal(id, 'empty');
  answers.listTranslationHistory = () => [LONG];
  await press('删除本场记录');
  assert.match(await press('删除'), /^共 1 场/);
  // The deleted record was second of two. Its place no longer exists, so the focus goes to the
  // last row left.
  assert.equal(await focusKey(), 'record-long');
});

test('a page that arrives after the account changed is not shown', async (t) => {
  const { page, answers, change, press } = await openHistory(t);
  // The account changes before the page is handed over, so the result reaches a screen that is
  // already disposed.
  answers.getTranslationHistory = (id) => change({ account: { id: 'seller-2' } }).then(() => readPage(id));
  await press('翻译记录');
  await press('Welcome');
  assert.equal(await page.textContent('h1'), '同传翻译');
  assert.equal(await page.getByText('倒过来').count(), 0);
});

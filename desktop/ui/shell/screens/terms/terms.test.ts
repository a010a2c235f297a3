// Saved and pending terms in the settings.
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import { IDLE } from '../../testing/sample-snapshots.ts';
import { shellTests, type ControlAnswers } from '../../testing/shell-tests.ts';

const openShell = shellTests(import.meta);
const refuse = () => Promise.reject(new Error('refused'));
/**
 * In use and without risk unless a test says otherwise. The language is fixed to English, whatever
 * the shell is set to.
 */
const term = (id: string, sourceText: string, targetText: string, highRisk = false) => ({
  id,
  sourceText,
  targetText,
  targetLanguage: 'en',
  enabled: true,
  highRisk,
  replaced: '',
  whyUnused: '',
});
/**
 * The second term has 100 characters and a translation of 200 without a break, which strains the
 * layout. It is also unused, so one of the two counts as used.
 */
const SAVED = [
  term('s1', '青松保温杯', 'Green Pine thermos'),
  { ...term('s2', '很长的名字'.repeat(20), 'W'.repeat(200)), whyUnused: '已停用' },
];
/**
 * The second one is risky and can be approved only through the dialog.
 */
const PENDING = [term('p1', '晨光衬衫', 'Morning Light shirt'), term('p2', '买一送一', 'Buy one, get one free', true)];
/**
 * The order is that of the calls in the panel's load.
 */
const RELOAD = [['listTerms'], ['listPendingTerms']];

/**
 * Goes to the terms through the settings. The calls made on the way are taken out, so that a test
 * sees just those that it causes itself.
 */
async function openTerms(t: TestContext, answers: ControlAnswers = {}) {
  const shell = await openShell(t, IDLE, {
    answers: { listTerms: () => SAVED, listPendingTerms: () => PENDING, ...answers },
  });
  await shell.button('设置').click();
  await shell.button('专用词').click();
  await shell.takeCalls();
  return {
    ...shell,
    // Reads the source texts of the rows along with the messages that stand in for rows, pending
    // list first.
    shown: () => shell.page.locator('.tf-entry-list :is(strong, h2)').allTextContents(),
    inDialog: (name: string) => shell.page.getByRole('dialog').getByRole('button', { name, exact: true }),
  };
}

test('a search filters both lists, also after a rebuild', async (t) => {
  const { page, change, shown, takeCalls, inspect } = await openTerms(t);
  await page.getByText(SHELL_TEXT.liveCommercePhrasesList).click();
  await inspect('terms');
  await page.getByText(SHELL_TEXT.termsUsed(1, 1)).waitFor();
  await page.locator('.tf-entry', { hasText: '很长的名字' }).getByText(SHELL_TEXT.termUnused('已停用')).waitFor();
  // Spaces around the word and capitals don't matter. It occurs in the translation of one saved
  // term and in no pending one.
  await page.getByLabel('搜索专用词').fill(' GREEN ');
  assert.deepEqual(await shown(), [SHELL_TEXT.noResults, '青松保温杯']);
  // The change builds the panel anew, as the reload shows. The text in the field comes back
  // without an input event, yet the lists must still be filtered by it.
  await change({ language: 'ja' });
  assert.deepEqual(await takeCalls(), RELOAD);
  assert.deepEqual(await shown(), [SHELL_TEXT.noResults, '青松保温杯']);
});

test('an empty list tells how the terms of another computer get here', async (t) => {
  const { page, shown } = await openTerms(t, { listTerms: () => [], listPendingTerms: () => [] });
  await page.getByText(SHELL_TEXT.termsElsewhere).waitFor();
  // Each list gives its own empty text here, not that of a search without results.
  assert.deepEqual(await shown(), [SHELL_TEXT.pendingTermsEmpty, SHELL_TEXT.termsEmpty]);
});

test('a pending term says for which language it is and what it replaces, and a dialog names the language, too', async (t) => {
  // Both terms have the same texts, so they differ only in language, id and what they replace.
  const pending = ['es', 'id'].map((code) => ({
    ...term(code, '保温杯', 'termo'),
    targetLanguage: code,
    replaced: code,
  }));
  const { page, change, button, inDialog } = await openTerms(t, { listPendingTerms: () => pending });
  const rows = await page.locator('.tf-entry', { hasText: 'termo' }).allTextContents();
  assert.match(rows[0]!, /西班牙语.*已保存的译法：es/);
  assert.match(rows[1]!, /印尼语/);
  // A new term takes the language that is set now, Thai, while editing a saved one names its own,
  // English.
  await change({ language: 'th' });
  await button('添加专用词').click();
  await page.getByRole('dialog').getByText(SHELL_TEXT.termLanguage('泰语')).waitFor();
  await inDialog('取消').click();
  await button('修改').first().click();
  await page.getByRole('dialog').getByText(SHELL_TEXT.termLanguage('英语')).waitFor();
});

test('in a session only the terms in view are laid out, as the sound would wait for hundreds; a screen reader needs them all', async (t) => {
  const many = Array.from({ length: 500 }, (_, index) => term(`t${index}`, `第${index}号商品`, `item ${index}`));
  const { page, change, shown } = await openTerms(t, { listTerms: () => many });
  // Rows that content-visibility skips are in the document but do not count as visible with this
  // option.
  const countLaidOut = () =>
    page
      .locator('.tf-entry > div')
      .evaluateAll((rows) => rows.filter((row) => row.checkVisibility({ contentVisibilityAuto: true })).length);
  // Outside a session all 502 rows are laid out.
  assert.equal(await countLaidOut(), PENDING.length + many.length);
  await change({ locked: true });
  assert.equal((await shown()).length, PENDING.length + many.length);
  const laidOut = await countLaidOut();
  // How many rows fit depends on the window, so the limit is loose. The lower bound catches a list
  // that lays out nothing.
  assert.ok(laidOut > 0 && laidOut < 50, `${laidOut} rows`);
});

test('a list that could not be read says so, also during a search', async (t) => {
  const { page, shown, bannerText } = await openTerms(t, { listTerms: refuse, listPendingTerms: () => [] });
  // Without the null state in the panel, the saved list would answer this search as if it had been
  // read.
  await page.getByLabel('搜索专用词').fill('a');
  assert.deepEqual(await shown(), [SHELL_TEXT.pendingTermsEmpty, SHELL_TEXT.failed]);
  assert.equal(await bannerText(), SHELL_TEXT.failed);
});

test('adding, editing and deleting reload the panel that is shown by then', async (t) => {
  const { page, answers, button, change, inDialog, takeCalls } = await openTerms(t);
  await button('添加专用词').press('Enter');
  // Nothing is clicked first, so this also relies on the dialog putting the focus into its first
  // field. The spaces must be gone when the term is saved.
  await page.keyboard.type(' 极光 ');
  await page.keyboard.press('Tab');
  await page.keyboard.type('Aurora');
  // The panel is rebuilt while the dialog is open. The reload after saving must come from the new
  // panel.
  await change({ language: 'ja' });
  await takeCalls();
  await page.keyboard.press('Enter');
  assert.deepEqual(await takeCalls(), [['saveTerm', { sourceText: '极光', targetText: 'Aurora' }], ...RELOAD]);

  await button('修改').first().click();
  await inDialog('保存').click();
  assert.deepEqual(await takeCalls(), [
    ['saveTerm', { id: 's1', sourceText: '青松保温杯', targetText: 'Green Pine thermos' }],
    ...RELOAD,
  ]);

  // Set before the deletion, so that the reload no longer returns the deleted term.
  answers.listTerms = () => SAVED.slice(1);
  await button('删除').first().press('Enter');
  await inDialog('删除').press('Enter');
  assert.deepEqual(await takeCalls(), [['removeTerm', 's1'], ...RELOAD]);
  // The focused button vanishes with its row, and the focus has to land on a list instead of being
  // lost.
  assert.equal(await page.locator('.tf-entry-list:focus').count(), 1);
});

test('a decision is sent once; a risky term needs its tick; a failure allows another try', async (t) => {
  // Stays open until the test rejects it, which keeps the first decision running for as long as
  // needed.
  const answer = Promise.withResolvers<void>();
  const { page, answers, button, inDialog, takeCalls, bannerText, inspect } = await openTerms(t, {
    resolvePendingTerm: () => answer.promise,
  });
  await button('确认加入').first().dblclick();
  assert.equal(await button('不加入').first().isDisabled(), true);
  answer.reject(new Error('refused'));
  assert.deepEqual(await takeCalls(), [['resolvePendingTerm', 'p1', 'approve']]);
  await button('不加入').first().click();
  // There is no reload after either attempt, because a change is announced only after a success.
  assert.deepEqual(await takeCalls(), [['resolvePendingTerm', 'p1', 'reject']]);

  await button('确认加入').last().click();
  const tick = page.getByLabel(SHELL_TEXT.highRiskConfirm);
  await tick.check();
  // Taking the tick away must disable the button again, not just leave it as it was.
  await tick.uncheck();
  assert.equal(await inDialog('确认加入').isDisabled(), true);
  await tick.check();
  await inDialog('确认加入').click();
  // This attempt is still refused. The dialog stays open with its tick, and the same button is
  // used again below.
  await takeCalls();
  await inspect('terms-high-risk');
  delete answers.resolvePendingTerm;
  await inDialog('确认加入').click();
  assert.deepEqual(await takeCalls(), [['resolvePendingTerm', 'p2', 'approve', true], ...RELOAD]);
  assert.equal(await page.locator('dialog').count(), 0);
  // The success has also cleared the message of the earlier failures.
  assert.equal(await bannerText(), '');
});

// The frequent questions in the settings.
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import { validateFaqEntries } from '../../control/faq-store.ts';
import type { FaqEntry } from '../../control/shell-control.ts';
import { LIVE } from '../../testing/sample-snapshots.ts';
import { shellTests } from '../../testing/shell-tests.ts';

/**
 * Works the questions section through the page, with the saved list held in memory. openQuestions
 * starts a shell on a given list and opens the section; the tests then press buttons by their
 * labels and compare the page or the stored list. Saves pass through the store's own
 * validateFaqEntries, so a refusal seen here comes from the real rule.
 */
const openShell = shellTests(import.meta);

async function openQuestions(t: TestContext, first: readonly FaqEntry[]) {
  // Replaced only when the validation returns; if it throws, the former list stays.
  let stored = first;
  const shell = await openShell(t, LIVE, {
    answers: { listFaq: () => stored, saveFaq: (entries) => void (stored = validateFaqEntries(entries)) },
  });
  await shell.button('设置').click();
  await shell.button('常见问答').click();
  await shell.takeCalls();
  // Needs an open dialog, and serves adding and editing alike, since both have the same two
  // fields.
  async function fillIn(question: string, answer: string): Promise<void> {
    await shell.page.getByLabel(SHELL_TEXT.faqQuestion).fill(question);
    await shell.page.getByLabel(SHELL_TEXT.faqAnswer).fill(answer);
    await shell.button('保存').click();
    await shell.takeCalls();
  }
  // A function, because the variable is reassigned by each accepted save and a plain value would
  // stay the first list.
  return { ...shell, fillIn, stored: () => stored };
}

test('a question saved while the screen was rebuilt survives the next save', async (t) => {
  const { page, button, change, fillIn, stored, inspect } = await openQuestions(t, []);
  await inspect('faq-empty');
  await button('添加问答').click();
  await fillIn('', '两天');
  assert.equal(await page.getByRole('alert').textContent(), SHELL_TEXT.required);
  // A single space counts as no answer.
  await fillIn('多久发货', ' ');
  assert.equal(await page.getByRole('alert').textContent(), SHELL_TEXT.required);
  await inspect('faq-dialog');
  // The first Escape asks whether to discard the text, the second leaves that question and returns
  // to the form with its text kept.
  await page.keyboard.press('Escape');
  await inspect('faq-discard');
  await page.keyboard.press('Escape');
  assert.equal(await page.getByLabel(SHELL_TEXT.faqQuestion).inputValue(), '多久发货');
  // Rebuilds the panel beneath the open dialog. The new panel has read an empty list; if it missed
  // the save that follows, the next one would start from that list and drop the first question.
  await change({ language: 'ja' });
  await fillIn('多久发货', ' 两天 ');
  await button('添加问答').click();
  await fillIn('包邮吗', '包邮');
  await button('修改').first().click();
  await fillIn('多久发货', '一天');
  assert.deepEqual(stored(), [
    { question: '多久发货', answer: '一天' },
    { question: '包邮吗', answer: '包邮' },
  ]);
});

test('a full list takes no more until one is deleted, also one of equal entries', async (t) => {
  const entry = { question: '尺码怎么选', answer: '按平时的尺码选就可以，喜欢宽松的拍大一码。'.repeat(4) };
  // Equal entries differ only in position, so a deletion that compared contents could take the
  // wrong number of them.
  const { page, button, takeCalls, inspect } = await openQuestions(
    t,
    Array.from({ length: 30 }, () => entry),
  );
  assert.equal(await button('添加问答').isDisabled(), true);
  assert.equal(await page.getByText(SHELL_TEXT.faqFull(30)).isVisible(), true);
  await inspect('faq-full');
  await button('删除').nth(3).click();
  // Looked up inside the dialog, as each row has a button with the same label.
  await page.getByRole('dialog').getByText('删除', { exact: true }).click();
  await takeCalls();
  assert.equal(await button('修改').count(), 29);
  assert.equal(await button('添加问答').isEnabled(), true);
  assert.equal(await page.getByText(SHELL_TEXT.faqFull(30)).isVisible(), false);
});

test('a pasted answer that is too long is refused and stays whole: cut, it would lack its last sentence on air', async (t) => {
  const { page, button, takeCalls, stored } = await openQuestions(t, []);
  // 25 sentences of 12 characters make exactly 300, and the last one brings it to 306. Cut at the
  // limit, the text would still end in a full stop and nobody would notice the loss.
  const policy = `${'七天内吊牌完好可以退货。'.repeat(25)}特价款不退。`;
  await button('添加问答').click();
  await page.getByLabel(SHELL_TEXT.faqQuestion).fill('怎么退货');
  await page.getByLabel(SHELL_TEXT.faqAnswer).focus();
  await page.keyboard.insertText(policy);
  await button('保存').click();
  await takeCalls();
  assert.match((await page.getByRole('dialog').getByRole('alert').textContent())!, /回答不超过 300 字/);
  assert.equal(await page.getByLabel(SHELL_TEXT.faqAnswer).inputValue(), policy);
  assert.deepEqual(stored(), []);
});

/*
 * Runs the materials panel in a real page against a host whose replies each test sets, holds back
 * or rejects. The tests concentrate on overlapping work: replies that come after a cancel,
 * language changes during an add, and failures that must leave the list alone. Held calls let a
 * test fix the order in which the replies arrive. What counts is what the reader sees, so the
 * checks go through roles, texts and row titles.
 */
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import type { TranslationMaterialsSnapshot } from '../../../src/shared/memory/translation-materials.ts';
import { assertAccessible } from '../../testing/accessibility.ts';
import { businessPageTests } from '../testing/business-page.ts';

const openBusinessCard = businessPageTests();
/**
 * The second translation contains markup. A test looks for it as literal text, which it finds only
 * if the panel does not parse it as HTML.
 */
const PAIRS = { 保温杯: 'vacuum flask', 不粘锅: '<b>non-stick</b> pan' };

/**
 * A host reply with one file per name. The name is also the id, so the same name in two replies
 * means the same row. The total stays 2 however many names are given, even none.
 */
function materials(targetLanguage: string, ...names: string[]): TranslationMaterialsSnapshot {
  const entries = Object.entries(PAIRS).map(([sourceText, targetText]) => {
    const sourceTextExcerpt = `中文：${sourceText}；English: ${targetText}`;
    return { sourceText, targetText, targetLanguage, sourceId: '1', sourceLabel: '第 1 页', sourceTextExcerpt };
  });
  const file = {
    targetLanguage,
    termCount: 2,
    status: 'ready',
    entries,
    notices: ['有 1 条译法相互冲突，已跳过。'],
  } as const;
  return { revision: 1, busy: false, termCount: 2, files: names.map((name) => ({ ...file, id: name, name })) };
}

async function openMaterials(t: TestContext) {
  const card = await openBusinessCard(t);
  const panel = card.page.locator('#translation-materials-panel');
  return {
    ...card,
    panel,
    click: (name: string) => panel.getByRole('button', { name }).click(),
    status: (hasText: string) => panel.getByRole('status').filter({ hasText }).waitFor(),
    names: () => panel.locator('.record-title').allTextContents(),
  };
}

// Follows one file through a second add, a membership reply and a failed removal.
test('an open detail stays open across replies and heartbeats, and a failure keeps the list', async (t) => {
  const { page, host, real, panel, click, status, names, savePictures, changeAccount } = await openMaterials(t);
  await savePictures('materials-empty');
  host.answer({ addTranslationMaterial: () => materials('en', '目录.pdf') });
  await click('添加资料');
  await panel.getByText('查看译法与来源').click();
  const long = `${'很长的文件名'.repeat(20)}.xlsx`;
  // The first file comes back with the same id, so its row must be kept, together with the detail
  // opened above.
  host.answer({ addTranslationMaterial: () => materials('en', '目录.pdf', long) });
  await click('继续添加');
  await panel.getByText(long).waitFor();
  await changeAccount(await real.ask('getMembershipStatus'));
  // Text in a closed detail is not visible, so this proves that it is still open. Both files hold
  // the pair, hence `first()`.
  assert.equal(await panel.getByText(PAIRS.不粘锅, { exact: true }).first().isVisible(), true);

  // The alert must show the general sentence and nothing of the error's own message.
  host.answer({ removeTranslationMaterial: () => Promise.reject(new Error('EIO at /secret')) });
  await click('移除 目录.pdf');
  assert.equal(await panel.getByRole('alert').textContent(), '资料处理未完成，请重试。');
  // The failure leaves the snapshot as it was, so the status returns to the earlier total.
  await status('已准备 · 2 条译法');
  assert.deepEqual(await names(), ['目录.pdf', long]);
  await assertAccessible(page);
  await savePictures('materials-filled');
});

test('a cancel drops the result of the add, and reads the list again once the host has stopped', async (t) => {
  const { host, panel, click, status, names } = await openMaterials(t);
  // Both calls stay open until the test settles them, which lets the add finish while the cancel
  // is still waiting.
  const [adding, cancelling] = [host.hold('addTranslationMaterial'), host.hold('cancelTranslationMaterial')];
  await click('添加资料');
  await click('取消处理');
  // The cancel has already replaced the add, so this reply must not bring `late.pdf` into the
  // list.
  adding.resolve(materials('en', 'late.pdf'));
  await host.untilCalled('cancelTranslationMaterial');
  await status('正在取消处理…');
  assert.deepEqual(await names(), []);
  // Set before the cancel resolves, because the panel reads the list right after that.
  host.answer({ getTranslationMaterials: () => materials('en', 'kept.pdf') });
  // The cancel's own reply is not shown; only the reading that follows it is.
  cancelling.resolve(materials('en'));
  await status('已准备');
  assert.deepEqual(await names(), ['kept.pdf']);
  // The button is hidden once nothing is busy, and a query by role passes over hidden elements.
  assert.equal(await panel.getByRole('button', { name: '取消处理' }).count(), 0);
});

test('two changes of language during an add share one cancel, and only the last language is shown', async (t) => {
  const { page, host, parts, click, status, names } = await openMaterials(t);
  const [adding, cancelling] = [host.hold('addTranslationMaterial'), host.hold('cancelTranslationMaterial')];
  host.answer({
    // Each file is named after the language of its request, so the titles tell which request was
    // drawn.
    getTranslationMaterials: (request) => materials(request!.targetLanguage!, `${request?.targetLanguage}.pdf`),
  });
  await click('添加资料');
  // A refresh with an unchanged context must neither end the add nor read the list.
  await parts.evaluate(({ panels }) => panels.refreshMaterials());
  await status('正在整理');
  // The first change starts the cancel. The second finds the panel busy with it and has to join
  // that call instead of sending another.
  for (const language of ['ja', 'es']) await page.selectOption('#language-select', language, { force: true });
  // The add that was replaced now fails, and its error must not surface.
  adding.reject(new Error('资料处理已取消'));
  cancelling.resolve(materials('en'));
  await status('已准备');
  assert.deepEqual(await names(), ['es.pdf']);
  assert.equal(host.calls('cancelTranslationMaterial').length, 1);
});

// The button keeps its label in both modes, so the locators tell them apart by the disabled state.
test('nothing can be added for the original sound alone, from the moment it is chosen', async (t) => {
  const { page, panel } = await openMaterials(t);
  // The event goes straight to the input, which therefore need not be visible or clickable.
  const choose = (mode: string) => page.dispatchEvent(`[name=output-mode][value=${mode}]`, 'click');
  await choose('original');
  await panel.locator('button:disabled', { hasText: '添加资料' }).waitFor();
  await choose('voice');
  await panel.locator('button:enabled', { hasText: '添加资料' }).waitFor();
});

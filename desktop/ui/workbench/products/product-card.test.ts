/*
 * Works the product panel and the management list through the page and checks the outcome in
 * messages, in page content and in the calls the host received. Each test fills the product store
 * in the callback given to openBusinessCard, before it touches the page. The tests that change the
 * store first reveal the hidden groups and fill in an operator, because a change without an
 * operator's id and name is refused. After that a press opens a question and answer replies to it,
 * so their order has to follow the order of the dialogs.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { addApproved, cup, importAll, pan } from '../../../src/product-knowledge/testing/products.ts';
import { assertAccessible } from '../../testing/accessibility.ts';
import { businessPageTests } from '../testing/business-page.ts';

const openBusinessCard = businessPageTests();

test('an approval does not cover a change that arrived while its question was open', async (t) => {
  const card = await openBusinessCard(t, ({ host }) => host.services.productKnowledgeStore!.upsert(cup));
  const { page, host, real, press, answer, message } = card;
  // The cup is only a draft, and the panel stays hidden while there is neither an approved nor a
  // current product.
  assert.equal(await page.isVisible('#product-knowledge-panel'), false);
  await card.showHiddenGroups();
  await card.beOperator();
  await press('保温杯', '审批草稿');
  // Changes the store behind the open question. The approval took its revision when the button was
  // pressed, so it is now out of date.
  real.host.services.productKnowledgeStore!.upsert({ ...cup, summary: '包治百病' });
  // Brings the page up to date while the question is still open. An approval that read the
  // revision only after the answer would pass here, and the test would catch it.
  await host.push('onProductKnowledgeEvent', {
    kind: 'import-committed',
    snapshot: await real.ask('getProductKnowledge'),
  });
  await card.showHiddenGroups();
  await answer('“保温杯”第 1 版');
  await message('商品资料已被其他操作修改');
  assert.equal((await real.ask('getProductKnowledge')).entries[0]?.status, 'draft');

  // Nobody opens the detail: a draft in a new edition opens by itself, which puts the changed
  // summary in view before the second approval.
  await page.getByText('包治百病').waitFor();
  await press('保温杯', '审批草稿');
  await answer('“保温杯”第 2 版');
  await message('“保温杯”已审批');
});

test('a rollback previews the earlier versions, and a cancelled dialog or a blank reason sends nothing', async (t) => {
  const card = await openBusinessCard(t, ({ host }) => {
    const store = host.services.productKnowledgeStore!;
    // Becomes version 1. The cup itself has no summary, so finding this text in the preview proves
    // that the old version is shown.
    store.upsert({ ...cup, summary: '最初的说明' });
    addApproved(store, cup);
  });
  const { page, host, press, answer, message } = card;
  await card.showHiddenGroups();
  // The approved product's detail is closed, and a closed detail has no grid yet.
  assert.equal(await page.locator('.product-detail-grid').count(), 0);
  await card.beOperator();
  await press('保温杯', '停用');
  // The blank is trimmed away, so the action ends before its second question.
  await answer('的原因', ' ');
  await press('保温杯', '回滚版本');
  await page.getByText('历史第 2 版').waitFor();
  await page.locator('#product-version-dialog').getByText('取消').click();
  await press('保温杯', '回滚版本');
  await page.selectOption('#product-version-select', '1');
  await page.locator('#product-version-preview').getByText('最初的说明').waitFor();
  await assertAccessible(page);
  await card.savePictures('product-versions');
  await page.getByText('恢复此版本').click();
  await answer('恢复到历史第 1 版');
  await message('已按历史第 1 版恢复为新草稿');
  // The dialog was opened twice and cancelled once, so a single call shows that cancelling sent
  // nothing.
  assert.equal(host.calls('rollbackProductKnowledge').length, 1);
  assert.deepEqual(host.calls('disableProductKnowledge'), []);
});

test('an import is undone as a whole, but only by a named operator', async (t) => {
  const card = await openBusinessCard(t, ({ host }) => importAll(host.services.productKnowledgeStore!, [cup, pan]));
  const { page, answer, message } = card;
  await card.showHiddenGroups();
  await card.beOperator();
  // One character is too short for an operator id. The refusal comes before any question, so there
  // is nothing to answer.
  await page.fill('#product-maintenance-actor-id', 'w');
  // Index 0 is the placeholder, so the first real batch is at 1.
  await page.selectOption('#product-import-batch-select', { index: 1 });
  await page.click('#product-import-batch-rollback');
  await message('操作人编号只允许字母');
  await card.beOperator();
  await page.click('#product-import-batch-rollback');
  await answer('导入的 2 个商品');
  // Both products were new with this import, so two drafts go and no older record comes back.
  await message('删除 2 个新草稿，恢复 0 个');
  assert.equal(await page.textContent('#product-import-batch-select'), '没有可撤销导入批次');
  assert.equal(await page.isDisabled('#product-import-batch-rollback'), true);
});

test('during a session the product on the table can be switched, but no product changed', async (t) => {
  const { page, parts, goLive, message, savePictures } = await openBusinessCard(t, ({ host }) => {
    for (const product of [cup, pan]) addApproved(host.services.productKnowledgeStore!, product);
  });
  await goLive();
  // Counts enabled buttons only: the rows remain on the page, but a running session locks them.
  // The choice of the current product below stays usable.
  assert.equal(await page.locator('#product-knowledge-list button:enabled').count(), 0);
  await page.selectOption('#product-knowledge-select', pan.id);
  await page.click('#product-knowledge-set-current');
  await message('已切换为“不粘锅”');
  await assertAccessible(page);
  await savePictures('product-choice');

  await parts.evaluate(({ workbench }) => workbench.showWorkspace('anchor'));
  assert.equal(await page.innerText('#live-current-product'), '不粘锅');
  await savePictures('product-bar');
  await page.click('#live-product-switch');
  await page.click('#product-knowledge-clear-current');
  await message('已清除本场当前商品');
  assert.equal(await page.isDisabled('#product-knowledge-clear-current'), true);
});

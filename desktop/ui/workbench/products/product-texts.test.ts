/*
 * Pins the exact texts of product rows, the detail grid, audit records and import batches. The
 * products and records come from a store opened for each test, and rarer states are made by
 * spreading differences over such an entry. Any change of wording, separator or row order in the
 * tested functions shows up here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cup, importAll, openStore, provenance } from '../../../src/product-knowledge/testing/products.ts';
import type { ProductKnowledgeEntry } from '../../../src/shared/product-knowledge/product-entry.ts';
import { auditRow, batchLabel, batchQuestion, productDetailRows, productRow } from './product-texts.ts';

// The expected times are local ones, so the zone is fixed before a test formats any; otherwise the
// results would vary with the machine.
process.env.TZ = 'Asia/Shanghai';

const SEEN = '2026/5/1 10:00:00';
const price = { amount: '59.00', currency: 'CNY', ...provenance };
const valuesOf = (entry: ProductKnowledgeEntry) => productDetailRows(entry).map(({ values }) => values.join('|'));

/**
 * Version 1 has nothing earlier to return to, hence no rollback. A disabled product offers
 * nothing, even at version 3.
 */
const buttons: [Partial<ProductKnowledgeEntry>, string][] = [
  [{}, '审批草稿,停用'],
  [{ version: 2 }, '审批草稿,回滚版本,停用'],
  [{ status: 'approved', version: 2 }, '回滚版本,停用'],
  [{ status: 'disabled', version: 3 }, ''],
];
for (const [difference, labels] of buttons)
  test(`a product with ${JSON.stringify(difference)} offers "${labels}"`, (t) => {
    const row = productRow({ ...openStore(t).store.upsert(cup).entry, ...difference }, false);
    assert.equal(row.buttons?.map(({ label }) => label).join(), labels);
  });

test('a bare draft has thirteen rows, and says what is missing', (t) => {
  const { entry } = openStore(t).store.upsert(cup);
  // Stands for the summary, terms, facts, phrases, price and stock: empty lists and absent values
  // read alike.
  const missing = Array<string>(6).fill('未填写');
  assert.deepEqual(valuesOf(entry), [
    cup.id,
    'CUP-1',
    '保温杯',
    '未填写',
    '水杯',
    ...missing,
    '未记录导入来源',
    '第 1 版 / 草稿 / 未审批',
  ]);
  assert.equal(productRow(entry, false).lines[1]?.text, '没有价格或库存快照');
});

// An unknown quantity falls back to the state, while zero is a real quantity and must stay "0件".
for (const [stock, inLine, inGrid] of [
  [{ state: 'preorder', quantity: null }, 'preorder', 'preorder；数量 未提供'],
  [{ state: 'out-of-stock', quantity: 0, unit: '件' }, '0件', 'out-of-stock；数量 0件'],
] as const)
  test(`a stock of ${stock.quantity} reads "${inLine}"`, (t) => {
    const { entry } = openStore(t).store.upsert({ ...cup, price, inventory: { ...stock, ...provenance } });
    assert.deepEqual(productRow(entry, true).lines, [
      { text: '草稿 · 第 1 版 · 本场当前商品' },
      { text: `价格快照 ${entry.price?.amount} CNY · 价目表 · ${SEEN}；库存快照 ${inLine} · 价目表 · ${SEEN}` },
    ]);
    // Index 10 is the stock, the eleventh of the thirteen rows, so a row inserted before it shifts
    // this check.
    assert.equal(valuesOf(entry)[10], `${inGrid}；manual / 价目表 / ${SEEN}`);
  });

test('a batch without a source goes by its id, and an unknown action by its code', (t) => {
  const { store } = openStore(t);
  const { batchId } = importAll(store, [cup]);
  const [audit, importBatches] = [store.listAudit({}), store.listImportBatches({})];
  assert.equal(batchLabel(importBatches[0]!), `2026/5/1 08:00:00 · 1 个商品 · ${batchId}`);
  // The question's paragraphs are parted by blank lines; the second one names source and
  // submitter.
  assert.equal(batchQuestion(importBatches[0]!).split('\n\n')[1], '来源：未记录；提交人：小王（wang.01）。');
  // The cast lets a code past the type that the label table does not know.
  assert.deepEqual(auditRow({ ...audit[0]!, action: 'merge' as never }), {
    title: 'merge · 小王（wang.01）',
    lines: [{ text: `2026/5/1 08:00:00 · 商品批次 · 库版本 0→1 · 批次 ${batchId}` }],
  });
});

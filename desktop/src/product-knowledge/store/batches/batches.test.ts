/*
 * Runs imports through a real store, from preflight to commit to rollback. The first tests pin
 * down what a preflight refuses and how it reports it, the next ones that a commit accepts only an
 * unchanged and current plan. The last two cover the rollback: what it removes and restores, and
 * that a refused one leaves the store's export exactly as it was.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  addApproved,
  admin,
  cup,
  importAll,
  numberedProduct,
  openStore,
  pan,
  provenance,
} from '../../testing/products.ts';

/**
 * The 1,048,577 spaces are one byte over the limit and no valid JSON either, so the single
 * expected code shows that size is tested before parsing. The row with two faults shows that
 * envelope errors are gathered, not cut off at the first.
 */
const refusedPayloads = [
  ['no JSON', '{', ['invalid-json']],
  ['one byte too many', ' '.repeat(1_048_577), ['file-too-large']],
  ['a key field', [{ ...cup, apiKey: '' }], ['secret-material']],
  ['two faults', { schemaVersion: 2, entries: [] }, ['unsupported-schema', 'entries-empty']],
  ['501 products', Array(501).fill(cup), ['too-many-entries']],
] as const;
for (const [name, payload, codes] of refusedPayloads)
  test(`a payload with ${name} is refused whole`, (t) =>
    assert.deepEqual(
      openStore(t)
        .store.preflightImport(payload)
        .errors.map(({ code }) => code),
      codes,
    ));

test('a plan matches products by SKU and names each one that it refuses', (t) => {
  const { store } = openStore(t);
  store.upsert(cup);
  store.upsert(pan);
  const priced = { sku: 'cup1', name: '新杯', approved: true, price: { amount: '1', currency: 'CNY', ...provenance } };
  const plan = store.preflightImport([
    priced,
    { ...cup, id: 'product_another' },
    { ...pan, id: 'product_another' },
    cup,
    7,
  ]);
  // Only the input at index 0 passes. It has no id, but its SKU `cup1` finds the stored cup, so it
  // becomes version 2 of that product.
  assert.partialDeepStrictEqual(plan, {
    ok: false,
    fingerprint: '',
    entryCount: 1,
    entries: [{ id: cup.id, version: 2, status: 'draft' }],
  });
  // The input at index 1 fails before its id is recorded. That is why index 2, with the same id,
  // is refused for its SKU and not as a repeated id.
  assert.deepEqual(
    plan.errors.map(({ index, message }) => `${index} ${message}`),
    [
      '1 同一批次内商品 SKU 重复',
      '2 商品 SKU 已被其他条目使用',
      '3 同一批次内商品编号重复',
      '4 商品知识条目必须是对象',
    ],
  );
  assert.deepEqual(
    plan.warnings.map(({ code }) => code),
    ['approval-downgraded', 'dynamic-source-not-connected'],
  );
  assert.throws(() => store.commitImport(plan), /预检没有通过/);
});

test('a plan that was changed, or that the store has overtaken, is not written', (t) => {
  const { store } = openStore(t);
  const plan = store.preflightImport([cup]);
  assert.throws(() => store.commitImport({ ...plan, entries: [{ ...plan.entries[0], name: '别的' }] }), /已被修改/);
  store.upsert(pan);
  assert.throws(() => store.commitImport(plan), /已在预检后发生变化/);
  assert.equal(store.getEntry(cup.id), null);
});

test('a batch is one change, and its rollback removes what it created and restores the rest as drafts', (t) => {
  const { store } = openStore(t);
  addApproved(store, cup);
  const { batchId, revision } = importAll(store, [{ ...cup, name: '新杯' }, pan]);
  // Two products were imported, but the revision moved by one; the rollback below takes it from 3
  // to 4.
  assert.equal(revision, 3);
  assert.equal(store.listImportBatches()[0]?.status, 'committed');
  assert.throws(() => store.rollbackImport(batchId, { expectedRevision: null }), /必须携带当前商品库版本/);

  // The revision is also accepted as the text `'3'`.
  const result = store.rollbackImport(batchId, { expectedRevision: '3', actor: admin });
  assert.partialDeepStrictEqual(result, { removedCount: 1, restoredCount: 1, requiresReapproval: true, revision: 4 });
  // The old name comes back under a new version number, and the earlier approval does not come
  // back with it.
  assert.partialDeepStrictEqual(store.getEntry(cup.id), { name: '保温杯', status: 'draft', version: 4 });
  assert.partialDeepStrictEqual(store.listImportBatches(), [
    { status: 'rolled-back', rollbackRevision: 4, rollbackActor: admin },
  ]);
  assert.throws(() => store.rollbackImport(batchId, { expectedRevision: 4 }), /不能重复操作/);
  // The removed pan starts again at version 1, as a product the store does not hold.
  assert.equal(store.upsert(pan).entry.version, 1);
});

test('a batch is not undone in part', (t) => {
  const { store } = openStore(t);
  store.upsert(cup);
  const { batchId, ids } = importAll(store, [numberedProduct(1), { ...cup, sku: 'CUP-2' }]);
  const undo = () => store.rollbackImport(batchId, { expectedRevision: store.revision });
  // The import moved the cup to `CUP-2`, so the pan can take its former SKU. Restoring the cup
  // then collides with a product outside the batch.
  store.upsert({ ...pan, sku: cup.sku });
  const before = store.exportData({ includeVersions: true, includeAudit: true });
  assert.throws(undo, /历史版本的 SKU 已被其他商品使用/);
  assert.deepEqual(store.exportData({ includeVersions: true, includeAudit: true }), before);
  // Approving one imported product is a later change, so the undo now stops at that check, before
  // it gets to the SKU collision.
  store.approve(ids[0], { reviewer: '小王' });
  assert.throws(undo, new RegExp(`${ids[0]} 已被后续修改`));
});

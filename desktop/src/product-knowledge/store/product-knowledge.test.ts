/*
 * Runs the product store through its public methods, on new stores and on files that were altered
 * from outside. The altered files come from one helper: it saves an approved cup, closes the
 * store, runs raw SQL on the file and returns the path for a second store to open. Revisions in
 * those tests therefore go on from 2, since the draft and its approval have used 1 and 2. Refused
 * calls are checked together with what they must leave untouched, such as the revision, the
 * versions and the current product.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { openSqlite } from '../../base/sqlite.ts';
import { forbidWriting } from '../../base/testing/held-file.ts';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { addApproved, admin, cup, openStore, pan } from '../testing/products.ts';

/** A file with the cup in it, which another program has then changed. */
function tamperedFile(t: TestContext, sql: string): { databasePath: string } {
  // The store is closed before the raw connection opens, so the SQL meets a finished file, and the
  // path fits straight into the options of openStore.
  const databasePath = join(temporaryFolder(t), 'products.sqlite');
  const { store } = openStore(t, { databasePath });
  addApproved(store, cup);
  store.close();
  const database = openSqlite(databasePath);
  database.exec(sql);
  database.close();
  return { databasePath };
}

test('every change writes a version and an audit record, and a change of content withdraws the approval', (t) => {
  const { store } = openStore(t);
  addApproved(store, cup);
  // A second approval writes nothing, so the upsert on the next line makes version 3 and not 4.
  assert.equal(store.approve(cup.id, { reviewer: '小李' }).unchanged, true);
  assert.equal(store.upsert({ ...cup, name: '新杯' }, { actor: admin }).entry.approvedBy, '');
  store.disable(cup.id, { reason: '下架' });
  assert.throws(() => store.approve(cup.id, { reviewer: '小李' }), /停用条目必须先修改为草稿/);
  // Version 2 was the approved one, yet it comes back as a draft. It also gets a new number: 1
  // created, 2 approved, 3 updated, 4 disabled, 5 rolled back.
  const { entry, revision } = store.rollback(cup.id, '2');

  assert.partialDeepStrictEqual(entry, { name: '保温杯', status: 'draft', version: 5 });
  assert.equal(revision, 5);
  assert.deepEqual(
    store.getVersions(cup.id).map(({ changeKind }) => changeKind),
    [
      'rollback-from-2-requires-reapproval',
      'disabled:下架',
      'content-updated-requires-reapproval',
      'approved',
      'created-as-draft',
    ],
  );
  // beforeSequence is exclusive and the page runs from the newest down, so a limit of 2 gives
  // records 3 and 2.
  assert.partialDeepStrictEqual(store.listAudit({ limit: 2, beforeSequence: 4 }), [
    { action: 'entry-update', actor: admin, productVersion: 3, baseRevision: 2, resultRevision: 3 },
    { action: 'entry-approve', actor: { id: 'system.compat' } },
  ]);
});

test('a SKU belongs to one product, however it is spelled and also in an old version', (t) => {
  const { store } = openStore(t);
  store.upsert(cup);
  assert.throws(() => store.upsert({ ...pan, sku: 'cup 1' }), { message: '商品 SKU 已被其他条目使用' });
  // The cup moves to another SKU, which frees the old one for the pan. Version 1 of the cup still
  // carries the old SKU, so restoring it would give two products the same one.
  store.upsert({ ...cup, sku: 'CUP-2' });
  store.upsert({ ...pan, sku: 'cup 1' });
  assert.throws(() => store.rollback(cup.id, 1), /历史版本的 SKU 已被其他商品使用/);
  // Three upserts went through. The refused upsert and the refused rollback did not raise the
  // revision.
  assert.equal(store.revision, 3);
});

test('the list follows every change, and a caller cannot change it', (t) => {
  const { store, clock } = openStore(t, { onEvent: () => assert.fail('a listener that throws changes nothing') });
  addApproved(store, cup);
  // This writes into the alias array of a returned entry. The next list must still equal what the
  // store holds.
  Object.assign(store.listEntries()[0]!.aliases, ['别的']);
  assert.deepEqual(store.listEntries()[0], store.getEntry(cup.id));
  // The tick gives the pan a later time than the cup, and the list puts the pan first.
  clock.tick(1);
  store.upsert(pan);
  assert.deepEqual(
    store.listEntries().map(({ id }) => id),
    [pan.id, cup.id],
  );
  assert.deepEqual(
    store.listEntries({ status: 'approved' }).map(({ id }) => id),
    [cup.id],
  );
  assert.throws(() => store.listEntries({ status: 'sold' }), { message: '商品状态筛选值无效' });
  store.close();
  assert.throws(() => store.listEntries(), { message: '商品知识库已经关闭' });
});

test('a write that fails at its last statement leaves nothing', (t) => {
  // The trigger aborts the insert of the audit record, so the new snapshot must be undone with it.
  const file = tamperedFile(
    t,
    "CREATE TRIGGER full BEFORE INSERT ON product_knowledge_audit BEGIN SELECT RAISE(ABORT, 'disk full'); END",
  );
  const { store } = openStore(t, file);
  store.switchCurrentProduct(cup.id);
  assert.throws(() => store.disable(cup.id, { reason: '下架' }), /disk full/);
  assert.equal(store.revision, 2);
  assert.equal(store.getVersions(cup.id).length, 2);
  // The current product is dropped only after a commit, so the failed write leaves the cup on the
  // table.
  assert.equal(store.getCurrentContext().currentProduct?.id, cup.id);
});

test('a file from before the import batches is completed', (t) => {
  const file = tamperedFile(
    t,
    'ALTER TABLE product_knowledge_audit DROP COLUMN batch_id; DROP TABLE product_knowledge_import_batches',
  );
  const { store } = openStore(t, file);
  assert.equal(store.upsert(pan).revision, 3);
  assert.deepEqual(store.listImportBatches(), []);
});

test('a file that a backup holds for a moment takes every change, and one that nobody may write to is read', (t) => {
  const file = tamperedFile(t, '');
  forbidWriting(t, file.databasePath, 2);
  const { store } = openStore(t, file);
  store.upsert(pan);
  store.close();
  forbidWriting(t, file.databasePath);
  // Opening and listing must work although writing is forbidden. The two entries are the cup and
  // the pan saved above.
  assert.equal(openStore(t, file).store.listEntries().length, 2);
});

test('a file of a newer version is refused', (t) => {
  const file = tamperedFile(t, "UPDATE product_knowledge_meta SET value = '2' WHERE key = 'schema_version'");
  assert.throws(() => openStore(t, file), { message: '商品知识库版本 2 暂不支持，不能自动覆盖' });
});

/**
 * Each row is the tail of an UPDATE and the message it must cause: a snapshot that cannot be
 * parsed, a status column that disagrees with the snapshot, and a readable snapshot whose text
 * looks like a credential.
 */
const damages = [
  ["entries SET snapshot_json = '{'", '商品知识库内容损坏，已拒绝使用'],
  ["entries SET status = 'draft'", '商品知识库索引与内容不一致，已拒绝使用'],
  [
    "entries SET snapshot_json = replace(snapshot_json, '水杯', 'cookie=1')",
    '商品知识库内容不能包含密钥、令牌、密码或会话凭证',
  ],
];
for (const [update, message] of damages)
  test(`after ${update}, the product is refused, and the list goes on without it`, (t) => {
    const file = tamperedFile(t, `UPDATE product_knowledge_${update}`);
    const { store } = openStore(t, file);
    // Asking for the damaged product by id throws, while the list below skips it and still shows
    // the pan.
    assert.throws(() => store.getEntry(cup.id), { message });
    store.upsert(pan);
    assert.deepEqual(
      store.listEntries().map(({ id }) => id),
      [pan.id],
    );
  });

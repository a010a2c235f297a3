// The products through the bridge: from the real main page with its dialogs, and in a host inside this process.
import assert from 'node:assert/strict';
import { appendFileSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../desktop/src/base/testing/temporary-folder.ts';
import { startedHost } from '../../desktop/src/host/testing/started-host.ts';
import { execIn } from '../../desktop/src/memory/terms/testing/opened-store.ts';
import { addApproved, admin, cup, pan } from '../../desktop/src/product-knowledge/testing/products.ts';
import { PRODUCT_FILE_NOT_UTF8_MESSAGE } from '../../desktop/src/shared/product-knowledge/product-import.ts';
import { startDesktop } from '../harness/desktop.ts';
import { launchAccepted } from '../harness/started-application.ts';
import { killWhileImporting } from '../long/product-kills.ts';

/**
 * Every change names the revision it was made on. The store refuses it if another change came
 * first.
 */
const change = (expectedRevision: number) => ({ actor: admin, confirmed: true, expectedRevision });
/**
 * Fills the first seven columns and leaves 17 empty, which makes 24 in all.
 */
const templateRow = (name: string) =>
  `erp:1,erp,v1,2026-05-01T10:00:00+08:00,${cup.id},${cup.sku},${name}${','.repeat(17)}\r\n`;

test('a seller fills the template, imports, approves, imports the export again and undoes that', async (t) => {
  const desktop = await startDesktop(t);
  const { ask, chooseFile } = await launchAccepted(desktop);
  // The request is already running when it is passed in, and it cannot finish before the file
  // dialog is answered. Both are therefore awaited together: awaiting the reply first would wait
  // forever.
  const withFile = async <Reply>(path: string, reply: Promise<Reply>) =>
    (await Promise.all([reply, chooseFile(path)]))[0];
  async function importFile(path: string) {
    const passed = await withFile(path, ask('preflightProductKnowledgeImport', { actor: admin }));
    assert.ok('token' in passed, JSON.stringify(passed));
    // The commit names the revision that the preflight was based on, so a change in between would
    // be noticed.
    return ask('commitProductKnowledgeImport', { token: passed.token, ...change(passed.baseRevision) });
  }

  const table = join(desktop.folder, '商品.csv');
  await withFile(table, ask('writeProductKnowledgeCsvTemplate'));
  // The template is one header line behind a byte order mark, so the row can simply be appended.
  assert.match(readFileSync(table, 'utf8'), /^\uFEFFsource_id,[\w,]+\r\n$/);
  appendFileSync(table, templateRow('保温杯'));
  await importFile(table);
  // Import, approval, second import and rollback each raise the revision by one: 1, 2, 3 and 4.
  // Choosing the current product does not count.
  await ask('approveProductKnowledge', { id: cup.id, ...change(1) });
  assert.equal((await ask('setCurrentProduct', cup.id)).context.currentProduct?.name, '保温杯');

  const archive = join(desktop.folder, '商品.json');
  await withFile(archive, ask('exportProductKnowledge'));
  const { batchId, snapshot } = await importFile(archive);
  // The imported export makes the entry a draft again, and with that it stops being the current
  // product.
  assert.equal(snapshot.context.currentProduct, null);
  await ask('rollbackProductKnowledgeImport', { batchId, ...change(3) });
  // Newest first: the rollback, the second import, the approval, the first import. The rollback
  // adds a version and removes none, and it does not bring the approval back.
  assert.deepEqual(
    (await ask('getProductKnowledgeVersions', cup.id)).map(({ entry }) => entry.status),
    ['draft', 'draft', 'approved', 'draft'],
  );
  assert.equal((await ask('getBootstrap')).productKnowledge.revision, 4);
});

test('a table that Excel saved in GBK is refused in plain words', async (t) => {
  const { ask, platform, quit, log } = await startedHost(t);
  const table = (platform.dialogs.chosenFile = join(temporaryFolder(t), '商品.csv'));
  await ask('writeProductKnowledgeCsvTemplate');
  const cupInGbk = '\xb1\xa3\xce\xc2\xb1\xad';
  // `latin1` writes each of these characters as one byte, so the name arrives on disk as raw GBK.
  // The byte order mark is cut off first, because it does not fit into one byte.
  writeFileSync(table, readFileSync(table, 'utf8').slice(1) + templateRow(cupInGbk), 'latin1');
  assert.partialDeepStrictEqual(await ask('preflightProductKnowledgeImport', { actor: admin }), {
    ok: false,
    errors: [{ index: null, code: 'invalid-standard-import', message: PRODUCT_FILE_NOT_UTF8_MESSAGE }],
  });
  await quit();
  assert.ok(log().some(({ type }) => type === 'product_knowledge.import_adapter_rejected'));
});

test('of two changes made on the same view, the second is told to refresh', async (t) => {
  const { ask, host, pushed } = await startedHost(t);
  // The product goes straight into the store, so no event is pushed for it below.
  const { revision } = host.services.productKnowledgeStore!.upsert(cup);
  const request = { id: cup.id, ...change(revision) };
  // The text `'true'` is no confirmation. The refusal must leave the revision alone, or the same
  // request would fail on the next line.
  await assert.rejects(ask('approveProductKnowledge', { ...request, confirmed: 'true' }), /明确确认后才能审批/);
  await ask('approveProductKnowledge', request);
  // Still names the revision from before the approval, as a second window with an old view would.
  await assert.rejects(ask('disableProductKnowledge', { ...request, reason: '下架' }), /请刷新后重试/);
  await ask('disableProductKnowledge', { ...request, reason: '下架', ...change(2) });
  // The later spread replaces the old revision in `request`. Going back to version 2 gives a
  // draft, so the product has to be approved anew.
  await ask('rollbackProductKnowledge', { ...request, version: 2, ...change(3) });
  // Three events for five requests: the two refused ones push nothing.
  assert.deepEqual(
    pushed('onProductKnowledgeEvent').map(({ kind, snapshot }) => `${kind} ${snapshot.entries[0]?.status}`),
    ['entry-approved approved', 'entry-disabled disabled', 'entry-rolled-back draft'],
  );
});

test('during a session "这个多少钱" follows the product that the seller puts on the table', async (t) => {
  const { ask, host } = await startedHost(t);
  const store = host.services.productKnowledgeStore!;
  addApproved(store, cup);
  addApproved(store, pan);
  host.runtime.start();
  // The question stays the same while the product changes, so the second round fails if the first
  // product is remembered.
  for (const { id } of [cup, pan]) {
    await ask('setCurrentProduct', { id });
    assert.equal(store.resolveProductReference('这个多少钱').resolvedProduct?.id, id);
  }
  await ask('clearCurrentProduct');
  // With nothing on the table both products are merely recent, and the store names the ambiguity
  // instead of picking one.
  assert.equal(store.resolveProductReference('这个多少钱').reason, 'multiple-recent-products');
});

test('the reply to a switch does not bring back a product that was cleared while it waited', async (t) => {
  const { ask, host } = await startedHost(t);
  addApproved(host.services.productKnowledgeStore!, cup);
  // The clearing is sent before the switch has been answered. The reply to the switch must show
  // the state at the time of answering, not the product it had set.
  const [switched] = await Promise.all([ask('setCurrentProduct', { id: cup.id }), ask('clearCurrentProduct')]);
  assert.equal(switched.context.currentProduct, null);
});

test('a damaged product fails neither the start-up record nor the host that reads it beforehand', async (t) => {
  const { ask, host, clock, userData } = await startedHost(t);
  host.services.productKnowledgeStore!.upsert(cup);
  // Cuts the stored JSON down to an opening brace, behind the back of the running host.
  execIn(join(userData, 'product-knowledge-v1.sqlite'), "UPDATE product_knowledge_entries SET snapshot_json = '{'");
  // Lets the host's timers of the next second run on the damaged row before the page asks for its
  // start-up record.
  clock.tick(1000);
  const { productKnowledge, operationalWarnings } = await ask('getBootstrap');
  // The unreadable entry is left out and reported as a warning, and the rest of the record still
  // arrives.
  assert.deepEqual(productKnowledge.entries, []);
  assert.partialDeepStrictEqual(operationalWarnings, [{ code: 'product-unreadable' }]);
});

test('a process killed while it commits leaves each batch whole or absent', async (t) => {
  await killWhileImporting(temporaryFolder(t), 4);
});

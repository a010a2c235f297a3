/*
 * Checks that an export built in steps equals one made at once, that it starts again when the
 * store changes meanwhile, and that the importer accepts an export whose product ids contain a
 * suspicious word. The tests fill a fresh store, and join the pieces of a stepwise export before
 * comparing or parsing them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { preflightStandardProductImport } from '../import/standard/product-import-adapter.ts';
import { addApproved, cup, numberedProduct, openStore } from '../testing/products.ts';
import { buildExportFile } from './export-file.ts';

for (const count of [0, 101])
  test(`${count} products in steps give the bytes of an export made at once`, async (t) => {
    const { store, clock } = openStore(t);
    for (let number = 0; number < count; number++)
      addApproved(store, { ...numberedProduct(number, 1), summary: '两\n行' });
    const atOnce = store.exportData({ includeVersions: true, includeAudit: true });
    // Two audit entries per product show that the history is really part of the comparison.
    assert.equal(atOnce.audit?.length, 2 * count);
    const { pieces } = await buildExportFile(store, clock.now);
    assert.equal([...pieces].join(''), `${JSON.stringify(atOnce, null, 2)}\n`);
  });

test('a change during the export makes it begin again', async (t) => {
  const { store, clock } = openStore(t);
  store.upsert(cup);
  const exporting = buildExportFile(store, clock.now);
  // This change comes after the export has begun and before it is awaited, so the result must show
  // revision 2 and the new name.
  store.upsert({ ...cup, name: '新杯' });
  assert.partialDeepStrictEqual(JSON.parse([...(await exporting).pieces].join('')), {
    revision: 2,
    entries: [{ name: '新杯' }],
  });
});

test('the export of a biscuit seller can be made and read again', (t) => {
  const { store } = openStore(t);
  store.upsert({ id: 'product_cookie_box', sku: 'C-1', name: '曲奇礼盒' });
  const file = store.exportData({ includeVersions: true });
  const read = (content: object) =>
    preflightStandardProductImport({ content: JSON.stringify(content), filename: 'a.json' });
  assert.equal(read(file).ok, true);
  // The word is accepted inside a product id, but a bare "cookie" key is refused in the same
  // place. The next case shows that an id-like key is not accepted deeper down, within a version.
  assert.equal(read({ ...file, versions: { cookie: [] } }).ok, false);
  assert.equal(read({ ...file, versions: { product_cookie_box: [{ product_cookie_jar: 1 }] } }).ok, false);
});

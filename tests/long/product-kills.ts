// Kills a process again and again while it commits product imports. A batch must be there whole or not at all.
import assert from 'node:assert/strict';
import { existsSync, mkdtempDisposableSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createProductKnowledgeStore } from '../../desktop/src/product-knowledge/store/product-knowledge.ts';
import { killWhileWriting } from '../harness/kill-while-writing.ts';

const PRODUCTS = 20;

/** Returns how many of the kills fell inside a transaction. */
export async function killWhileImporting(folder: string, rounds: number): Promise<number> {
  const databasePath = join(folder, 'products.sqlite');
  let insideTransaction = 0;
  for (let round = 0; round < rounds; round++) {
    const answered = await killWhileWriting('tests/products/batch-writer.ts', [databasePath, `${PRODUCTS}`]);
    if (existsSync(`${databasePath}-journal`)) insideTransaction++;
    const store = createProductKnowledgeStore({ databasePath });
    const { revision } = store;
    assert.ok(revision >= Number(answered.at(-1)), 'an answered batch was lost');
    // Every batch rewrites every product, so each has as many versions as there were batches.
    assert.deepEqual(
      store.listEntries().map(({ version }) => version),
      Array(PRODUCTS).fill(revision),
    );
    assert.equal(store.listAudit()[0]?.resultRevision, revision);
    assert.ok(store.listImportBatches().some(({ commitRevision }) => commitRevision === revision));
    store.close();
  }
  return insideTransaction;
}

if (import.meta.main) {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'tingfan-long-'));
  const rounds = 100;
  const inside = await killWhileImporting(folder.path, rounds);
  console.log(`${rounds} kills, ${inside} of them inside a transaction: every batch was whole or absent.`);
}

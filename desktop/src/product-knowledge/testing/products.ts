// Products, operators and a store for tests.
import type { MaintenanceActor } from '../../shared/product-knowledge/product-maintenance.ts';
import { ManualClock } from '../../shared/testing/manual-clock.ts';
import { createProductKnowledgeStore, type ProductKnowledgeStore } from '../store/product-knowledge.ts';
import type { ProductStoreOptions } from '../store/store-options.ts';

/**
 * Shared by the import helper below and by tests that need someone to act as an administrator.
 */
export const admin: MaintenanceActor = { id: 'wang.01', displayName: '小王', role: 'administrator' };
export const provenance = { sourceType: 'manual', sourceReference: '价目表', observedAt: '2026-05-01T10:00:00+08:00' };
export const fileSource = {
  sourceId: 'erp:2026-05',
  sourceSystem: 'erp',
  sourceVersion: 'v1',
  observedAt: '2026-05-01T02:00:00.000Z',
};

export const cup = { id: 'product_cup_01', sku: 'CUP-1', name: '保温杯', aliases: ['水杯'] };
export const pan = { id: 'product_pan_01', sku: 'PAN-1', name: '不粘锅' };

/**
 * The number is padded to four digits, so 7 gives SKU-0007. An itemCount of 0 gives an empty
 * knowledge list. The filler only lengthens: each text is itemLength characters long unless its
 * own prefix is already longer.
 */
export const numberedProduct = (number: number, itemCount = 0, itemLength = 20) => ({
  sku: `SKU-${String(number).padStart(4, '0')}`,
  name: `第${number}号保温杯`,
  knowledgeItems: Array.from({ length: itemCount }, (_, item) => ({
    category: '材质',
    text: `${item}号`.padEnd(itemLength, '内胆是不锈钢，杯盖可以拆洗。'),
    ...provenance,
  })),
});

/**
 * Time stands still at a fixed instant until the test moves the returned clock. The options are
 * spread last, so a test that passes its own now is no longer driven by that clock.
 */
export function openStore(t: { after(cleanUp: () => void): void }, options: ProductStoreOptions = {}) {
  const clock = new ManualClock(Date.parse('2026-05-01T00:00:00Z'));
  const store = createProductKnowledgeStore({ now: clock.now, ...options });
  t.after(store.close);
  return { store, clock };
}

/** Returns the product's id. */
export function addApproved(store: ProductKnowledgeStore, input: object): string {
  // The id comes from the approved entry.
  return store.approve(store.upsert(input).entry.id, { reviewer: '小王' }).entry.id;
}

export const importAll = (store: ProductKnowledgeStore, inputs: readonly object[]) =>
  store.commitImport(store.preflightImport(inputs), { actor: admin });

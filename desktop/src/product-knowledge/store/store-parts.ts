// What the operations of one product store work on.
import type { Database } from '../../base/sqlite.ts';
import { textOf, type PlainRecord } from '../../shared/values.ts';
import { PRODUCT_ID } from '../entry/identifiers.ts';
import { inForm } from '../entry/value-rules.ts';
import { createCurrentProduct } from './references/current-product.ts';
import type { ProductStoreOptions } from './store-options.ts';
import { createBatchTable } from './tables/batch-table.ts';
import { createCatalog } from './tables/catalog.ts';
import { createProductTable } from './tables/product-table.ts';

export function createStoreParts(database: Database, options: Required<ProductStoreOptions>) {
  const { now, idFactory, onEvent, recentWindowMs, recentLimit } = options;
  function emit(eventName: string, fields: PlainRecord): void {
    try {
      // The fields are spread last, so a field called `eventName` would replace the name given
      // here.
      onEvent({ eventName, ...fields });
    } catch {
      // The change is committed by now, so a failing listener must not make it look refused.
    }
  }

  // Shared by the product and the batch table, so the id in this event may be that of a product or
  // of a batch.
  const onUnreadable = (id: string) => emit('product_knowledge.row_unreadable', { id });
  const entries = createProductTable(database, onUnreadable);

  function timestamp(): string {
    const time = now();
    // `toISOString` would throw a RangeError for NaN or Infinity; this check refuses them first
    // with a message of its own.
    if (!Number.isFinite(time)) throw new Error('当前时间无效，无法更新商品知识');
    return new Date(time).toISOString();
  }

  return {
    database,
    entries,
    catalog: createCatalog(database, entries),
    batches: createBatchTable(database, onUnreadable),
    currentProduct: createCurrentProduct({ getEntry: entries.byId, emit, now, recentWindowMs, recentLimit }),
    emit,
    timestamp,
    // The factory may come from the options, so its result is trimmed and held against
    // `PRODUCT_ID`. `byId` demands the same pattern, and would not find a product stored under an
    // id outside it.
    generateId: () => inForm(textOf(idFactory()).trim(), PRODUCT_ID, '商品编号生成失败'),
  };
}

export type ProductStoreParts = ReturnType<typeof createStoreParts>;

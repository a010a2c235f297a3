// All products, kept in memory between changes: reading and checking 500 rows would hold up the live sound for 30 ms.
import type { Database } from '../../../base/sqlite.ts';
import { PRODUCT_STATUSES, type ProductKnowledgeEntry } from '../../../shared/product-knowledge/product-entry.ts';
import { asRecord, deepFreeze, isOneOf, textOf } from '../../../shared/values.ts';
import { normalizeKey } from '../../entry/value-rules.ts';
import { keptUntilChange } from './database.ts';
import type { ProductTable } from './product-table.ts';

const copies = <Item extends object>(items: readonly Item[]) => items.map((item) => ({ ...item }));

/** Many times quicker than `structuredClone`, which would copy every text. */
const copyOf = (entry: ProductKnowledgeEntry): ProductKnowledgeEntry => ({
  ...entry,
  aliases: [...entry.aliases],
  terms: copies(entry.terms),
  knowledgeItems: copies(entry.knowledgeItems),
  outwardPhrases: copies(entry.outwardPhrases),
  source: entry.source && { ...entry.source },
  price: entry.price && { ...entry.price },
  inventory: entry.inventory && { ...entry.inventory },
});

const nameKeys = ({ sku, name, aliases }: ProductKnowledgeEntry) =>
  [sku, name, ...aliases].map(normalizeKey).filter(Boolean);

export function createCatalog(database: Database, entries: ProductTable) {
  const products = keptUntilChange(database, () =>
    entries.all().map((entry) => ({ entry: deepFreeze(entry), keys: nameKeys(entry) })),
  );

  return {
    listEntries(filter?: unknown): ProductKnowledgeEntry[] {
      const { status } = asRecord(filter);
      const wanted = status === undefined ? null : textOf(status);
      if (wanted !== null && !isOneOf(wanted, PRODUCT_STATUSES)) throw new Error('商品状态筛选值无效');
      return products()
        .filter(({ entry }) => wanted === null || entry.status === wanted)
        .map(({ entry }) => copyOf(entry));
    },

    /** The approved products whose SKU, name or alias occurs in the text. They are the kept ones, frozen. */
    matchNamedProducts(text: string): ProductKnowledgeEntry[] {
      const textKey = normalizeKey(text);
      return products()
        .filter(({ entry, keys }) => entry.status === 'approved' && keys.some((key) => textKey.includes(key)))
        .map(({ entry }) => entry);
    },
  };
}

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

const WITHIN_NUMBER = String.raw`\p{Nd}(?=\p{Nd})|[十百零](?=[一二三四五六七八九]号)`;

/** False for a key that only occurs within a longer number: "A1" in "A12", "一号" in "十一号". */
function standsAlone(text: string, key: string): boolean {
  const pattern = Array.from(key).join(String.raw`[\p{P}\p{S}\s]*`);
  const whole = new RegExp(String.raw`(?<!${WITHIN_NUMBER})${pattern}(?!(?<=\p{Nd})\p{Nd})`, 'u');
  return whole.test(text.normalize('NFKC').toLowerCase());
}

const UNIT = String.raw`\s*(?:块\p{Nd}?|[元折件个只双套条盒瓶包袋箱支片斤克公厘米升岁天码%])|[a-z]`;
const AMOUNT = new RegExp(String.raw`(?<!\p{Nd})\p{Nd}+(?:\.\p{Nd}+)?(?:${UNIT})`, 'gu');

/** Whether each number in the text counts something, as in "买2件多少钱", which does not ask for the product "2". */
const hasOnlyAmounts = (text: string) => !/\p{Nd}/u.test(text.normalize('NFKC').toLowerCase().replace(AMOUNT, ''));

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

    /**
     * The approved products whose SKU, name or alias occurs in the text. They are the kept ones, frozen. Those that occur
     * only within a longer number are no match, but show that the text names something that is not here.
     */
    matchNamedProducts(text: string): Record<'named' | 'withinNumbers', ProductKnowledgeEntry[]> {
      const textKey = normalizeKey(text);
      const ignoresNumbers = hasOnlyAmounts(text);
      const occurs = (key: string) => textKey.includes(key) && !(ignoresNumbers && /^\p{Nd}+$/u.test(key));
      const found = products().filter(({ entry, keys }) => entry.status === 'approved' && keys.some(occurs));
      const groups = Map.groupBy(found, ({ keys }) => keys.some((key) => occurs(key) && standsAlone(text, key)));
      const entriesOf = (isNamed: boolean) => (groups.get(isNamed) ?? []).map(({ entry }) => entry);
      return { named: entriesOf(true), withinNumbers: entriesOf(false) };
    },
  };
}

// The columns that entries and candidates share, and the key under which two of them are the same term.
import type { MemoryCategory, MemoryTerm } from '../../../shared/memory/memory-types.ts';
import { normalizedKey } from '../request-rules.ts';

export function keyColumns({ targetLanguage, sourceText, scope }: MemoryTerm) {
  return {
    target_language: targetLanguage,
    source_key: normalizedKey(sourceText),
    scope_shop: scope.shop,
    scope_product: scope.product,
    scope_presenter: scope.presenter,
    scope_activity: scope.activity,
  };
}

/** The condition that goes with `keyColumns`. */
export const HAS_KEY = `target_language = :target_language AND source_key = :source_key AND scope_shop = :scope_shop
  AND scope_product = :scope_product AND scope_presenter = :scope_presenter AND scope_activity = :scope_activity`;

export const TERM_COLUMNS = [
  'target_language',
  'source_key',
  'scope_shop',
  'scope_product',
  'scope_presenter',
  'scope_activity',
  'category',
  'source_text',
  'target_text',
  'priority',
  'valid_from',
  'valid_until',
  'high_risk',
] as const;

export type TermRow = ReturnType<typeof keyColumns> & {
  category: MemoryCategory;
  source_text: string;
  target_text: string;
  priority: number;
  valid_from: string | null;
  valid_until: string | null;
  high_risk: number;
};

export function termColumns(term: MemoryTerm): TermRow {
  return {
    ...keyColumns(term),
    category: term.category,
    source_text: term.sourceText,
    target_text: term.targetText,
    priority: term.priority,
    valid_from: term.validFrom,
    valid_until: term.validUntil,
    high_risk: Number(term.highRisk),
  };
}

/** `flags` go in the middle, where the stored form of an entry has them. */
export function termOf<Flags extends object>(row: TermRow, flags: Flags): MemoryTerm & Flags {
  return {
    category: row.category,
    sourceText: row.source_text,
    targetText: row.target_text,
    targetLanguage: row.target_language,
    ...flags,
    priority: row.priority,
    scope: {
      shop: row.scope_shop,
      product: row.scope_product,
      presenter: row.scope_presenter,
      activity: row.scope_activity,
    },
    validFrom: row.valid_from,
    validUntil: row.valid_until,
    highRisk: row.high_risk === 1,
  };
}

/** Inserts a row, or overwrites the row of the same id. Each column is a named parameter. */
export function insertOrUpdate(table: string, columns: readonly string[]): string {
  return `INSERT INTO ${table} (id, ${columns.join(', ')}) VALUES (:id, :${columns.join(', :')})
    ON CONFLICT (id) DO UPDATE SET ${columns.map((column) => `${column} = excluded.${column}`).join(', ')}`;
}

// What may be said of a product in public: its content once it is approved, and nothing before or after.
import type {
  ApprovedOutwardContext,
  ApprovedReplyEntry,
  PhraseFilters,
} from '../../../shared/product-knowledge/product-context.ts';
import type { ProductKnowledgeEntry, ProductOutwardPhrase } from '../../../shared/product-knowledge/product-entry.ts';
import { fieldsOf } from '../../../shared/unchecked.ts';
import { optionalText } from '../../entry/value-rules.ts';
import { productSummary } from './product-summary.ts';

/**
 * An empty filter lets every phrase through, and when both are given a phrase must match both.
 */
function matchingPhrases(phrases: readonly ProductOutwardPhrase[], filters: PhraseFilters): ProductOutwardPhrase[] {
  // The filter is put into lower case, so "EN" finds phrases stored as "en". The category below is
  // compared exactly as written.
  const language = optionalText(filters.language, '话术语言筛选', 20).toLowerCase();
  const category = optionalText(filters.category, '话术类别筛选', 80);
  return phrases.filter(
    (phrase) => (!language || phrase.language === language) && (!category || phrase.category === category),
  );
}

/**
 * Keyed by the statuses that are not approved, with "missing" for a null entry.
 */
const REFUSAL_REASONS = {
  missing: 'product-not-found',
  disabled: 'product-disabled',
  draft: 'product-not-approved',
} as const;

export function outwardContextOf(entry: ProductKnowledgeEntry | null, filters?: PhraseFilters): ApprovedOutwardContext {
  // The optional chaining sends a null entry down this path too. A refusal carries at most the
  // summary, so no phrases leave with it.
  if (entry?.status !== 'approved')
    return {
      status: 'manual-confirmation-required',
      reason: REFUSAL_REASONS[entry?.status ?? 'missing'],
      canUseForOutwardSpeech: false,
      product: entry && productSummary(entry),
    };
  // These four fields are taken out so that the rest can go out as the product. A field added to
  // the entry later goes out as well, unless it is named here.
  const { source: _source, status: _status, createdAt: _createdAt, updatedAt: _updatedAt, ...product } = entry;
  return {
    status: 'approved-source',
    reason: 'approved-product-knowledge',
    canUseForOutwardSpeech: true,
    product: { ...product, outwardPhrases: matchingPhrases(entry.outwardPhrases, fieldsOf(filters)) },
    dynamicFactsCarrySourceAndObservedAt: true,
    actualDynamicSourceConnected: false,
  };
}

/**
 * A refused context gives an empty list, not an error. Phrase ids are prefixed with the product
 * id, as in "product_kettle:phrase_002", so phrases of different products stay apart.
 */
export function replyEntriesOf({ canUseForOutwardSpeech, product }: ApprovedOutwardContext): ApprovedReplyEntry[] {
  if (!canUseForOutwardSpeech) return [];
  return product.outwardPhrases.map(({ id, category, text, language }) => ({
    id: `${product.id}:${id}`,
    category,
    answer: text,
    language,
    approved: true,
    productId: product.id,
    productVersion: product.version,
  }));
}

// A session's term list, in four layers: the term memory, the current product, the materials and the built-in phrases.
import { withLiveCommercePhrases } from '../shared/business/live-commerce-phrases.ts';
import type * as Session from '../shared/memory/session-memory-types.ts';
import { fitsPhraseBounds, mergeTermPhrases, termPhraseKey } from '../shared/memory/term-phrases.ts';
import type {
  ApprovedOutwardContent,
  ApprovedOutwardContext,
  CurrentProductContext,
} from '../shared/product-knowledge/product-context.ts';
import type { Unchecked } from '../shared/unchecked.ts';
import { normalizeLanguage } from './terms/request-rules.ts';

type Request = Unchecked<Session.SessionContextRequest>;
/**
 * The context before the materials have been counted; `mergeInto` or `withoutMaterials` completes
 * it.
 */
type WithProduct = Omit<Session.MemorySessionContext, 'translationMaterials'>;

export interface ProductTerms {
  getCurrentContext(): Pick<CurrentProductContext, 'currentProduct'>;
  getApprovedOutwardContext(id: string): ApprovedOutwardContext;
}

/** The prepared pairs of one language. */
export interface PreparedMaterials {
  readonly revision: number;
  readonly preparedCount: number;
  mergeInto(context: WithProduct): Session.MemorySessionContext;
}

export interface SessionContextLayers {
  /**
   * Called first and once for each assembly; its `enabled` also decides about the materials.
   */
  readonly memory: (request: Request) => Session.MemoryLayer;
  readonly products: ProductTerms;
  readonly materials: (targetLanguage: string) => PreparedMaterials;
  readonly liveCommercePhrasesEnabled: () => boolean;
}

/** A product term takes the place of the memory's pair for the same term. */
function withProductTerms(
  memory: Session.MemoryLayer,
  { product }: ApprovedOutwardContent,
  language: string,
): WithProduct {
  let phrases = mergeTermPhrases(memory.phrases);
  let { entries, truncated } = memory;
  let termCount = 0;
  for (const { sourceText, targetText, targetLanguage } of product.terms) {
    const key = termPhraseKey(sourceText);
    // `language` is already normalized, so only the term's side is lowered here: 'EN' matches
    // 'en'. Terms with an empty key or a blank translation are skipped without counting as
    // truncated.
    if (targetLanguage.toLowerCase() !== language || !key || !targetText.trim()) continue;
    const merged = mergeTermPhrases(phrases, { [sourceText]: targetText });
    // The merged result is tested, not the count of terms, since a term that replaces a pair need
    // not make the list longer. After a refusal the loop goes on, because a later term may still
    // fit.
    if (!fitsPhraseBounds(merged)) {
      truncated = true;
      continue;
    }
    phrases = merged;
    termCount++;
    // The entry with the same key is removed and the product's one goes to the end, so `entries`
    // keeps a single entry for the term, in step with `phrases`. The count was raised just before,
    // so the ids start at 1.
    entries = [
      ...entries.filter((entry) => termPhraseKey(entry.sourceText) !== key),
      {
        id: `product:${product.id}:${termCount}`,
        sourceText,
        targetText,
        priority: 100,
        scope: memory.scope,
        version: product.version,
        reason: `本场已确认商品：${product.name}`,
        strictShortTargetMatch: true,
      },
    ];
  }
  // One accepted term is enough to enable the context, even with the memory switched off.
  const applied = termCount > 0;
  return {
    ...memory,
    enabled: memory.enabled || applied,
    appliedCount: Object.keys(phrases).length,
    entries,
    phrases,
    protectedTargets: [...new Set(Object.values(phrases))],
    truncated,
    productKnowledge: {
      applied,
      reason: applied ? 'approved-current-product-terms' : 'no-target-language-terms',
      productId: product.id,
      productName: product.name,
      productVersion: product.version,
      termCount,
      pronounsAutomaticallyMapped: false,
    },
  };
}

function buildSessionContextWithCurrentProduct(
  memory: Session.MemoryLayer,
  products: ProductTerms,
  language: string,
): WithProduct {
  const { currentProduct } = products.getCurrentContext();
  // Without a current product this stays empty and the reason becomes 'no-current-product'. A
  // product that may not be used gives its own reason, and in both cases the memory's pairs pass
  // through unchanged.
  const outward = currentProduct && products.getApprovedOutwardContext(currentProduct.id);
  if (outward?.canUseForOutwardSpeech) return withProductTerms(memory, outward, language);
  const reason = outward?.reason ?? 'no-current-product';
  return { ...memory, productKnowledge: { applied: false, reason, termCount: 0 } };
}

/**
 * Reports all prepared pairs as excluded: with 1 prepared, 0 are included and 1 is excluded.
 */
function withoutMaterials(context: WithProduct, { revision, preparedCount }: PreparedMaterials) {
  return {
    ...context,
    translationMaterials: { revision, preparedCount, includedCount: 0, excludedCount: preparedCount },
  };
}

/**
 * The order of the layers matters: product terms are merged into the memory's, the materials
 * receive that result, and the built-in phrases are added last.
 */
export function assembleSessionContext(layers: SessionContextLayers, request: Request): Session.MemorySessionContext {
  const memory = layers.memory(request);
  const targetLanguage = normalizeLanguage(request?.targetLanguage);
  const withProduct = buildSessionContextWithCurrentProduct(memory, layers.products, targetLanguage);
  const materials = layers.materials(targetLanguage);
  // The memory's switch also governs the materials, but not the product's terms.
  const context = memory.enabled ? materials.mergeInto(withProduct) : withoutMaterials(withProduct, materials);
  const enabled = layers.liveCommercePhrasesEnabled();
  // Only `phrases` is replaced, so the built-in phrases are missing from `appliedCount`, `entries`
  // and `protectedTargets`, which were worked out before.
  return { ...context, phrases: withLiveCommercePhrases(context.phrases, { targetLanguage, enabled }) };
}

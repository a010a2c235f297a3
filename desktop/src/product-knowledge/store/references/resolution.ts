// Ties a sentence or a question to exactly one approved product. In doubt it asks for a person and never guesses.
import type {
  ManualConfirmationReason,
  PhraseFilters,
  ProductReferenceResolution,
  ProductSummary,
  ResolvedOutwardContext,
  ResolvedReason,
} from '../../../shared/product-knowledge/product-context.ts';
import { asRecord, isPlainRecord, type PlainRecord } from '../../../shared/values.ts';
import { assertNoSecretMaterial } from '../../entry/secret-material.ts';
import { requiredText } from '../../entry/value-rules.ts';
import type { ProductStoreParts } from '../store-parts.ts';
import { outwardContextOf } from './outward-content.ts';
import { productSummary } from './product-summary.ts';
import { hasAmbiguousProductReference, hasDemonstrative } from './reference-words.ts';

export interface ReferenceOptions {
  /** A product that a person has named; it outranks the text. */
  readonly explicitProductId?: unknown;
}

/**
 * Gives one text per sample, so a sample without usable text counts as the question itself:
 * samples with the texts '多少钱' and ' ' give the first text and then the question. The question is
 * passed on unchecked; `resolveReference` puts it through `requiredText`.
 */
function sampleTexts({ question, samples }: PlainRecord): unknown[] {
  if (!Array.isArray(samples) || samples.length === 0) return [question];
  return samples.map(asRecord).map(({ text }) => (typeof text === 'string' && text.trim() ? text : question));
}

export function createReferenceResolver({ entries, catalog, currentProduct }: ProductStoreParts) {
  const resolvedReference = (reason: ResolvedReason, resolvedProduct: ProductSummary): ProductReferenceResolution => ({
    status: 'resolved',
    reason,
    resolvedProduct,
    candidates: [],
    mayUseForOutwardSpeech: true,
    contextRevision: currentProduct.contextRevision(),
  });

  const manualResolution = (
    reason: ManualConfirmationReason,
    candidates: readonly ProductSummary[] = [],
  ): ProductReferenceResolution => ({
    status: 'manual-confirmation-required',
    reason,
    resolvedProduct: null,
    candidates,
    mayUseForOutwardSpeech: false,
    contextRevision: currentProduct.contextRevision(),
  });

  const noReference = (): ProductReferenceResolution => ({
    status: 'no-product-reference',
    reason: 'no-name-or-pronoun-detected',
    resolvedProduct: null,
    candidates: [],
    mayUseForOutwardSpeech: false,
    contextRevision: currentProduct.contextRevision(),
  });

  /** Returns null when there is no product at all. */
  function resolveAmong(products: readonly ProductSummary[], one: ResolvedReason, several: ManualConfirmationReason) {
    // Two products come back as candidates under `several`, while one is resolved under `one`. On
    // null the callers go on to their next rule.
    if (products.length > 1) return manualResolution(several, products);
    return products[0] ? resolvedReference(one, products[0]) : null;
  }

  // A draft or disabled product is handed back as the one candidate, while an id that `byId` finds
  // nothing for leaves the candidates empty. The text is not tried as a second chance.
  function resolveExplicit(id: unknown): ProductReferenceResolution {
    const entry = entries.byId(id);
    if (entry?.status === 'approved') return resolvedReference('explicit-product-id', productSummary(entry));
    return manualResolution('explicit-product-not-approved', entry ? [productSummary(entry)] : []);
  }

  // The approved current product wins, however many recent ones there are. Without it a single
  // recent product is enough, but two already need a person.
  function resolveDemonstrative(): ProductReferenceResolution {
    const current = currentProduct.approvedCurrent();
    if (current) return resolvedReference('explicit-current-product', current);
    return (
      resolveAmong(currentProduct.recentApprovedCandidates(), 'single-recent-product', 'multiple-recent-products') ??
      manualResolution('no-current-or-recent-product')
    );
  }

  // The rules run in a fixed order: explicit id, names in the text, numbers that name something
  // unknown, ambiguous words, then a demonstrative. The first that answers ends the search, so
  // moving one changes which product is meant.
  function resolveReference(input: unknown, options?: ReferenceOptions, ofViewer = false): ProductReferenceResolution {
    const text = requiredText(input, '待解析话术', 2000);
    assertNoSecretMaterial(asRecord(options), '商品指代解析请求');
    // Tested for truth, so an empty or null id counts as not given and the text decides.
    if (options?.explicitProductId) return resolveExplicit(options.explicitProductId);

    const { named, withinNumbers } = catalog.matchNamedProducts(text);
    const byName = resolveAmong(named.map(productSummary), 'unique-name-or-alias', 'multiple-named-products');
    if (byName) return byName;
    // A viewer who asks for number 12, when only number 1 is known, means neither that nor the current product.
    if (ofViewer && withinNumbers.length > 0)
      return manualResolution('multiple-named-products', withinNumbers.map(productSummary));
    // Has to come before `hasDemonstrative`; otherwise a text that both accept could resolve to
    // the current product instead of asking.
    if (hasAmbiguousProductReference(text))
      return manualResolution('multiple-pronouns-require-confirmation', currentProduct.recentApprovedCandidates());
    return hasDemonstrative(text) ? resolveDemonstrative() : noReference();
  }

  const resolveProductReference = (text: unknown, options?: ReferenceOptions) => resolveReference(text, options);

  /** Every sample must mean the same product. One that points at none means the current product. */
  function resolveHighFrequencyQuestion(question: unknown): ProductReferenceResolution {
    if (!isPlainRecord(question)) throw new Error('高频问题必须是对象');
    const current = currentProduct.approvedCurrent();
    // Keyed by id, so that samples for the same product count once: samples meaning p1, p1 and p2
    // leave two entries, and `resolveAmong` then asks for a person.
    const meant = new Map<string, ProductSummary>();
    for (const text of sampleTexts(question)) {
      const resolution = resolveReference(text, {}, true);
      // One doubtful sample settles the whole question; the later ones are not looked at.
      if (resolution.status === 'manual-confirmation-required') return resolution;
      const product = resolution.resolvedProduct ?? current;
      if (!product) return manualResolution('no-current-product');
      meant.set(product.id, product);
    }
    // Each pass of the loop either returns or adds a product, and there is at least one text, so
    // the map is not empty here. The fallback covers the null that `resolveAmong` may return.
    return (
      resolveAmong(
        [...meant.values()],
        'unique-approved-product',
        'high-frequency-question-matches-multiple-products',
      ) ?? manualResolution('no-current-product')
    );
  }

  function resolveOutwardContext(text: unknown, options?: ReferenceOptions & PhraseFilters): ResolvedOutwardContext {
    const resolution = resolveProductReference(text, options);
    if (resolution.status !== 'resolved') return { resolution, outward: null };
    // Reads the full entry by id, because the resolution carries a summary, and passes the options
    // on as phrase filters.
    const outward = outwardContextOf(entries.byId(resolution.resolvedProduct.id), options);
    // A product that was resolved but may not be spoken of turns into a manual case, so a caller
    // does not get `resolved` together with a null `outward`.
    if (outward.canUseForOutwardSpeech) return { resolution, outward };
    return {
      resolution: manualResolution('resolved-product-not-approved', [resolution.resolvedProduct]),
      outward: null,
    };
  }

  return { resolveProductReference, resolveHighFrequencyQuestion, resolveOutwardContext };
}

// What the live path sees of the products: the current one, what a text refers to, and what may be said of it.
import type { ProductKnowledgeEntry } from './product-entry.ts';

export type ProductSummary = Pick<
  ProductKnowledgeEntry,
  'id' | 'sku' | 'name' | 'aliases' | 'category' | 'status' | 'version' | 'updatedAt'
>;

export interface CurrentProductContext {
  /** Rises whenever the current product is switched, cleared or rewritten. */
  readonly contextRevision: number;
  readonly currentProduct: ProductSummary | null;
  /** The approved products that were switched to within the window, newest first. */
  readonly recentProducts: readonly ProductSummary[];
  readonly recentWindowMs: number;
  readonly contextPersisted: false;
}

export type ResolvedReason =
  | 'explicit-product-id'
  | 'unique-name-or-alias'
  | 'explicit-current-product'
  | 'single-recent-product'
  | 'unique-approved-product';

export type ManualConfirmationReason =
  | 'explicit-product-not-approved'
  | 'multiple-named-products'
  | 'multiple-pronouns-require-confirmation'
  | 'multiple-recent-products'
  | 'no-current-or-recent-product'
  | 'no-current-product'
  | 'high-frequency-question-matches-multiple-products'
  | 'resolved-product-not-approved'
  /** A viewer's comment looked like a credential, so the business assistant did not ask the store. */
  | 'question-text-refused';

interface Resolution<Status, Reason, Product extends ProductSummary | null> {
  readonly status: Status;
  readonly reason: Reason;
  readonly resolvedProduct: Product;
  /** What a person may choose from; empty unless a confirmation is required. */
  readonly candidates: readonly ProductSummary[];
  readonly mayUseForOutwardSpeech: Product extends null ? false : true;
  readonly contextRevision: number;
}

export type ProductReferenceResolution =
  | Resolution<'resolved', ResolvedReason, ProductSummary>
  | Resolution<'manual-confirmation-required', ManualConfirmationReason, null>
  | Resolution<'no-product-reference', 'no-name-or-pronoun-detected', null>;

export type OutwardProduct = Omit<ProductKnowledgeEntry, 'source' | 'status' | 'createdAt' | 'updatedAt'>;

export interface ApprovedOutwardContent {
  readonly status: 'approved-source';
  readonly reason: 'approved-product-knowledge';
  readonly canUseForOutwardSpeech: true;
  readonly product: OutwardProduct;
  readonly dynamicFactsCarrySourceAndObservedAt: true;
  readonly actualDynamicSourceConnected: false;
}

export type ApprovedOutwardContext =
  | ApprovedOutwardContent
  | {
      readonly status: 'manual-confirmation-required';
      readonly reason: 'product-not-found' | 'product-disabled' | 'product-not-approved';
      readonly canUseForOutwardSpeech: false;
      readonly product: ProductSummary | null;
    };

/** Keeps the outward phrases of this language and category; an empty filter keeps all. */
export interface PhraseFilters {
  readonly language?: unknown;
  readonly category?: unknown;
}

export interface ResolvedOutwardContext {
  readonly resolution: ProductReferenceResolution;
  readonly outward: ApprovedOutwardContent | null;
}

/** An approved phrase, offered as a reply to a viewer. */
export interface ApprovedReplyEntry {
  readonly id: string;
  readonly category: string;
  readonly answer: string;
  readonly language: string;
  readonly approved: true;
  readonly productId: string;
  readonly productVersion: number;
}

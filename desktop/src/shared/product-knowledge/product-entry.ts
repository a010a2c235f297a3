// One product of the local store. The order of the fields is also the order in which they are stored.

export const PRODUCT_STATUSES = ['draft', 'approved', 'disabled'] as const;
export const PRODUCT_SOURCE_TYPES = [
  'manual',
  'file-import',
  'platform-export',
  'product-system',
  'inventory-system',
  'erp',
  'pim',
  'storefront',
  'other',
] as const;
export const INVENTORY_STATES = ['in-stock', 'low-stock', 'out-of-stock', 'preorder', 'unknown'] as const;
export const IMPORT_ADAPTERS = ['standard-json', 'standard-csv', 'legacy-json'] as const;

export type ProductStatus = (typeof PRODUCT_STATUSES)[number];
export type ImportAdapter = (typeof IMPORT_ADAPTERS)[number];

/** Which import delivered a product's content. */
export interface ImportSource {
  readonly adapter: ImportAdapter;
  readonly sourceId: string;
  readonly sourceSystem: string;
  readonly sourceVersion: string;
  readonly observedAt: string;
}

/** Where a fact that can go out of date came from, and when it was seen. */
export interface ProductProvenance {
  readonly sourceType: (typeof PRODUCT_SOURCE_TYPES)[number];
  readonly sourceReference: string;
  readonly observedAt: string;
}

export interface ProductTerm {
  readonly sourceText: string;
  readonly targetText: string;
  readonly targetLanguage: string;
}

export interface ProductKnowledgeItem extends ProductProvenance {
  readonly id: string;
  readonly category: string;
  readonly text: string;
}

export interface ProductOutwardPhrase {
  readonly id: string;
  readonly category: string;
  readonly language: string;
  readonly text: string;
}

export interface ProductPrice extends ProductProvenance {
  /** Decimal text, so that no digit is lost. */
  readonly amount: string;
  readonly currency: string;
}

export interface ProductInventory extends ProductProvenance {
  readonly state: (typeof INVENTORY_STATES)[number];
  readonly quantity: number | null;
  readonly unit: string;
}

/** What an operator writes of a product; the store adds the rest. */
export interface ProductContent {
  readonly sku: string;
  readonly name: string;
  readonly aliases: readonly string[];
  readonly category: string;
  readonly summary: string;
  readonly terms: readonly ProductTerm[];
  readonly knowledgeItems: readonly ProductKnowledgeItem[];
  readonly outwardPhrases: readonly ProductOutwardPhrase[];
  readonly source: ImportSource | null;
  readonly price: ProductPrice | null;
  readonly inventory: ProductInventory | null;
}

export interface ProductKnowledgeEntry extends ProductContent {
  readonly id: string;
  /** Only an approved product is used in a live session. */
  readonly status: ProductStatus;
  readonly approvedAt: string | null;
  readonly approvedBy: string;
  readonly createdAt: string;
  readonly updatedAt: string;
  readonly version: number;
}

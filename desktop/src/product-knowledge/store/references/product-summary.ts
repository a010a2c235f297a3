// What is shown of a product outside the store.
import type { ProductSummary } from '../../../shared/product-knowledge/product-context.ts';
import type { ProductKnowledgeEntry } from '../../../shared/product-knowledge/product-entry.ts';

export function productSummary(entry: ProductKnowledgeEntry): ProductSummary {
  const { id, sku, name, aliases, category, status, version, updatedAt } = entry;
  return { id, sku, name, aliases: [...aliases], category, status, version, updatedAt };
}

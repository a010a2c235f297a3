// Tells the buffer which products are approved, and hands it the texts of the current one.
import { setImmediate as nextTurn } from 'node:timers/promises';
import { Generation } from '../../../shared/generation.ts';
import type { ProductKnowledgeEntry } from '../../../shared/product-knowledge/product-entry.ts';
import type { ProductKnowledgeSnapshotRecord } from '../../../shared/product-knowledge/product-maintenance.ts';
import type { IngestRequest } from '../buffer/records.ts';
import type { ContextMemoryPorts } from './ports.ts';

type FeedPorts = Pick<ContextMemoryPorts, 'buffer' | 'products' | 'liveSessionId' | 'log'>;
type ProductSnapshot = Pick<ProductKnowledgeSnapshotRecord, 'entries' | 'context'>;

/** No other field of a product may leave the machine: not its price, its stock or its source. */
function sourcesOf({ id, version, name, summary, knowledgeItems }: ProductKnowledgeEntry): IngestRequest[] {
  const pieces = [name, summary, ...knowledgeItems.map(({ text }) => text)];
  return pieces.flatMap((piece, index) => {
    if (!piece) return [];
    const text = index === 0 ? name : `${name}\n${piece}`;
    return {
      sourceId: `product:${id}:${version}:${index}`,
      productId: id,
      productVersion: version,
      approved: true,
      isFinal: true,
      text,
    };
  });
}

export function createProductFeed({ buffer, products, liveSessionId, log }: FeedPorts) {
  const feeds = new Generation();

  /** Everything up to the first piece happens at once; a hundred pieces in one turn would stop the live sound. */
  async function feed(sessionId: string, snapshot?: ProductSnapshot): Promise<void> {
    const latest = feeds.advance();
    const entries = snapshot?.entries ?? products().listEntries();
    buffer().syncLiveContextProducts(entries.map(({ id, version, status }) => ({ id, version, status })));
    const { currentProduct } = snapshot?.context ?? products().getCurrentContext();
    const product = entries.find(({ id, status }) => id === currentProduct?.id && status === 'approved');
    buffer().setLiveContextProduct(product?.id ?? '');
    for (const source of product ? sourcesOf(product) : []) {
      buffer().ingestLiveContextProduct({ ...source, sessionId });
      await nextTurn();
      if (!latest.isCurrent()) return;
    }
  }

  return Object.freeze({
    /** Never throws. */
    syncLiveContextProductSources(snapshot?: ProductSnapshot): void {
      const sessionId = liveSessionId();
      if (sessionId === null) return;
      const { enabled, sessionActive } = buffer().getLiveContextStatus(sessionId);
      if (!enabled || !sessionActive) return;
      feed(sessionId, snapshot).catch(() => {
        // Without a catalog the buffer drops every text and fact of a product, so none outlives its approval.
        buffer().syncLiveContextProducts([]);
        log('memory.product_source_fallback', { blockedLivePath: false, rawTextPersisted: false });
      });
    },
    end: () => void feeds.advance(),
  });
}

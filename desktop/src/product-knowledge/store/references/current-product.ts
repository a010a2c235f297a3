// The product on the table, and those that were there a moment ago. None of this survives a restart.
import type { CurrentProductContext, ProductSummary } from '../../../shared/product-knowledge/product-context.ts';
import type { ProductKnowledgeEntry } from '../../../shared/product-knowledge/product-entry.ts';
import { asRecord, type PlainRecord } from '../../../shared/values.ts';
import { assertNoSecretMaterial } from '../../entry/secret-material.ts';
import { optionalText, productIdArgument } from '../../entry/value-rules.ts';
import { productSummary } from './product-summary.ts';

/** More switches are kept than products are offered, because a seller goes back and forth between a few. */
const SWITCHES_PER_CANDIDATE = 4;

interface RecentProductSwitch {
  readonly productId: string;
  readonly switchedAt: number;
  readonly reason: string;
}

export interface CurrentProductOptions {
  readonly getEntry: (id: string) => ProductKnowledgeEntry | null;
  readonly emit: (eventName: string, fields: PlainRecord) => void;
  readonly now: () => number;
  readonly recentWindowMs: number;
  readonly recentLimit: number;
}

/**
 * Holds the choice in closure variables and keeps only ids, not entries. Each question reads the
 * entry again through getEntry, so a product that has lost its approval is no longer offered.
 */
export function createCurrentProduct({ getEntry, emit, now, recentWindowMs, recentLimit }: CurrentProductOptions) {
  let currentId: string | null = null;
  // Counts the choices made since this object was created. It is not the revision of the database.
  let contextRevision = 0;
  /** Oldest first. */
  const switches: RecentProductSwitch[] = [];

  // Raises the count on every call, also when null replaces null.
  function choose(id: string | null): void {
    currentId = id;
    contextRevision++;
  }

  function pruneRecent(time: number): void {
    // The list is in order of time, so the loop may stop at the first switch that is young enough.
    // The limit itself still counts: with a window of 600000 ms, a switch goes at 600001 ms and
    // not at 600000.
    while (switches[0] && switches[0].switchedAt < time - recentWindowMs) switches.shift();
    // With a recentLimit of 5, 20 switches are kept: 23 lose the oldest 3. For 8 the count is -12,
    // which splice treats as zero.
    switches.splice(0, switches.length - recentLimit * SWITCHES_PER_CANDIDATE);
  }

  function recentApprovedCandidates(): ProductSummary[] {
    pruneRecent(now());
    // Reversing first makes the set keep the newest mention of each product: switches A, B, C, B
    // give B, C, A. The limit is applied after the filters, so a withdrawn product takes no place,
    // and the lazy iterator stops reading entries once enough are found.
    return new Set(switches.map(({ productId }) => productId).reverse())
      .values()
      .map((id) => getEntry(id))
      .filter((entry) => entry !== null)
      .filter((entry) => entry.status === 'approved')
      .take(recentLimit)
      .map((entry) => productSummary(entry))
      .toArray();
  }

  // Asking can also change the state: a current product that is missing or no longer approved is
  // forgotten, so a later approval does not bring it back by itself.
  function approvedCurrent(): ProductSummary | null {
    const entry = currentId === null ? null : getEntry(currentId);
    if (entry?.status === 'approved') return productSummary(entry);
    currentId = null;
    return null;
  }

  // The current product normally appears among the recent ones too, because its own switch is in
  // the list.
  const getCurrentContext = (): CurrentProductContext => ({
    contextRevision,
    currentProduct: approvedCurrent(),
    recentProducts: recentApprovedCandidates(),
    recentWindowMs,
    contextPersisted: false,
  });

  return {
    contextRevision: () => contextRevision,
    approvedCurrent,
    recentApprovedCandidates,
    getCurrentContext,

    // Every check comes before the first change, so a refused switch leaves the choice, the count
    // and the recent list alone.
    switchCurrentProduct(productId: unknown, options?: unknown): CurrentProductContext {
      const id = productIdArgument(productId);
      assertNoSecretMaterial(asRecord(options), '商品切换信息');
      const entry = getEntry(id);
      if (!entry) throw new Error('要切换的商品不存在');
      if (entry.status !== 'approved') throw new Error('只有已审批商品可以设为当前直播商品');
      const switchedAt = now();
      // A switch stamped NaN would never compare as older than the window, so it would stay at the
      // front and keep later ones from expiring.
      if (!Number.isFinite(switchedAt)) throw new Error('当前时间无效，无法切换商品');
      const reason = optionalText(asRecord(options).reason, '商品切换原因', 200) || 'operator-selection';

      choose(id);
      switches.push({ productId: id, switchedAt, reason });
      pruneRecent(switchedAt);
      emit('product_context.current_switched', { id, contextRevision });
      return getCurrentContext();
    },

    /** The recent switches stay. */
    clearCurrentProduct(options?: unknown): CurrentProductContext {
      assertNoSecretMaterial(asRecord(options), '清空商品上下文信息');
      // Read before choose overwrites it, so that the event can name the product that was cleared.
      const previousId = currentId;
      choose(null);
      emit('product_context.current_cleared', { previousId, contextRevision });
      return getCurrentContext();
    },

    /** The operator chose the product as it was approved then, not what has been written since. */
    dropIfRewritten(ids: readonly string[]): void {
      // Writes to other products leave the count alone. Rewriting the current one raises it, for
      // example from 1 to 2 after a single switch.
      if (currentId !== null && ids.includes(currentId)) choose(null);
    },
  };
}

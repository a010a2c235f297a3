// The one import that has passed its preflight and waits for the operator's confirmation.
import { randomUUID } from 'node:crypto';
import type { ImportSource } from '../../shared/product-knowledge/product-entry.ts';
import type { PassedImport } from '../../shared/product-knowledge/product-import.ts';
import type { ProductImportPlan } from '../store/batches/import-plan.ts';

const VALID_FOR_MS = 10 * 60_000;

export interface PassedPlan {
  readonly plan: ProductImportPlan;
  readonly filename: string;
  readonly actorId: string;
  readonly source: ImportSource;
  readonly format: string;
}

export function createPendingImport(now: () => number) {
  let pending: (PassedPlan & { readonly token: string; readonly expiresAt: number }) | null = null;

  return {
    /** Replaces the earlier one. Returns what the page may know of it; the plan itself never leaves the host. */
    hold(passed: PassedPlan): Omit<PassedImport, 'warnings'> {
      pending = { ...passed, token: randomUUID(), expiresAt: now() + VALID_FOR_MS };
      const { token, filename, format, source, plan } = pending;
      const { baseRevision, entryCount } = plan;
      const expiresAt = new Date(pending.expiresAt).toISOString();
      return { ok: true, token, filename, format, source, baseRevision, entryCount, errors: [], expiresAt };
    },

    /** It stays pending, so that a refused commit can be tried again. */
    find(token: unknown): PassedPlan {
      if (!pending || pending.token !== token) throw new Error('商品资料预检结果不存在，请重新选择文件');
      if (now() <= pending.expiresAt) return pending;
      pending = null;
      throw new Error('商品资料预检结果已过期，请重新选择文件');
    },

    drop(): void {
      pending = null;
    },
  };
}

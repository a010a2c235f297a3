// The product import that waits for the operator's confirmation, and what the page may know of it.
import { createPendingConfirmation } from '../../shared/pending-confirmation.ts';
import type { ImportSource } from '../../shared/product-knowledge/product-entry.ts';
import type { PassedImport } from '../../shared/product-knowledge/product-import.ts';
import type { ProductImportPlan } from '../store/batches/import-plan.ts';

/**
 * What `commit` needs later without asking the page again: the plan itself, the operator who must
 * confirm it, and the source and format for the log.
 */
export interface PassedPlan {
  readonly plan: ProductImportPlan;
  readonly filename: string;
  readonly actorId: string;
  readonly source: ImportSource;
  readonly format: string;
}

export function createPendingImport(now: () => number) {
  const pending = createPendingConfirmation<PassedPlan>(now, {
    missing: '商品资料预检结果不存在，请重新选择文件',
    expired: '商品资料预检结果已过期，请重新选择文件',
  });

  return {
    ...pending,
    // Replaces the `hold` of the spread object, which is why it stands after it. The plan is kept
    // inside, and this adds just its revision and entry count to the answer; neither the plan nor
    // the actor's id is added.
    hold(passed: PassedPlan): Omit<PassedImport, 'warnings'> {
      const { filename, format, source, plan } = passed;
      const { baseRevision, entryCount } = plan;
      return { ok: true, ...pending.hold(passed), filename, format, source, baseRevision, entryCount, errors: [] };
    },
  };
}

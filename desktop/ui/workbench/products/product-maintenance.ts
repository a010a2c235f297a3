// The operator's changes to the product store: approve, disable, roll back, and undo an import.
import type { ProductKnowledgeEntry } from '../../../src/shared/product-knowledge/product-entry.ts';
import type { MaintenanceRequest } from '../../../src/shared/product-knowledge/product-knowledge-calls.ts';
import {
  PRODUCT_MAINTENANCE_ROLES,
  type MaintenanceActor,
  type ProductImportBatch,
  type ProductKnowledgeSnapshotRecord,
} from '../../../src/shared/product-knowledge/product-maintenance.ts';
import { isOneOf } from '../../../src/shared/values.ts';
import type { Control } from '../../dom/busy.ts';
import { askConfirmation, askText } from '../../dom/questions.ts';
import type { PanelPort, PanelPorts } from '../panel-ports.ts';
import { batchQuestion } from './product-texts.ts';
import { chooseProductVersion } from './version-dialog.ts';

/**
 * Takes only the stores from the state; whether a session is running is the business of the list
 * that offers the buttons.
 */
export type MaintenancePorts = Pick<PanelPorts, 'host' | 'elements' | 'actions'> & PanelPort<'state', 'stores'>;

type Controls = readonly Control[];

/**
 * Two to 64 characters, the first a letter or digit: "wang.01" fits, while "w" and "_ab" do not.
 */
const ACTOR_ID = /^[A-Za-z0-9][A-Za-z0-9._-]{1,63}$/;

/**
 * The four actions share one course: capture the request, ask, call the host, apply the snapshot
 * from its reply, return the message. A declined question returns early, so nothing is sent and no
 * success is reported.
 */
export function createProductMaintenance(
  ports: MaintenancePorts,
  applyChange: (snapshot: ProductKnowledgeSnapshotRecord) => Promise<void>,
) {
  const { host, elements, state, actions } = ports;

  // Read afresh from the fields for each change, so an edit of the operator counts from the next
  // action on. It throws before any question is shown.
  function productMaintenanceActor(): MaintenanceActor {
    const id = elements.productMaintenanceActorId.value.trim();
    const displayName = elements.productMaintenanceActorName.value.trim();
    const role = elements.productMaintenanceRole.value;
    if (!id || !displayName) throw new Error('请先填写本机操作人编号和姓名；这些信息只用于本机角色判断与审计留痕。');
    if (!ACTOR_ID.test(id)) throw new Error('操作人编号只允许字母、数字、点、下划线和短横线，至少 2 个字符。');
    // A role that is not in the known list becomes 'viewer' instead of being passed on as it
    // stands.
    return { id, displayName, role: isOneOf(role, PRODUCT_MAINTENANCE_ROLES) ? role : 'viewer' };
  }

  /** Call it before the first question, so that the host refuses a change which arrives while one is open. */
  function beginChange(): MaintenanceRequest {
    // Without a kept snapshot the change is based on revision 0.
    const expectedRevision = state.stores.currentProductKnowledge?.revision ?? 0;
    // The confirmation is filled in before the operator has been asked. The request may therefore
    // go to the host only after a yes, which is why each action returns on a refusal.
    return { actor: productMaintenanceActor(), expectedRevision, confirmed: true };
  }

  return {
    approveProductEntry: ({ id, name, version }: ProductKnowledgeEntry, controls: Controls) =>
      actions.runAction({ controls, failureText: '商品资料审批失败' }, async () => {
        // If revision 5 is captured here and the store moves to 6 while the question is open, the
        // host still receives 5 and can tell that the operator judged older data.
        const change = beginChange();
        const question = `确认由“${change.actor.displayName}”以当前本机角色审批“${name}”第 ${version} 版吗？审批后其中的已配置话术可用于本场主播提示。`;
        if (!(await askConfirmation(question))) return;
        await applyChange((await host.approveProductKnowledge({ id, ...change })).snapshot);
        return `“${name}”已审批，可以设为本场当前商品。`;
      }),
    disableProductEntry: ({ id, name }: ProductKnowledgeEntry, controls: Controls) =>
      actions.runAction({ controls, failureText: '商品资料停用失败' }, async () => {
        const change = beginChange();
        const reason = (await askText(`请输入停用“${name}”的原因：`, '商品下架或资料失效'))?.trim();
        // A dismissed prompt and a blank reason both stop here, before the second question is
        // asked. What is sent is the trimmed reason.
        if (!reason || !(await askConfirmation(`确认停用“${name}”吗？停用后不会再用于主播提示。`))) return;
        await applyChange((await host.disableProductKnowledge({ id, reason, ...change })).snapshot);
        return `“${name}”已停用。`;
      }),
    rollbackProductEntry: (entry: ProductKnowledgeEntry, controls: Controls) =>
      actions.runAction({ controls, failureText: '商品资料回滚失败' }, async () => {
        const { id, name } = entry;
        const change = beginChange();
        // The revision was captured before this list is fetched, so a change that arrives during
        // the fetch or the choice also makes the request out of date.
        const version = await chooseProductVersion(ports, entry, await host.getProductKnowledgeVersions(id));
        // Null means that no version was chosen, which ends the action without a message of
        // success.
        if (version === null) return;
        const question = `确认把“${name}”恢复到历史第 ${version} 版吗？恢复结果会成为新草稿，必须重新审批，不会直接对外生效。`;
        if (!(await askConfirmation(question))) return;
        await applyChange((await host.rollbackProductKnowledge({ id, version, ...change })).snapshot);
        return `“${name}”已按历史第 ${version} 版恢复为新草稿；请重新审批后再使用。`;
      }),
    rollbackProductImportBatch: (batch: ProductImportBatch | undefined, controls: Control) =>
      actions.runAction({ controls, failureText: '撤销商品导入批次失败' }, async () => {
        // Happens when the placeholder is selected. Throwing tells the operator what is lacking,
        // where a plain return would look as if the button did nothing.
        if (!batch) throw new Error('请先选择一个仍可撤销的真实导入批次');
        const change = beginChange();
        if (!(await askConfirmation(batchQuestion(batch)))) return;
        // The whole reply is kept because the message needs its counts as well as the snapshot.
        const reply = await host.rollbackProductKnowledgeImport({ batchId: batch.batchId, ...change });
        await applyChange(reply.snapshot);
        return `导入批次已完整撤销：删除 ${reply.removedCount} 个新草稿，恢复 ${reply.restoredCount} 个旧资料为待审批草稿。`;
      }),
  };
}

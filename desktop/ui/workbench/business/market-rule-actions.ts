// The changes to the market rule library. Each names who made it.
import type { MarketComplianceSnapshot, MarketRule } from '../../../src/shared/business/market-rules.ts';
import type { Control } from '../../dom/busy.ts';
import { askConfirmation, askText } from '../../dom/questions.ts';
import { joinParts } from '../lists/row-view.ts';
import type { PanelPort, PanelPorts } from '../panel-ports.ts';

export type RuleActionPorts = Pick<PanelPorts, 'host' | 'actions'> &
  PanelPort<'state', 'stores'> &
  PanelPort<'messages', 'showWorkbenchMessage'>;

type Controls = Control | readonly Control[];

const SHOWN_ISSUES = 5;
const ROLLBACK_QUESTION = '确认回滚最近一次仍可回滚的规则包吗？如果规则在导入后被审批或改动，系统会拒绝覆盖。';

/** Empty when the question was cancelled or its answer is blank. */
async function askTrimmed(question: string, preset = ''): Promise<string> {
  return (await askText(question, preset))?.trim() ?? '';
}

export function createMarketRuleActions(
  { host, state, actions, messages }: RuleActionPorts,
  apply: (snapshot: MarketComplianceSnapshot) => void,
) {
  /** Call it before the first question, so that the host refuses a change which arrives while one is open. */
  const beginChange = () => ({ expectedRevision: state.stores.currentMarketCompliance?.revision, confirmed: true });

  return {
    importMarketComplianceRules: (controls: Controls) =>
      actions.runAction({ controls, failureText: '市场规则导入失败' }, async () => {
        const plan = await host.preflightMarketComplianceImport();
        if (plan.canceled) return;
        if (!plan.valid) {
          const issues = plan.issues.slice(0, SHOWN_ISSUES).map(({ message }) => message);
          // Not the tone "error": these name the fields of the file, which the lookup would take for raw codes.
          return messages.showWorkbenchMessage(joinParts(issues, '；') || '市场规则包预检未通过', 'warning');
        }
        const question = [
          `已完成“${plan.filename || '市场规则包'}”结构预检，共 ${plan.summary.total} 条草稿规则。`,
          '导入不代表规则正确或合规，必须由负责人逐项审批；无命中也不代表合规。',
          '确认导入吗？',
        ].join('\n\n');
        const actor = await askTrimmed('请输入本次导入操作人：');
        if (!actor || !(await askConfirmation(question))) return;
        apply((await host.commitMarketComplianceImport({ token: plan.token, actor, confirmed: true })).snapshot);
        return `已导入 ${plan.summary.total} 条草稿规则；请由负责人逐项核对来源、有效期和风险级别后审批。`;
      }),
    approveMarketRule: ({ id, version, provenance }: MarketRule, controls: Controls) =>
      actions.runAction({ controls, failureText: '市场规则审批失败' }, async () => {
        const change = beginChange();
        const reviewer = await askTrimmed(`请输入审批人，确认规则“${id}”的来源和适用范围已复核：`);
        if (!reviewer) return;
        const { sourceReference } = provenance;
        const reviewReference = await askTrimmed('请输入审批依据（文件名、链接标题或内部审批单号）：', sourceReference);
        if (!reviewReference) throw new Error('审批依据不能为空；没有可追溯依据时不能启用市场规则。');
        const question = `确认启用“${id}”第 ${version} 版吗？\n命中结果用于公屏回复发送前检查和页面提示；高风险限制公屏自动发送。`;
        if (!(await askConfirmation(question))) return;
        const approval = { actor: reviewer, reviewer, approvedAt: new Date().toISOString(), reviewReference };
        apply((await host.setMarketComplianceRuleStatus({ id, status: 'approved', ...approval, ...change })).snapshot);
        return `规则“${id}”已审批启用；它仍只是本机辅助依据，不等于法律或平台授权。`;
      }),
    disableMarketRule: ({ id }: MarketRule, controls: Controls) =>
      actions.runAction({ controls, failureText: '市场规则停用失败' }, async () => {
        const change = beginChange();
        const actor = await askTrimmed(`请输入停用规则“${id}”的操作人：`);
        if (!actor || !(await askConfirmation(`确认停用“${id}”吗？停用后不再参与本机检查。`))) return;
        apply((await host.setMarketComplianceRuleStatus({ id, status: 'disabled', actor, ...change })).snapshot);
        return `规则“${id}”已停用。`;
      }),
    rollbackMarketRuleImport: (importId: string | undefined, controls: Controls) =>
      actions.runAction({ controls, failureText: '市场规则回滚失败' }, async () => {
        if (!importId) return;
        const change = beginChange();
        const actor = await askTrimmed('请输入回滚操作人：');
        if (!actor || !(await askConfirmation(ROLLBACK_QUESTION))) return;
        apply((await host.rollbackMarketComplianceImport({ importId, actor, ...change })).snapshot);
        return '最近一次规则包已安全回滚。';
      }),
    exportMarketRules: (controls: Controls) =>
      actions.saveToFile(
        { controls, failureText: '市场规则导出失败' },
        () => host.exportMarketCompliance(),
        ({ filePath }) => `市场规则已导出：${filePath}。导出文件不含接口密钥。`,
      ),
  };
}

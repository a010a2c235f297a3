// The texts of a market rule's row and of a frequent question's.
import type { DashboardQuestion, ReplySuggestion } from '../../../src/shared/business/assistant-dashboard.ts';
import type { MarketRule } from '../../../src/shared/business/market-rules.ts';
import { productStatusLabels } from '../approval-status.ts';
import { joinParts, present, type RowButton, type RowLine, type RowView } from '../lists/row-view.ts';

export type RuleAction = 'approve' | 'disable';

const riskLevelLabels = { low: '低风险提醒', medium: '中风险提醒', high: '高风险门禁' };

export function ruleRow(rule: MarketRule): RowView<RuleAction> {
  const { status } = rule;
  const { sourceLabel, testOnly } = rule.provenance;
  const origin = joinParts([`来源：${sourceLabel}`, testOnly && '仅测试，禁止审批']);
  const approveLabel = testOnly ? '测试规则不可审批' : '审批规则';
  return {
    title: `${rule.id} · ${rule.market}/${rule.language}`,
    state: status,
    lines: [
      {
        text: `${productStatusLabels[status]} · 第 ${rule.version} 版 · ${riskLevelLabels[rule.riskLevel]} · ${rule.category}`,
      },
      { text: `${origin}；触发词 ${rule.terms.length} 项；${rule.reason}` },
    ],
    buttons: present<RowButton<RuleAction>>(
      status === 'draft' && { action: 'approve', label: approveLabel, unavailable: testOnly },
      status !== 'disabled' && { action: 'disable', label: '停用', danger: true },
    ),
  };
}

function suggestionLines({ status, text, risk, message }: ReplySuggestion): RowLine[] {
  if (status !== 'approved-source') return [{ text: message, warning: true }];
  const offer = { text: `已审批商品建议：${text}` };
  if (!risk?.flagged) return [offer];
  return [offer, { text: `发送前复核：${risk.reasons.map(({ label }) => label).join('、')}`, warning: true }];
}

export function questionRow(question: DashboardQuestion): RowView<'use'> {
  const { productResolution: resolution, suggestion } = question;
  const product =
    resolution.status === 'resolved' ? `商品：${resolution.resolvedProduct.name || '已确认'}` : '商品待确认';
  return {
    title: question.question,
    lines: [
      { text: joinParts([`本窗口出现 ${question.sampleCount} 次`, question.category, product]) },
      ...suggestionLines(suggestion),
    ],
    buttons: [{ action: 'use', label: '带入回复栏', unavailable: suggestion.status !== 'approved-source' }],
  };
}

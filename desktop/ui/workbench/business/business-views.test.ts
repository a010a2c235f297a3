import assert from 'node:assert/strict';
import { test } from 'node:test';
import { rule } from '../../../src/business/testing/rules.ts';
import type { DashboardQuestion } from '../../../src/shared/business/assistant-dashboard.ts';
import type { MarketRule } from '../../../src/shared/business/market-rules.ts';
import type { ReplySafetyReview } from '../../../src/shared/public-chat/public-chat-replies.ts';
import { questionRow, ruleRow } from './business-rows.ts';
import { replyCheckView } from './reply-check-view.ts';

const noRisk = { flagged: false, severity: 'none', reasons: [] };
const risk = (severity: string, ...codes: string[]) => ({
  flagged: true,
  severity,
  reasons: codes.map((code) => ({ code, label: `${code}/${severity}`, message: '', severity })),
});
const market = (overallOutcome: string, overallRisk = 'none') => ({
  marketCompliance: { overallOutcome, overallRisk },
});
const gate = (reasons: string[], warnings: string[]) => ({
  speechGate: {
    blockVoice: reasons.length > 0,
    reasons: reasons.map((code) => ({ code })),
    warnings: warnings.map((code) => ({ code })),
  },
});

// The bare review has only the parts of the host's substitute review.
const reviews: [difference: object, verdict: string, text: string, badges: string[]][] = [
  [{}, 'passed', '公屏回复预览已检查', []],
  [{ numeric: { status: 'review' } }, 'review', '公屏回复已检查 · 存在提醒', []],
  [{ negation: { status: 'failed' } }, 'failed', '公屏回复已检查 · 必须人工复核', ['high 肯定/否定不一致']],
  [{ sourceRisk: risk('low', 'a') }, 'review', '公屏回复已检查 · 存在提醒', ['low a/low']],
  [
    { sourceRisk: risk('medium', 'a', 'b'), translationRisk: risk('high', 'c', 'a') },
    'failed',
    '公屏回复已检查 · 必须人工复核',
    ['high a/high', 'medium b/medium', 'high c/high'],
  ],
  [
    gate(['x', 'x', 'product-reference-ambiguous'], ['x', 'y']),
    'failed',
    '公屏回复预览存在明确风险',
    ['high 发送前人工复核', 'high 商品指代待确认', 'medium 人工复核提醒'],
  ],
  [market('unknown'), 'passed', '公屏回复预览已检查', ['medium 市场规则未确认']],
  [market('flagged', 'low'), 'passed', '公屏回复预览已检查', ['medium 市场规则命中 · low']],
  [
    { ...market('no-match'), productReference: { status: 'resolved', resolvedProductName: '保温杯' } },
    'passed',
    '公屏回复预览已检查',
    ['low 规则未命中≠合规', 'low 商品已确认：保温杯'],
  ],
];
for (const [difference, verdict, verdictText, badges] of reviews)
  test(`a review is ${verdict}, with the badges [${badges.join()}]`, () => {
    const bare = { numeric: { status: 'passed' }, sourceRisk: noRisk, translationRisk: noRisk };
    const view = replyCheckView({ ...bare, ...difference } as unknown as ReplySafetyReview);
    assert.partialDeepStrictEqual(view, { verdict, verdictText });
    assert.deepEqual(
      view.badges.map(({ level, text }) => `${level} ${text}`),
      badges,
    );
  });

test('a test rule can be disabled, but never approved', () => {
  const row = ruleRow(rule('a', { provenance: { sourceLabel: '占位', testOnly: true } }) as unknown as MarketRule);
  assert.equal(row.lines[1]?.text, '来源：占位 · 仅测试，禁止审批；触发词 1 项；虚构的夸大宣传规则');
  assert.partialDeepStrictEqual(row.buttons, [{ label: '测试规则不可审批', unavailable: true }, { label: '停用' }]);
});

const resolved = { status: 'resolved', resolvedProduct: { name: '保温杯' } };
const questions: [difference: object, lines: string[], unavailable: boolean][] = [
  [
    { category: '', productResolution: {}, suggestion: { message: '请人工回复' } },
    ['本窗口出现 3 次 · 商品待确认', '请人工回复'],
    true,
  ],
  [
    { suggestion: { status: 'approved-source', text: '59 元', risk: risk('low', 'a', 'b') } },
    ['本窗口出现 3 次 · price · 商品：保温杯', '已审批商品建议：59 元', '发送前复核：a/low、b/low'],
    false,
  ],
];
for (const [difference, lines, unavailable] of questions)
  test(`a frequent question reads "${lines[1]}"`, () => {
    const asked = { sampleCount: 3, category: 'price', productResolution: resolved, ...difference };
    const row = questionRow(asked as DashboardQuestion);
    assert.deepEqual(
      row.lines.map(({ text }) => text),
      lines,
    );
    assert.equal(row.buttons?.[0]?.unavailable, unavailable);
  });

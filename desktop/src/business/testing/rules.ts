// Made-up market rules, their packages, and a library in a temporary folder.
import { join } from 'node:path';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { deepFreeze } from '../../shared/values.ts';
import {
  createMarketComplianceRuleStore,
  type MarketComplianceRuleStore,
} from '../market-rules/market-compliance-rules.ts';

/**
 * One fixed time serves as approval date, package date and the store's clock, so results do not
 * depend on the day of the run.
 */
export const NOW = '2026-08-26T00:00:00.000Z';
export const byWang = { actor: '小王' };
export const approval = { reviewer: '李经理', approvedAt: NOW, reviewReference: '虚构的审批单' };
/**
 * Meant to be spread over a draft: `rule('x', approved)` replaces the status and adds the
 * approval.
 */
export const approved = { status: 'approved', approval };

/**
 * `difference` comes last and so overrides any default, even the id. The merge is shallow: a given
 * `provenance` replaces the whole object, label included.
 */
export const rule = (name: string, difference: object = {}) => ({
  id: `rule_${name}`,
  market: 'us',
  language: 'en',
  version: 1,
  status: 'draft',
  category: 'claims',
  matchMode: 'contains-any',
  terms: ['miracle'],
  riskLevel: 'high',
  reason: '虚构的夸大宣传规则',
  suggestedAction: '改用可以证明的说法',
  provenance: { sourceType: 'operator-reviewed', sourceLabel: '虚构的示例来源' },
  ...difference,
});

export const rulePackage = (name: string, rules: readonly object[]) => ({
  schemaVersion: 1,
  packageId: `pack_${name}`,
  label: '虚构的示例规则',
  preparedAt: NOW,
  rules,
});

/**
 * The label stands after the spread, or the one from `rulePackage` would win.
 */
export const GENERIC_TEST_RULE_PACKAGE = deepFreeze({
  ...rulePackage('morvik_non_authoritative_test_v1', [
    rule('test_placeholder_price', {
      market: 'global',
      language: 'und',
      terms: ['__TEST_ONLY_PRICE_PLACEHOLDER__'],
      provenance: { sourceType: 'test-fixture', sourceLabel: '砚川拾光本地测试占位', testOnly: true },
    }),
  ]),
  label: '通用非权威测试占位规则',
});

export function openLibrary(t: { after(cleanUp: () => void): void }) {
  const filePath = join(temporaryFolder(t), 'rules.json');
  return { filePath, store: createMarketComplianceRuleStore({ filePath, now: NOW }) };
}

/**
 * An import takes two steps in this order: the commit works on what the preflight returned. Only
 * the import record is handed back.
 */
export const importRules = (store: MarketComplianceRuleStore, name: string, rules: readonly object[]) =>
  store.commitImport(store.preflightImport(rulePackage(name, rules)), byWang).importRecord;

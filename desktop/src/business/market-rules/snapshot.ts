// The library as the main window sees it, from one fresh read of the file.
import { DISCLAIMER, type MarketComplianceSnapshot } from '../../shared/business/market-rules.ts';
import type { MarketComplianceRuleStore } from './market-compliance-rules.ts';

export function marketComplianceSnapshot(store: MarketComplianceRuleStore): MarketComplianceSnapshot {
  const { state, recovery } = store.readAfresh();
  const { schemaVersion, revision, rules } = state;
  const approvedRuleCount = rules.filter(({ status }) => status === 'approved').length;
  return {
    schemaVersion,
    revision,
    rules,
    imports: state.imports.map(({ importId, packageId, label, committedAt, status, rolledBackAt }) => ({
      importId,
      packageId,
      label,
      committedAt,
      status,
      rolledBackAt,
    })),
    recovery,
    disclaimer: DISCLAIMER,
    approvedRuleCount,
    authoritativeContentLoaded: approvedRuleCount > 0,
    authorityValidated: false,
    actualExternalAuthorityConnection: false,
  };
}

// The local library of market rules, as the pages see it. Every time is a UTC ISO text with milliseconds.

export const RULE_STATUSES = ['draft', 'approved', 'disabled'] as const;
/** From the lowest to the highest. */
export const RISK_LEVELS = ['low', 'medium', 'high'] as const;
export const MATCH_MODES = ['contains-any', 'contains-all', 'equals'] as const;
export const SOURCE_TYPES = ['operator-reviewed', 'external-reference', 'test-fixture'] as const;

export const DISCLAIMER =
  '本地规则仅用于提示人工复核，不是法律意见、平台授权或目标市场文化事实库；无命中也不代表合规。';

export type RuleStatus = (typeof RULE_STATUSES)[number];
export type RiskLevel = (typeof RISK_LEVELS)[number];

export interface RuleProvenance {
  readonly sourceType: (typeof SOURCE_TYPES)[number];
  readonly sourceLabel: string;
  readonly sourceReference: string;
  /** A test rule can never be approved. */
  readonly testOnly: boolean;
}

export interface RuleApproval {
  readonly reviewer: string;
  readonly approvedAt: string;
  readonly reviewReference: string;
}

export interface MarketRule {
  readonly id: string;
  /** "global" applies to every market. */
  readonly market: string;
  /** "und" applies to every language. */
  readonly language: string;
  readonly version: number;
  readonly status: RuleStatus;
  readonly category: string;
  readonly matchMode: (typeof MATCH_MODES)[number];
  readonly terms: readonly string[];
  readonly riskLevel: RiskLevel;
  readonly reason: string;
  readonly suggestedAction: string;
  readonly validFrom: string | null;
  readonly validUntil: string | null;
  readonly provenance: RuleProvenance;
  readonly approval: RuleApproval | null;
}

export interface StoredMarketRule extends MarketRule {
  readonly createdAt: string;
  readonly updatedAt: string;
}

export interface MarketRuleChange {
  readonly ruleId: string;
  /** Null for a rule that the import created. */
  readonly before: StoredMarketRule | null;
  readonly after: StoredMarketRule;
}

export interface MarketRuleImportRecord {
  readonly preflightId: string;
  readonly importId: string;
  readonly packageId: string;
  readonly label: string;
  readonly digest: string;
  readonly actor: string;
  readonly preflightedAt: string;
  readonly committedAt: string;
  readonly commitRevision: number;
  readonly status: 'committed' | 'rolled-back';
  readonly changes: readonly MarketRuleChange[];
  readonly rolledBackAt: string | null;
  readonly rollbackActor: string;
  readonly rollbackRevision: number | null;
}

/** An oversized or corrupt library reads as empty and refuses every change. */
export interface MarketRuleStoreRecovery {
  readonly kind: 'missing' | 'oversized' | 'corrupt' | 'current';
  readonly warnings: readonly string[];
}

export interface MarketComplianceSnapshot {
  readonly schemaVersion: 1;
  readonly revision: number;
  readonly rules: readonly StoredMarketRule[];
  /** Oldest first. */
  readonly imports: readonly Pick<
    MarketRuleImportRecord,
    'importId' | 'packageId' | 'label' | 'committedAt' | 'status' | 'rolledBackAt'
  >[];
  readonly recovery: MarketRuleStoreRecovery;
  readonly disclaimer: string;
  readonly approvedRuleCount: number;
  readonly authoritativeContentLoaded: boolean;
  readonly authorityValidated: false;
  readonly actualExternalAuthorityConnection: false;
}

export interface MarketComplianceEvent {
  readonly kind: 'import-committed' | 'rule-status-changed' | 'import-rolled-back';
  readonly snapshot: MarketComplianceSnapshot;
}

export interface MarketRuleImportIssue {
  readonly code:
    | 'invalid-rule'
    | 'duplicate-rule-id'
    | 'non-incrementing-version'
    | 'package-already-committed'
    | 'local-reapproval-required';
  readonly message: string;
  /** Counts from 0: in the package for an invalid rule, else among the valid rules. */
  readonly index?: number;
  readonly ruleId?: string;
}

/** `total` counts the package's rules; all other counts are of the valid ones. */
export type MarketRuleImportSummary = Readonly<
  Record<'total' | 'normalized' | RuleStatus | 'creates' | 'updates', number>
>;

interface PreflightFindings {
  readonly canceled: false;
  readonly filename: string;
  readonly summary: MarketRuleImportSummary;
  readonly issues: readonly MarketRuleImportIssue[];
  readonly warnings: readonly string[];
}

export type MarketRuleImportPreflightReply =
  | { readonly canceled: true }
  | (PreflightFindings & { readonly valid: false })
  | (PreflightFindings & {
      readonly valid: true;
      readonly token: string;
      readonly expiresAt: string;
      readonly disclaimer: string;
    });

export interface MarketRuleMatch
  extends
    Pick<
      MarketRule,
      'version' | 'market' | 'language' | 'category' | 'riskLevel' | 'reason' | 'suggestedAction' | 'approval'
    >,
    Pick<RuleProvenance, 'sourceLabel' | 'sourceReference'> {
  readonly ruleId: string;
}

export type UnknownReason = 'no-approved-rules' | 'rules-not-current' | 'rule-store-unavailable';

export interface MarketRuleCheckResult {
  readonly market: string;
  readonly language: string;
  readonly checkedAt: string;
  readonly disclaimer: string;
  readonly authorityValidated: false;
  readonly complianceConfirmed: false;
  readonly automaticAction: 'none';
  readonly requiresOperatorDecision: true;
  readonly textModified: false;
  readonly sent: false;
  readonly inputPersisted: false;
  /** The approved rules of this market and language. The next three counts divide them. */
  readonly approvedRuleCount: number;
  readonly currentRuleCount: number;
  readonly expiredRuleCount: number;
  readonly futureRuleCount: number;
  readonly outcome: 'unknown' | 'no-match' | 'flagged';
  readonly unknownReason: UnknownReason | null;
  readonly overallRisk: 'unknown' | 'none' | RiskLevel;
  /** The highest risk first. */
  readonly matches: readonly MarketRuleMatch[];
}

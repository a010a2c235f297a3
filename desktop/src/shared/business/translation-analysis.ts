// The local check of one sentence or reply against its translation. It holds verdicts and counts, never the texts.
import type { ProductReferenceResolution } from '../product-knowledge/product-context.ts';
import type { MarketRuleCheckResult, MarketRuleMatch, RiskLevel, UnknownReason } from './market-rules.ts';

export type CheckStatus = 'failed' | 'review' | 'passed';
export type TextScope = 'source' | 'translation';

export interface CodedMessage<Code extends string> {
  readonly code: Code;
  readonly message: string;
}

export type RiskCode =
  | 'price-number'
  | 'absolute-promise'
  | 'medical-efficacy'
  | 'inventory-fulfillment'
  | 'platform-diversion';
export type Severity = 'none' | RiskLevel;

export interface RiskReason extends CodedMessage<RiskCode> {
  readonly label: string;
  readonly severity: RiskLevel;
  /** At most ten distinct matched texts. */
  readonly matches: readonly string[];
}

export interface BusinessRiskScan {
  readonly flagged: boolean;
  readonly severity: Severity;
  readonly reasons: readonly RiskReason[];
  readonly autoSend: false;
}

/** A scan whose `matches` are always empty. */
export interface BusinessRiskSummary extends BusinessRiskScan {
  readonly reasons: readonly (RiskReason & { readonly matchCount: number })[];
  readonly evidenceRedacted: true;
}

export type NumericReasonCode =
  | 'units-mismatch'
  | 'model-identifiers-mismatch'
  | 'entity-number-bindings-mismatch'
  | 'unsupported-numeric-expression'
  | 'numbers-mismatch'
  | 'percentages-mismatch'
  | 'multipliers-mismatch'
  | 'currency-symbols-mismatch'
  | 'numeric-order-changed'
  | 'target-unit-language-unsupported'
  | 'no-verifiable-number';

export interface ConsistencyVerdict<Reason, Evidence> {
  readonly status: CheckStatus;
  /** Empty when passed. */
  readonly reasons: readonly Reason[];
  readonly source: Evidence;
  readonly translation: Evidence;
  readonly message: string;
}

export interface NumericEvidenceSummary {
  readonly numberCount: number;
  readonly percentageCount: number;
  readonly multiplierCount: number;
  readonly currencySymbolCount: number;
  readonly unitCount: number;
  readonly modelIdentifierCount: number;
  readonly entityNumberBindingCount: number;
  readonly unsupportedSignalCount: number;
}

export interface NumericConsistencySummary extends ConsistencyVerdict<
  CodedMessage<NumericReasonCode>,
  NumericEvidenceSummary
> {
  readonly evidenceRedacted: true;
}

export type NegationReasonCode =
  | 'negation-target-language-unsupported'
  | 'negation-language-signals-unconfirmed'
  | 'negation-polarity-mismatch'
  | 'no-verifiable-negation'
  | 'negation-equivalence-uncertain';

export interface NegationReason extends CodedMessage<NegationReasonCode> {
  /** Both only on a polarity mismatch. */
  readonly conceptCodes?: readonly string[];
  readonly conceptLabels?: readonly string[];
}

export interface NegationConcept {
  readonly code: string;
  readonly label: string;
  readonly polarity: 'negative' | 'positive';
}

export interface NegationEvidence {
  readonly language: string;
  readonly languageSignalDetected: boolean;
  readonly negationSignalDetected: boolean;
  readonly concepts: readonly NegationConcept[];
}

export type NegationConsistencyResult = ConsistencyVerdict<NegationReason, NegationEvidence>;

export type GateReasonCode =
  | 'numeric-consistency-failed'
  | 'numeric-consistency-unverified'
  | 'negation-consistency-failed'
  | 'negation-consistency-unverified'
  | 'high-risk-business-item'
  | 'high-risk-approved-market-rule'
  | 'product-reference-ambiguous';

export type GateWarningCode =
  | 'numeric-target-unit-review'
  | 'numeric-consistency-review'
  | 'negation-consistency-review'
  | 'business-risk-review'
  | 'market-compliance-unknown'
  | 'market-rule-approval-unverified'
  | 'market-compliance-warning'
  | 'product-reference-ambiguous-warning';

/** `ruleCode` comes with a risky wording; `ruleId`, `ruleVersion`, `riskLevel` and `unknownReason` with a market rule. */
export interface GateItem<Code extends string> extends CodedMessage<Code> {
  readonly scope?: TextScope;
  readonly ruleCode?: RiskCode | 'unspecified-high-risk';
  readonly ruleId?: string;
  readonly ruleVersion?: number;
  readonly riskLevel?: RiskLevel;
  readonly unknownReason?: string | null;
}

/** Reasons block and warnings ask for a look. A block holds back a chat reply; the voice is never muted. */
export interface SpeechGate {
  readonly status: 'blocked' | 'review' | 'passed';
  readonly blockVoice: boolean;
  readonly requiresReview: boolean;
  readonly warningOnly: boolean;
  readonly reasons: readonly GateItem<GateReasonCode>[];
  readonly warnings: readonly GateItem<GateWarningCode>[];
  readonly message: string;
  readonly decisionSource:
    | 'local-deterministic-rules'
    | 'local-business-and-approved-market-rules'
    | 'local-business-approved-market-and-product-context';
  readonly cloudCalls: 0;
}

/** What the two texts alone tell, without market rules and products. */
export interface BaseTranslationAnalysis {
  readonly numeric: NumericConsistencySummary;
  readonly negation: NegationConsistencyResult;
  readonly sourceRisk: BusinessRiskSummary;
  readonly translationRisk: BusinessRiskSummary;
  readonly speechGate: SpeechGate;
  readonly automaticBlockApplied: boolean;
  readonly evidenceClass: 'runtime-assistance-only';
}

/** A match without the reviewer's name. */
export interface MarketScopeMatch extends Omit<MarketRuleMatch, 'approval'> {
  readonly approval: { readonly recorded: boolean; readonly approvedAt: string; readonly reviewReference: string };
}

export interface MarketScopeCheck extends Omit<
  MarketRuleCheckResult,
  'checkedAt' | 'requiresOperatorDecision' | 'matches' | 'unknownReason'
> {
  readonly scope: TextScope;
  /** An `UnknownReason`, or what was wrong with the library's answer, such as "rule-store-error". */
  readonly unknownReason: UnknownReason | (string & {}) | null;
  readonly matches: readonly MarketScopeMatch[];
}

export interface MarketComplianceSummary extends Pick<
  MarketScopeCheck,
  | 'overallRisk'
  | 'complianceConfirmed'
  | 'authorityValidated'
  | 'automaticAction'
  | 'textModified'
  | 'sent'
  | 'inputPersisted'
  | 'disclaimer'
> {
  readonly overallOutcome: MarketScopeCheck['outcome'];
  readonly source: MarketScopeCheck;
  readonly translation: MarketScopeCheck;
  readonly unknownScopes: readonly TextScope[];
  readonly noMatchScopes: readonly TextScope[];
  readonly cloudCalls: 0;
}

export interface PolicyAwareAnalysis extends BaseTranslationAnalysis {
  readonly policyAnalysisVersion: 1;
  readonly marketCompliance: MarketComplianceSummary;
  readonly cloudCalls: 0;
  readonly rewriteApplied: false;
  readonly textModified: false;
  readonly sent: false;
  readonly inputPersisted: false;
  readonly complianceConfirmed: false;
}

export interface ProductReferenceCheck extends Pick<ProductReferenceResolution, 'status' | 'reason'> {
  readonly candidateCount: number;
  readonly resolvedProductId: string | null;
  readonly resolvedProductName: string;
  readonly automaticRewriteApplied: false;
}

/** The final form, as the bridge and the public chat's reviewer give it. */
export interface BusinessTranslationAnalysis extends PolicyAwareAnalysis {
  readonly productReference: ProductReferenceCheck;
}

export const ANALYSIS_PROVENANCES = ['live-provider-event', 'public-chat-preview'] as const;
export type AnalysisProvenance = (typeof ANALYSIS_PROVENANCES)[number];

export interface AnalysisOptions {
  /** By default the settings' market. */
  readonly market?: string;
  /** By default the running session's language, else the settings'. */
  readonly targetLanguage?: string;
  /** Without one, the source counts as a reply to the public chat. */
  readonly provenance?: AnalysisProvenance;
}

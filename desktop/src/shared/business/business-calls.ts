// The bridge's request members for the market rules and the business assistant.
import type { SavedFile } from '../bridge/saved-file.ts';
import type { BusinessAssistantDashboard } from './assistant-dashboard.ts';
import type {
  MarketComplianceSnapshot,
  MarketRuleImportPreflightReply,
  MarketRuleImportRecord,
  RuleApproval,
  RuleStatus,
  StoredMarketRule,
} from './market-rules.ts';
import type { AnalysisOptions, AnalysisProvenance, BusinessTranslationAnalysis } from './translation-analysis.ts';

interface ConfirmedChange {
  /** The name of the person who makes the change. */
  readonly actor: string;
  readonly confirmed: boolean;
}

interface GuardedChange extends ConfirmedChange {
  /** The library's revision as the page last saw it. */
  readonly expectedRevision?: number;
}

/** The approval's fields are read only for the status "approved". */
interface RuleStatusRequest extends GuardedChange, Partial<RuleApproval> {
  readonly id: string;
  readonly status: RuleStatus;
}

interface ImportReply {
  readonly importRecord: MarketRuleImportRecord;
  readonly snapshot: MarketComplianceSnapshot;
}

interface AnalysisRequest extends AnalysisOptions {
  readonly provenance: AnalysisProvenance;
  readonly sourceText: string;
  readonly translatedText: string;
}

export interface BusinessCalls {
  getMarketCompliance(): MarketComplianceSnapshot;
  preflightMarketComplianceImport(): MarketRuleImportPreflightReply;
  commitMarketComplianceImport(request: ConfirmedChange & { readonly token: string }): ImportReply;
  setMarketComplianceRuleStatus(request: RuleStatusRequest): {
    readonly rule: StoredMarketRule;
    readonly snapshot: MarketComplianceSnapshot;
  };
  rollbackMarketComplianceImport(request: GuardedChange & { readonly importId: string }): ImportReply;
  exportMarketCompliance(): SavedFile<{ readonly ruleCount: number }>;
  getBusinessAssistantDashboard(request: { readonly market?: string }): BusinessAssistantDashboard;
  analyzeBusinessTranslation(request: AnalysisRequest): BusinessTranslationAnalysis;
}

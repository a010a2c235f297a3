// Stands in for the business assistant and the market rules, which are not built yet: both hold nothing.
import type { BusinessAssistantDashboard } from '../../shared/business/assistant-dashboard.ts';
import { DISCLAIMER, type MarketComplianceSnapshot } from '../../shared/business/market-rules.ts';
import type { BusinessMarket } from '../../shared/host/settings.ts';
import { unbuilt } from './requests.ts';

export interface ChatComment {
  readonly sourceMessageId: string;
  readonly text: string;
  readonly category: string;
  readonly question: string;
}

/**
 * `isHighFrequency` exists only on an accepted comment, so a caller has to check `accepted` before
 * reading it.
 */
type Ingestion = { readonly accepted: true; readonly isHighFrequency: boolean } | { readonly accepted: false };

export function createBusinessAssistant() {
  return Object.freeze({
    // Every comment is turned down whatever it holds, which agrees with the zero message counts in
    // `dashboard`.
    ingestComment: (_comment: ChatComment): Ingestion => ({ accepted: false }),
    // Only `market` comes from the caller, and it appears twice: at the top and inside `tone`,
    // which must name the same one. The record is built anew on each call, so a caller that
    // changes its arrays does not affect the next answer.
    dashboard: (market: BusinessMarket): BusinessAssistantDashboard => ({
      windowMs: 600_000,
      highFrequencyThreshold: 3,
      windowMessageCount: 0,
      sessionUniqueMessageCount: 0,
      highFrequencyQuestions: [],
      market,
      tone: {
        market,
        label: '',
        instruction: '',
        factsMustRemainUnchanged: true,
        allowedChanges: [],
        forbiddenChanges: [],
      },
      currentProduct: null,
      autoSend: false,
      persistence: 'session-memory-only',
    }),
    // Nothing is kept between calls, so there is nothing to clear.
    reset() {},
  });
}

export type BusinessAssistant = ReturnType<typeof createBusinessAssistant>;

/**
 * `filePath` is accepted but never used: creating the store neither reads nor writes a file.
 */
export function createMarketComplianceRuleStore(_options: { readonly filePath: string }) {
  return Object.freeze({
    // `approvedRuleCount` is written by hand, not counted from `rules`, so the two have to be kept
    // in agreement.
    snapshot: (): MarketComplianceSnapshot => ({
      schemaVersion: 1,
      revision: 0,
      rules: [],
      imports: [],
      recovery: { kind: 'missing', warnings: [] },
      disclaimer: DISCLAIMER,
      approvedRuleCount: 0,
      authoritativeContentLoaded: false,
      authorityValidated: false,
      actualExternalAuthorityConnection: false,
    }),
  });
}

export const unbuiltBusinessRequests = unbuilt(
  'getMarketCompliance',
  'preflightMarketComplianceImport',
  'commitMarketComplianceImport',
  'setMarketComplianceRuleStatus',
  'rollbackMarketComplianceImport',
  'exportMarketCompliance',
  'getBusinessAssistantDashboard',
  'analyzeBusinessTranslation',
);

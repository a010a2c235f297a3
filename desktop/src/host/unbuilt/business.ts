// Stands in for the business assistant and the market rules, which are not built yet: both hold nothing.
import type { BusinessMarket } from '../../shared/host/settings.ts';
import { unbuilt } from './requests.ts';

export interface ChatComment {
  readonly sourceMessageId: string;
  readonly text: string;
  readonly category: string;
  readonly question: string;
}

type Ingestion = { readonly accepted: true; readonly isHighFrequency: boolean } | { readonly accepted: false };

export function createBusinessAssistant() {
  return Object.freeze({
    ingestComment: (_comment: ChatComment): Ingestion => ({ accepted: false }),
    dashboard: (_market: BusinessMarket) => null,
    reset() {},
  });
}

export type BusinessAssistant = ReturnType<typeof createBusinessAssistant>;

export function createMarketComplianceRuleStore(_options: { readonly filePath: string }) {
  return Object.freeze({ snapshot: () => null });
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

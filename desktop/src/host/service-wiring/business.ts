// Joins the business assistant and the market rules to the products, the settings, the dialogs and the main window.
import { businessAssistantDashboard, type DashboardPorts } from '../../business/assistant/dashboard.ts';
import { createBusinessAssistantHandlers } from '../../business/assistant/handlers.ts';
import { createBusinessAnalysis } from '../../business/checks/final-analysis.ts';
import { createMarketRuleHandlers } from '../../business/market-rules/handlers.ts';
import { createMarketComplianceRuleStore } from '../../business/market-rules/market-compliance-rules.ts';
import { marketComplianceSnapshot } from '../../business/market-rules/snapshot.ts';
import { containsSecretMaterial } from '../../product-knowledge/entry/secret-material.ts';
import type { HostState } from '../host-state.ts';
import type { PersistentState, Stores } from '../services.ts';
import { createFileDialogs } from '../windows/file-dialogs.ts';

/**
 * Names only what this module uses, so that callers need not have the full set of services.
 */
type BusinessServices = Pick<Stores, 'businessAssistant' | 'marketComplianceStore' | 'productKnowledgeStore'> &
  Pick<PersistentState, 'settings'>;

/**
 * Takes the host alone, because the store made here is one of the services that the functions
 * below ask for.
 */
export const initializeMarketComplianceStore = ({ appDataPath }: HostState) =>
  createMarketComplianceRuleStore({ filePath: appDataPath('market-compliance-rules-v1.json') });

/**
 * Narrows the product store to three of its functions and adds the check for secrets, so the
 * assistant cannot reach the rest of the store. The start-up record and the request handlers both
 * use these ports and so see the same products.
 */
export function dashboardPorts({ businessAssistant, productKnowledgeStore: store }: BusinessServices): DashboardPorts {
  const { resolveHighFrequencyQuestion, getApprovedReplyEntries, getCurrentContext } = store;
  return {
    assistant: businessAssistant,
    products: { resolveHighFrequencyQuestion, getApprovedReplyEntries, getCurrentContext, containsSecretMaterial },
  };
}

/** It keeps no state, so the bridge and the public chat each make their own. */
export function businessAnalysis({ runtime }: HostState, services: BusinessServices) {
  return createBusinessAnalysis({
    ruleStore: services.marketComplianceStore,
    resolveProductReference: services.productKnowledgeStore.resolveProductReference,
    settings: services.settings.current,
    // Asked at each analysis, because the language belongs to the running session. Without a
    // session snapshot it is undefined, and the analysis has to do without.
    sessionLanguage: () => runtime.snapshot()?.targetLanguage,
  });
}

/**
 * Spread into the start-up record. The market is read from the settings at that moment, so the
 * dashboard matches the settings in the same record as long as no wait comes between them.
 */
export function businessStartUpFields(services: BusinessServices) {
  return {
    marketCompliance: marketComplianceSnapshot(services.marketComplianceStore),
    businessAssistant: businessAssistantDashboard(dashboardPorts(services), services.settings.current().businessMarket),
  };
}

/**
 * The assistant's handlers get the dashboard ports and the analysis from the same services, so
 * that both work on the same products and rules. The file dialogs go to the market rules alone, as
 * does `push`, which sends news to the page.
 */
export function businessRequests(host: HostState, services: BusinessServices) {
  const { log, push } = host;
  return {
    ...createMarketRuleHandlers({ store: services.marketComplianceStore, dialogs: createFileDialogs(host), push, log }),
    ...createBusinessAssistantHandlers({
      ...dashboardPorts(services),
      analysis: businessAnalysis(host, services),
      log,
    }),
  };
}

// Puts the workbench's panels together. No panel imports another: what it needs of one is handed to it here.
import { createDashboard } from './business/dashboard.ts';
import { createMarketRules } from './business/market-rules.ts';
import { createReplyCheck } from './business/reply-check.ts';
import { createChatPanel } from './chat/create-chat-panel.ts';
import { createWindowMaterials } from './materials/window-materials.ts';
import { createMemoryPanel } from './memory/memory-panel.ts';
import { createMemoryUsage } from './memory/memory-usage.ts';
import { createPanelActions } from './panel-action.ts';
import type { PanelPorts } from './panel-ports.ts';
import { createProductCard } from './products/product-card.ts';
import { createOperatorTools } from './tools/create-operator-tools.ts';

/**
 * Derived from the returned object, so adding or removing an entry below changes the type for its
 * users as well.
 */
export type Panels = ReturnType<typeof createPanels>;

/**
 * The caller leaves out actions because they are made here from its messages.
 */
export function createPanels(given: Omit<PanelPorts, 'actions'>) {
  // One set of actions is made and spread into the ports, so the panels share it instead of making
  // their own.
  const ports = { ...given, actions: createPanelActions(given.messages) };

  const tools = createOperatorTools(ports);
  // Must come before the chat panel, which takes renderReplySafetyCheck from it, and before the
  // dashboard, which takes resetReplyCheck.
  const replyCheck = createReplyCheck(ports);
  const chat = createChatPanel({ ...ports, renderReplySafetyCheck: replyCheck.renderReplySafetyCheck });
  // Created before the memory panel, which is handed refreshMaterials so that it can have the
  // materials renewed without importing them.
  const materials = createWindowMaterials(ports);
  const memory = createMemoryPanel({ ...ports, refreshMaterials: materials.refreshMaterials });
  const usage = createMemoryUsage(ports);
  // The dashboard reaches into two other panels: it reads the selected message and fills the
  // composer through chat, and resets the reply check. Both must exist by now, since their
  // functions are read from them while this argument is built.
  const dashboard = createDashboard({
    ...ports,
    selectedChatMessage: chat.selectedChatMessage,
    fillReplyComposer: chat.fillReplyComposer,
    resetReplyCheck: replyCheck.resetReplyCheck,
  });
  // Follows the dashboard because the product card is given its loader. Moving this line above it
  // would read the const before its initialisation and throw.
  const products = createProductCard({ ...ports, loadBusinessDashboard: dashboard.loadBusinessDashboard });
  const rules = createMarketRules(ports);

  // The result is flat, so callers do not learn which panel owns a function; showOperationsNotice,
  // for one, stands beside the tools' functions but comes from memory. The functions are taken off
  // their panels, so they must not rely on being called as methods. The listeners are merged into
  // one list in the order of the array at the end; replyCheck and materials are not part of it.
  return {
    applyPublicChatStatus: chat.applyPublicChatStatus,
    applyPublicChatEvent: chat.applyPublicChatEvent,
    publicChatItems: chat.publicChatItems,
    sessionChatItems: chat.sessionChatItems,
    renderChatFeed: chat.renderChatFeed,
    clearChatFeed: chat.clearChatFeed,
    markSelectedQuestionAnswered: chat.markSelectedQuestionAnswered,
    renderReplyComposer: chat.renderReplyComposer,
    lockPublicChatConfig: chat.lockPublicChatConfig,
    saveTypedChatKeys: chat.saveTypedChatKeys,
    forgetTypedChatKeys: chat.forgetTypedChatKeys,
    showPublicChatPreflightResult: chat.showPublicChatPreflightResult,

    startMaterialsPanel: materials.startMaterialsPanel,
    refreshMaterials: materials.refreshMaterials,

    applyMemorySnapshot: memory.applyMemorySnapshot,
    isEditingMemoryEntry: memory.isEditingMemoryEntry,
    lockMemoryPanel: memory.lockMemoryPanel,
    loadMemoryUsage: usage.loadMemoryUsage,
    scheduleMemoryUsageRefresh: usage.scheduleMemoryUsageRefresh,

    applyBusinessDashboard: dashboard.applyBusinessDashboard,
    loadBusinessDashboard: dashboard.loadBusinessDashboard,
    applyBusinessAssistantEvent: dashboard.applyBusinessAssistantEvent,
    applyProductKnowledge: products.applyProductKnowledge,
    renderProductKnowledge: products.renderProductKnowledge,
    applyMarketCompliance: rules.applyMarketCompliance,
    renderMarketCompliance: rules.renderMarketCompliance,

    applyLiveAcceptance: tools.applyLiveAcceptance,
    showOperationsNotice: memory.showOperationsNotice,
    resetSupportReport: tools.resetSupportReport,
    submitSupportReportFromWorkbench: tools.submitSupportReportFromWorkbench,

    listeners: [tools, chat, memory, usage, dashboard, products, rules].flatMap((part) => part.listeners),
  };
}

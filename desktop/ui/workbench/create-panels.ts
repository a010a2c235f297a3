// Puts the workbench's panels together. No panel imports another: what it needs of one is handed to it here.
import type { BootstrapReply } from '../../src/shared/bridge/bootstrap.ts';
import type { BridgeEvents } from '../../src/shared/bridge/bridge-events.ts';
import type { LoggingHealth, OperationalWarning } from '../../src/shared/host/operations.ts';
import type { PanelsForAccount } from '../account/upward-calls.ts';
import type { Listener } from '../dom/listeners.ts';
import type { PanelsForSession } from '../session/upward-calls.ts';
import { createDashboard } from './business/dashboard.ts';
import { createMarketRules } from './business/market-rules.ts';
import { createReplyCheck } from './business/reply-check.ts';
import { createChatPanel } from './chat/create-chat-panel.ts';
import type { PublicChatFeedItem } from './chat/feed-item.ts';
import { createWindowMaterials } from './materials/window-materials.ts';
import { createMemoryPanel } from './memory/memory-panel.ts';
import { createMemoryUsage } from './memory/memory-usage.ts';
import { createPanelActions } from './panel-action.ts';
import type { PanelPorts } from './panel-ports.ts';
import { createProductCard } from './products/product-card.ts';
import { createOperatorTools } from './tools/create-operator-tools.ts';
import type { PanelsForWorkbench } from './workbench-ports.ts';

/** What the other folders call, and then what the start-up and the host's events do. */
export interface Panels extends PanelsForAccount, PanelsForSession, PanelsForWorkbench {
  /** Creates the materials panel and refreshes it. */
  startMaterialsPanel(): void;
  /** Shows its own failure, as does the next. */
  loadMemoryUsage(): Promise<void>;
  loadBusinessDashboard(): Promise<void>;
  applyBusinessDashboard(dashboard: BootstrapReply['businessAssistant']): void;
  applyBusinessAssistantEvent(event: BridgeEvents['onBusinessAssistantEvent']): void;
  showOperationsNotice(warning: OperationalWarning | LoggingHealth): void;
  applyLiveAcceptance(snapshot: BootstrapReply['liveAcceptance']): void;
  applyPublicChatEvent(event: BridgeEvents['onPublicChatEvent']): void;
  renderChatFeed(): void;
  /** Never rejects: it writes its outcome into the report's notice. */
  submitSupportReportFromWorkbench(): Promise<'received' | 'failed' | 'busy'>;
  /** The kept items, the newest first. */
  publicChatItems(): readonly PublicChatFeedItem[];
  readonly listeners: readonly Listener[];
}

export function createPanels(given: Omit<PanelPorts, 'actions'>): Panels {
  const ports = { ...given, actions: createPanelActions(given.messages) };

  const tools = createOperatorTools(ports);
  const replyCheck = createReplyCheck(ports);
  const chat = createChatPanel({ ...ports, renderReplySafetyCheck: replyCheck.renderReplySafetyCheck });
  const materials = createWindowMaterials(ports);
  const memory = createMemoryPanel({ ...ports, refreshMaterials: materials.refreshMaterials });
  const usage = createMemoryUsage(ports);
  const dashboard = createDashboard({
    ...ports,
    selectedChatMessage: chat.selectedChatMessage,
    fillReplyComposer: chat.fillReplyComposer,
    resetReplyCheck: replyCheck.resetReplyCheck,
  });
  const products = createProductCard({ ...ports, loadBusinessDashboard: dashboard.loadBusinessDashboard });
  const rules = createMarketRules(ports);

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

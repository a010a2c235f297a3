// Stand-ins for the parts of the main window that are not built yet. Whoever builds one strikes it from here.
import type { BootstrapReply } from '../../src/shared/bridge/bootstrap.ts';
import type { BridgeEvents } from '../../src/shared/bridge/bridge-events.ts';
import type { LoggingHealth, OperationalWarning } from '../../src/shared/host/operations.ts';
import type { PanelsForAccount } from '../account/upward-calls.ts';
import type { PanelsForSession } from '../session/upward-calls.ts';
import type { PanelsForShell } from '../shell/shell-ports.ts';
import type { RendererState } from '../state/renderer-state.ts';
import type { PanelsForWorkbench, SessionForWorkbench } from '../workbench/workbench-ports.ts';

const nothing = () => {};
const nothingAsync = () => Promise.resolve();

export function unbuiltSessionControl(): SessionForWorkbench {
  return {
    startLiveTranslation: nothingAsync,
    stopLiveTranslation: nothingAsync,
    toggleTranslationPause: nothingAsync,
    submitLiveCorrection: nothingAsync,
  };
}

/** The business panels: what the other folders call, and then what the start-up and the host's events do. */
export interface Panels extends PanelsForAccount, PanelsForSession, PanelsForWorkbench, PanelsForShell {
  /** Creates the materials panel and refreshes it. */
  startMaterialsPanel(): void;
  /** Shows its own failure, as does the next. */
  loadMemoryUsage(): Promise<void>;
  loadBusinessDashboard(): Promise<void>;
  applyBusinessDashboard(dashboard: BootstrapReply['businessAssistant']): void;
  applyBusinessAssistantEvent(event: BridgeEvents['onBusinessAssistantEvent']): void;
  applyLiveAcceptance(snapshot: BootstrapReply['liveAcceptance']): void;
  applyPublicChatEvent(event: BridgeEvents['onPublicChatEvent']): void;
  renderChatFeed(): void;
  renderReplyComposer(): void;
  showOperationsNotice(warning: OperationalWarning | LoggingHealth): void;
}

/** They draw nothing, but keep the snapshots that the session and the shell read. */
export function unbuiltPanels({ stores }: Pick<RendererState, 'stores'>): Panels {
  return {
    // Operator tools
    resetSupportReport: nothing,
    submitSupportReportFromWorkbench: nothingAsync,
    applyLiveAcceptance: nothing,

    // Term memory and materials
    applyMemorySnapshot: (snapshot) => stores.keepMemory(snapshot),
    lockMemoryPanel: nothing,
    isEditingMemoryEntry: () => false,
    loadMemoryUsage: nothingAsync,
    scheduleMemoryUsageRefresh: nothing,
    showOperationsNotice: nothing,
    startMaterialsPanel: nothing,
    refreshMaterials: nothing,
    updateMaterialsContext: nothing,

    // Products, market rules and suggestions
    applyProductKnowledge: (snapshot) => stores.keepProductKnowledge(snapshot),
    renderProductKnowledge: nothing,
    applyMarketCompliance: (snapshot) => stores.keepMarketCompliance(snapshot),
    renderMarketCompliance: nothing,
    applyBusinessDashboard: nothing,
    loadBusinessDashboard: nothingAsync,
    applyBusinessAssistantEvent: nothing,

    // Public chat
    applyPublicChatStatus: (chatStatus) => stores.keepPublicChatStatus(chatStatus),
    applyPublicChatEvent: nothing,
    showPublicChatPreflightResult: nothing,
    lockPublicChatConfig: nothing,
    renderChatFeed: nothing,
    renderQuickReplies: nothing,
    renderReplyComposer: nothing,
    markSelectedQuestionAnswered: nothing,
    clearChatFeed: nothing,
    sessionChatItems: () => [],
    publicChatItems: () => [],
  };
}

/** Each runs its mode if the start-up record asks for it, and fails unless the host accepts the evidence. */
export interface ReleaseModes {
  /** Returns whether it ran: the window then does nothing else. */
  runCandidateSoak(reply: BootstrapReply): Promise<boolean>;
  runCuePlannerSmoke(reply: BootstrapReply): Promise<void>;
}

/** The host asks for neither mode yet. */
export function unbuiltReleaseModes(): ReleaseModes {
  return { runCandidateSoak: () => Promise.resolve(false), runCuePlannerSmoke: nothingAsync };
}

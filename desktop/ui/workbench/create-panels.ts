// Puts the workbench's panels together. No panel imports another: what it needs of one is handed to it here.
import type { BootstrapReply } from '../../src/shared/bridge/bootstrap.ts';
import type { BridgeEvents } from '../../src/shared/bridge/bridge-events.ts';
import type { LoggingHealth, OperationalWarning } from '../../src/shared/host/operations.ts';
import type { ReplySafetyReview } from '../../src/shared/public-chat/public-chat-replies.ts';
import type { PanelsForAccount } from '../account/upward-calls.ts';
import type { Listener } from '../dom/listeners.ts';
import type { PanelsForSession } from '../session/upward-calls.ts';
import { createChatPanel } from './chat/create-chat-panel.ts';
import type { PublicChatFeedItem } from './chat/feed-item.ts';
import { createPanelActions } from './panel-action.ts';
import type { PanelPorts } from './panel-ports.ts';
import { createOperatorTools } from './tools/create-operator-tools.ts';
import { unbuiltBusiness, unbuiltMemory } from './unbuilt-panels.ts';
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
  renderReplyComposer(): void;
  /** Never rejects: it writes its outcome into the report's notice. */
  submitSupportReportFromWorkbench(): Promise<void>;
  /** The kept items, the newest first. */
  publicChatItems(): readonly PublicChatFeedItem[];
  readonly listeners: readonly Listener[];
}

export function createPanels(given: Omit<PanelPorts, 'actions'>): Panels {
  const ports = { ...given, actions: createPanelActions(given.messages) };

  const tools = createOperatorTools(ports);
  const renderReplySafetyCheck = (review: ReplySafetyReview): void => business.renderReplySafetyCheck(review);
  const chat = createChatPanel({ ...ports, renderReplySafetyCheck });

  // The dashboard gets `selectedChatMessage` and `fillReplyComposer` of the chat.
  const memory = unbuiltMemory(ports);
  const business = unbuiltBusiness(ports);

  const listeners = [tools, chat, memory, business].flatMap((part) => part.listeners);
  return { ...tools, ...chat, ...memory, ...business, listeners };
}

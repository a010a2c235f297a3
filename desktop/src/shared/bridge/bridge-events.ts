// What the host pushes to the pages. A subscription member's name is also the kind of its event.
import type { BusinessAssistantEvent } from '../business/assistant-dashboard.ts';
import type { MarketComplianceEvent } from '../business/market-rules.ts';
import type { OperationalWarning } from '../host/operations.ts';
import type { OverlayPayload, OverlayRenderContext } from '../host/overlay.ts';
import type { Settings } from '../host/settings.ts';
import type { UpdateStatus } from '../host/updates.ts';
import type { DirectWalletStatus, HostedEvent } from '../membership/membership-platform-types.ts';
import type { MembershipEvent } from '../membership/membership-types.ts';
import type { ContextMemoryStatusRecord } from '../memory/context-memory.ts';
import type { ImportProgressEvent } from '../product-knowledge/product-documents.ts';
import type { ProductKnowledgeEvent } from '../product-knowledge/product-maintenance.ts';
import type { PublicChatEvent } from '../public-chat/public-chat-events.ts';

/** `onOverlayPayload` goes to the overlay's page, all others to the main window's. */
export interface BridgeEvents {
  onUpdateStatus: UpdateStatus;
  onTranslationHistoryWarning: { readonly message: string };
  onHostedEvent: HostedEvent;
  onDirectWallet: DirectWalletStatus;
  onProductImportProgress: ImportProgressEvent;
  onContextMemoryStatus: ContextMemoryStatusRecord;
  onOverlayPayload: OverlayPayload;
  onOverlayRendered: OverlayRenderContext;
  /** The seller closed the overlay's window itself, for example from the task bar. */
  onOverlayClosed: null;
  /** The seller has closed the main window in the middle of a sale, and confirmed that this ends it. */
  onCloseConfirmed: null;
  onSettingsChanged: Settings;
  onMembershipEvent: MembershipEvent;
  onPublicChatEvent: PublicChatEvent;
  onBusinessAssistantEvent: BusinessAssistantEvent;
  onProductKnowledgeEvent: ProductKnowledgeEvent;
  onMarketComplianceEvent: MarketComplianceEvent;
  onOperationalWarning: OperationalWarning;
  /** Its cause has gone. */
  onOperationalWarningWithdrawn: Pick<OperationalWarning, 'code'>;
}

export const bridgeEvents = [
  'onUpdateStatus',
  'onTranslationHistoryWarning',
  'onHostedEvent',
  'onDirectWallet',
  'onProductImportProgress',
  'onContextMemoryStatus',
  'onOverlayPayload',
  'onOverlayRendered',
  'onOverlayClosed',
  'onCloseConfirmed',
  'onSettingsChanged',
  'onMembershipEvent',
  'onPublicChatEvent',
  'onBusinessAssistantEvent',
  'onProductKnowledgeEvent',
  'onMarketComplianceEvent',
  'onOperationalWarning',
  'onOperationalWarningWithdrawn',
] as const satisfies readonly (keyof BridgeEvents)[];

/** An event for a window that does not exist is lost; nothing is queued. */
export type PushEvent = <Kind extends keyof BridgeEvents>(kind: Kind, payload: BridgeEvents[Kind]) => void;

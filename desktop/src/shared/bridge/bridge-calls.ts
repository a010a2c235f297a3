// What a page passes to each request member of the bridge, and what it gets back.
import type { BusinessCalls } from '../business/business-calls.ts';
import type { Rectangle } from '../geometry.ts';
import type { OverlayReply, OverlayUpdateRequest } from '../host/overlay.ts';
import type {
  PresenterProfileApplied,
  PresenterProfileChoice,
  PresenterProfileRemoved,
  PresenterProfileRequest,
  PresenterProfileSaved,
  PresenterProfileSnapshot,
  Settings,
} from '../host/settings.ts';
import type { UpdateStatus } from '../host/updates.ts';
import type { HistoryCalls } from '../memory/history-calls.ts';
import type { LiveContextCalls } from '../memory/live-context-calls.ts';
import type { MaterialsCalls } from '../memory/materials-calls.ts';
import type { MemoryCalls } from '../memory/memory-calls.ts';
import type { ProductKnowledgeCalls } from '../product-knowledge/product-knowledge-calls.ts';
import type { EndpointConsentReply, EndpointConsentRequest } from '../providers/provider-types.ts';
import type { PublicChatCalls } from '../public-chat/public-chat-calls.ts';
import type { QaCalls } from '../qa/qa-calls.ts';
import type { SessionControlCalls } from '../session-control/session-control-calls.ts';
import type { BootstrapReply } from './bootstrap.ts';
import type { MembershipCalls } from './bridge-membership-calls.ts';

/** The host's own members, and those of each feature. */
export interface BridgeCalls
  extends
    MembershipCalls,
    SessionControlCalls,
    MemoryCalls,
    MaterialsCalls,
    HistoryCalls,
    LiveContextCalls,
    ProductKnowledgeCalls,
    BusinessCalls,
    PublicChatCalls,
    QaCalls {
  // Application and updates
  getBootstrap(): BootstrapReply;
  getUpdateStatus(): UpdateStatus | null;
  checkForUpdates(): UpdateStatus;
  openUpdateDownload(): { opened: true };
  installVirtualAudio(): { status: 'unavailable'; message: string };

  // Settings, presenter profiles, voices and custom endpoints
  saveSettings(settings: Settings): Settings;
  getPresenterProfiles(): PresenterProfileSnapshot;
  savePresenterProfile(request: PresenterProfileRequest): PresenterProfileSaved;
  applyPresenterProfile(request: PresenterProfileChoice): PresenterProfileApplied;
  removePresenterProfile(request: PresenterProfileChoice): PresenterProfileRemoved;
  requestAdvancedEndpointConsent(request: EndpointConsentRequest): EndpointConsentReply;
  nativeVoiceSample(voice: string): Uint8Array;

  // Overlay window and host-only reminders
  showOverlay(): { visible: boolean };
  hideOverlay(): { visible: boolean };
  setOverlayClickThrough(enabled: boolean): { enabled: boolean };
  setOverlayInteractiveBounds(bounds: Rectangle | null): { accepted: boolean };
  updateOverlay(request: OverlayUpdateRequest): OverlayReply;
  confirmOverlayRendered(requestId: number): { accepted: boolean };
  speechRiskReminder(text: string): { shown: boolean };
  noSpeechReminder(): { shown: boolean };
}

// The bridge's request members for the application itself: updates, settings, presenter profiles and the windows.
import type { BootstrapReply } from '../bridge/bootstrap.ts';
import type { Rectangle } from '../geometry.ts';
import type { EndpointConsentReply, EndpointConsentRequest } from '../providers/provider-types.ts';
import type { OverlayReply, OverlayUpdateRequest } from './overlay.ts';
import type {
  PresenterProfileApplied,
  PresenterProfileChoice,
  PresenterProfileRemoved,
  PresenterProfileRequest,
  PresenterProfileSaved,
  PresenterProfileSnapshot,
  Settings,
} from './settings.ts';
import type { UpdateStatus } from './updates.ts';

/**
 * Each signature pairs what a request sends with the plain value that answers it; no promise
 * appears in these types.
 */
export interface HostCalls {
  // Application and updates
  getBootstrap(): BootstrapReply;
  getUpdateStatus(): UpdateStatus | null;
  /**
   * A failed check can also be told as a status, with `latestVersion` null, so a reply alone does
   * not mean that a version was found.
   */
  checkForUpdates(): UpdateStatus;
  openUpdateDownload(): { opened: true };
  /**
   * The type has no success case: a caller can count on a message to show, not on an installation.
   */
  installVirtualAudio(): { status: 'unavailable'; message: string };

  // Settings, presenter profiles, voices and custom endpoints
  saveSettings(settings: Settings): Settings;
  getPresenterProfiles(): PresenterProfileSnapshot;
  savePresenterProfile(request: PresenterProfileRequest): PresenterProfileSaved;
  /**
   * The reply carries the settings now in force beside the profile and the new snapshot.
   */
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
  /**
   * Takes the `requestId` that `updateOverlay` returned and the payload carried, so that a
   * confirmation can be matched to its own update.
   */
  confirmOverlayRendered(requestId: number): { accepted: boolean };
  speechRiskReminder(text: string): { shown: boolean };
  noSpeechReminder(): { shown: boolean };
}

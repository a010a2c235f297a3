// The bridge handlers for the subtitle overlay and for the reminders that only the seller sees.
import type { BridgeHandlers } from '../../shared/bridge/bridge-sides.ts';
import type { HostServices } from '../services.ts';

export function windowRequests({ overlay, riskReminder, settings, membershipClient }: HostServices) {
  let homeStands = false;

  /** The main page's first update says that its home screen stands. In Electron, all this would have held it up. */
  function startDelayedWork(): void {
    if (homeStands) return;
    homeStands = true;
    if (!overlay.window()) overlay.createOverlayWindow();
    membershipClient.refreshWhenIdle();
  }

  return {
    showOverlay: () => overlay.setOverlayVisible(true),
    hideOverlay: () => overlay.setOverlayVisible(false),
    setOverlayInteractiveBounds: overlay.setOverlayInteractiveBounds,
    speechRiskReminder: (request) => riskReminder.speechRiskReminder(request?.text),
    noSpeechReminder: riskReminder.noSpeechReminder,

    updateOverlay(request) {
      startDelayedWork();
      return overlay.updateOverlay(request, this);
    },

    confirmOverlayRendered(request) {
      return overlay.confirmOverlayRendered(request?.requestId, this);
    },

    /** Every save applies the overlay's mouse policy. */
    setOverlayClickThrough(enabled) {
      const saved = settings.saveSettings({ ...settings.current(), overlayClickThrough: Boolean(enabled) });
      return { enabled: saved.overlayClickThrough };
    },
  } satisfies Partial<BridgeHandlers>;
}

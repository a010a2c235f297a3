// The bridge handlers for the subtitle overlay and for the reminders that only the seller sees.
import type { BridgeHandlers } from '../../shared/bridge/bridge-sides.ts';
import { createDelayedWork } from '../delayed-work.ts';
import type { HostState } from '../host-state.ts';
import type { HostServices } from '../services.ts';

export function windowRequests(host: HostState, services: HostServices) {
  const { overlay, riskReminder, settings } = services;
  const beginDelayedWork = createDelayedWork(host, services);

  return {
    showOverlay: () => overlay.setOverlayVisible(true),
    hideOverlay: () => overlay.setOverlayVisible(false),
    setOverlayInteractiveBounds: overlay.setOverlayInteractiveBounds,
    speechRiskReminder: (request) => riskReminder.speechRiskReminder(request?.text),
    noSpeechReminder: riskReminder.noSpeechReminder,

    updateOverlay(request) {
      // The main page's first update comes when its home screen stands.
      beginDelayedWork();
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

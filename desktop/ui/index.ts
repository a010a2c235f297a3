// The script of the main window.
import type { HostBridge } from '../src/shared/bridge/bridge-sides.ts';
import { createMainWindow } from './startup/main-window.ts';
import { showStartupFailure } from './startup/startup-failure.ts';
import { wireWorkbenchEvents } from './startup/wiring.ts';

declare const morvikHost: HostBridge;

// `morvikHost` is read inside the block, so if that global is missing, the ReferenceError also
// ends in `showStartupFailure`.
try {
  wireWorkbenchEvents(createMainWindow(morvikHost));
} catch (error) {
  showStartupFailure(error);
}

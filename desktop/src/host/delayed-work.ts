// What begins only when the home screen stands. In Electron it shares a thread with the windows, and would hold them up.
import type { HostState } from './host-state.ts';
import { keepPageStorage } from './page-storage.ts';
import type { HostServices } from './services.ts';
import { keepReserve } from './start-reserve.ts';

/** Call the result whenever the home screen is known to stand: only the first call counts. */
export function createDelayedWork({ appDataPath }: HostState, { overlay, membershipClient }: HostServices): () => void {
  let begun = false;
  return function beginDelayedWork(): void {
    if (begun) return;
    begun = true;
    if (!overlay.window()) overlay.createOverlayWindow();
    membershipClient.refreshWhenIdle();
    keepPageStorage(appDataPath());
    void keepReserve(appDataPath());
  };
}

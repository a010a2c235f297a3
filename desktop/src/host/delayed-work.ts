// What begins only when the home screen stands. In Electron it shares a thread with the windows, and would hold them up.
import type { HostServices } from './services.ts';

/** Call the result whenever the home screen is known to stand: only the first call counts. */
export function createDelayedWork({ overlay, membershipClient }: HostServices): () => void {
  let begun = false;
  return function beginDelayedWork(): void {
    if (begun) return;
    begun = true;
    if (!overlay.window()) overlay.createOverlayWindow();
    membershipClient.refreshWhenIdle();
  };
}

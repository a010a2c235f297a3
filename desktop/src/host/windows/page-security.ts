// What the pages of the main, overlay and reminder windows may use and reach.
import type { Log } from '../../base/log.ts';
import type { PageProfiles, PageWindow } from '../../platform/platform.ts';
import { sha256Hex } from '../../shared/sha256.ts';
import { rendererNetworkRequestAllowed, type ReachableAddresses } from './renderer-network-policy.ts';

export const DEFAULT_PROFILE = '';

export interface PageSecurityOptions {
  readonly profiles: PageProfiles;
  readonly mainWindow: () => PageWindow | null;
  /** Called for every request, so that a changed proxy setting applies at once. */
  readonly reachableAddresses: () => ReachableAddresses;
  readonly log: Log;
}

/** To be called before the first window of the profile is created. */
export function installPageSecurity({ profiles, mainWindow, reachableAddresses, log }: PageSecurityOptions): void {
  profiles.setRules(DEFAULT_PROFILE, {
    allowMicrophone: ({ window, topFrame, address }) =>
      window === mainWindow() && topFrame && address === window.address,
    allowRequest(address) {
      if (rendererNetworkRequestAllowed(address, reachableAddresses())) return true;
      const target = URL.parse(address);
      log('renderer.network_request_blocked', { targetHostSha256: target ? sha256Hex(target.hostname) : 'invalid' });
      return false;
    },
  });
}

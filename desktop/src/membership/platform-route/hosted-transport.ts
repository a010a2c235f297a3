// The route through the maker's own gateway. Nothing opens a session on it, so every socket that names one is refused.
import type { OfferedUpgrade } from '../../base/offered-upgrade.ts';
import { codedError } from '../../shared/errors.ts';
import { refuseUpgrade } from './refuse-upgrade.ts';

export type HostedTransport = ReturnType<typeof createHostedTransport>;

function refuse(): never {
  throw codedError('HOSTED_SESSION_STOPPED');
}

export function createHostedTransport() {
  return Object.freeze({
    bind: refuse,
    confirmOpening: refuse,
    publicView: () => null,
    close() {},

    /** False: the socket is not meant for this route. */
    upgrade(offer: OfferedUpgrade): boolean {
      if (!offer.url.searchParams.has('hosted_session')) return false;
      refuseUpgrade(offer);
      return true;
    },
  });
}

// Membership snapshots for the tests of the window.
import type { MembershipSnapshot } from '../../../src/shared/membership/membership-types.ts';

export const SIGNED_OUT: MembershipSnapshot = {
  configured: true,
  authenticated: false,
  accountId: null,
  membership: null,
  lastCheckedAt: null,
  serverReachable: true,
  offlineGraceUntil: null,
  activeTranslation: false,
};

/** A permanent member during the public beta. */
export function signedIn(accountId = 'account-1'): MembershipSnapshot {
  return {
    ...SIGNED_OUT,
    authenticated: true,
    accountId,
    membership: { status: 'ACTIVE', endsAt: null, hostedAllowed: true, servicePolicy: { mode: 'PUBLIC_BETA' } },
  };
}

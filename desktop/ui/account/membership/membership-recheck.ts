// Asks the membership service again by itself: while a start waits for its answer, and when the seller comes back.
import type { MembershipSnapshot } from '../../../src/shared/membership/membership-types.ts';
import { LatestLifetime, runAfter } from '../../dom/lifetime.ts';
import { on } from '../../dom/listeners.ts';
import type { AccountPorts } from '../account-panel-types.ts';

export const RECHECK_AFTER_MS = 10_000;

interface RecheckPorts extends Pick<AccountPorts, 'host' | 'state'> {
  /** It also reads the agreements, if they are not known yet. */
  applyMembershipState(snapshot: MembershipSnapshot): void;
}

export function createMembershipRecheck({ host, state, applyMembershipState }: RecheckPorts) {
  const { account, live } = state;
  const waits = new LatestLifetime();
  let returnedAtMs = performance.now();

  async function recheck(): Promise<void> {
    const context = account.capturePageContext();
    // A session's heartbeats ask often enough, and the seller's own check must not be overtaken.
    const busy = live.locked || account.membershipConnecting;
    const snapshot = busy ? null : await host.refreshMembership().catch(() => null);
    if (snapshot && account.isPageContextCurrent(context)) applyMembershipState(snapshot);
    else recheckLater();
  }

  function lacksAnswer(): boolean {
    const { membershipState, agreementState } = account;
    if (!membershipState?.authenticated) return false;
    return membershipState.serverReachable === false || agreementState === 'pending';
  }

  function recheckLater(): void {
    const signal = waits.renew();
    if (lacksAnswer()) runAfter(RECHECK_AFTER_MS, () => void recheck(), { signal });
  }

  /** A computer that wakes is without its network for some seconds, and the seller wants to start. */
  async function recheckOnline(): Promise<void> {
    if (lacksAnswer()) await recheck();
  }

  /** The membership may have been renewed in a browser meanwhile. */
  async function recheckOnReturn(): Promise<void> {
    if (!account.membershipState?.authenticated || performance.now() - returnedAtMs < RECHECK_AFTER_MS) return;
    returnedAtMs = performance.now();
    await recheck();
  }

  return {
    /** Call it after every change of the membership or the agreements. */
    recheckLater,
    listeners: [on(window, 'focus', recheckOnReturn), on(window, 'online', recheckOnline)],
  };
}

// The state that several folders of the main window share. Everything else is private to its one panel.
import type { MembershipSnapshot } from '../../src/shared/membership/membership-types.ts';
import { AccountRecord } from './records/account-record.ts';
import { AlertsRecord } from './records/alerts-record.ts';
import { LastSessionRecord } from './records/last-session-record.ts';
import { LiveRecord } from './records/live-record.ts';
import { ProbeRecord } from './records/probe-record.ts';
import { ServiceRecord } from './records/service-record.ts';
import { SettingsRecord } from './records/settings-record.ts';
import { StartupRecord } from './records/startup-record.ts';
import { StoresRecord } from './records/stores-record.ts';

/**
 * Fields are read-only from outside, and a change is a verb, called on its record. A panel names the records that it
 * uses: `Pick<RendererState, 'account' | 'live'>`.
 */
export interface RendererState {
  readonly startup: Readonly<StartupRecord>;
  readonly alerts: Readonly<AlertsRecord>;
  readonly settings: Readonly<SettingsRecord>;
  readonly account: Readonly<AccountRecord>;
  readonly service: Readonly<ServiceRecord>;
  readonly probe: Readonly<ProbeRecord>;
  readonly live: Readonly<LiveRecord>;
  readonly lastSession: Readonly<LastSessionRecord>;
  readonly stores: Readonly<StoresRecord>;
  /**
   * Keeps a snapshot. If it is signed out or names another account, every record forgets the former account and the
   * result is true: the caller then resets the panels.
   */
  keepMembership(snapshot: MembershipSnapshot): boolean;
  /** Drops the last session and its notices if they were kept for another account than the one signed in. */
  resetIfAccountChanged(): void;
}

export function createRendererState(): RendererState {
  const account = new AccountRecord();
  const service = new ServiceRecord();
  const probe = new ProbeRecord();
  const lastSession = new LastSessionRecord(account);
  const live = new LiveRecord(probe, lastSession);

  function resetIfAccountChanged(): void {
    if (account.signedInAccountId === lastSession.snapshotAccountId) return;
    lastSession.resetForAccount();
    service.setUnsavedServiceAccount(null);
  }

  function keepMembership(snapshot: MembershipSnapshot): boolean {
    const changed = !snapshot.authenticated || snapshot.accountId !== account.signedInAccountId;
    account.keepSnapshot(snapshot);
    resetIfAccountChanged();
    if (!changed) return false;
    account.forgetAccount();
    service.forgetAccount();
    live.keepHostedSession(null);
    live.clearLiveWallet();
    return true;
  }

  return {
    startup: new StartupRecord(),
    alerts: new AlertsRecord(),
    settings: new SettingsRecord(),
    account,
    service,
    probe,
    live,
    lastSession,
    stores: new StoresRecord(),
    keepMembership,
    resetIfAccountChanged,
  };
}

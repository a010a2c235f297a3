// What the shell's summary tells of the last session. Nothing of it is shown to another account.
import { isOneOf } from '../../../src/shared/values.ts';
import type { AccountRecord } from './account-record.ts';

const STOP_STATES = ['CLOSED', 'DRAINING', 'RECONCILING'] as const;

export interface EndedSession {
  /** The platform's id of the session, or else the host's. Empty when there is no summary to show. */
  readonly id: string;
  readonly elapsedSeconds: number;
  /** The seller's text; empty when the seller stopped. */
  readonly reason: string;
}

export interface HostedStopStatus {
  readonly id: string;
  readonly state: (typeof STOP_STATES)[number];
}

const NO_SESSION: EndedSession = { id: '', elapsedSeconds: 0, reason: '' };

export class LastSessionRecord {
  /** Who was signed in when the last session started. */
  sessionAccountId: string | null = null;
  lastSessionRecord = NO_SESSION;
  hostedStopStatus: HostedStopStatus | null = null;
  historySaveNotice = '';
  /** The host may still have a session open that this window has ended. */
  hostStopUnconfirmed = false;
  /** The account to which the fields above were last reset. */
  snapshotAccountId: string | null = null;
  readonly #account: Pick<AccountRecord, 'signedInAccountId'>;

  constructor(account: Pick<AccountRecord, 'signedInAccountId'>) {
    this.#account = account;
  }

  /** Someone is signed in, and the running or last session is theirs. */
  get belongsToAccount(): boolean {
    return this.sessionAccountId !== null && this.sessionAccountId === this.#account.signedInAccountId;
  }

  /** False while the last one runs, and also when its start has failed. */
  get hasEnded(): boolean {
    return this.lastSessionRecord !== NO_SESSION;
  }

  begin(): void {
    this.sessionAccountId = this.#account.signedInAccountId;
    this.lastSessionRecord = NO_SESSION;
    // Or it would hide why this start fails.
    this.historySaveNotice = '';
  }

  end(session: EndedSession): void {
    if (this.belongsToAccount) this.lastSessionRecord = session;
  }

  dismissSummary(): void {
    this.lastSessionRecord = { ...this.lastSessionRecord, id: '' };
  }

  setHistorySaveNotice(notice: string): void {
    this.historySaveNotice = notice;
  }

  noteHostStop(confirmed: boolean): void {
    this.hostStopUnconfirmed = !confirmed;
  }

  /** Takes the host's stop reply. It counts only for this account's last session. */
  noteHostedStopState(result: { hostedStopSessionId: string | null; hostedStopState: string | null } | null): void {
    const { id } = this.lastSessionRecord;
    if (this.belongsToAccount && result?.hostedStopSessionId === id) this.noteSettlement(id, result.hostedStopState);
  }

  /** Ignores a state that is no stop state. A session that is "CLOSED" stays so. */
  noteSettlement(id: string, state: string | null): void {
    const closed = this.hostedStopStatus?.id === id && this.hostedStopStatus.state === 'CLOSED';
    if (!closed && isOneOf(state, STOP_STATES)) this.hostedStopStatus = { id, state };
  }

  resetForAccount(): void {
    this.snapshotAccountId = this.#account.signedInAccountId;
    this.lastSessionRecord = NO_SESSION;
    this.hostedStopStatus = null;
    this.historySaveNotice = '';
  }
}

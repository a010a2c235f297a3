// Who is signed in, and the guard that drops an answer which arrives after the account has changed.
import { Generation, type Mark } from '../../../src/shared/generation.ts';
import type { Wallet } from '../../../src/shared/membership/membership-money-types.ts';
import type { MemberProfile, Membership, MembershipSnapshot } from '../../../src/shared/membership/membership-types.ts';

/** Only "accepted" lets a session start. */
export type AgreementStatus = 'pending' | 'required' | 'accepted';

/** Taken before a wait, and tested after each. */
export interface PageContext {
  readonly pageGeneration: Mark;
  readonly accountId: string | null;
}

export class AccountRecord {
  membershipState: MembershipSnapshot | null = null;
  agreementState: AgreementStatus = 'pending';
  /** Why the service has signed the seller out. Empty once somebody is signed in. */
  signInLostNotice = '';
  /** A sign-in or a reconnect is under way. */
  membershipConnecting = false;
  membershipProfile: MemberProfile | null = null;
  /** As the wallet was read, or as a running session has reported since. */
  walletSnapshot: Pick<Wallet, 'availableMicro'> | null = null;
  /** Part of the materials panel's key, so that it drops what it read for an earlier sign-in. */
  materialsAccountGeneration = 0;
  /** A membership was paid for, and does not show yet. */
  membershipExpected = false;
  readonly #pageGeneration = new Generation();

  /** Null while signed out. */
  get signedInAccountId(): string | null {
    return this.membershipState?.authenticated ? this.membershipState.accountId : null;
  }

  capturePageContext(): PageContext {
    return { pageGeneration: this.#pageGeneration.mark(), accountId: this.signedInAccountId };
  }

  /** A context taken while signed out is never current. */
  isPageContextCurrent(context: PageContext): boolean {
    return context.accountId !== null && this.isAccountUnchanged(context);
  }

  /** For an action that fails, instead of ending silently, when its context is stale. */
  requireCurrent(context: PageContext, refusal = '登录状态已变化，请重新登录。'): void {
    if (!this.isPageContextCurrent(context)) throw new Error(refusal);
  }

  /** Passes on the answer, or fails with `refusal` when the account has changed while it was awaited. */
  async askForAccount<Answer>(ask: () => Promise<Answer>, refusal?: string): Promise<Answer> {
    const context = this.capturePageContext();
    const answer = await ask();
    this.requireCurrent(context, refusal);
    return answer;
  }

  /** Returns the signed-in account's id. */
  requireSignedIn(): string {
    if (this.signedInAccountId === null) throw new Error('请先登录账号。');
    return this.signedInAccountId;
  }

  /** The test for an action that is also allowed while signed out, such as saving the settings. */
  isAccountUnchanged(context: PageContext): boolean {
    return context.pageGeneration.isCurrent() && context.accountId === this.signedInAccountId;
  }

  /** Resets nothing, which is right for the start-up's snapshot. Later ones go through `keepMembership` of the state. */
  keepSnapshot(snapshot: MembershipSnapshot): void {
    this.membershipState = snapshot;
    if (snapshot.authenticated) this.signInLostNotice = '';
  }

  noteSignInLost(notice: string): void {
    this.signInLostNotice = notice;
  }

  /** Null while it is unknown. After a payment that is any status but an active one, until it has been read again. */
  get membershipStatus(): Membership['status'] | null {
    const status = this.membershipState?.membership?.status ?? null;
    return this.membershipExpected && status !== 'ACTIVE' ? null : status;
  }

  expectMembership(expected: boolean): void {
    this.membershipExpected = expected;
  }

  /** Makes every page context stale. */
  forgetAccount(): void {
    this.#pageGeneration.advance();
    this.membershipExpected = false;
    this.agreementState = 'pending';
    this.membershipProfile = null;
    this.walletSnapshot = null;
  }

  setAgreementState(state: AgreementStatus): void {
    this.agreementState = state;
  }

  setConnecting(connecting: boolean): void {
    this.membershipConnecting = connecting;
  }

  keepProfile(profile: MemberProfile): void {
    this.membershipProfile = profile;
  }

  keepWallet(wallet: AccountRecord['walletSnapshot']): void {
    this.walletSnapshot = wallet;
  }

  advanceMaterialsAccount(): void {
    this.materialsAccountGeneration++;
  }
}

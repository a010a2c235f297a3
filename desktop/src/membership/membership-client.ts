// The client of the membership service: it knows who is signed in, and combines the operations on that account.
import { accountKey } from '../base/account-key.ts';
import { backgroundTimers } from '../base/background-timers.ts';
import type { ProtectedStringCodec } from '../base/protected-string-codec.ts';
import { errorCode } from '../shared/errors.ts';
import { Generation, type Mark } from '../shared/generation.ts';
import { MEMBERSHIP_NOTICES } from '../shared/membership/membership-notices.ts';
import type { PlatformSettlement } from '../shared/membership/membership-platform-types.ts';
import type {
  LoginRequest,
  MembershipEvent,
  MembershipEventKind,
  MembershipSnapshot,
} from '../shared/membership/membership-types.ts';
import { anyRecord, record, text, trimmed } from '../shared/readers.ts';
import type { Timers } from '../shared/timers.ts';
import { createAccount, password } from './account/account.ts';
import { createCompliance } from './account/compliance.ts';
import { createSessionFile, loadInstallId, type SignIn } from './account/session-file.ts';
import { createLeases } from './lease.ts';
import { createOrders } from './money/orders.ts';
import { createPaymentPageRequests } from './money/payment-page-requests.ts';
import { createWallet } from './money/wallet.ts';
import { createWishFile } from './money/wish-file.ts';
import { createWishes } from './money/wishes.ts';
import { createOpenRequests } from './open-requests.ts';
import { createPlatformClient } from './platform-route/client.ts';
import { read } from './readers.ts';
import { serviceAddress } from './service/address.ts';
import { createHttp } from './service/http.ts';
import * as replies from './service/replies.ts';
import { createServiceClock } from './service/service-clock.ts';
import { createSupportReports } from './support/support-reports.ts';
import { createTickets } from './support/tickets.ts';

export const IDLE_REFRESH_MS = 300_000;

export interface MembershipClientOptions {
  /** Empty: the client is not configured, and every request fails. */
  readonly baseUrl: string;
  readonly sessionFilePath: string;
  readonly installFilePath: string;
  readonly topupIntentFilePath: string;
  readonly codec: ProtectedStringCodec;
  readonly appVersion: string;
  readonly osName: string;
  /** The direct transport's `stop`. */
  endDirectSession(): Promise<PlatformSettlement | null>;
  /** Awaited before each request; when it fails, the service counts as unreachable. */
  beforeMembershipRequest?(): Promise<unknown>;
  onEvent(event: MembershipEvent): void;
  readonly fetch?: typeof fetch;
  readonly now?: () => number;
  readonly timers?: Timers;
}

export type MembershipClient = ReturnType<typeof createMembershipClient>;

const loginRequest = record<LoginRequest>({ identifier: trimmed(text(254)), password });

export function createMembershipClient(options: MembershipClientOptions) {
  const { fetch = globalThis.fetch, now = Date.now, timers = backgroundTimers, endDirectSession } = options;
  const baseUrl = serviceAddress(options.baseUrl);
  const sessionFile = createSessionFile(options.sessionFilePath, options.codec, baseUrl);
  const isoNow = () => new Date(now()).toISOString();

  let installId = '';
  let signIn: SignIn | null = null;
  /** What each account had open when its sign-in ended. When that member signs in again, it is ended. */
  const leftOpen = new Map<string, SignIn['openRequests']>();
  let lastCheckedAt: string | null = null;
  let serverReachable: boolean | null = null;

  const signIns = new Generation();
  /** Current while a sign-out waits for the service. */
  let leaving: Mark | null = null;
  const markAccount = () => signIns.mark();
  const serviceClock = createServiceClock(now);
  const ask = createHttp({
    baseUrl,
    fetch,
    timers,
    markAccount,
    headers: () => ({ 'x-install-id': installId, 'x-app-version': options.appVersion, 'x-os-name': options.osName }),
    token: () => signIn?.token,
    async beforeRequest() {
      requireInstallId();
      await options.beforeMembershipRequest?.();
    },
    onReachable: noteReachable,
    onDate: serviceClock.noteDate,
    onSignInRefused: (code) => void loseSignIn('session-lost', code),
  });
  const openRequests = createOpenRequests({
    ask,
    markAccount,
    stored: () => signIn?.openRequests ?? [],
    store: (requests) => amend({ openRequests: requests }),
  });
  const leases = createLeases({ ask, openRequests, timers, now, markAccount, emit, endDirectSession });
  const compliance = createCompliance(ask);
  const wishes = createWishes({
    ask,
    markAccount,
    wishFile: createWishFile(options.topupIntentFilePath, options.codec),
    accountKey: () => (signIn ? accountKey(`${signIn.accountId} ${baseUrl}`) : ''),
    assertAgreements: compliance.assertAgreements,
  });

  function requireInstallId(): void {
    installId ||= loadInstallId(options.installFilePath);
  }

  function snapshot(): MembershipSnapshot {
    const graceUntil = leases.graceUntil();
    return {
      configured: baseUrl !== '',
      authenticated: signIn !== null,
      accountId: signIn?.accountId ?? null,
      membership: signIn?.membership ?? null,
      lastCheckedAt,
      serverReachable,
      offlineGraceUntil: graceUntil === null ? null : new Date(graceUntil).toISOString(),
      activeTranslation: leases.isHeld(),
    };
  }

  function emit(kind: MembershipEventKind, reasonCode?: string): void {
    options.onEvent({ kind, at: isoNow(), detail: reasonCode ? { reasonCode } : {}, state: snapshot() });
  }

  /** An own-key lease tells of its heartbeats itself. The reports of a platform session do not. */
  function noteReachable(reachable: boolean): void {
    const changed = reachable !== serverReachable;
    serverReachable = reachable;
    if (changed && leases.isPlatformRunning()) emit(reachable ? 'heartbeat' : 'grace');
  }

  /** The only function that changes the account. Work still in progress for the old account is stale from here on. */
  function switchTo(
    next: Omit<SignIn, 'openRequests'> | null,
    kind: MembershipEventKind,
    reasonCode?: string,
  ): Promise<void> {
    if (signIn) leftOpen.set(signIn.accountId, signIn.openRequests);
    signIn = next && { ...next, openRequests: leftOpen.get(next.accountId) ?? [] };
    signIns.advance();
    lastCheckedAt = next && isoNow();
    const cutLease = leases.drop();
    const saved = sessionFile.save(signIn);
    emit(kind, reasonCode);
    if (cutLease) emit('finish-current-sentence-and-stop', reasonCode);
    return saved;
  }

  /** If the file cannot be removed, it only holds a token that the service rejects. */
  const loseSignIn = (kind: MembershipEventKind, code: string) => switchTo(null, kind, code).catch(() => {});

  /** If the file cannot be written, the change lasts for this run only. */
  async function amend(change: Partial<SignIn>): Promise<void> {
    signIn &&= { ...signIn, ...change };
    await sessionFile.save(leaving?.isCurrent() ? null : signIn).catch(() => {});
  }

  async function refreshStatus(): Promise<MembershipSnapshot> {
    const membership = await ask('GET membership/status', replies.membership).catch((error: unknown) => {
      if (errorCode(error) !== 'MEMBERSHIP_REQUEST_STALE') emit('status-refresh-failed', errorCode(error));
      throw error;
    });
    lastCheckedAt = isoNow();
    const saved = amend({ membership });
    emit('status-refreshed');
    await saved;
    return snapshot();
  }

  /** The host also calls it once after a start, for the stored sign-in. A failure is only told as an event. */
  function refreshWhenIdle(): void {
    if (signIn && !leases.isHeld()) refreshStatus().catch(() => {});
  }

  /** After an `UnreadableSignInError` the client is signed out and ready for use. */
  async function initialize(): Promise<MembershipSnapshot> {
    try {
      requireInstallId();
    } catch {
      // Another program holds the file. Until it is free, each request tries again, and the service counts as unreachable.
    }
    timers.setRepeatingTimer(refreshWhenIdle, IDLE_REFRESH_MS);
    signIn = await sessionFile.load();
    return snapshot();
  }

  async function login(input: unknown): Promise<MembershipSnapshot> {
    const granted = await ask('POST auth/login', replies.login, { access: 'login', body: read(loginRequest, input) });
    // If the file cannot be written, the member is signed in for this run only.
    await switchTo(granted, 'logged-in').catch(() => {});
    if (!granted.membership) await refreshStatus().catch(() => {});
    return snapshot();
  }

  async function logout(): Promise<MembershipSnapshot> {
    const account = markAccount();
    const isCurrent = () => signIn !== null && account.isCurrent();
    leaving = account;
    // First: over a dead line the rest takes long. Whoever closes the program meanwhile must not be signed in at its next
    // start, perhaps for somebody else.
    void sessionFile.save(null).catch(() => {});
    await leases.endTranslation('logout');
    // Signing out locally always succeeds, even if this request fails.
    if (isCurrent()) await ask('POST auth/logout', anyRecord).catch(() => {});
    if (isCurrent())
      await switchTo(null, 'logged-out').catch((cause: unknown) => {
        throw new Error(MEMBERSHIP_NOTICES.signInNotRemoved, { cause });
      });
    return snapshot();
  }

  return Object.freeze({
    initialize,
    snapshot,
    /** Read it at the moment of use, never keep it. Empty while signed out. */
    accountScope: () => signIn?.accountId ?? '',
    login,
    logout,
    refreshStatus,
    refreshWhenIdle,
    startTranslation: leases.startTranslation,
    endTranslation: leases.endTranslation,
    compliance,
    ...createAccount({ ask, snapshot, onCancelled: () => loseSignIn('account-cancelled', 'ACCOUNT_CANCELLED') }),
    ...createTickets(ask),
    ...createSupportReports({ ask, markAccount, now, isSignedIn: () => signIn !== null }),
    ...createOrders(ask, wishes, serviceClock),
    ...createPaymentPageRequests(ask),
    ...createWallet(ask, wishes, serviceClock),
    ...createPlatformClient({ ask, leases, openRequests, timers }),
  });
}

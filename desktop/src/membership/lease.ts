// The one lease under which a translation may run: an own-key lease with its heartbeats, or a platform session's.
import { randomUUID } from 'node:crypto';
import { SingleFlight } from '../shared/async.ts';
import { errorCode } from '../shared/errors.ts';
import { Generation, type Mark } from '../shared/generation.ts';
import type { PlatformSettlement } from '../shared/membership/membership-platform-types.ts';
import type { MembershipEventKind, TranslationTuning } from '../shared/membership/membership-types.ts';
import { anyRecord, oneOf, optional, orElse, whole } from '../shared/readers.ts';
import type { Timer, Timers } from '../shared/timers.ts';
import type { OpenRequest } from './account/session-file.ts';
import type { OpenRequests } from './open-requests.ts';
import { reply, serviceId } from './readers.ts';
import { failure } from './service/errors.ts';
import type { Ask } from './service/http.ts';

/** How long a live sale goes on after the service last responded. */
export const OFFLINE_GRACE_MS = 1_800_000;

/**
 * Only these end a live sale, besides the loss of the sign-in. Any other error is treated as no response: a fault of the
 * service must not end a live sale.
 */
const SALE_REFUSALS = [
  'LEASE_NOT_FOUND',
  'LEASE_INACTIVE',
  'MEMBERSHIP_REQUIRED',
  'MEMBERSHIP_EXPIRED',
  'WALLET_INSUFFICIENT',
  'COMPANY_TEST_FUNDING_REVOKED',
];

const endsSale = (error: unknown) => SALE_REFUSALS.includes(errorCode(error));

const PLATFORM_REFUSALS = ['SESSION_BUDGET_EXHAUSTED', 'INSUFFICIENT_BALANCE', 'HOSTED_SESSION_STOPPED'];

/** The same on a platform session, whose use the service charges. */
export const endsPlatformSale = (error: unknown) => endsSale(error) || PLATFORM_REFUSALS.includes(errorCode(error));

export interface Lease {
  readonly id: string;
  readonly intervalSeconds: number;
  readonly translationTuning: TranslationTuning | null;
}

export interface StartedLease extends Lease {
  /**
   * Undoes this start: ends the lease only if this call created it and it is still held. So a duplicate start, which
   * was given the running session's lease, cannot end that session.
   */
  abandon(reason: string): Promise<void>;
}

export interface TranslationRequest {
  readonly model: string;
  readonly target_language: string;
}

interface OwnKeyHold {
  readonly kind: 'own-key';
  readonly lease: Lease;
  readonly request: OpenRequest;
  readonly heartbeats: Timer;
  beating: boolean;
  /** Since the last answer. They measure the grace, because the computer's clock may be set meanwhile. */
  beats: number;
  graceUntil: number | null;
}

interface PlatformHold {
  readonly kind: 'platform';
  readonly sessionId: string;
  /** Its stop was asked for and is not confirmed. */
  stopping: boolean;
  /** Roughly, because the session itself measures its grace. */
  graceUntil: number | null;
}

const tuning = reply<TranslationTuning>({
  revision: whole(1),
  qwenSilenceDurationMs: whole(200, 6000),
  qwenSpeechSegmentation: oneOf(['clause', 'sentence']),
  qwenMinClauseWords: optional(whole(1, 50), 4),
  qwenMinClauseChars: optional(whole(1, 300), 18),
});

const grantedLease = reply<Lease>({
  id: serviceId,
  intervalSeconds: orElse(whole(5, 60), 15),
  translationTuning: orElse(tuning, null),
});

interface LeaseOptions {
  readonly ask: Ask;
  readonly openRequests: OpenRequests;
  readonly timers: Timers;
  now(): number;
  markAccount(): Mark;
  emit(kind: MembershipEventKind, reasonCode?: string): void;
  endDirectSession(): Promise<PlatformSettlement | null>;
}

export type Leases = ReturnType<typeof createLeases>;

export function createLeases(options: LeaseOptions) {
  const { ask, openRequests, timers, now, markAccount, emit, endDirectSession } = options;
  let held: OwnKeyHold | PlatformHold | null = null;
  const starting = new SingleFlight<Lease>();
  let ending: Promise<unknown> = Promise.resolve();
  const endRequests = new Generation();

  /** Forgets the lease without notifying the service. Returns whether there was one. */
  function drop(): boolean {
    if (!held) return false;
    if (held.kind === 'own-key') timers.clearTimer(held.heartbeats);
    held = null;
    return true;
  }

  function lose(reasonCode: string): void {
    drop();
    if (reasonCode === 'WALLET_INSUFFICIENT') emit('wallet-insufficient', reasonCode);
    emit('finish-current-sentence-and-stop', reasonCode);
  }

  async function sendHeartbeat(hold: OwnKeyHold): Promise<void> {
    hold.beats++;
    if (hold.beating) return;
    hold.beating = true;
    const refusal = await ask(`POST translation-sessions/${hold.lease.id}/heartbeat`, anyRecord).then(
      () => null,
      (error: unknown) => error,
    );
    hold.beating = false;
    if (held !== hold) return;
    if (refusal === null) {
      hold.beats = 0;
      hold.graceUntil = null;
      return emit('heartbeat');
    }
    if (endsSale(refusal)) return lose(errorCode(refusal));
    const graceLeftMs = OFFLINE_GRACE_MS - hold.beats * hold.lease.intervalSeconds * 1000;
    if (graceLeftMs <= 0) return lose('offline_grace_ended');
    hold.graceUntil = now() + graceLeftMs;
    emit('grace');
  }

  /** An own-key start is never handed a platform lease: it would run without heartbeats. */
  async function settlePlatformLease(hold: PlatformHold): Promise<void> {
    if (hold.stopping && (await endDirectSession())?.state !== 'RECONCILING' && held === hold) drop();
    // A stop that is given up has let go of the lease, too.
    if (held === hold) throw failure('ACTIVE_TASK_CONFLICT');
  }

  async function begin(request: TranslationRequest): Promise<Lease> {
    const account = markAccount();
    await ending;
    if (held?.kind === 'platform') await settlePlatformLease(held);
    if (!account.isCurrent()) throw failure('MEMBERSHIP_REQUEST_STALE');
    const requestId = randomUUID();
    const lease = await openRequests.open(
      { kind: 'translation', requestId },
      () => ask('POST translation-sessions', grantedLease, { body: request, requestId }),
      ({ id }) => id,
    );
    const heartbeats = timers.setRepeatingTimer(() => void sendHeartbeat(hold), lease.intervalSeconds * 1000);
    const hold: OwnKeyHold = {
      kind: 'own-key',
      lease,
      request: { kind: 'translation', requestId, sessionId: lease.id },
      heartbeats,
      beating: false,
      beats: 0,
      graceUntil: null,
    };
    held = hold;
    emit('translation-started');
    return lease;
  }

  async function confirmEnd(hold: OwnKeyHold | PlatformHold, reason: string): Promise<boolean> {
    if (hold.kind === 'platform') return (await endDirectSession())?.state === 'CLOSED';
    return (await openRequests.end(hold.request, reason)).closed;
  }

  async function endTranslation(reasonText = 'client-ended'): Promise<{ ended: true; serverConfirmed: boolean }> {
    endRequests.advance();
    const hold = held;
    if (!hold) return { ended: true, serverConfirmed: false };
    const reason = reasonText.slice(0, 80);
    const account = markAccount();
    drop();
    // What the service did not hear is ended before the next start.
    const confirmed = confirmEnd(hold, reason).catch(() => false);
    ending = confirmed;
    const serverConfirmed = await confirmed;
    if (account.isCurrent()) emit('translation-ended', reason);
    return { ended: true, serverConfirmed };
  }

  async function startTranslation(request: TranslationRequest): Promise<StartedLease> {
    const running = held?.kind === 'own-key' ? held.lease : starting.running;
    const lease = await (running ?? starting.run(() => begin(request)));
    return {
      ...lease,
      async abandon(reason) {
        if (!running && held?.kind === 'own-key' && held.lease === lease) await endTranslation(reason);
      },
    };
  }

  return {
    startTranslation,
    endTranslation,
    drop,
    isHeld: () => held !== null,
    isPlatformRunning: () => held?.kind === 'platform' && !held.stopping,
    isBusy: () => held !== null || starting.running !== null || openRequests.isOpening(),
    graceUntil: () => held?.graceUntil ?? null,
    /** The mark is stale after any request to end, even with no lease held, so that a start in progress gives up. */
    markStart: () => endRequests.mark(),

    holdPlatform(sessionId: string): void {
      held = { kind: 'platform', sessionId, stopping: false, graceUntil: null };
      emit('translation-started');
    },

    /** A service that answers everything else may still fail on the reports, and that ends the sale as well. */
    notePlatformReport(refusal: unknown): void {
      if (held?.kind !== 'platform' || held.stopping || endsPlatformSale(refusal)) return;
      const graceUntil = refusal === null ? null : (held.graceUntil ?? now() + OFFLINE_GRACE_MS);
      if (graceUntil === held.graceUntil) return;
      held.graceUntil = graceUntil;
      emit(graceUntil === null ? 'heartbeat' : 'grace');
    },

    markStopping(sessionId: string): void {
      if (held?.kind === 'platform' && held.sessionId === sessionId) held.stopping = true;
    },

    releasePlatform(sessionId: string | null): void {
      if (held?.kind !== 'platform' || held.sessionId !== sessionId) return;
      drop();
      emit('translation-ended', 'platform-session-stopped');
    },
  };
}

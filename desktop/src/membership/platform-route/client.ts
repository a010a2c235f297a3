// The requests of a platform session. Its request id is on disk before the request is sent, so a session can be closed
// after a crash.
import { errorCode } from '../../shared/errors.ts';
import type { Mark } from '../../shared/generation.ts';
import { isUuidV4 } from '../../shared/identifiers.ts';
import type { HostedCatalog, PlatformSettlement } from '../../shared/membership/membership-platform-types.ts';
import { identifier } from '../../shared/readers.ts';
import type { PendingPlatformRequest } from '../account/session-file.ts';
import type { Leases } from '../lease.ts';
import { read } from '../readers.ts';
import { failure, MembershipClientError } from '../service/errors.ts';
import type { Ask } from '../service/http.ts';
import { ZERO_USAGE, type DirectSession, type DirectSessionRequest, type UsageReport } from './contract.ts';
import * as replies from './replies.ts';

interface PlatformClientOptions {
  readonly ask: Ask;
  readonly leases: Leases;
  markAccount(): Mark;
  pending(): PendingPlatformRequest | null;
  setPending(request: PendingPlatformRequest | null): Promise<void>;
}

const pathOf = (sessionId: string) => `platform-sessions/${read(identifier, sessionId)}`;

/** The service has closed the session by itself. */
const isClosed = (error: unknown) => ['LEASE_NOT_FOUND', 'LEASE_INACTIVE'].includes(errorCode(error));

export function createPlatformClient({ ask, leases, markAccount, pending, setPending }: PlatformClientOptions) {
  let starting = false;

  const report = (action: 'heartbeat' | 'stop', usageReport: UsageReport) => {
    const { session_id, ...body } = usageReport;
    return ask(`POST ${pathOf(session_id)}/${action}`, replies.acknowledgementOf(usageReport), { body });
  };

  async function getHostedCatalog(): Promise<HostedCatalog> {
    const whenAvailable = (value: unknown) => (replies.availability(value).available ? replies.catalog(value) : null);
    const catalog = await ask('GET hosted/catalog', whenAvailable).catch((error: unknown) => {
      if (error instanceof MembershipClientError && error.status === 404) return null;
      throw error;
    });
    if (!catalog) throw failure('HOSTED_UNAVAILABLE');
    return catalog;
  }

  /** Returns null if the service had already closed the session, which counts as a confirmation. */
  async function stopDirectSession(usageReport: UsageReport): Promise<replies.UsageAcknowledgement | null> {
    const { session_id } = usageReport;
    leases.markStopping(session_id);
    const acknowledgement = await report('stop', usageReport).catch((error: unknown) => {
      if (isClosed(error)) return null;
      throw error;
    });
    const saved = pending()?.sessionId === session_id && setPending(null);
    leases.releasePlatform(session_id);
    await saved;
    return acknowledgement;
  }

  async function retire(request: PendingPlatformRequest): Promise<PlatformSettlement> {
    const body = { requestId: request.requestId };
    // Without an answer the request stays pending, and the next start or refresh asks again.
    const answer = await ask('POST platform-sessions/retire', replies.retirement, { body }).catch(() => null);
    const id = answer?.session_id ?? request.sessionId ?? request.requestId;
    if (answer?.state !== 'CLOSED') return { id, state: 'RECONCILING', transport: 'direct' };
    leases.releasePlatform(id);
    if (pending() === request) await setPending(null);
    return { id, state: 'CLOSED', transport: 'direct' };
  }

  async function requestSession(request: DirectSessionRequest): Promise<DirectSession> {
    const account = markAccount();
    const start = leases.markStart();
    const assertAccount = () => {
      if (!account.isCurrent()) throw failure('MEMBERSHIP_REQUEST_STALE');
    };

    const earlier = pending();
    const settled = !earlier || (await retire(earlier)).state === 'CLOSED';
    assertAccount();
    if (!settled) throw failure('ACTIVE_TASK_CONFLICT');
    await setPending({ requestId: request.request_id, sessionId: null });
    assertAccount();
    const session = await ask('POST platform-sessions', replies.directSession, { body: request });
    await setPending({ requestId: request.request_id, sessionId: session.session_id });
    assertAccount();
    if (start.isCurrent() && !leases.isHeld()) {
      leases.holdPlatform(session.session_id);
      return session;
    }
    // When this stop fails the request stays pending.
    await stopDirectSession({ session_id: session.session_id, sequence: 1, usage: ZERO_USAGE }).catch(() => {});
    throw failure('MEMBERSHIP_REQUEST_STALE');
  }

  return {
    getHostedCatalog,
    stopDirectSession,
    heartbeatDirectSession: async (usageReport: UsageReport) => report('heartbeat', usageReport),

    async startDirectSession(request: DirectSessionRequest): Promise<DirectSession> {
      if (!isUuidV4(request.request_id) || starting || leases.isBusy()) throw failure('ACTIVE_TASK_CONFLICT');
      starting = true;
      return requestSession(request).finally(() => (starting = false));
    },

    getDirectCredential: async ({ session_id }: { readonly session_id: string }) =>
      ask(`POST ${pathOf(session_id)}/credential`, replies.credentialFor(session_id)),

    /** No session of the hosted route is ever open. */
    retryHostedSession: () => Promise.reject(failure('ACTIVE_TASK_CONFLICT')),

    /** Cancels a request left by an earlier run or a failed start, but never the request of a start in progress. */
    async settlePendingPlatformRequest(): Promise<PlatformSettlement | null> {
      const request = pending();
      return request && !starting ? retire(request) : null;
    },
  };
}

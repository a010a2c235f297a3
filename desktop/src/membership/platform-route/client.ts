// The requests of a platform session.
import { errorMessage } from '../../shared/errors.ts';
import { isUuidV4 } from '../../shared/identifiers.ts';
import type { HostedCatalog, PlatformSettlement } from '../../shared/membership/membership-platform-types.ts';
import type { Timers } from '../../shared/timers.ts';
import type { OpenRequest } from '../account/session-file.ts';
import type { Leases } from '../lease.ts';
import type { OpenRequests } from '../open-requests.ts';
import { failure, isAlreadyClosed, isRefusal, MembershipClientError } from '../service/errors.ts';
import type { Ask } from '../service/http.ts';
import {
  ReportGivenUpError,
  ZERO_USAGE,
  type DirectSession,
  type DirectSessionRequest,
  type UsageReport,
} from './contract.ts';
import * as replies from './replies.ts';
import { pathOf, sendFinalUsage, sendReport } from './usage-requests.ts';

interface PlatformClientOptions {
  readonly ask: Ask;
  readonly leases: Leases;
  readonly openRequests: OpenRequests;
  readonly timers: Timers;
}

/** After this long without a report the service closes the session by itself. */
export const REPORT_PATIENCE_MS = 180_000;

export function createPlatformClient({ ask, leases, openRequests, timers }: PlatformClientOptions) {
  /** The session on whose final report the service has failed. */
  let failedReport = '';
  /** The same, once that is some time ago. */
  let overdueReport = '';

  async function getHostedCatalog(): Promise<HostedCatalog> {
    const whenAvailable = (value: unknown) => (replies.availability(value).available ? replies.catalog(value) : null);
    const catalog = await ask('GET hosted/catalog', whenAvailable).catch((error: unknown) => {
      if (error instanceof MembershipClientError && error.status === 404) return null;
      throw error;
    });
    if (!catalog) throw failure('HOSTED_UNAVAILABLE');
    return catalog;
  }

  /** Returns whether it has failed for longer than the session can last. Until then it bars every start. */
  function noteFailedReport(sessionId: string): boolean {
    if (failedReport !== sessionId) timers.setTimer(() => void (overdueReport = sessionId), REPORT_PATIENCE_MS);
    failedReport = sessionId;
    return overdueReport === sessionId;
  }

  /**
   * Returns null if the session was closed without the report: by the service itself, or by its request. Fails while
   * the session may still be open.
   */
  async function stopDirectSession(
    final: UsageReport,
    unanswered: UsageReport | null = null,
  ): Promise<replies.UsageAcknowledgement | null> {
    const { session_id } = final;
    const usage = { final, unanswered };
    const request = openRequests.requestOf(session_id);

    async function closeWithoutReport(cause: unknown): Promise<null> {
      if (isAlreadyClosed(cause)) return null;
      if (isRefusal(cause)) {
        if (request && (await openRequests.end({ ...request, usage: null })).closed) return null;
      } else {
        // The same report goes again, also after it is overdue: then before the next start, or by the next run.
        await kept;
        if (!noteFailedReport(session_id)) throw cause;
      }
      leases.releasePlatform(session_id);
      throw new ReportGivenUpError(errorMessage(cause), { cause });
    }

    leases.markStopping(session_id);
    const kept = openRequests.keepUsage(usage);
    const acknowledgement = await sendFinalUsage(ask, usage).catch(closeWithoutReport);
    leases.releasePlatform(session_id);
    if (request) await openRequests.forget(request);
    return acknowledgement;
  }

  /** For a session that was never used. Never fails: what the service does not hear is ended before the next start. */
  async function giveBackDirectSession(sessionId: string): Promise<void> {
    await stopDirectSession({ session_id: sessionId, sequence: 1, usage: ZERO_USAGE }).catch(() => {});
    leases.releasePlatform(sessionId);
  }

  return {
    getHostedCatalog,
    stopDirectSession,
    giveBackDirectSession,

    async heartbeatDirectSession(report: UsageReport): Promise<replies.UsageAcknowledgement> {
      const sent = sendReport(ask, 'heartbeat', report);
      sent.then(() => leases.notePlatformReport(null), leases.notePlatformReport);
      return sent;
    },

    async startDirectSession(request: DirectSessionRequest): Promise<DirectSession> {
      if (!isUuidV4(request.request_id) || leases.isBusy()) throw failure('ACTIVE_TASK_CONFLICT');
      const start = leases.markStart();
      const session = await openRequests.open(
        { kind: 'platform', requestId: request.request_id },
        () => ask('POST platform-sessions', replies.directSession, { body: request }),
        ({ session_id }) => session_id,
      );
      if (start.isCurrent() && !leases.isHeld()) {
        leases.holdPlatform(session.session_id);
        return session;
      }
      await giveBackDirectSession(session.session_id);
      throw failure('MEMBERSHIP_REQUEST_STALE');
    },

    getDirectCredential: async ({ session_id }: { readonly session_id: string }) =>
      ask(`POST ${pathOf(session_id)}/credential`, replies.credential),

    /** No session of the hosted route is ever open. */
    retryHostedSession: () => Promise.reject(failure('ACTIVE_TASK_CONFLICT')),

    /**
     * Ends what an earlier run, a failed start or an unheard stop has left open, but never the session of a start in
     * progress. Only a platform session is waited for and told of.
     */
    async settlePendingPlatformRequest(): Promise<PlatformSettlement | null> {
      if (leases.isBusy()) return null;
      const isPlatform = ({ kind }: OpenRequest) => kind === 'platform';
      const awaited = openRequests.stored().some(isPlatform);
      const settled = openRequests.settle();
      const ending = awaited && (await settled).find(({ request }) => isPlatform(request));
      if (!ending) return null;
      const { request, closed } = ending;
      return {
        id: request.sessionId ?? request.requestId,
        state: closed ? 'CLOSED' : 'RECONCILING',
        transport: 'direct',
      };
    },
  };
}

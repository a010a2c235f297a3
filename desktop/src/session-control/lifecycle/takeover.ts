// The standby takeover: a failed Volcengine session hands its lease, working memory and services to a new Qwen session,
// after a one-time confirmation.
import type { RequestSender } from '../../shared/bridge/bridge-sides.ts';
import { requireMainWindow } from '../../shared/bridge/main-window-only.ts';
import type { OutputMode } from '../../shared/host/settings.ts';
import type { RuntimeSessionRecord } from '../../shared/session-control/runtime-session.ts';
import { FAILOVER_REASON_CODES } from '../../shared/session-control/start-and-stop.ts';
import { isOneOf } from '../../shared/values.ts';
import type { SessionControlPorts } from '../ports.ts';
import { tryWorkingMemory } from './session-services.ts';
import type { StartRequest } from './start/start-request.ts';

/**
 * `tearDown` compares its reason with this text for equality. A stop with any other reason is an
 * ordinary one, which stops the services, ends the lease and calls off a pending takeover.
 */
export const TAKEOVER_STOP_REASON = 'provider_failover_primary_stop';

const PRESERVED = { publicChatPreserved: true, currentProductPreserved: true };
const NOTHING_RAW = { rawTextPersisted: false, rawErrorPersisted: false };

const isSessionId = (value: unknown): value is string => typeof value === 'string' && value !== '';

/**
 * Reads the request without looking at what is pending. A single unmet condition gives null, the
 * same as an ordinary start: provider 'qwen' with a listed reason code but `fallbackUsed` missing,
 * or an empty previous session id, names no predecessor.
 */
function requestedPredecessor(request: StartRequest, outputMode: OutputMode): string | null {
  const { provider, fallbackUsed, failoverReasonCode, previousSessionId } = request;
  const asksForTakeover =
    outputMode !== 'original' &&
    provider === 'qwen' &&
    fallbackUsed === true &&
    isOneOf(failoverReasonCode, FAILOVER_REASON_CODES);
  return asksForTakeover && isSessionId(previousSessionId) ? previousSessionId : null;
}

/**
 * At most one takeover is pending at a time. The primary's stop calls `keepServices` and
 * `awaitStandby`, `confirm` issues the confirmation, and the standby's start goes through
 * `predecessorOf`, `useConfirmation` and `handOver`. The confirmation has to be used before
 * `handOver`, which clears it. `abort` and `callOff` are the ways out without a standby.
 */
export function createTakeover({ providers, memory, metrics, log }: SessionControlPorts) {
  const authorization = providers.createProviderFailoverAuthorization();
  let pendingSessionId: string | null = null;

  /** A confirmation never outlives the pending session for which it was issued. */
  function setPending(sessionId: string | null): void {
    pendingSessionId = sessionId;
    authorization.clear();
  }

  // A transfer that fails does not stop the standby from starting. If the memory reports that
  // nothing was transferred, this is logged and nothing more is done; if it throws, a working
  // memory is also tried for the new session.
  function transferMemory(fromSessionId: string, { id, targetLanguage }: RuntimeSessionRecord, scope: unknown): void {
    try {
      const { transferred, active } = memory.transferSession({ fromSessionId, toSessionId: id, targetLanguage, scope });
      if (transferred) return;
      log('memory.provider_failover_transfer_missing', {
        failureClass: 'working_context_missing',
        fallback: 'new-working-session',
        sessionAction: 'continue',
        targetSessionActive: active,
        ...NOTHING_RAW,
      });
    } catch {
      log('memory.provider_failover_transfer_warning', {
        failureClass: 'working_context_transfer_failed',
        previousSessionPendingCleanup: true,
        fallback: 'new-working-session-or-persistent-snapshot',
        sessionAction: 'continue',
        ...NOTHING_RAW,
      });
      tryWorkingMemory(memory, { sessionId: id, targetLanguage, scope });
    }
  }

  return Object.freeze({
    isPending: () => pendingSessionId !== null,

    /** The primary's stop calls this in place of stopping the session's services. */
    keepServices(): void {
      const detail = { ...PRESERVED, businessContextPreservedUntilStandbyStart: true };
      log('runtime.provider_failover_independent_services_preserved', detail);
    },

    awaitStandby: (stoppedSessionId: string) => setPending(stoppedSessionId),

    async confirm(previousSessionId: unknown) {
      // With nothing pending, `pendingSessionId` is null and no non-empty string equals it, so
      // this test also refuses a confirmation that has no takeover behind it.
      if (!isSessionId(previousSessionId) || previousSessionId !== pendingSessionId)
        throw new Error('待确认的豆包旧会话与当前备用切换不匹配');
      const confirmation = authorization.issue(previousSessionId);
      const detail = { previousSessionMatched: true, oneTimeAuthorizationIssued: true, rawTextPersisted: false };
      log('runtime.provider_failover_boundary_authorized', detail);
      await metrics.flush();
      return confirmation;
    },

    /** The session that this start takes over from, or null. Refuses a start that does not fit what is pending. */
    predecessorOf(request: StartRequest, outputMode: OutputMode): string | null {
      const requested = requestedPredecessor(request, outputMode);
      // Equality covers both good cases: null on both sides is an ordinary start, the same id on
      // both sides is the awaited standby. With 'a' pending, a request for null or 'b' gets the
      // first error; with nothing pending, a request for 'a' gets the second.
      if (requested === pendingSessionId) return requested;
      if (pendingSessionId) throw new Error('存在尚未完成的备用切换；必须先完成或安全清理旧会话');
      throw new Error('没有可供千问备用接管的豆包旧会话');
    },

    useConfirmation(sender: RequestSender, previousSessionId: string, confirmationToken: unknown): void {
      // The sender is checked first, so a request from another window cannot use up the one-time
      // confirmation.
      requireMainWindow(sender);
      authorization.consume({ previousSessionId, confirmationToken });
    },

    /** The standby's start calls this in place of resetting the assistant and beginning a working memory. */
    handOver(fromSessionId: string, standby: RuntimeSessionRecord, scope: unknown): void {
      const detail = { ...PRESERVED, businessContextPreserved: true, rawTextPersisted: false };
      log('runtime.provider_failover_business_context_preserved', detail);
      transferMemory(fromSessionId, standby, scope);
      setPending(null);
    },

    async abort(previousSessionId: unknown) {
      if (!isSessionId(previousSessionId)) throw new Error('缺少待清理的旧会话编号');
      if (previousSessionId !== pendingSessionId) throw new Error('待清理会话与当前备用切换不匹配');
      // Ended before the pending id is dropped. If this throws, the id is still there and the same
      // abort can be repeated.
      const { cleared, correctionCount } = memory.endSession(previousSessionId);
      setPending(null);
      log('runtime.provider_failover_aborted', {
        previousSessionCleared: cleared,
        correctionCount,
        rawTextPersisted: false,
      });
      await metrics.flush();
      return { cleared, correctionCount };
    },

    /** For an ordinary stop. Returns false, and stays pending, when the old working memory cannot be cleared. */
    callOff(): boolean {
      // Outside the `try`, so the confirmation is gone even when the memory cannot be cleared.
      // With nothing pending the rest does no work and returns true; after a failure the id stays
      // for the next stop, and `tearDown` turns the false into an error.
      authorization.clear();
      try {
        if (pendingSessionId) memory.endSession(pendingSessionId);
        pendingSessionId = null;
        return true;
      } catch {
        const detail = { failureClass: 'working_session_cleanup_failed', rawErrorPersisted: false };
        log('memory.provider_failover_pending_clear_failed', detail);
        return false;
      }
    },
  });
}

export type Takeover = ReturnType<typeof createTakeover>;

// The stop of a live session, which also cleans up after a failed start. Only one runs at a time.
import type { PlatformSettlement } from '../../shared/membership/membership-platform-types.ts';
import type { RuntimeStopResult } from '../../shared/session-control/start-and-stop.ts';
import type { SessionControlPorts } from '../ports.ts';
import type { PowerBlock } from './power-block.ts';
import { endHistory, endWorkingMemory, stopSessionServices } from './session-services.ts';
import type { SourceWitnessExit } from './source-witness-exit.ts';
import { TAKEOVER_STOP_REASON, type Takeover } from './takeover.ts';

/**
 * When `hosted` is set, both membership flags are false, because `settle` returns before it would
 * end the lease. The same holds when a takeover keeps the lease: false then means "not ended
 * here", not that ending failed.
 */
interface Settlement {
  readonly hosted: PlatformSettlement | null;
  readonly membershipLeaseEnded: boolean;
  readonly membershipServerConfirmed: boolean;
}

export interface StopperParts {
  readonly takeover: Takeover;
  readonly powerBlock: PowerBlock;
  readonly sourceWitnessExit: SourceWitnessExit;
}

export function createSessionStopper(ports: SessionControlPorts, parts: StopperParts) {
  const { runtime, runtimeStopCoordinator: coordinator, platformRoute, blindTest, log, push } = ports;
  const { takeover, powerBlock, sourceWitnessExit } = parts;
  // Starts out resolved, so a shutdown that comes before the first closed session has nothing to
  // wait for.
  let historyEnded = Promise.resolve();

  /** Also without a record: a failed start may have left a lease or a platform session behind. */
  async function settle(reason: string, keepLease: boolean): Promise<Settlement> {
    // The platform session is tried first. If there is none, or its stop yields null, control goes
    // on to the membership lease, unless a takeover keeps that lease for the standby.
    const hosted = platformRoute.holdsSession() ? await platformRoute.stopPlatformSession() : null;
    if (hosted || keepLease) return { hosted, membershipLeaseEnded: false, membershipServerConfirmed: false };
    const { ended, serverConfirmed } = await ports.membership.endTranslation(reason);
    return { hosted, membershipLeaseEnded: ended, membershipServerConfirmed: serverConfirmed };
  }

  /** `memoryCleared` is false when the working memory of a pending takeover could not be cleared. */
  function endMemory(closedId: string | undefined, forTakeover: boolean) {
    if (forTakeover) {
      if (closedId) takeover.awaitStandby(closedId);
      return { memoryCleared: true, correctionReview: null };
    }
    // Two different memories may end here: that of the session just closed, then that of an older
    // takeover still pending, which an ordinary stop calls off.
    const correctionReview = closedId ? endWorkingMemory(ports, closedId) : null;
    return { memoryCleared: takeover.callOff(), correctionReview };
  }

  async function tearDown(reason: string | undefined): Promise<RuntimeStopResult | null> {
    const forTakeover = reason === TAKEOVER_STOP_REASON;
    const serviceReason = reason ?? 'runtime_stopped';
    // Read before `runtime.stop`, because the blind-test check needs the id of a session that is
    // still open.
    const open = runtime.snapshot();
    if (blindTest && open) {
      const binding = await blindTest.checkAfterRun(open.id);
      log('blind_test.post_run_binding_checked', { ...binding, rawTextPersisted: false });
    }
    if (forTakeover) takeover.keepServices();
    else stopSessionServices(ports, serviceReason);

    const closed = runtime.stop(reason);
    const { hosted, ...lease } = await settle(serviceReason, forTakeover);
    if (closed) historyEnded = endHistory(ports, closed);
    if (hosted) push('onHostedEvent', { sessionId: hosted.id, state: hosted.state, code: 'HOSTED_STOPPED' });
    const { memoryCleared, correctionReview } = endMemory(closed?.id, forTakeover);
    powerBlock.release();
    if (closed) {
      log('runtime.stopped', { ...closed, ...lease });
      blindTest?.forgetSession(closed.id);
    }
    await ports.metrics.flush();

    // Thrown this late so that the lease, the power block, the log entry and the metrics flush are
    // already dealt with. The takeover stays pending, so a further ordinary stop tries the
    // clearing again.
    if (!memoryCleared) throw new Error('备用切换已停止，但旧会话记忆清理失败；请重试安全清理');
    if (closed && !forTakeover) sourceWitnessExit.stopIsDurable();
    if (!closed && !hosted) return null;
    const hostedStop = { hostedStopState: hosted?.state ?? null, hostedStopSessionId: hosted?.id ?? null };
    return { ...closed, ...hostedStop, correctionReview };
  }

  function stop(reason: string | undefined): Promise<RuntimeStopResult | null> {
    // Runs before the check for a stop under way, so a request that merely joins also cancels a
    // platform start.
    platformRoute.cancelPlatformStart();
    if (coordinator.stopping) {
      // The default 'user' and the cut to 80 characters concern this log entry alone; `tearDown`
      // gets the reason unchanged and uses 'runtime_stopped' for a missing one.
      const requestedReason = (reason ?? 'user').slice(0, 80);
      log('runtime.stop_joined', { requestedReason, firstStopReasonWins: true, rawTextPersisted: false });
    }
    return coordinator.stop(() => tearDown(reason));
  }

  /** A stop does not wait for its history to be written; the shutdown does. */
  return Object.freeze({ stop, historyEnded: () => historyEnded });
}

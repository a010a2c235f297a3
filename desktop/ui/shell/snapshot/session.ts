// The phase of the window, and what the signed-in account may see of the running or the last session.
import { userMessageOrEmpty } from '../../messages/user-message.ts';
import type { RendererState } from '../../state/renderer-state.ts';
import { withoutPaidDemand } from './balance.ts';
import type { ShellPhase, ShellSession } from './shell-snapshot.ts';

/** The start itself ends only at its next check, which can be seconds after the stop. */
const isCancelling = ({ startCancelled, liveStarting, sessionStopGate }: RendererState['live']) =>
  startCancelled && (liveStarting || sessionStopGate.stopping);

/** A start that the seller has cancelled was no session. But what is not settled yet can be settled only there. */
function hasSummary({ live, lastSession }: RendererState): boolean {
  const { lastSessionRecord: last, hostedStopStatus: stop } = lastSession;
  const unsettled = stop?.id === last.id && stop.state !== 'CLOSED';
  return lastSession.belongsToAccount && last.id !== '' && (!live.startCancelled || last.reason !== '' || unsettled);
}

export function describePhase(state: RendererState, runtimeFailed: boolean): ShellPhase {
  const { live } = state;
  if (live.connecting || isCancelling(live)) return 'starting';
  if (live.sessionStopGate.stopping) return 'stopping';
  if (live.liveRunning) return 'live';
  if (hasSummary(state)) return 'summary';
  return runtimeFailed ? 'error' : 'idle';
}

export function describeSession({ account, live, lastSession }: RendererState, nowEpochMs: number): ShellSession {
  const draining = live.currentSession?.draining ?? false;
  const cancelling = isCancelling(live);
  if (!lastSession.belongsToAccount)
    return {
      id: '',
      draining,
      cancelling,
      elapsedSeconds: 0,
      costYuan: null,
      settlement: null,
      reason: '',
      recap: null,
    };
  const { lastSessionRecord: last, hostedStopStatus: stop } = lastSession;
  const id = live.hostedSession?.sessionId || live.runtimeSessionId || last.id;
  return {
    id,
    draining,
    cancelling,
    elapsedSeconds: live.sessionStartedAtEpochMs ? live.elapsedSeconds(nowEpochMs) : last.elapsedSeconds,
    costYuan: null,
    settlement: stop?.id === id ? stop.state : (live.hostedSession?.state ?? null),
    reason: withoutPaidDemand(userMessageOrEmpty(last.reason), account),
    recap: live.sessionRecapCounters,
  };
}

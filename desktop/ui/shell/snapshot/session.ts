// The phase of the window, and what the signed-in account may see of the running or the last session.
import { userMessageOrEmpty } from '../../messages/user-message.ts';
import type { RendererState } from '../../state/renderer-state.ts';
import { withoutPaidDemand } from './balance.ts';
import type { ShellPhase, ShellSession } from './shell-snapshot.ts';

export function describePhase({ live, lastSession }: RendererState, runtimeFailed: boolean): ShellPhase {
  if (live.sessionStopGate.stopping) return 'stopping';
  if (live.liveStarting && !live.currentSession?.hasTranslationBeenReady) return 'starting';
  if (live.liveRunning) return 'live';
  if (lastSession.belongsToAccount && lastSession.lastSessionRecord.id) return 'summary';
  return runtimeFailed ? 'error' : 'idle';
}

export function describeSession({ account, live, lastSession }: RendererState, nowEpochMs: number): ShellSession {
  const draining = live.currentSession?.draining ?? false;
  if (!lastSession.belongsToAccount)
    return { id: '', draining, elapsedSeconds: 0, costYuan: null, settlement: null, reason: '', recap: null };
  const { lastSessionRecord: last, hostedStopStatus: stop } = lastSession;
  const id = live.hostedSession?.sessionId || live.runtimeSessionId || last.id;
  return {
    id,
    draining,
    elapsedSeconds: live.sessionStartedAtEpochMs ? live.elapsedSeconds(nowEpochMs) : last.elapsedSeconds,
    costYuan: null,
    settlement: stop?.id === id ? stop.state : (live.hostedSession?.state ?? null),
    reason: withoutPaidDemand(userMessageOrEmpty(last.reason), account),
    recap: live.sessionRecapCounters,
  };
}

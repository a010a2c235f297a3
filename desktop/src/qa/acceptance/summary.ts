// The checklist as it is shown. A missing TikTok account blocks a checkpoint only here, never in the stored state.
import {
  LIVE_ACCEPTANCE_STATUSES,
  type LiveAcceptanceSummary,
  type SummarisedCheckpoint,
} from '../../shared/qa/live-acceptance.ts';
import { asRecord, recordOf } from '../../shared/values.ts';
import { LIVE_ACCEPTANCE_CHECKPOINTS, LIVE_ACCEPTANCE_SCHEMA_VERSION } from './checkpoints.ts';
import { currentInstant, normalizeInstant, type ClockOption } from './instants.ts';
import { normalizeStateForSave, type AccountOption } from './state-rules.ts';

const isPassed = ({ status }: SummarisedCheckpoint) => status === 'passed';

/** Checks a state and keeps its own time, if it has one. */
export function normalizeStateAsSaved(state: unknown, clock: ClockOption) {
  // The time has to be read beforehand, because normalizeStateForSave stamps the state with
  // whatever time it is given. An updatedAt that is not a string gives way to the clock.
  const { updatedAt } = asRecord(state);
  const time =
    typeof updatedAt === 'string' ? normalizeInstant(updatedAt, '验收状态 updatedAt') : currentInstant(clock);
  return normalizeStateForSave(state, time);
}

export function summarizeLiveAcceptance(
  state: unknown,
  options: ClockOption & AccountOption = {},
): LiveAcceptanceSummary {
  const stored = normalizeStateAsSaved(state, options).checkpoints;
  const tiktokAccountAvailable = options.tiktokAccountAvailable === true;
  const checkpoints = LIVE_ACCEPTANCE_CHECKPOINTS.map((checkpoint): SummarisedCheckpoint => {
    const recordedStatus = stored[checkpoint.id].status;
    const accountBlocked = checkpoint.requiresTikTokAccount && !tiktokAccountAvailable;
    // A missing account hides even a passed result: recordedStatus stays "passed" while status
    // becomes "blocked", so the checkpoint adds to the blocked count and not to the passed one.
    return { ...checkpoint, recordedStatus, status: accountBlocked ? 'blocked' : recordedStatus, accountBlocked };
  });
  const shownAs = (wanted: string) => checkpoints.filter(({ status }) => status === wanted);
  // The counts, the readiness flags and the id lists follow the shown status, not the recorded
  // one. Pending means not passed, so a blocked id appears in both lists. Without the account,
  // localReady can be true while allPassed and tiktokReady are false, provided that a checkpoint
  // needs the account.
  return {
    schemaVersion: LIVE_ACCEPTANCE_SCHEMA_VERSION,
    tiktokAccountAvailable,
    counts: recordOf(LIVE_ACCEPTANCE_STATUSES, (status) => shownAs(status).length),
    total: checkpoints.length,
    allPassed: checkpoints.every(isPassed),
    localReady: checkpoints.filter(({ requiresTikTokAccount }) => !requiresTikTokAccount).every(isPassed),
    tiktokReady: checkpoints.filter(({ requiresTikTokAccount }) => requiresTikTokAccount).every(isPassed),
    pendingCheckpointIds: checkpoints.filter((checkpoint) => !isPassed(checkpoint)).map(({ id }) => id),
    blockedCheckpointIds: shownAs('blocked').map(({ id }) => id),
    checkpoints,
  };
}

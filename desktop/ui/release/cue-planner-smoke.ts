// The page's half of the cue-planner smoke: it plans every case and reports what came out. Only the host judges.
import {
  CUE_CASE_ID_PATTERN,
  CUE_RUN_ID_PATTERN,
  DISPLAY_MODES,
  PLANNER_FLAGS,
  PLANNER_RUNTIME,
  type CuePlannerCase,
  type CuePlannerCaseResult,
  type CuePlannerSmokeRequest,
  type CuePlannerSmokeResult,
} from '../../src/shared/qa/cue-planner-smoke.ts';
import { list, matching, oneOf, readOrRefuse, record, text, where, whole } from '../../src/shared/readers.ts';
import { sha256Hex } from '../../src/shared/sha256.ts';
import { characterLength } from '../../src/shared/text.ts';
import { planSynchronizedCues, SynchronizedSubtitlePlanningError } from '../audio/cues/cue-planner.ts';

/**
 * The limit is inclusive: 24 cases pass and 25 are refused, as is an empty list.
 */
const MAX_CASES = 24;

const caseText = where(text(Infinity, 0), (value) => characterLength(value) <= 4096);
/**
 * `expectedErrorCode` is left out of the type, and a case's result goes back without being
 * compared with it here. `kind`, `displayMode` and `contentTags` must be well formed too, though
 * the planner is not given them.
 */
const smokeCase = record<Omit<CuePlannerCase, 'expectedErrorCode'>>({
  id: matching(CUE_CASE_ID_PATTERN),
  kind: oneOf(['plan', 'reject']),
  fontSize: whole(18, 72),
  maxCues: whole(1, 6),
  displayMode: oneOf(DISPLAY_MODES),
  contentTags: list(matching(/^[a-z-]{2,24}$/), 10),
  source: caseText,
  translation: caseText,
});

/**
 * A malformed case is refused outside the `try`, so it throws and ends the whole run. What the
 * planner throws becomes a `rejected` result instead, and the cases after it are still planned.
 */
function planCase(given: unknown): CuePlannerCaseResult {
  const { id, fontSize, maxCues, source, translation } = readOrRefuse(
    smokeCase,
    given,
    () => new Error('包内短字幕规划烟测用例格式不正确'),
  );
  const head = { id, fontSize, maxCues, translationDigest: sha256Hex(translation), sourceDigest: sha256Hex(source) };
  try {
    return { ...head, status: 'planned', cues: planSynchronizedCues(translation, source, { fontSize, maxCues }) };
  } catch (error) {
    // Only the planner's own error class is reported by its code. Anything else it throws becomes
    // `unexpected-error`, without its message.
    const errorCode = error instanceof SynchronizedSubtitlePlanningError ? error.code : 'unexpected-error';
    return { ...head, status: 'rejected', errorCode, cues: [] };
  }
}

export function runPackagedCuePlannerSmoke(request: CuePlannerSmokeRequest): CuePlannerSmokeResult {
  const { schemaVersion, runId, requestDigest, plannerRuntime, cases } = request;
  if (schemaVersion !== 1 || !CUE_RUN_ID_PATTERN.test(runId)) throw new Error('包内短字幕规划烟测请求格式不正确');
  if (plannerRuntime !== PLANNER_RUNTIME || !Array.isArray(cases) || cases.length === 0 || cases.length > MAX_CASES)
    throw new Error('包内短字幕规划烟测请求边界不正确');
  return { schemaVersion, runId, requestDigest, plannerRuntime, ...PLANNER_FLAGS, cases: cases.map(planCase) };
}

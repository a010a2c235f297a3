// The cue-planner smoke in the host: the one-time request for the main page, and the check of what the page sends back.
import { randomBytes } from 'node:crypto';
import { sha256Digest } from '../../base/digest.ts';
import {
  CUE_CASE_ID_PATTERN,
  CUE_RUN_ID_PATTERN,
  DISPLAY_MODES,
  PLANNER_FLAGS,
  PLANNER_RUNTIME,
  type CuePlannerCase,
  type CuePlannerSmokeRequest,
  type CuePlannerSmokeResult,
} from '../../shared/qa/cue-planner-smoke.ts';
import type { Unchecked } from '../../shared/unchecked.ts';
import { asRecord, isPlainRecord, type PlainRecord } from '../../shared/values.ts';
import { isIsolated, type IsolatedUserData } from '../modes/packaged-smoke-user-data.ts';
import { countFlag } from '../modes/switches.ts';
import { checkedCase, CONTENT_TAGS } from './cue-case-check.ts';
import { CUE_PLANNER_CASES } from './cue-cases.ts';

export const CONTROLLED_CUE_PLANNER_SMOKE_FLAG = '--run-controlled-packaged-cue-planner-smoke';
export const PACKAGED_CUE_PLANNER_EVIDENCE_FILE = 'packaged-cue-planner-smoke.json';

/**
 * Each size must occur in at least one plan case, or `requireCoverage` refuses the whole result.
 * Sizes used only by reject cases do not count.
 */
const FONT_SIZES = [18, 34, 51, 52, 72];
const BOUNDARY =
  '候选包内 renderer-dist/app 已执行短字幕规划与安全拒绝；未调用真实供应商、声卡、TTS 播放队列或 TikTok。';

/**
 * Without the switch the answer is `null` and the smoke is off. A repeated switch or a profile
 * that is not isolated throws, so a wrong start is not mistaken for a normal one.
 */
export function parseControlledCuePlannerSmoke(
  argv: readonly string[],
  controlledUserData: IsolatedUserData | null,
): CuePlannerSmokeRequest | null {
  const flags = countFlag(argv, CONTROLLED_CUE_PLANNER_SMOKE_FLAG);
  if (flags === 0) return null;
  if (flags > 1) throw new Error('包内短字幕规划烟测开关必须且只能提供一次');
  if (!isIsolated(controlledUserData))
    throw new Error('包内短字幕规划烟测只能在双参数隔离的受控 packaged smoke userData 中运行');
  // The random `runId` ties an answer to this process. The digest covers the JSON text of the
  // cases, so even a new order of cases or fields changes it. Freezing is shallow and does not
  // reach into `cases`.
  return Object.freeze({
    schemaVersion: 1,
    runId: `cue-smoke-${randomBytes(16).toString('hex')}`,
    requestDigest: sha256Digest(JSON.stringify(CUE_PLANNER_CASES)),
    plannerRuntime: PLANNER_RUNTIME,
    cases: CUE_PLANNER_CASES,
  });
}

/** Checks everything but the cases themselves, and returns those by their id. */
function submittedCases(request: CuePlannerSmokeRequest, submitted: Unchecked<CuePlannerSmokeResult>) {
  if (request.schemaVersion !== 1 || !CUE_RUN_ID_PATTERN.test(request.runId))
    throw new Error('包内短字幕规划烟测请求无效');
  if (!isPlainRecord(submitted)) throw new Error('包内短字幕规划烟测结果无效');
  if (submitted.schemaVersion !== 1) throw new Error('包内短字幕规划烟测结果版本不匹配');
  // Both values must come back unchanged. The `runId` shuts out results of an earlier run, the
  // digest those made from different cases.
  if (submitted.runId !== request.runId || submitted.requestDigest !== request.requestDigest)
    throw new Error('包内短字幕规划烟测挑战或请求摘要不匹配');
  if (submitted.plannerRuntime !== PLANNER_RUNTIME || submitted.packagePlannerExercised !== true)
    throw new Error('结果没有证明打包后的渲染进程执行短字幕规划器');
  // Compares with `false` itself, so a result that leaves a flag out is refused as well.
  if (submitted.workspacePlannerExercised !== false || submitted.layoutInjectionOnly !== false)
    throw new Error('拒绝把工作区预拆或纯布局注入标记为包内规划证据');
  // Equal counts, distinct ids below and the later lookup of each expected id together mean that
  // the page sent exactly the requested cases, without extras.
  if (!Array.isArray(submitted.cases) || submitted.cases.length !== request.cases.length)
    throw new Error('包内短字幕规划烟测用例数量不匹配');

  const byId = new Map<string, PlainRecord>();
  for (const entry of Array.from(submitted.cases, asRecord)) {
    const { id } = entry;
    if (typeof id !== 'string' || !CUE_CASE_ID_PATTERN.test(id)) throw new Error('包内短字幕规划烟测包含无效用例编号');
    // Without this, a repeated case would silently replace the earlier one in the map.
    if (byId.has(id)) throw new Error(`包内短字幕规划烟测用例重复：${id}`);
    byId.set(id, entry);
  }
  return byId;
}

/**
 * Works on the host's own cases, and runs only after `checkedCase` has accepted an answer for
 * each. It therefore says what was really tested, not what the page claims.
 */
function requireCoverage(cases: readonly CuePlannerCase[]) {
  const plans = cases.filter(({ kind }) => kind === 'plan');
  const fontSizes = new Set(plans.map(({ fontSize }) => fontSize));
  const displayModes = new Set(plans.map(({ displayMode }) => displayMode));
  const contentTags = new Set(plans.flatMap((plan) => plan.contentTags));
  // At least one plan case must have a blank source, which is the path that `checkedPlan` records
  // as "empty".
  const emptySourceCasePassed = plans.some(({ source }) => !source.trim());
  const complete =
    FONT_SIZES.every((size) => fontSizes.has(size)) &&
    DISPLAY_MODES.every((mode) => displayModes.has(mode)) &&
    CONTENT_TAGS.every((tag) => contentTags.has(tag));
  // One gap is enough: if 51 occurs in no plan case, the result is refused although each case
  // passed.
  if (!complete || !emptySourceCasePassed)
    throw new Error('包内短字幕规划烟测没有覆盖完整 H-05 字号、显示模式或内容矩阵');
  return {
    h05CoveragePassed: true,
    testedFontSizes: [...fontSizes].sort((one, other) => one - other),
    testedDisplayModes: [...displayModes].sort(),
    testedContentTags: [...contentTags].sort(),
    emptySourceCasePassed,
  };
}

/** Returns the evidence without its two times. Every fault is a refusal, so there is no failed evidence. */
export function validateSubmittedCuePlannerResult(
  request: CuePlannerSmokeRequest,
  submitted: Unchecked<CuePlannerSmokeResult>,
  { packaged }: { readonly packaged: boolean },
) {
  // The order decides which refusal is seen: first the envelope, then the single cases, then the
  // packaged build, and last the coverage while the evidence is put together.
  const byId = submittedCases(request, submitted);
  // Follows the order of the request, so the evidence does not depend on the order in which the
  // page sent its cases. A missing id gives `undefined`, which `checkedCase` refuses by name.
  const results = request.cases.map((expected) => checkedCase(expected, byId.get(expected.id)));
  if (!packaged) throw new Error('包内短字幕规划证据只能由打包后的候选程序生成');
  return {
    schemaVersion: 1,
    evidenceClass: 'desktop-packaged-renderer-cue-planner-smoke-test',
    actualExecutableLaunch: true,
    actualProviderCall: false,
    packaged,
    runId: request.runId,
    requestDigest: request.requestDigest,
    plannerRuntime: PLANNER_RUNTIME,
    ...PLANNER_FLAGS,
    cueSequenceReconstructsOriginal: true,
    safetyBoundaryPassed: true,
    ...requireCoverage(request.cases),
    results,
    outcome: 'passed',
    boundary: BOUNDARY,
  } as const;
}

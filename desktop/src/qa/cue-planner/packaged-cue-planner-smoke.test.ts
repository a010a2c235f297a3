/*
 * Runs the page's real planner against the host's check, without a browser. One test drives a
 * whole host through submission, failure, repetition and quitting. The others start from a single
 * good result, break one thing at a time and expect the matching refusal. The last one turns round
 * and gives the page's side bad requests. The shared request and result are made once on loading
 * and must not be changed by a test.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, rmdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { runPackagedCuePlannerSmoke } from '../../../ui/release/cue-planner-smoke.ts';
import { until } from '../../base/testing/until.ts';
import type { CuePlannerSmokeRequest } from '../../shared/qa/cue-planner-smoke.ts';
import type { IsolatedUserData } from '../modes/packaged-smoke-user-data.ts';
import { isolatedHost, readRecord } from '../testing/mode-hosts.ts';
import {
  CONTROLLED_CUE_PLANNER_SMOKE_FLAG,
  PACKAGED_CUE_PLANNER_EVIDENCE_FILE,
  parseControlledCuePlannerSmoke,
  validateSubmittedCuePlannerResult,
} from './packaged-cue-planner-smoke.ts';

const isolated = { enabled: true, userDataPath: '/isolated' } as IsolatedUserData;
/**
 * Draws a random `runId`, so the result below answers this request and no other.
 */
const request = parseControlledCuePlannerSmoke([CONTROLLED_CUE_PLANNER_SMOKE_FLAG], isolated)!;
const result = runPackagedCuePlannerSmoke(request);
const validate = (submitted: object, asked = request) =>
  validateSubmittedCuePlannerResult(asked, submitted, { packaged: true });

/**
 * Matches by the start of the id, so a test can write `plan-thai` for `plan-thai-bilingual-72`.
 * The other cases stay as they are.
 */
const withCase = (id: string, change: object) => ({
  cases: result.cases.map((entry) => (entry.id.startsWith(id) ? { ...entry, ...change } : entry)),
});

function withFirstCue(id: string, change: object) {
  const { cues } = result.cases.find((entry) => entry.id.startsWith(id))!;
  // `with` copies the array, so the shared result stays intact for the next fault.
  return withCase(id, { cues: cues.with(0, { ...cues[0]!, ...change }) });
}

// The steps build on each other: two failed submissions come first and must leave the single
// permitted one unused.
test('a result is recorded once, stays in the run state, and the application runs on with its window shown', async (t) => {
  const run = isolatedHost(t, 'packaged-ui-matrix-1/profiles/a', () => [CONTROLLED_CUE_PLANNER_SMOKE_FLAG]);
  const host = await run.start();
  const evidencePath = join(run.profile, PACKAGED_CUE_PLANNER_EVIDENCE_FILE);
  const runState = () => readRecord(join(run.profile, 'run-state.json'));
  const planned = runPackagedCuePlannerSmoke((await run.ask('getBootstrap')).controlledCuePlannerSmoke!);
  const submit = (submitted: object) => run.ask('submitPackagedCuePlannerSmoke', submitted);

  // The shared result is valid in itself but carries the `runId` of a different request, so the
  // host must refuse it and write nothing.
  await assert.rejects(submit(result), /挑战或请求摘要不匹配/, 'the result of another process');
  assert.equal(existsSync(evidencePath), false);
  // A directory in place of the evidence file makes the write fail. Once it is gone, the same
  // result is accepted, which shows that a failed write does not use up the submission.
  mkdirSync(evidencePath);
  await assert.rejects(submit(planned));
  rmdirSync(evidencePath);

  const recorded = { outcome: 'passed', runId: planned.runId, evidenceFile: PACKAGED_CUE_PLANNER_EVIDENCE_FILE };
  assert.deepEqual(await submit(planned), recorded);
  await assert.rejects(submit(planned), /只能提交一次/);
  assert.partialDeepStrictEqual(readRecord(evidencePath), {
    testedFontSizes: [18, 34, 51, 52, 72],
    testedContentTags: ['arabic', 'chinese', 'emoji', 'english', 'japanese', 'korean', 'price', 'sku', 'thai', 'url'],
    outcome: 'passed',
    startedAt: runState().startedAt,
  });
  // `clean` is still false while the application runs. After quitting it is true, and the smoke's
  // record must have survived that last write.
  assert.partialDeepStrictEqual(runState(), { clean: false, controlledCuePlannerSmoke: recorded });
  await until(() => run.platform.window('main')?.visible);
  assert.equal(host.quitting, false);

  await run.quit();
  assert.partialDeepStrictEqual(runState(), { clean: true, controlledCuePlannerSmoke: recorded });
  assert.partialDeepStrictEqual(run.log(), [
    { type: 'packaged_cue_planner_smoke.completed', detail: { plannedCaseCount: 10, rejectedCaseCount: 4 } },
  ]);
});

/**
 * Each change is laid over the good result, so the check under test is the first to fail. The
 * refusal is used as a pattern and need only be part of the message.
 */
const faults: [object, string][] = [
  [{ schemaVersion: 2 }, '结果版本不匹配'],
  [{ requestDigest: '' }, '挑战或请求摘要不匹配'],
  [{ packagePlannerExercised: 1 }, '没有证明打包后的渲染进程'],
  [{ layoutInjectionOnly: true }, '纯布局注入'],
  [{ cases: result.cases.slice(1) }, '用例数量不匹配'],
  [withCase('plan-thai', { id: 'X' }), '无效用例编号'],
  [withCase('plan-thai', { id: 'reject-cue-limit' }), '用例重复：reject-cue-limit'],
  [withCase('plan-thai', { id: 'plan-other' }), '缺少用例：plan-thai-bilingual-72'],
  [withCase('plan-thai', { fontSize: 18 }), '字号或段数上限被改写'],
  [withCase('plan-thai', { sourceDigest: '' }), '输入摘要不匹配'],
  [withCase('plan-thai', { cues: [] }), '没有返回受限且非空的短字幕序列'],
  [withCase('plan-thai', { cues: ['ซื้อเลย'] }), 'cue 格式无效'],
  [
    withCase('reject-cue-limit', { errorCode: 'unexpected-error' }),
    'reject-cue-limit 没有触发预期安全拒绝：cue-limit-exceeded',
  ],
  [withCase('reject-cue-limit', { cues: [{}] }), '被拒绝后仍返回了短字幕'],
  [withFirstCue('plan-english', { translatedText: ' ' }), '空白或过长的目标短字幕'],
  [withFirstCue('plan-english', { sourceText: '长'.repeat(2049) }), '过长的原文短字幕'],
  [withFirstCue('plan-english', { sequence: 0 }), '顺序或总数不连续'],
  [withFirstCue('plan-english', { sourceText: '' }), 'plan-english-bilingual-18 的短字幕无法无损重组原输入'],
  [
    withFirstCue('plan-emoji', { translatedText: 'New launch Free shipping 🚚' }),
    'plan-emoji-bilingual-34 的短字幕无法无损重组原输入',
  ],
];
for (const [fault, refusal] of faults)
  test(`refuses a result with "${refusal}"`, () =>
    assert.throws(() => validate({ ...result, ...fault }), new RegExp(refusal)));

// The thai case gains spaces and a line break in both texts and still passes, because the check
// collapses them in the translation and removes them from the source.
test('white space may differ, but the build must be packaged and the cases must cover everything', () => {
  const spaced = withFirstCue('plan-thai', { translatedText: ' ซื้อเลย\n', sourceText: '立 即 买' });
  assert.equal(validate({ ...result, ...spaced }).outcome, 'passed');
  assert.throws(
    () => validateSubmittedCuePlannerResult(request, result, { packaged: false }),
    /只能由打包后的候选程序生成/,
  );
  // Request and result lack the same case, so the count and each remaining case are in order. Only
  // the coverage check can refuse this.
  const fewer = { ...request, cases: request.cases.slice(1) };
  assert.throws(() => validate(runPackagedCuePlannerSmoke(fewer), fewer), /没有覆盖完整/);
});

/**
 * Each entry breaks one bound. The font size 73, for example, is just above 72, the largest size
 * that the cases use.
 */
const badRequests: [Partial<CuePlannerSmokeRequest>, RegExp][] = [
  [{ runId: 'cue-smoke-1' }, /请求格式不正确/],
  [{ cases: [] }, /请求边界不正确/],
  [{ cases: [{ ...request.cases[0]!, fontSize: 73 }] }, /用例格式不正确/],
  [{ cases: [{ ...request.cases[0]!, source: '长'.repeat(4097) }] }, /用例格式不正确/],
];
test('the page refuses a request that is out of bounds', () => {
  for (const [fault, refusal] of badRequests)
    assert.throws(() => runPackagedCuePlannerSmoke({ ...request, ...fault }), refusal);
});

// The soak's switches, the request for the main page, and the check of the evidence that the page sends back.
import { lstatSync, readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { sha256Digest } from '../../base/digest.ts';
import {
  PRODUCTION_PATH,
  SOAK_RUNTIME,
  validateFixture,
  type CandidateSoakRendererEvidence,
  type CandidateSoakRendererRequest,
} from '../../shared/qa/candidate-soak.ts';
import { fieldsOf, type Unchecked } from '../../shared/unchecked.ts';
import { asRecord, deepFreeze, numberOf, textOf } from '../../shared/values.ts';
import { isIsolated, isSameOrInside, isSamePath, type IsolatedUserData } from '../modes/packaged-smoke-user-data.ts';
import { countFlag, onlyValue, valuesOf } from '../modes/switches.ts';
import type { CandidateSoakMainMemoryRecord } from './memory-sampler.ts';

export const CONTROLLED_SOAK_FLAG = '--run-controlled-candidate-soak';
/**
 * Eight to a hundred lower-case letters, digits or hyphens must follow the prefix, so
 * `candidate-soak-abc` is too short.
 */
export const RUN_ID_PATTERN = /^candidate-soak-[a-z0-9-]{8,100}$/;
export const SOAK_EVIDENCE_CLASS = 'packaged-candidate-renderer-runtime-soak-v3';

const PREFIXES = {
  duration: '--candidate-soak-duration-ms=',
  fixture: '--candidate-soak-fixture=',
  evidence: '--candidate-soak-evidence=',
  runId: '--candidate-soak-run-id=',
};
const MAX_DURATION_MS = 7_200_000;
/**
 * The limit is inclusive: 1,048,576 bytes pass and one more is refused.
 */
const MAX_FIXTURE_BYTES = 1_048_576;
const BOUNDARY =
  '打包候选 renderer 使用模拟夹具驱动生产 SynchronizedSpeechQueue；不调用供应商、声卡或 TikTok，不代表翻译、音质或自然度验收。';

/**
 * Made by parseControlledCandidateSoak, after which both paths are absolute and lie inside the
 * isolated folder.
 */
export interface CandidateSoakConfiguration {
  readonly durationMs: number;
  readonly fixturePath: string;
  readonly evidencePath: string;
  readonly runId: string;
}

/**
 * Used for the size on disk and again for the bytes actually read, so both checks keep the same
 * limits. An empty file is refused.
 */
const isFixtureSize = (bytes: number) => bytes > 0 && bytes <= MAX_FIXTURE_BYTES;

/** Returns null when none of the five switches is given. */
export function parseControlledCandidateSoak(
  argv: readonly string[],
  controlledUserData: IsolatedUserData | null,
): CandidateSoakConfiguration | null {
  const flags = countFlag(argv, CONTROLLED_SOAK_FLAG);
  // One value switch without the flag is enough to get past this line, and it then fails below. A
  // half-given command line thus never starts the program as usual.
  if (flags === 0 && Object.values(PREFIXES).every((prefix) => valuesOf(argv, prefix).length === 0)) return null;
  if (flags !== 1 || !isIsolated(controlledUserData)) throw new Error('候选包长稳仅允许在受控隔离 userData 中运行');

  // Throws unless the switch occurs exactly once. The smoke switches differ, as there the first of
  // several counts.
  const value = (prefix: string) => onlyValue(argv, prefix, `候选长稳参数 ${prefix} 必须且只能出现一次`);
  // Text that is no number gives NaN and an empty value gives 0. The checks below refuse both.
  const durationMs = Number(value(PREFIXES.duration));
  // Resolving removes any `..`, so the test for the folder sees the place that the path really
  // names.
  const fixturePath = resolve(value(PREFIXES.fixture));
  const evidencePath = resolve(value(PREFIXES.evidence));
  const runId = value(PREFIXES.runId);
  if (!Number.isInteger(durationMs) || durationMs < 100 || durationMs > MAX_DURATION_MS)
    throw new Error('候选包长稳时长非法');
  if (!RUN_ID_PATTERN.test(runId)) throw new Error('候选包长稳 runId 非法');

  const { userDataPath } = controlledUserData;
  // The folder itself does not count as inside, since neither the fixture nor the evidence can be
  // a directory.
  const isInside = (path: string) => isSameOrInside(userDataPath, path) && !isSamePath(userDataPath, path);
  if (!isInside(fixturePath) || !isInside(evidencePath)) throw new Error('候选包长稳输入输出必须位于隔离 userData 内');
  // `lstat` describes a link itself and does not follow it, so a link is no regular file here,
  // even when its target is one. A missing fixture throws ENOENT.
  const fixture = lstatSync(fixturePath);
  if (!fixture.isFile() || !isFixtureSize(fixture.size))
    throw new Error('候选包长稳夹具必须是隔离目录内的受控普通文件');
  return Object.freeze({ durationMs, fixturePath, evidencePath, runId });
}

export function prepareCandidateSoakRendererRequest(
  configuration: CandidateSoakConfiguration,
): CandidateSoakRendererRequest {
  // The text and the digest come from this one read, so they always describe the same content.
  const bytes = readFileSync(configuration.fixturePath);
  // Checked again because the file may have changed since the switches were parsed.
  if (!isFixtureSize(bytes.length)) throw new Error('候选包长稳夹具大小非法');
  const fixtureText = bytes.toString();
  // A fixture that is broken or breaks the rules throws here, before there is a request to send.
  // The page gets the original text, and the parsed form supplies just the summary.
  const { tickMs, interSentenceMs, sentences } = validateFixture(JSON.parse(fixtureText));
  return deepFreeze({
    schemaVersion: 2,
    runId: configuration.runId,
    durationMs: configuration.durationMs,
    fixtureText,
    fixtureSha256: sha256Digest(bytes),
    fixtureSummary: { tickMs, interSentenceMs, sentenceCount: sentences.length },
    simulated: true,
    actualProviderCall: false,
  });
}

/**
 * Growth needs a beginning and an end, so both heap readings must exist, and a single sample is
 * not enough.
 */
const wasCollected = (memory: CandidateSoakMainMemoryRecord | null) =>
  memory !== null && memory.samples >= 2 && memory.initial.heapUsed !== null && memory.final.heapUsed !== null;

/** Throws for evidence that is not of this run. A check that is false only makes the outcome "FAIL". */
export function validateCandidateSoakRendererEvidence(
  request: CandidateSoakRendererRequest,
  submitted: Unchecked<CandidateSoakRendererEvidence>,
  { packaged, mainMemory }: { readonly packaged: boolean; readonly mainMemory: CandidateSoakMainMemoryRecord | null },
) {
  // The page's answer is unchecked data. Its fields are compared with the request and with
  // constants before they count.
  const page = fieldsOf(submitted);
  if (!packaged) throw new Error('候选长稳证据只接受打包后的 renderer 提交');
  // The run id and the digest tie the evidence to this request. Results from another run or
  // another fixture throw instead of giving "FAIL".
  if (page.runId !== request.runId || page.fixtureSha256 !== request.fixtureSha256)
    throw new Error('候选长稳 renderer 证据与本次夹具或 runId 不匹配');
  // The page must have used the expected runtime and queue, declared itself simulated, and run for
  // the duration asked. A requested 100 that comes back as 200 throws.
  const withinBoundary =
    page.rendererRuntime === SOAK_RUNTIME.rendererRuntime &&
    page.queueImplementation === SOAK_RUNTIME.queueImplementation &&
    page.actualProviderCall === false &&
    page.simulated === true &&
    page.requestedDurationMs === request.durationMs;
  if (!withinBoundary) throw new Error('候选长稳 renderer 证据边界非法');
  // Anything but an array becomes an empty list, which then fails the test for the production
  // path.
  const paths = Array.isArray(page.productionPathExercised) ? page.productionPathExercised.map(textOf) : [];
  if (!paths.includes(PRODUCTION_PATH)) throw new Error('候选长稳未返回生产语音队列路径证据');

  const pageChecks = asRecord(page.checks);
  // The page's own "PASS" is not enough. A check that holds the text "true" or the number 1 counts
  // as failed, because only the boolean passes.
  const pagePassed = page.outcome === 'PASS' && Object.values(pageChecks).every((check) => check === true);
  const mainProcessMemoryCollected = wasCollected(mainMemory);
  // A missing time becomes NaN and is reported as null. It does not change the outcome here.
  const elapsedMs = numberOf(page.actualElapsedMs ?? Number.NaN);
  // The main process's memory check is spread in after the page's checks, so a page check of the
  // same name cannot replace it. The page's answer is also kept as it came, under
  // `rendererEvidence`.
  return {
    evidenceClass: SOAK_EVIDENCE_CLASS,
    actualExecutableLaunch: true,
    candidateRuntimeExecuted: true,
    ...SOAK_RUNTIME,
    productionPathExercised: paths,
    simulated: true,
    actualProviderCall: false,
    actualPlatformSession: false,
    actualHumanSpeech: false,
    requestedDurationMs: request.durationMs,
    actualElapsedMs: Number.isFinite(elapsedMs) ? elapsedMs : null,
    fixtureSha256: request.fixtureSha256,
    checks: { ...pageChecks, mainProcessMemoryCollected },
    metrics: { renderer: page.metrics ?? null, mainProcessMemory: mainMemory },
    rendererEvidence: submitted,
    outcome: pagePassed && mainProcessMemoryCollected ? 'PASS' : 'FAIL',
    boundary: BOUNDARY,
  } as const;
}

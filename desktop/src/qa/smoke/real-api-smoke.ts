// The real-API smoke: a recording goes through an enterprise proxy to Qwen, and the evidence says what came back.
import { existsSync, readFileSync } from 'node:fs';
import { basename, extname } from 'node:path';
import { sha256Digest } from '../../base/digest.ts';
import { unlessAborted } from '../../shared/async.ts';
import { errorMessage } from '../../shared/errors.ts';
import { asRecord, type PlainRecord } from '../../shared/values.ts';
import type { RunResult, TestRun } from '../modes/test-run.ts';
import { CHUNK_BYTES, openProxyStream } from './real-api-stream.ts';
import { createTermCheck, type TermCheck } from './real-api-term.ts';
import type { RealApiSmokePorts } from './smoke-ports.ts';
import type { RealApiSmoke } from './smoke-switches.ts';

/** It gains its fields as the run gets to them, so a failed run shows how far it came. */
type Evidence = PlainRecord & { errors: string[] };

/**
 * Throws before anything is dialled or saved. Raw PCM has no header to read, so the `format` in
 * the evidence is a declaration that follows from the extension, not a measurement.
 */
function readRecording(path: string | null) {
  if (!path || !existsSync(path)) throw new Error('真实接口烟测找不到用户音频 PCM');
  if (extname(path).toLowerCase() !== '.pcm') throw new Error('真实接口烟测只接受明确的 16 kHz 单声道 PCM 文件');
  const recording = readFileSync(path);
  // `sendAudio` sends whole chunks only, so a shorter file would give a session without audio:
  // 3199 bytes are refused, 3200 pass.
  if (recording.length < CHUNK_BYTES) throw new Error('用户音频 PCM 太短，无法执行真实会话');
  const format = 'pcm_s16le_16000_mono';
  return {
    recording,
    source: { filename: basename(path), bytes: recording.length, sha256: sha256Digest(recording), format },
  };
}

/**
 * The local checks come before the probe, so a wrong switch fails without a request. Each group of
 * facts enters the evidence as soon as it is known.
 */
async function checkInputs(request: RealApiSmoke, ports: RealApiSmokePorts, evidence: Evidence) {
  const proxy = ports.validateProxyBaseUrl(request.proxyBaseUrl);
  if (!proxy.ok) throw new Error(proxy.error);
  // An empty address passes the validation above without an error, so it needs a check of its own.
  if (!proxy.value) throw new Error('真实接口烟测缺少安全代理地址');
  const { recording, source } = readRecording(request.sourcePath);
  Object.assign(evidence, { proxyKind: proxy.kind, source });

  const { latencyMs, status } = await unlessAborted(() => ports.probeProxy(proxy.value), ports.signal);
  // Written before the check below, so that a refused run still shows which proxy answered and
  // that Qwen was not configured.
  Object.assign(evidence, {
    proxyProbeLatencyMs: latencyMs,
    proxyBuild: status.build,
    qwenConfigured: status.qwen.configured,
  });
  if (!status.qwen.configured) throw new Error('安全代理已连接，但千问真实服务未配置');
  return { proxyBaseUrl: proxy.value, recording };
}

/** Rejects unless the run has passed. */
async function translateRecording(
  request: RealApiSmoke,
  ports: RealApiSmokePorts,
  term: TermCheck,
  evidence: Evidence,
) {
  // Comes before `term.prepare`, which may write to the memory; with inputs that are refused, the
  // memory is never touched.
  const { proxyBaseUrl, recording } = await checkInputs(request, ports, evidence);
  const { context, record: memory } = term.prepare();
  evidence.memory = memory;

  const stream = openProxyStream(proxyBaseUrl, context, ports);
  try {
    await stream.waitUntilReady();
    Object.assign(evidence, await stream.sendAudio(recording, request.durationMs));
    await stream.finish();
  } finally {
    // In `finally`, so that a timeout or an abort keeps its event counts and errors. This replaces
    // `evidence.errors` with a copy, which the check below reads and `cleanUp` may extend.
    Object.assign(evidence, stream.frames.tally());
    stream.close();
  }

  const heard = stream.frames.heard();
  const observed = term.observe(heard);
  // `memory` is built anew from the prepared fields plus the observations, since `Object.assign`
  // would otherwise drop the former.
  Object.assign(evidence, heard, { memory: { ...memory, ...observed } });
  if (observed.integrationOutcome === 'failed-target-not-observed')
    throw new Error('真实音频已触发记忆原词，但千问结果未包含固定译法');
  // Errors that come after readiness surface here, because neither `sendAudio` nor `finish` throws
  // for them.
  if (!heard.firstTranslation || evidence.errors.length > 0) throw new Error('真实会话未收到可复核的千问翻译事件');
}

/**
 * Runs after a pass and after a failure. It does not throw when the removal fails, so the evidence
 * is still returned. `cleaned` appears only if this run saved an entry or could not remove it.
 */
function cleanUp(term: TermCheck, evidence: Evidence): void {
  // `evidence.memory` may still be unset here: `prepare` can save the entry and then throw.
  const noteCleaned = (cleaned: boolean) => (evidence.memory = { ...asRecord(evidence.memory), cleaned });
  try {
    if (term.removeSavedEntry()) noteCleaned(true);
  } catch (error) {
    noteCleaned(false);
    evidence.errors.push(`真实烟测记忆清理失败：${errorMessage(error)}`);
    evidence.outcome = 'failed';
  }
}

/**
 * A failed run does not reject: its error becomes `failure` in the evidence, and the caller gets a
 * result either way.
 */
async function runRealApiSmokeTest(request: RealApiSmoke, ports: RealApiSmokePorts): Promise<RunResult> {
  const { executable, packaged, version } = ports.lifecycle;
  const term = createTermCheck(request, ports.termMemory);
  const evidence: Evidence = {
    evidenceClass: 'desktop-executable-real-api-audio-smoke-test',
    actualExecutableLaunch: true,
    actualProviderCall: false,
    credentialsInExecutable: false,
    provider: 'qwen',
    targetLanguage: 'en',
    startedAt: new Date().toISOString(),
    executable,
    packaged,
    version,
    sourceEvidenceClass: 'user-provided-real-business-audio',
    requestedAudioMs: request.durationMs,
    eventCounts: {},
    providerErrors: [],
    errors: [],
  };
  try {
    await translateRecording(request, ports, term, evidence);
    evidence.outcome = 'passed';
  } catch (error) {
    Object.assign(evidence, { outcome: 'failed', failure: errorMessage(error) });
  }
  // Decided before the clean-up, whose failure shows only in the outcome.
  const exitCode = evidence.outcome === 'passed' ? 0 : 1;
  cleanUp(term, evidence);
  evidence.endedAt = new Date().toISOString();

  // Read after the clean-up, so the summary shows the same outcome and errors as the evidence. The
  // two times are undefined when the run ended before `heard` was recorded.
  const { outcome, provider, actualProviderCall, sessionReadyAtMs, firstTranslationAtMs, errors } = evidence;
  const summary = { outcome, provider, actualProviderCall, sessionReadyAtMs, firstTranslationAtMs, errors };
  return { evidence, completed: ['real_api_smoke.completed', summary], exitCode };
}

/**
 * Nothing starts here; the run begins when the caller passes the ports to `run`.
 */
export function realApiSmokeRun(request: RealApiSmoke): TestRun<RealApiSmokePorts> {
  return { evidencePath: request.evidencePath, run: (ports) => runRealApiSmokeTest(request, ports) };
}

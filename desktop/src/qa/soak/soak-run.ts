// The soak in the host: it samples its memory and waits for the main page's evidence, but never for ever.
import { writeJsonAtomic } from '../../base/durable-json.ts';
import { withDeadline } from '../../shared/async.ts';
import { errorMessage } from '../../shared/errors.ts';
import type { CandidateSoakRendererEvidence, CandidateSoakReply } from '../../shared/qa/candidate-soak.ts';
import type { Unchecked } from '../../shared/unchecked.ts';
import type { RunPorts, RunResult } from '../modes/test-run.ts';
import { pageFailure, type PagePorts } from '../modes/watched-pages.ts';
import {
  prepareCandidateSoakRendererRequest,
  SOAK_EVIDENCE_CLASS,
  validateCandidateSoakRendererEvidence,
  type CandidateSoakConfiguration,
} from './candidate-soak-runtime.ts';
import { createCandidateSoakMainMemoryCollector, type CandidateSoakMainMemoryRecord } from './memory-sampler.ts';

/** How long after the requested duration the page may still submit. */
const GRACE_MS = 60_000;

export interface SoakPorts extends RunPorts, PagePorts {
  runStartedAt(): string;
}

/** Reads the fixture and takes the first memory sample. */
export function createSoakRun(configuration: CandidateSoakConfiguration) {
  const { evidencePath, runId, durationMs } = configuration;
  const request = prepareCandidateSoakRendererRequest(configuration);
  const sampler = createCandidateSoakMainMemoryCollector();
  // Joins the two halves: `submit` settles this promise and `run` waits for it.
  const submission = Promise.withResolvers<RunResult>();
  /** Set when the sampler has stopped; from then on no submission is taken. */
  let mainMemory: CandidateSoakMainMemoryRecord | undefined;
  // `??=` keeps the first record, so `submit`, `run` and `failureRecord` share one measurement
  // however many of them ask for it.
  const stopSampler = () => (mainMemory ??= sampler.stop());

  async function run(ports: SoakPorts): Promise<RunResult> {
    const { log, timers, signal } = ports;
    sampler.start();
    const { fixtureSha256, simulated, actualProviderCall } = request;
    log('candidate_soak.renderer_requested', { runId, durationMs, fixtureSha256, simulated, actualProviderCall });
    try {
      // The first to settle wins: a submission, the loss of the page or the deadline. A requested
      // 100 ms gives a deadline of 60,100 ms.
      return await withDeadline(() => Promise.race([submission.promise, pageFailure(ports.mainWindow(), ports)]), {
        timeoutMs: durationMs + GRACE_MS,
        timeoutError: () => new Error('候选长稳等待 renderer 证据超时'),
        timers,
        signal,
      });
    } catch (error) {
      // Refused evidence arrives here too, through the rejected submission. Evidence with the
      // outcome FAIL does not: it resolves the promise and is logged as completed, with exit code
      // 1.
      log('candidate_soak.renderer_failed', { runId, message: errorMessage(error) });
      return { exitCode: 1 };
    } finally {
      // Besides ending the sampling, this sets `mainMemory`, so a page that submits after the
      // deadline is turned away.
      stopSampler();
    }
  }

  /** Writes the evidence itself, because the page's reply depends on that write. Any failure ends the run. */
  function submit(
    submitted: Unchecked<CandidateSoakRendererEvidence>,
    ports: Pick<SoakPorts, 'lifecycle' | 'runStartedAt'>,
  ): CandidateSoakReply {
    // The record exists as soon as one submission has been taken, even if that one was then
    // refused. A page therefore can't correct its evidence and try again.
    if (mainMemory) throw new Error('候选长稳 renderer 证据只能提交一次');
    try {
      const { packaged } = ports.lifecycle;
      // `stopSampler()` is evaluated before the validator is entered, so the memory record is
      // complete, and further submissions are shut out, even when validation throws.
      const evidence = validateCandidateSoakRendererEvidence(request, submitted, {
        packaged,
        mainMemory: stopSampler(),
      });
      // The write comes before `resolve`, so a run can't end as completed without its file. The
      // two times follow the spread, so the host's values replace any of the same name in the
      // evidence.
      writeJsonAtomic(evidencePath, {
        ...evidence,
        startedAt: ports.runStartedAt(),
        endedAt: new Date().toISOString(),
      });
      const { outcome, actualElapsedMs, queueImplementation } = evidence;
      submission.resolve({
        completed: ['candidate_soak.renderer_completed', { outcome, runId, actualElapsedMs, queueImplementation }],
        exitCode: outcome === 'PASS' ? 0 : 1,
      });
      return { outcome, runId };
    } catch (error) {
      // Both steps are needed: the rejection ends the waiting run, and the rethrow makes the
      // page's request fail.
      submission.reject(error);
      throw error;
    }
  }

  // Describes a soak that has no accepted evidence, so it claims no exercised path and no executed
  // runtime. Calling it stops the sampler if that hasn't happened yet, which also closes the run
  // to submissions.
  const failureRecord = (error: unknown) => ({
    evidenceClass: SOAK_EVIDENCE_CLASS,
    actualExecutableLaunch: true,
    candidateRuntimeExecuted: false,
    productionPathExercised: [],
    simulated: true,
    actualProviderCall: false,
    outcome: 'FAIL',
    mainProcessMemory: stopSampler(),
    error: errorMessage(error),
  });

  return { evidencePath, request, run, submit, failureRecord };
}

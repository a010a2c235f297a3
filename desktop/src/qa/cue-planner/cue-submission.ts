// Takes the main page's result of the cue-planner smoke, once, and records it. The application then runs on as usual.
import { join } from 'node:path';
import { writeJsonAtomic } from '../../base/durable-json.ts';
import {
  PLANNER_FLAGS,
  type CuePlannerSmokeReply,
  type CuePlannerSmokeRequest,
  type CuePlannerSmokeResult,
} from '../../shared/qa/cue-planner-smoke.ts';
import type { Unchecked } from '../../shared/unchecked.ts';
import type { PlainRecord } from '../../shared/values.ts';
import type { RunPorts } from '../modes/test-run.ts';
import { PACKAGED_CUE_PLANNER_EVIDENCE_FILE, validateSubmittedCuePlannerResult } from './packaged-cue-planner-smoke.ts';

export interface CueSubmissionPorts extends Pick<RunPorts, 'lifecycle' | 'log'> {
  /** When this process marked its start; empty if the marker cannot be read. */
  runStartedAt(): string;
  addToRunState(fields: PlainRecord): void;
}

export function createCueSubmission(request: CuePlannerSmokeRequest) {
  let runStateFields: PlainRecord | undefined;

  /** A refusal or a failed write changes nothing here, so a later submission is checked again. */
  function submit(submitted: Unchecked<CuePlannerSmokeResult>, ports: CueSubmissionPorts): CuePlannerSmokeReply {
    if (runStateFields) throw new Error('包内短字幕规划烟测结果只能提交一次');
    const evidence = validateSubmittedCuePlannerResult(request, submitted, ports.lifecycle);
    const { evidenceClass, runId, requestDigest, outcome, results } = evidence;
    const evidenceFile = PACKAGED_CUE_PLANNER_EVIDENCE_FILE;
    const endedAt = new Date().toISOString();
    writeJsonAtomic(join(ports.lifecycle.userData(), evidenceFile), {
      ...evidence,
      startedAt: ports.runStartedAt(),
      endedAt,
    });

    const record = {
      evidenceClass,
      evidenceFile,
      runId,
      requestDigest,
      ...PLANNER_FLAGS,
      outcome,
      completedAt: endedAt,
    };
    const fields = { controlledCuePlannerSmoke: record };
    ports.addToRunState(fields);
    runStateFields = fields;
    const plannedCaseCount = results.filter(({ kind }) => kind === 'plan').length;
    const rejectedCaseCount = results.length - plannedCaseCount;
    ports.log('packaged_cue_planner_smoke.completed', { outcome, runId, plannedCaseCount, rejectedCaseCount });
    return { outcome, runId, evidenceFile };
  }

  return { submit, runStateFields: () => runStateFields };
}

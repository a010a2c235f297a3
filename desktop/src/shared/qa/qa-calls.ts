// The bridge's request members for the release tooling: packaged test runs, live acceptance and A/B observation.
import type { SavedFile } from '../bridge/saved-file.ts';
import type { BlindTestFreezeRequest, BlindTestFreezeResult } from './blind-test.ts';
import type { CandidateSoakRendererEvidence, CandidateSoakReply } from './candidate-soak.ts';
import type { CuePlannerSmokeReply, CuePlannerSmokeResult } from './cue-planner-smoke.ts';
import type { LiveAcceptanceOptions, LiveAcceptanceSnapshot, LiveAcceptanceUpdateRequest } from './live-acceptance.ts';

export type AbDecision = 'STOP_SAFETY_GATE_FAILED' | 'INSUFFICIENT_DATA' | 'OBSERVED_ONLY_REQUIRES_BUSINESS_REVIEW';

export interface QaCalls {
  submitPackagedCuePlannerSmoke(result: CuePlannerSmokeResult): CuePlannerSmokeReply;
  /** An empty record tells the host that the page's run has failed. */
  submitPackagedCandidateSoak(evidence: Partial<CandidateSoakRendererEvidence>): CandidateSoakReply;
  freezeBlindTestSegment(request: BlindTestFreezeRequest): BlindTestFreezeResult | { readonly enabled: false };
  getLiveAcceptance(options: LiveAcceptanceOptions): LiveAcceptanceSnapshot;
  /** The path is empty when the dialog was cancelled. */
  chooseLiveAcceptanceEvidence(): { readonly canceled: boolean; readonly filePath: string };
  updateLiveAcceptanceCheckpoint(request: LiveAcceptanceUpdateRequest): LiveAcceptanceSnapshot;
  exportLiveAcceptance(options: LiveAcceptanceOptions): SavedFile;
  writeAbExperimentTemplate(): SavedFile;
  analyzeAbExperiment(): SavedFile<{ readonly pairCount: number; readonly decision: AbDecision }>;
}

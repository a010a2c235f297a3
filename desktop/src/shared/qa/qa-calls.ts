// The bridge's request members for the release tooling: packaged test runs, live acceptance and A/B observation.

export interface QaCalls {
  submitPackagedCuePlannerSmoke(result: unknown): unknown;
  submitPackagedCandidateSoak(result: unknown): unknown;
  freezeBlindTestSegment(request: unknown): { readonly enabled: boolean; readonly verified?: boolean };
  getLiveAcceptance(options: unknown): unknown;
  chooseLiveAcceptanceEvidence(): unknown;
  updateLiveAcceptanceCheckpoint(request: unknown): unknown;
  exportLiveAcceptance(options: unknown): unknown;
  writeAbExperimentTemplate(): unknown;
  analyzeAbExperiment(): unknown;
}

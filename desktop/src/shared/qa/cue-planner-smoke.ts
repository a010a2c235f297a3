// What the host and the main page exchange in the cue-planner smoke.

export const PLANNER_RUNTIME = 'packaged-renderer-bundle';
export const CUE_RUN_ID_PATTERN = /^cue-smoke-[0-9a-f]{32}$/;
export const CUE_CASE_ID_PATTERN = /^[a-z0-9-]{3,80}$/;
export const DISPLAY_MODES = ['bilingual', 'target-only'] as const;

/** The result's claim that the packaged planner itself made the cues. */
export const PLANNER_FLAGS = {
  packagePlannerExercised: true,
  workspacePlannerExercised: false,
  layoutInjectionOnly: false,
} as const;

export interface CuePlannerCase {
  readonly id: string;
  readonly kind: 'plan' | 'reject';
  /** Only in a case that must be refused. */
  readonly expectedErrorCode?: string;
  readonly fontSize: number;
  readonly maxCues: number;
  /** Like the tags, it only counts towards the coverage; the planner never sees it. */
  readonly displayMode: (typeof DISPLAY_MODES)[number];
  readonly contentTags: readonly string[];
  readonly source: string;
  readonly translation: string;
}

export interface CuePlannerSmokeRequest {
  readonly schemaVersion: 1;
  readonly runId: string;
  readonly requestDigest: string;
  readonly plannerRuntime: typeof PLANNER_RUNTIME;
  readonly cases: readonly CuePlannerCase[];
}

export interface PlannedCue {
  readonly translatedText: string;
  readonly sourceText: string;
  readonly sequence: number;
  readonly total: number;
}

export interface CuePlannerCaseResult extends Pick<CuePlannerCase, 'id' | 'fontSize' | 'maxCues'> {
  readonly translationDigest: string;
  readonly sourceDigest: string;
  readonly status: 'planned' | 'rejected';
  readonly errorCode?: string;
  readonly cues: readonly PlannedCue[];
}

export type CuePlannerSmokeResult = Omit<CuePlannerSmokeRequest, 'cases'> &
  typeof PLANNER_FLAGS & { readonly cases: readonly CuePlannerCaseResult[] };

export interface CuePlannerSmokeReply {
  readonly outcome: 'passed';
  readonly runId: string;
  readonly evidenceFile: string;
}

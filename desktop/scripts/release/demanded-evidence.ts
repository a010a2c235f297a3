// What the evidence of each test mode must show. That it says "passed" is not enough: a mode that looks at nothing says
// so too.
import { unmetProductConditions } from '../../src/qa/smoke/product-conditions.ts';
import { asRecord, type PlainRecord } from '../../src/shared/values.ts';

/**
 * The names must equal the evidence's keys letter for letter. They are listed here because a check
 * that a test mode has dropped leaves no trace in its evidence: `complaintsOf` goes through the
 * keys that are there, `demandTrue` through the names that should be.
 */
export const STARTUP_CHECKS = [
  'mainWindowLoaded',
  'overlayWindowLoaded',
  'overlayTransparent',
  'singleInstanceLock',
  'settingsSchemaLoaded',
  'settingsSaved',
  'settingsReloaded',
  'presenterStylePersisted',
  'liveMixDefaultSafe',
  'acceptanceGateSafe',
  'businessAssistantSessionOnly',
  'businessAssistantNeverAutoSends',
  'businessNumericGuardConservative',
  'policyLayerLocalAndConservative',
  'embeddedMemorySchemaLoaded',
  'embeddedMemoryCrud',
  'embeddedMemoryCleaned',
  'presenterProfileRoundTrip',
  'presenterProfileCleaned',
  'sessionMetricsLifecycle',
  'logFileCreated',
  'logExported',
  'unifiedProductIdentity',
];

export const SOAK_CHECKS = [
  'fixtureCopyHashMatchedInRenderer',
  'monotonicDurationReached',
  'productionQueueUsed',
  'queueBounded',
  'queueDrainedAtStop',
  'waitingSentencesPlayed',
  'incompleteItemsNotPromotedToFinished',
  'sentenceBoundaryOrderPreserved',
  'rendererMemoryCollected',
  'rendererHealthyAtStop',
  'mainProcessMemoryCollected',
];

export const CUE_PLANNER_FACTS = [
  'packagePlannerExercised',
  'cueSequenceReconstructsOriginal',
  'safetyBoundaryPassed',
  'h05CoveragePassed',
  'emptySourceCasePassed',
];

/**
 * A fact renamed in the evidence has to be renamed here as well, or it counts as missing.
 */
export const SECURITY_FACTS = [
  'invalidEnterpriseProxyBlocked',
  'unsupportedEnterpriseProxyBlocked',
  'diagnosticExportTriggered',
];

/** `shown` are the evidence's checks, or the evidence itself. */
export function demandTrue(shown: unknown, names: readonly string[]): void {
  // Only `true` itself counts. With `{ a: true, b: 1 }` shown and `a`, `b` and `c` demanded, the
  // error names `b, c`: one has the wrong value, the other is absent.
  const missing = names.filter((name) => asRecord(shown)[name] !== true);
  if (missing.length > 0) throw new Error(`The evidence does not show: ${missing.join(', ')}`);
}

/** The evidence's own words on what is wrong, one line each. */
export function complaintsOf({ error, failure, checks, productUi, appName }: PlainRecord): string {
  // `flatMap` drops the empty array and keeps the name, so `{ a: true, b: 'yes' }` leaves `b`.
  const failed = Object.entries(asRecord(checks)).flatMap(([name, holds]) => (holds === true ? [] : name));
  // Evidence without `productUi` is not asked for these conditions. Parts with nothing to say are
  // filtered out below, so evidence without complaints gives an empty text.
  const unmet = productUi ? unmetProductConditions(asRecord(productUi), String(appName)) : [];
  return [
    error,
    failure,
    failed.length > 0 && `failed checks: ${failed.join(', ')}`,
    unmet.length > 0 && `not as demanded on the main page: ${unmet.join(', ')}`,
  ]
    .filter(Boolean)
    .join('\n');
}

// The checks of the start-up smoke, in the order of its evidence.
import type { Settings } from '../../shared/host/settings.ts';
import type { MemorySnapshot } from '../../shared/memory/memory-types.ts';
import type { LiveAcceptanceSummary } from '../../shared/qa/live-acceptance.ts';
import { recordOf } from '../../shared/values.ts';
import * as exercises from './smoke-exercises.ts';

/** What the run has seen. */
export interface SmokeFindings {
  readonly mainWindowExists: boolean;
  readonly overlayWindowExists: boolean;
  readonly overlay: Awaited<ReturnType<typeof exercises.readOverlay>>;
  /**
   * Zero waives the check for a blocked second instance.
   */
  readonly holdMs: number;
  /**
   * `saved` is compared with `readBack` to show that the values survive; `current` serves only the
   * check of the schema.
   */
  readonly settings: Readonly<Record<'current' | 'saved' | 'readBack', Settings>>;
  readonly unmetProductConditions: readonly string[];
  readonly acceptance: LiveAcceptanceSummary;
  readonly assistant: ReturnType<typeof exercises.exerciseAssistant>;
  /**
   * Has to be zero for the assistant to count as keeping its comments for the session only.
   */
  readonly commentsLeft: number;
  readonly term: ReturnType<typeof exercises.exerciseTermMemory>;
  /**
   * Searched for the entry that `term` describes, so it has to be taken after that entry's
   * removal.
   */
  readonly memoryAfter: MemorySnapshot;
  readonly profile: ReturnType<typeof exercises.exerciseProfiles>;
  readonly session: Awaited<ReturnType<typeof exercises.exerciseSession>>;
  /** Null when there is no log file. */
  readonly logText: string | null;
  readonly exportedLogBytes: number;
}

/**
 * Shared by two checks: a lost font size fails both `settingsSaved` and `settingsReloaded`.
 */
const fontSizeKept = ({ settings }: SmokeFindings) =>
  settings.saved.subtitleFontSize === settings.readBack.subtitleFontSize;

/**
 * The keys become the names in the evidence, and their order here is the order there. A check only
 * reads the findings, so none depends on another having run.
 */
const checks: Readonly<Record<string, (findings: SmokeFindings) => boolean>> = {
  mainWindowLoaded: ({ mainWindowExists }) => mainWindowExists,
  overlayWindowLoaded: ({ overlayWindowExists, overlay }) => overlayWindowExists && overlay.started,
  // Both are required: the window's own flag, and a page background that contains exactly this
  // spelling of full transparency.
  overlayTransparent: ({ overlay }) => overlay.transparent && overlay.background.includes('rgba(0, 0, 0, 0)'),
  // Once there was a hold, a missing log file fails the check, because the blocked start can be
  // shown only by its log line.
  singleInstanceLock: ({ holdMs, logText }) =>
    holdMs === 0 || Boolean(logText?.includes('app.second-instance-blocked')),
  settingsSchemaLoaded: ({ settings: { current } }) =>
    Boolean(current.provider && current.outputMode) && current.publicChat.provider === 'vodivezi',
  settingsSaved: fontSizeKept,
  settingsReloaded: (findings) =>
    fontSizeKept(findings) && findings.settings.readBack.presenterStyle === exercises.TEST_STYLE,
  // Looks at the saved settings rather than those read back, and expects the test style to come
  // with this speech model.
  presenterStylePersisted: ({ settings: { saved } }) =>
    saved.presenterStyle === exercises.TEST_STYLE &&
    saved.providerConfigs.qwen.ttsModel === 'qwen3-tts-instruct-flash-realtime',
  liveMixDefaultSafe: ({ settings }) => !settings.readBack.liveMixEnabled,
  // The counts are exact: none passed, two untested and five blocked, seven in all. A new
  // acceptance condition, or one that starts in another state, has to be entered here.
  acceptanceGateSafe: ({ acceptance }) =>
    acceptance.counts.passed === 0 &&
    acceptance.counts.untested === 2 &&
    acceptance.counts.blocked === 5 &&
    !acceptance.allPassed,
  businessAssistantSessionOnly: ({ assistant: { dashboard }, commentsLeft }) =>
    dashboard.persistence === 'session-memory-only' &&
    dashboard.highFrequencyQuestions.length === 1 &&
    commentsLeft === 0,
  // `every` also holds for an empty list; the check above is what demands that there is one
  // question to look at.
  businessAssistantNeverAutoSends: ({ assistant: { dashboard } }) =>
    !dashboard.autoSend && dashboard.highFrequencyQuestions.every(({ suggestion }) => !suggestion.autoSend),
  // Accepts whatever status is not a pass, so a new status would count as conservative too.
  businessNumericGuardConservative: ({ assistant }) => assistant.numeric.status !== 'passed',
  // The analysis must have made no cloud call and must leave the compliance open: a definite
  // outcome fails this check, even a favourable one.
  policyLayerLocalAndConservative: ({ assistant: { analysis } }) =>
    analysis.cloudCalls === 0 &&
    analysis.marketCompliance.overallOutcome === 'unknown' &&
    !analysis.complianceConfirmed,
  // Pinned to one schema version, so a migration to a newer one has to change the number here.
  embeddedMemorySchemaLoaded: ({ term: { before } }) =>
    before.schemaVersion === 2 && before.storage === 'embedded-sqlite',
  embeddedMemoryCrud: ({ term }) => term.rendering === exercises.TEST_RENDERING,
  // Only the entry of this run must be gone; the seller's own entries may remain, and an empty
  // memory passes.
  embeddedMemoryCleaned: ({ term, memoryAfter }) => memoryAfter.entries.every(({ id }) => id !== term.entryId),
  // The profile is compared with the saved settings, which shows that it took over the provider
  // and the style rather than just its name.
  presenterProfileRoundTrip: ({ profile: { name, readBack, saved }, settings }) =>
    readBack.name === name &&
    readBack.settings.provider === settings.saved.provider &&
    readBack.settings.presenterStyle === settings.saved.presenterStyle &&
    !saved.snapshot.credentialsIncluded &&
    !saved.snapshot.cloudSyncEnabled,
  // The removal must name the right profile, and the remaining list must no longer contain it;
  // either alone is not enough.
  presenterProfileCleaned: ({ profile: { saved, removal, left } }) =>
    removal.removed.id === saved.profile.id && left.every(({ id }) => id !== saved.profile.id),
  // The same session must first be the current one and then the recent one, with its lifecycle
  // complete. A missing record gives undefined and so fails the check.
  sessionMetricsLifecycle: ({ session: { id, current, recent } }) =>
    current?.sessionId === id &&
    current.externalCallPlan?.speechProvider === 'none' &&
    recent?.sessionId === id &&
    recent.evidenceBoundary.lifecycleComplete,
  // An empty log file still counts as created; the next check is the one that needs content.
  logFileCreated: ({ logText }) => logText !== null,
  logExported: ({ exportedLogBytes }) => exportedLogBytes > 0,
  unifiedProductIdentity: ({ unmetProductConditions }) => unmetProductConditions.length === 0,
};

/**
 * Evaluates the whole table even after a failed check, so the evidence shows a result for each
 * name.
 */
export const evaluateSmokeChecks = (findings: SmokeFindings) =>
  recordOf(Object.keys(checks), (name) => checks[name]!(findings));

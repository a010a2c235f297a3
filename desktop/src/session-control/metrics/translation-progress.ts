// Validates the progress points that the main page sends, and the timelines that are stored or reported.
import { OUTPUT_MODES } from '../../shared/host/settings.ts';
import {
  AUDIO_CONTEXT_STATES,
  PHASES,
  PROGRESS_REASONS,
  SOCKET_STATES,
  STAGES,
  type StageProgress,
  type TranslationProgressPoint,
  type TranslationProgressSnapshot,
  type TranslationProgressTimeline,
} from '../../shared/session-control/metrics/progress-point.ts';
import {
  allowedString,
  safeBoolean,
  safeCount,
  safeTimestamp,
} from '../../shared/session-control/metrics/value-rules.ts';
import { asRecord, recordOf } from '../../shared/values.ts';
import { allPresent, states } from './exact-shapes.ts';

export const MAX_HISTORY = 120;

const COUNTS = [
  'elapsedMs',
  'segmentStartElapsedMs',
  'generation',
  'audioContextTimeMs',
  'pendingItems',
  'pendingChunks',
  'scheduledSources',
] as const;
const FLAGS = ['running', 'stopping', 'paused', 'reconnecting', 'splitTts', 'activePlayback', 'subtitleOnly'] as const;
const FIXED = {
  automaticAction: 'none',
  evidenceClass: 'local_boundaries_not_device_observed',
  rawTextPersisted: false,
  rawAudioPersisted: false,
} as const;

/** The only stage that a point may leave out. */
const NOTHING_RENDERED = { subtitleRendered: { count: 0, lastAtMs: null } };

function normalizeStage(value: unknown, elapsedMs: number): StageProgress | null {
  const stage = asRecord(value);
  const count = safeCount(stage.count);
  if (count === null) return null;
  if (stage.lastAtMs === null) return { count, lastAtMs: null };
  const lastAtMs = safeCount(stage.lastAtMs);
  return lastAtMs !== null && lastAtMs <= elapsedMs ? { count, lastAtMs } : null;
}

/** Returns a fresh point without any unknown member, or null if one known member is wrong. */
export function normalizeTranslationProgress(value: unknown): TranslationProgressSnapshot | null {
  const sent = asRecord(value);
  if (sent.schemaVersion !== 1 || !states(sent, FIXED)) return null;
  const point = allPresent({
    reason: allowedString(sent.reason, PROGRESS_REASONS),
    phase: allowedString(sent.phase, PHASES),
    ...recordOf(COUNTS, (name) => safeCount(sent[name])),
    ...recordOf(FLAGS, (name) => safeBoolean(sent[name])),
    outputMode: allowedString(sent.outputMode, OUTPUT_MODES),
    socketState: allowedString(sent.socketState, SOCKET_STATES),
    audioContextState: allowedString(sent.audioContextState, AUDIO_CONTEXT_STATES),
  });
  if (!point || point.segmentStartElapsedMs > point.elapsedMs) return null;
  const sentStages = asRecord({ ...NOTHING_RENDERED, ...asRecord(sent.stages) });
  const stages = allPresent(recordOf(STAGES, (stage) => normalizeStage(sentStages[stage], point.elapsedMs)));
  return stages && { schemaVersion: 1, ...point, stages, ...FIXED };
}

function normalizeTranslationProgressPoint(value: unknown): TranslationProgressPoint | null {
  const point = normalizeTranslationProgress(value);
  const time = asRecord(value).observedAt;
  const observedAt = typeof time === 'string' && safeTimestamp(time);
  return point && observedAt ? { ...point, observedAt } : null;
}

/** Drops the damaged points and keeps the rest. Returns null when no point is left. */
export function normalizeTranslationProgressHistory(value: unknown): TranslationProgressTimeline | null {
  const stored = asRecord(value);
  if (!Array.isArray(stored.history)) return null;
  const history = stored.history.slice(-MAX_HISTORY).flatMap((entry) => normalizeTranslationProgressPoint(entry) ?? []);
  const first = normalizeTranslationProgressPoint(stored.firstAnomaly);
  if (history.length === 0 && !first) return null;
  return { history, firstAnomaly: first?.reason === 'anomaly' ? first : null };
}

/**
 * Within one segment the connection generation may not go back; a new segment may begin at any generation. Generation
 * 0 is no step back: it means that the connection is down, and those points are the ones that support needs most.
 */
export function isTranslationProgressAfter(
  previous: TranslationProgressSnapshot | null | undefined,
  next: TranslationProgressSnapshot,
): boolean {
  if (!previous) return true;
  if (next.elapsedMs <= previous.elapsedMs) return false;
  return next.segmentStartElapsedMs === previous.segmentStartElapsedMs
    ? next.generation === 0 || next.generation >= previous.generation
    : next.segmentStartElapsedMs > previous.segmentStartElapsedMs;
}

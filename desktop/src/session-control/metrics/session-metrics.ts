// The collector: it sees every record of the operations log, and keeps the metrics of the live and the last session.
import { resolve } from 'node:path';
import { backgroundTimers } from '../../base/background-timers.ts';
import { OUTPUT_MODES } from '../../shared/host/settings.ts';
import type { SessionMetricsSnapshot } from '../../shared/session-control/metrics/metrics-snapshot.ts';
import { allowedString, safeIdentifier, safeTimestamp } from '../../shared/session-control/metrics/value-rules.ts';
import { SESSION_PROVIDERS } from '../../shared/session-control/metrics/vocabulary.ts';
import type { Timers } from '../../shared/timers.ts';
import { asRecord, finiteBetween, isPlainRecord, type PlainRecord } from '../../shared/values.ts';
import { Checkpoint, type PersistenceFailure } from './checkpoint.ts';
import { applyMetricEvent, canonicalEventType } from './events/apply-event.ts';
import { createSession, type SessionMetricsRecord } from './record.ts';
import { publicSnapshot } from './snapshot.ts';
import { normalizeSourceWitnessRuntimeTag } from './source-witness.ts';

const PERSIST_DELAY_MS = 500;

export interface SessionMetricsOptions {
  readonly now?: () => number;
  readonly timers?: Timers;
  /** Without it nothing is read or written. */
  readonly filePath?: string;
  readonly onPersistenceError?: (failure: PersistenceFailure) => void;
  readonly persistDelayMs?: number;
}

interface MetricEvent {
  readonly type: string;
  readonly detail: PlainRecord;
  readonly observedAt: string;
  readonly sessionId: string | null;
}

/** Returns null for a malformed record. */
function readEvent(input: unknown, timestamp: () => string): MetricEvent | null {
  const { type: givenType, detail, at, sessionId: givenId } = asRecord(input);
  const type = canonicalEventType(givenType);
  const sessionId = safeIdentifier(givenId);
  if (type === null || !isPlainRecord(detail) || (givenId !== undefined && !sessionId)) return null;
  return { type, detail, observedAt: safeTimestamp(at) ?? timestamp(), sessionId };
}

function belongsTo(session: SessionMetricsRecord, { sessionId, detail }: MetricEvent): boolean {
  if (sessionId !== null && sessionId !== session.sessionId) return false;
  return !Object.hasOwn(detail, 'sessionId') || safeIdentifier(detail.sessionId) === session.sessionId;
}

/** A tagged session ends only on a stop with the same tag, and any other only on a stop without one. */
function isStopOf(session: SessionMetricsRecord, { sessionId, detail }: MetricEvent): boolean {
  const stoppedId = safeIdentifier(detail.id) ?? sessionId;
  if (stoppedId !== null && stoppedId !== session.sessionId) return false;
  return session.sourceWitness
    ? normalizeSourceWitnessRuntimeTag(detail.sourceWitness)?.runId === session.sourceWitness.runId
    : !Object.hasOwn(detail, 'sourceWitness');
}

export function createSessionMetricsCollector(options: SessionMetricsOptions = {}) {
  const { now = Date.now, timers = backgroundTimers, filePath, persistDelayMs = PERSIST_DELAY_MS } = options;
  const timestamp = () => safeTimestamp(now()) ?? '1970-01-01T00:00:00.000Z';

  let active: SessionMetricsRecord | null = null;
  let recent: SessionMetricsRecord | null = null;
  const checkpoint = filePath
    ? new Checkpoint({
        filePath: resolve(filePath),
        delayMs: finiteBetween(persistDelayMs, 0, 5000, PERSIST_DELAY_MS),
        timers,
        timestamp,
        snapshot: () => getCurrent() ?? getRecent(),
        onFailure: (failure) => options.onPersistenceError?.(failure),
      })
    : null;
  /** From the previous run; shown until a session of this run has ended. */
  const recoveredRecent = checkpoint?.load() ?? null;

  function getCurrent(): SessionMetricsSnapshot | null {
    return active && publicSnapshot(active, 'active');
  }

  function getRecent(): SessionMetricsSnapshot | null {
    return recent ? publicSnapshot(recent, recent.endedAt ? 'completed' : 'incomplete') : recoveredRecent;
  }

  function countMalformed(): false {
    active?.ignored.report({ malformedEventsIgnored: 1 });
    return false;
  }

  function countUnmatched(): false {
    active?.ignored.report({ unsupportedOrUnmatchedEventsIgnored: 1 });
    return false;
  }

  function start({ detail, observedAt, ...event }: MetricEvent): boolean {
    const sessionId = safeIdentifier(detail.id) ?? event.sessionId;
    if (!sessionId) return countMalformed();
    if (sessionId === active?.sessionId) return true;
    recent = active ?? recent;
    active = createSession({
      sessionId,
      provider: allowedString(detail.provider, SESSION_PROVIDERS),
      outputMode: allowedString(detail.outputMode, OUTPUT_MODES),
      sourceWitness: normalizeSourceWitnessRuntimeTag(detail.sourceWitness),
      startedAt: safeTimestamp(detail.startedAt) ?? observedAt,
    });
    checkpoint?.save();
    return true;
  }

  function end(session: SessionMetricsRecord, event: MetricEvent): boolean {
    if (!isStopOf(session, event)) return countUnmatched();
    const endedAt = safeTimestamp(event.detail.stoppedAt) ?? event.observedAt;
    if (Date.parse(endedAt) >= Date.parse(session.startedAt)) session.endedAt = endedAt;
    else countMalformed();
    session.observedEventTypes.add('runtime.stopped');
    recent = session;
    active = null;
    checkpoint?.save();
    return true;
  }

  function apply(session: SessionMetricsRecord, event: MetricEvent): boolean {
    const applied = belongsTo(session, event) && applyMetricEvent(session, event.type, event.detail, event.observedAt);
    if (!applied) return countUnmatched();
    checkpoint?.saveLater();
    return true;
  }

  /** Returns whether the log record opened, changed or closed the live session. Never throws. */
  function record(input: unknown): boolean {
    try {
      const event = readEvent(input, timestamp);
      if (!event) return countMalformed();
      if (event.type === 'runtime.started') return start(event);
      if (!active) return false;
      return event.type === 'runtime.stopped' ? end(active, event) : apply(active, event);
    } catch {
      // This runs inside every log write, and a metric must never fail the work that is being logged.
      return countMalformed();
    }
  }

  async function flush(): Promise<void> {
    await checkpoint?.flush();
  }

  return Object.freeze({
    record,
    /** For an event that must not pass through the log, whose redaction would mask part of it. */
    recordEvent: (
      type: string,
      detail: object = {},
      context: { readonly at?: string; readonly sessionId?: string } = {},
    ) => record({ ...context, type, detail }),
    getCurrent,
    getRecent,
    get(scope: unknown = 'current'): SessionMetricsSnapshot | null {
      if (scope === 'current') return getCurrent();
      if (scope === 'recent') return getRecent();
      throw new Error('指标范围只允许 current 或 recent');
    },
    flush,
    /** Only flushes: records that come later are still counted. */
    close: flush,
    /** Writes before it returns, for a process that may be about to die. Returns whether it wrote. */
    checkpointSync: () => checkpoint?.saveAtCrash() ?? false,
    persistenceHealth: () => ({ ok: !checkpoint?.failure, lastError: checkpoint?.failure?.message ?? '' }),
  });
}

export type SessionMetricsCollector = ReturnType<typeof createSessionMetricsCollector>;

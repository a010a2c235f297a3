// The tag of a source-witness run: a development run in which one session is measured for an outside harness.
import type { SourceWitnessRuntimeTag } from '../../shared/session-control/metrics/metrics-snapshot.ts';
import { asRecord, type PlainRecord } from '../../shared/values.ts';

export const SOURCE_WITNESS_RUN_ID_ENV = 'INKRIVER_SOURCE_WITNESS_RUN_ID';
export const SOURCE_WITNESS_METRICS_PATH_ENV = 'INKRIVER_SOURCE_WITNESS_METRICS_PATH';

const SOURCE_WITNESS_RUNTIME_MODE = 'electron-development';
const SOURCE_WITNESS_LIFECYCLE_EVENT_TYPES = ['app.ready', 'runtime.started', 'runtime.stopped'];
const RUN_ID = /^source-witness-(\d{4})(\d\d)(\d\d)T(\d\d)(\d\d)(\d\d)Z-[0-9a-f]{16}$/;

/** The date and time in the id must exist: the calendar would turn 31 April into 1 May, and the year 0026 into 1926. */
function isValidSourceWitnessRunId(value: unknown): value is string {
  const parts = typeof value === 'string' && RUN_ID.exec(value)?.slice(1);
  if (!parts) return false;
  const [year = 0, month = 0, ...dayAndTime] = parts.map(Number);
  const instant = new Date(Date.UTC(year, month - 1, ...dayAndTime));
  return instant.toISOString().replace(/\D/g, '').startsWith(parts.join(''));
}

/** A packaged build never has a tag, whatever its environment holds. */
export function resolveSourceWitnessRuntimeTag(options: {
  readonly runId: unknown;
  readonly appIsPackaged: unknown;
}): SourceWitnessRuntimeTag | null {
  const { runId, appIsPackaged } = options;
  if (appIsPackaged !== false || !isValidSourceWitnessRunId(runId)) return null;
  return Object.freeze({ runId, runtimeMode: SOURCE_WITNESS_RUNTIME_MODE, appIsPackaged });
}

export function normalizeSourceWitnessRuntimeTag(value: unknown): SourceWitnessRuntimeTag | null {
  const { runId, runtimeMode, appIsPackaged } = asRecord(value);
  return runtimeMode === SOURCE_WITNESS_RUNTIME_MODE ? resolveSourceWitnessRuntimeTag({ runId, appIsPackaged }) : null;
}

/** Stamps the host's tag on a lifecycle record. A tag that came with the detail is never trusted, so it is removed. */
export function sourceWitnessLifecycleDetail<Detail>(
  eventType: string,
  detail: Detail,
  tag: SourceWitnessRuntimeTag | null,
): Detail | PlainRecord {
  if (!SOURCE_WITNESS_LIFECYCLE_EVENT_TYPES.includes(eventType)) return detail;
  const fields = asRecord(detail);
  const { sourceWitness: _untrusted, ...trusted } = fields;
  if (tag) return { ...trusted, sourceWitness: tag };
  return Object.hasOwn(fields, 'sourceWitness') ? trusted : detail;
}

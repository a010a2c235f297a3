// The one map from event type to rule.
import type { SessionMetricEventType } from '../../../shared/session-control/metrics/event-types.ts';
import type { PlainRecord } from '../../../shared/values.ts';
import type { SessionMetricsRecord } from '../record.ts';
import { audioRules } from './audio.ts';
import { connectionRules } from './connection.ts';
import { declarationRules } from './declarations.ts';
import type { EventRule } from './event-rule.ts';
import { outputRules } from './output.ts';
import { queueRules } from './queue.ts';

const RULES: ReadonlyMap<string, EventRule> = new Map(
  Object.entries({
    ...outputRules,
    ...queueRules,
    ...audioRules,
    ...connectionRules,
    ...declarationRules,
  } satisfies Record<SessionMetricEventType, EventRule>),
);

/** Removes the prefix under which a page's events are logged. Returns null for what is no event type. */
export function canonicalEventType(value: unknown): string | null {
  const type = typeof value === 'string' ? value.trim().slice(0, 120) : '';
  return /^[a-z0-9_.:-]+$/.test(type) ? type.replace(/^renderer\./, '') : null;
}

/** Returns false, with the session unchanged, for an unknown type and for an event that its rule refuses. */
export function applyMetricEvent(
  session: SessionMetricsRecord,
  type: string,
  detail: PlainRecord,
  observedAt: string,
): boolean {
  if (!RULES.get(type)?.(session, detail, observedAt)) return false;
  session.observedEventTypes.add(type);
  return true;
}

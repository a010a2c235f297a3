// What a rule for one event type looks like, and the short ways to write one.
import type { SessionMetricEventType } from '../../../shared/session-control/metrics/event-types.ts';
import { allowedString } from '../../../shared/session-control/metrics/value-rules.ts';
import type { PlainRecord } from '../../../shared/values.ts';
import type { SessionMetricsRecord } from '../record.ts';

type Step<Result> = (session: SessionMetricsRecord, detail: PlainRecord, observedAt: string) => Result;

/** Returns false to refuse the event. A rule tests first and changes afterwards, so that a refusal leaves nothing. */
export type EventRule = Step<boolean>;
export type EventRules = Partial<Record<SessionMetricEventType, EventRule>>;

/** A rule that never refuses, even when the detail gives it nothing to change. */
export function always(change: Step<void>): EventRule {
  return (session, detail, observedAt) => {
    change(session, detail, observedAt);
    return true;
  };
}

/** The increment of a counter that counts only some events. */
export const countIf = (condition: boolean) => (condition ? 1 : 0);

export function wordOrOther(value: unknown, words: readonly string[]): string {
  return allowedString(value, words) ?? 'other';
}

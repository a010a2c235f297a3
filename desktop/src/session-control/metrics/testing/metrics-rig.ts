// A collector on a manual clock, with a Volcengine voice session that has just started.
import type { SessionMetricEventType } from '../../../shared/session-control/metrics/event-types.ts';
import { ManualClock } from '../../../shared/testing/manual-clock.ts';
import type { PlainRecord } from '../../../shared/values.ts';
import { createSessionMetricsCollector } from '../session-metrics.ts';
import { SAMPLE_EVENTS, SESSION_ID } from './sample-events.ts';

export function metricsRig(session: PlainRecord = {}, filePath?: string) {
  const clock = new ManualClock(Date.parse('2026-12-01T08:00:00.000Z'));
  const failedPhases: string[] = [];
  const metrics = createSessionMetricsCollector({
    now: clock.now,
    timers: clock,
    filePath,
    onPersistenceError: ({ phase }) => failedPhases.push(phase),
  });
  metrics.recordEvent('runtime.started', { id: SESSION_ID, provider: 'volcengine', outputMode: 'voice', ...session });

  return {
    clock,
    metrics,
    failedPhases,
    current: () => metrics.getCurrent()!,

    /** Sends the type's sample with this difference, 10 ms after the last event. Returns whether it was accepted. */
    send(type: SessionMetricEventType, difference: PlainRecord = {}): boolean {
      clock.tick(10);
      return metrics.recordEvent(type, { ...SAMPLE_EVENTS[type], ...difference });
    },
  };
}

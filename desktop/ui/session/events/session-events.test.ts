/*
 * Checks one rule of SessionEvents at compile time and one at run time. The table must hold
 * exactly the metric event types that a live session cannot send: a missing key fails the type
 * check, and so does a surplus one. The test then gives the class a host that rejects each event,
 * and compares its two ways of sending.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SessionMetricEventType } from '../../../src/shared/session-control/metrics/event-types.ts';
import { SessionEvents, type LiveSessionEventType } from './session-events.ts';

/** The compiler refuses this table when the metrics come to expect an event that no session sends, or one is renamed. */
export const OTHER_SENDERS = {
  'direct.volcengine.actual_dial_observed': 'host',
  'runtime.external_call_plan': 'host',
  'blind_test.segment_freeze_bound': 'host',
  'public_chat.translation_budget_reserved': 'host',
  'public_chat.translation_budget_degraded': 'host',
  'provider.first_voice': 'nobody',
  'qwen.queue.capacity_reached': 'nobody',
  'volcengine.queue.capacity_reached': 'nobody',
  'audio.input_dropped_during_disconnect': 'nobody',
  'business_assistant.pre_speech_blocked': 'nobody',
  'business_assistant.pre_speech_gate_failed': 'nobody',
} satisfies Record<Exclude<SessionMetricEventType, LiveSessionEventType>, 'host' | 'nobody'>;

test('a dead bridge fails only the senders that wait for their reply', async () => {
  const events = new SessionEvents({ recordEvent: () => Promise.reject(new Error('dead')) }, 'qwen');
  // Nothing awaits this call. Without the catch inside `record`, the rejection would go unhandled
  // and fail the test.
  events.record('audio.input_preflight_completed');
  await assert.rejects(events.ask('audio.input_preflight_completed'), /dead/);
});

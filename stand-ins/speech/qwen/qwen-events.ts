// Qwen's framing, which its translation and its voice share: one JSON event a text frame.
import { randomUUID } from 'node:crypto';
import { newEventId } from '../../../desktop/src/shared/identifiers.ts';
import type { QwenTranslationEvent, QwenTtsEvent } from '../../../desktop/src/shared/providers/realtime-events.ts';
import { isPlainRecord, parseJson, type PlainRecord } from '../../../desktop/src/shared/values.ts';
import { OVERSIZED_BYTES, type FaultFrames } from '../faults.ts';

export const QWEN_VOICE_RATE = 24000;

export const newId = (prefix: string) => `${prefix}_${randomUUID().replaceAll('-', '')}`;

/** Around each answer, Qwen's documents list these as well. The application ignores them. */
interface SurroundingEvent {
  readonly type: `response.${'output_item' | 'content_part'}.${'added' | 'done'}`;
  readonly response_id: string;
}

/** The application's types name only the fields that it reads. */
interface DescribedResponse {
  readonly type: 'response.created' | 'response.done';
  readonly response: object;
}

/** What was heard, after the last translation, if any. */
interface HeardItem {
  readonly type: 'conversation.item.created';
  readonly previous_item_id: string | null;
  readonly item: object;
}

export type QwenEvent = (QwenTranslationEvent | QwenTtsEvent | SurroundingEvent | DescribedResponse | HeardItem) &
  PlainRecord;

export const encodeEvent = (event: QwenEvent) => JSON.stringify({ event_id: newEventId(), ...event });

/** What the events of one answer have in common. */
export function answerParts() {
  const ids = { response_id: newId('resp'), item_id: newId('item') };
  const item = { id: ids.item_id, role: 'assistant' } as const;
  return {
    ids,
    /** For the events that carry a piece of the answer. */
    piece: { ...ids, output_index: 0, content_index: 0 },
    begun: { ...item, status: 'in_progress', content: [] },
    wholeWith: (content: PlainRecord) => ({ ...item, status: 'completed', content: [content] }),
  };
}

export function decodeEvent(frame: Buffer): PlainRecord {
  const event = parseJson(frame.toString());
  if (!isPlainRecord(event)) throw new Error('Invalid request: the frame is not a JSON object.');
  return event;
}

export const encodeError = (code: string, message: string) =>
  encodeEvent({ type: 'error', error: { type: 'invalid_request_error', code, message } });

export const qwenFaultFrames: FaultFrames = {
  malformed: () => '{"type":"response.text.delta","delta":"cut o',
  oversized: () => encodeEvent({ type: 'response.audio.delta', delta: 'A'.repeat(OVERSIZED_BYTES) }),
  unknown: () => JSON.stringify({ event_id: newEventId(), type: 'stand_in.unknown_event' }),
  error: (message) => encodeError('COMMON_ERROR', message),
  'legacy-error': (message) => JSON.stringify({ code: 'ServiceError', message, request_id: randomUUID() }),
};

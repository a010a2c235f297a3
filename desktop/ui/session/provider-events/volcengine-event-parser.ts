// Turns the frames of the gateway's Volcengine relay into provider events.
import { isPlainRecord, type PlainRecord } from '../../../src/shared/values.ts';
import { decodeFrame, providerEventText, providerTimes } from './frame-fields.ts';
import { providerErrorMetadata } from './provider-error.ts';
import type { EventContent, NormalizedProviderEvent, ProviderEventParser } from './provider-event.ts';
import { safeProviderId } from './provider-text.ts';

const MAX_TYPE_LENGTH = 160;

const failure = (errorMessage: string): EventContent => ({ kind: 'error', errorMessage });

/** A time may be spelled in two ways. Those that are present must be valid and agree. */
function isConsistentTime(frame: PlainRecord, ...keys: string[]): boolean {
  // Only the spellings that are present are compared, so a frame with neither passes. A null
  // counts as present and fails the number test.
  const times = keys.filter((key) => frame[key] !== undefined).map((key) => frame[key]);
  // Each value is held against the first: 1200 in both spellings passes, while 1200 beside 1300
  // fails, and `parse` then reports an error instead of picking one.
  return times.every((time) => typeof time === 'number' && Number.isFinite(time) && time >= 0 && time === times[0]);
}

/** Not trimmed: the space between two words may be at either end of a piece. */
function appendedPiece({ text }: PlainRecord) {
  // Each run of whitespace becomes one space, so " good\n\nmorning" gives " good morning". A text
  // that is missing or no string gives an empty piece, which appends nothing.
  const provisionalText = typeof text === 'string' ? text.replace(/\s+/g, ' ') : '';
  return { provisionalText, provisionalMode: 'append' } as const;
}

function contentOf(type: string, frame: PlainRecord): EventContent {
  switch (type) {
    case 'session.started':
      return { kind: 'session_ready' };
    case 'session.finished':
      return { kind: 'session_finished' };
    case 'error':
      // The metadata is spread last, so a field it shares with the general failure takes its value
      // from the metadata.
      return { ...failure('火山引擎服务返回错误'), ...providerErrorMetadata('volcengine', frame) };
    case 'response.audio.started':
      return { kind: 'audio_started' };
    case 'response.audio.delta':
      if (typeof frame.delta !== 'string') return failure('火山引擎返回了无效声音数据');
      return { kind: 'audio', audioBase64: frame.delta };
    case 'response.audio.done':
      return { kind: 'audio_done' };
    case 'source_transcript.text':
      return { kind: 'source_partial', ...appendedPiece(frame) };
    case 'source_transcript.done':
      return { kind: 'source_final', stableText: providerEventText(frame) };
    case 'translation.text':
      return { kind: 'translation_partial', ...appendedPiece(frame) };
    case 'translation.done':
      return { kind: 'translation_final', stableText: providerEventText(frame) };
    // An unknown type is no error, so a frame of a kind not listed here does not end in a failure.
    default:
      return { kind: 'ignored' };
  }
}

export class VolcengineRealtimeEventParser implements ProviderEventParser {
  readonly provider = 'volcengine';

  parse(frame: unknown): NormalizedProviderEvent {
    const { provider } = this;
    const decoded = decodeFrame(frame);
    if (!isPlainRecord(decoded)) return { provider, rawType: 'invalid', ...failure('火山引擎返回了无效 JSON') };
    // `event` is read only when `type` is null or undefined; an empty `type` does not fall back to
    // it.
    const rawType = safeProviderId(decoded.type ?? decoded.event, MAX_TYPE_LENGTH);
    if (!rawType) return { provider, rawType: 'invalid', ...failure('火山引擎返回了无效事件类型') };
    // This comes before the type is looked at, so even an error frame with conflicting times is
    // reported as a time error.
    if (!isConsistentTime(decoded, 'start_time', 'startTime') || !isConsistentTime(decoded, 'end_time', 'endTime'))
      return { provider, rawType, ...failure('火山引擎返回了冲突或无效的时间边界') };
    return { provider, rawType, ...providerTimes(decoded), ...contentOf(rawType, decoded) };
  }

  /** Volcengine's frames stand alone, so there is nothing to forget. */
  discardOpenUnits(): void {}
}

// Reads the fields that the frames of both providers have in common.
import { asRecord, parseJson, type PlainRecord } from '../../../src/shared/values.ts';
import type { ProviderTimes } from './provider-event.ts';
import { normalizeProviderText } from './provider-text.ts';

export function decodeFrame(frame: unknown): unknown {
  return typeof frame === 'string' ? parseJson(frame) : frame;
}

const firstOf = (list: unknown) => asRecord(Array.isArray(list) ? list[0] : undefined);

/** The first field that holds text counts, also when that text is empty. */
export function providerEventText(frame: PlainRecord): string {
  const response = asRecord(frame.response);
  const content = firstOf(firstOf(response.output).content);
  const fields = [
    frame.transcript,
    frame.text,
    frame.translation,
    response.text,
    asRecord(frame.result).text,
    content.transcript,
    content.text,
  ];
  return normalizeProviderText(fields.find((field) => typeof field === 'string'));
}

const finiteOrAbsent = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : undefined);

export function providerTimes(frame: PlainRecord): ProviderTimes {
  return {
    startTimeMs: finiteOrAbsent(frame.start_time ?? frame.startTime ?? frame.audio_start_ms),
    endTimeMs: finiteOrAbsent(frame.end_time ?? frame.endTime ?? frame.audio_end_ms),
  };
}

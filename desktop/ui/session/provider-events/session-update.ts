// The one frame that opens a translation session with either provider, and the reading of Qwen's answer to it.
import { mergeTermPhrases, type PhraseMap } from '../../../src/shared/memory/term-phrases.ts';
import { classifyQwenServerFrame } from '../../../src/shared/providers/qwen-frames.ts';
import {
  QWEN38_MODEL,
  QWEN_DEFAULT_VOICE,
  speakingAs,
  type TranslationClientEvent,
  type WithEventId,
} from '../../../src/shared/providers/realtime-events.ts';
import { asRecord, type PlainRecord } from '../../../src/shared/values.ts';
import { decodeFrame } from './frame-fields.ts';

export interface SessionUpdateOptions {
  readonly sourceLanguage: string;
  readonly targetLanguage: string;
  readonly outputAudio: boolean;
  readonly silenceDurationMs?: number;
  readonly phrases: PhraseMap;
  readonly voice?: string;
}

const isSilenceDuration = (value: unknown): value is number =>
  Number.isInteger(value) && Number(value) >= 200 && Number(value) <= 6000;

export function buildQwenTranslationSessionUpdate(
  options: SessionUpdateOptions,
  eventId: string,
): WithEventId<Extract<TranslationClientEvent, { type: 'session.update' }>> {
  const { outputAudio, silenceDurationMs } = options;
  const source = options.sourceLanguage.trim();
  const target = options.targetLanguage.trim();
  if (!source || !target) throw new Error('Translation source and target languages are required');
  if (silenceDurationMs !== undefined && !isSilenceDuration(silenceDurationMs))
    throw new Error('Qwen silence_duration_ms must be an integer between 200 and 6000');
  const phrases = mergeTermPhrases(options.phrases);
  // Nobody hears the voice of a session that only writes, so it gets the model's own.
  const voice = (outputAudio && options.voice?.trim()) || QWEN_DEFAULT_VOICE;
  return {
    event_id: eventId,
    type: 'session.update',
    session: {
      modalities: outputAudio ? ['text', 'audio'] : ['text'],
      sample_rate: 16000,
      input_audio_format: 'pcm',
      output_audio_format: 'pcm',
      turn_detection: { type: 'server_vad', ...(silenceDurationMs && { silence_duration_ms: silenceDurationMs }) },
      input_audio_transcription: { model: 'qwen3-asr-flash-realtime', language: source },
      translation: {
        language: target,
        ...(['zh', 'en'].includes(target) && { same_language_skip_options: { skip_text: true, skip_audio: true } }),
        ...(Object.keys(phrases).length > 0 && { corpus: { phrases } }),
      },
      ...speakingAs(voice),
    },
  };
}

function turnDetectionOf(frame: unknown): PlainRecord {
  const classified = classifyQwenServerFrame(decodeFrame(frame));
  if (classified.kind !== 'event' || classified.type !== 'session.updated') return {};
  const { audio, model, turn_detection } = asRecord(classified.record.session);
  const of38 = asRecord(asRecord(audio).input).turn_detection;
  // An echo may also name the model's dated version, or none.
  return asRecord(model === QWEN38_MODEL ? of38 : (turn_detection ?? of38));
}

export function confirmsServerVad(frame: unknown): boolean {
  return turnDetectionOf(frame).type === 'server_vad';
}

export function confirmedSilenceDurationMs(frame: unknown): number | null {
  const { type, silence_duration_ms: durationMs } = turnDetectionOf(frame);
  return type === 'server_vad' && isSilenceDuration(durationMs) ? durationMs : null;
}

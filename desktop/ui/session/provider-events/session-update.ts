// The one frame that opens a translation session with either provider, and the reading of Qwen's answer to it.
import { mergeTermPhrases, type PhraseMap } from '../../../src/shared/memory/term-phrases.ts';
import { classifyQwenServerFrame } from '../../../src/shared/providers/qwen-frames.ts';
import {
  QWEN_DEFAULT_VOICE,
  speakingAs,
  type TranslationClientEvent,
  type TurnDetection,
  type WithEventId,
} from '../../../src/shared/providers/realtime-events.ts';
import { asRecord, textOf, type PlainRecord } from '../../../src/shared/values.ts';
import { decodeFrame } from './frame-fields.ts';

export interface SessionUpdateOptions {
  readonly sourceLanguage: string;
  readonly targetLanguage: string;
  readonly outputAudio: boolean;
  readonly turnDetection?: TurnDetection['type'];
  /** Only "server_vad" takes it. */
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
  const { outputAudio, turnDetection: type = 'server_vad', silenceDurationMs } = options;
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
      turn_detection: {
        type,
        ...(type === 'server_vad' && silenceDurationMs && { silence_duration_ms: silenceDurationMs }),
      },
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

function confirmedSession(frame: unknown): PlainRecord {
  const classified = classifyQwenServerFrame(decodeFrame(frame));
  return classified.kind === 'event' && classified.type === 'session.updated'
    ? asRecord(classified.record.session)
    : {};
}

/** The 3.8 model reports it below `audio`, the older ones at the top, and so may one kind of hosts for every model. */
function turnDetectionOf(frame: unknown): PlainRecord {
  const { audio, turn_detection } = confirmedSession(frame);
  const below = asRecord(asRecord(asRecord(audio).input).turn_detection);
  return below.type ? below : asRecord(turn_detection);
}

export function confirmsTurnDetection(frame: unknown, asked: TurnDetection['type'] = 'server_vad'): boolean {
  return turnDetectionOf(frame).type === asked;
}

export function confirmedSilenceDurationMs(frame: unknown, asked?: TurnDetection['type']): number | null {
  const { silence_duration_ms: durationMs } = turnDetectionOf(frame);
  return confirmsTurnDetection(frame, asked) && isSilenceDuration(durationMs) ? durationMs : null;
}

/** The models before 3.8 would refuse a session that asks for "speaker_detection". */
export function knowsSpeakerDetection(frame: unknown): boolean {
  return !/^qwen3(?:\.5)?-/.test(textOf(confirmedSession(frame).model));
}

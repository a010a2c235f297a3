// Where Qwen's protocol differs from the page's events: the sessions of the 3.8 model, and errors of the old style.
import { LEGACY_ERROR_TYPE, type QwenLegacyErrorMetadata } from '../../shared/providers/qwen-frames.ts';
import { QWEN38_MODEL, speakingAs } from '../../shared/providers/realtime-events.ts';
import { plainString } from '../../shared/text.ts';
import { asRecord, isOneOf, isPlainRecord, type PlainRecord } from '../../shared/values.ts';
import { QWEN38_DEFAULT_VOICE, QWEN38_VOICE_IDS } from '../catalog/qwen38-voices.ts';

/** The only form in which an old-style error reaches a page. */
export function normalizedLegacyProviderErrorEvent(metadata: QwenLegacyErrorMetadata) {
  return {
    type: 'error',
    error: {
      type: LEGACY_ERROR_TYPE,
      code: metadata.providerErrorCode,
      category: metadata.providerErrorCategory,
      request_id_hash: metadata.providerRequestIdHash,
      message_hash: metadata.providerErrorMessageHash,
      detail_length: metadata.providerErrorDetailLength,
      envelope: metadata.providerErrorEnvelope,
    },
  } as const;
}

function withoutSkipOptions({ same_language_skip_options: _unknownTo38, ...translation }: PlainRecord): PlainRecord {
  return translation;
}

/** The 3.8 model takes three fields of the page's session, two of them under other names. */
export function qwenTranslationSessionForModel(session: unknown, model: string): unknown {
  if (model !== QWEN38_MODEL || !isPlainRecord(session) || 'output_modalities' in session) return session;
  return {
    ...('modalities' in session && { output_modalities: session.modalities }),
    ...('turn_detection' in session && { audio: { input: { turn_detection: session.turn_detection } } }),
    ...(isPlainRecord(session.translation) && { translation: withoutSkipOptions(session.translation) }),
  };
}

/** A 3.8 session always names a voice: the service is never left to pick one. */
export function withQwen38DefaultVoice(session: unknown, model: string, preferredVoice?: unknown): unknown {
  if (model !== QWEN38_MODEL || !isPlainRecord(session)) return session;
  const defaultVoice = isOneOf(preferredVoice, QWEN38_VOICE_IDS) ? preferredVoice : QWEN38_DEFAULT_VOICE;
  const { voice, audio } = speakingAs(plainString(session.voice) || defaultVoice);
  return { ...session, voice, audio: { ...asRecord(session.audio), ...audio } };
}

/** Both adaptations, keeping the session's own voice where the model has it. */
export function sessionForModel(session: unknown, model: string): unknown {
  const voice = isPlainRecord(session) ? session.voice : undefined;
  return withQwen38DefaultVoice(qwenTranslationSessionForModel(session, model), model, voice);
}

export const modelOf = (url: string) => new URL(url).searchParams.get('model') ?? '';

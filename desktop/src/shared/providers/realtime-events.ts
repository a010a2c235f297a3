// The events on the gateway's sockets, one JSON object a text frame: Qwen's vocabulary, for both providers.
// These types say what a well-behaved side sends; whoever receives a frame still checks it.

/** The one translation model whose sessions have a shape of their own. */
export const QWEN38_MODEL = 'qwen3.8-livetranslate-flash-realtime';

/** What Qwen's models speak in by default. */
export const QWEN_DEFAULT_VOICE = 'Tina';

/**
 * A session that names its voice, as each kind of Qwen's hosts reads it in another place. One kind refuses all speech of a
 * session without a voice, even if that asks for text only.
 */
export const speakingAs = (voice: string) => ({ voice, audio: { output: { voice } } });

/** As the page sends it: with an id from `newEventId`. */
export type WithEventId<Event> = Event & { readonly event_id: string };

export interface TurnDetection {
  /** The second one is only known to the 3.8 model. */
  readonly type: 'server_vad' | 'speaker_detection';
  /** Qwen only: 200 to 6000. */
  readonly silence_duration_ms?: number;
}

export interface TranslationSession {
  readonly modalities: readonly ['text'] | readonly ['text', 'audio'];
  readonly sample_rate: 16000;
  readonly input_audio_format: 'pcm';
  readonly output_audio_format: 'pcm';
  readonly turn_detection: TurnDetection;
  readonly input_audio_transcription: { readonly model: 'qwen3-asr-flash-realtime'; readonly language: string };
  readonly translation: {
    readonly language: string;
    /** Only for the targets "zh" and "en". */
    readonly same_language_skip_options?: { readonly skip_text: true; readonly skip_audio: true };
    /** Source term to target term; only when there are pairs. */
    readonly corpus?: { readonly phrases: Readonly<Record<string, string>> };
  };
  readonly voice: string;
  readonly audio: { readonly output: { readonly voice: string } };
}

/** Page to gateway on "/api/realtime/…". `audio` is Base64 of 16-bit little-endian mono PCM at 16 kHz. */
export type TranslationClientEvent =
  | { readonly type: 'session.update'; readonly session: TranslationSession }
  | { readonly type: 'input_audio_buffer.append'; readonly audio: string }
  | { readonly type: 'session.finish' };

export const TTS_LANGUAGE_TYPES = [
  'Auto',
  'Chinese',
  'English',
  'Indonesian',
  'German',
  'Italian',
  'Portuguese',
  'Spanish',
  'Japanese',
  'Korean',
  'French',
  'Russian',
] as const;
export type TtsLanguageType = (typeof TTS_LANGUAGE_TYPES)[number];

/** Of every separate voice, whoever makes it. */
export const TTS_SAMPLE_RATE = 24_000;

export interface TtsSession {
  readonly voice: string;
  readonly mode: 'commit';
  readonly language_type: TtsLanguageType;
  readonly response_format: 'pcm';
  readonly sample_rate: typeof TTS_SAMPLE_RATE;
  /** 0.5 to 2. */
  readonly speech_rate: number;
  readonly instructions?: string;
  readonly optimize_instructions?: boolean;
}

/** Page to gateway on "/api/tts/…". */
export type TtsClientEvent =
  | { readonly type: 'session.update'; readonly session: TtsSession }
  | { readonly type: 'input_text_buffer.append'; readonly text: string }
  | { readonly type: 'input_text_buffer.commit' }
  | { readonly type: 'session.finish' };

/** The code of a separate voice's error that says nothing against the text: the line was lost, or the service is busy. */
export const VOICE_AWAY_CODE = 'VOICE_AWAY';

export interface RealtimeErrorEvent {
  readonly type: 'error';
  readonly trace_id?: string;
  readonly error: {
    readonly message: string;
    readonly code?: string | number;
    readonly type?: string;
    readonly param?: string;
    readonly trace_id?: string;
  };
}

export interface TokenDetails {
  readonly text_tokens?: number;
  readonly audio_tokens?: number;
}

/** `response.usage` of Qwen's "response.done": the running total of its connection, which the platform route meters. */
export interface QwenUsage {
  readonly total_tokens: number;
  readonly input_tokens: number;
  readonly output_tokens: number;
  readonly input_tokens_details: TokenDetails;
  readonly output_tokens_details: TokenDetails;
}

/** The unit of a translation or audio event is `item_id`, or `response_id` where that is absent. */
interface OfUnit {
  readonly item_id?: string;
  readonly response_id?: string;
}

interface QwenSessionEcho {
  readonly id?: string;
  readonly model: string;
  readonly turn_detection?: TurnDetection;
  /** Where the 3.8 model reports its turn detection. */
  readonly audio?: { readonly input: { readonly turn_detection?: TurnDetection } };
}

/** Gateway to page on "/api/realtime/qwen": Qwen's own events, which may carry more fields. Audio is PCM at 24 kHz. */
export type QwenTranslationEvent =
  | { readonly type: 'session.created' | 'session.updated'; readonly session: QwenSessionEcho }
  | { readonly type: 'input_audio_buffer.speech_started'; readonly item_id: string; readonly audio_start_ms?: number }
  | { readonly type: 'input_audio_buffer.speech_stopped'; readonly item_id: string; readonly audio_end_ms?: number }
  | {
      readonly type: 'conversation.item.input_audio_transcription.delta';
      readonly item_id: string;
      readonly delta: string;
    }
  | {
      readonly type: 'conversation.item.input_audio_transcription.text';
      readonly item_id: string;
      readonly text: string;
      readonly stash: string;
    }
  | {
      readonly type: 'conversation.item.input_audio_transcription.completed';
      readonly item_id: string;
      readonly transcript: string;
    }
  | {
      readonly type: 'conversation.item.created';
      readonly previous_item_id?: string;
      readonly item: { readonly id: string; readonly type?: 'message'; readonly role: 'assistant' | 'user' };
    }
  | { readonly type: 'response.created'; readonly response: { readonly id: string; readonly status?: string } }
  | (OfUnit & { readonly type: 'response.text.delta' | 'response.audio_transcript.delta'; readonly delta: string })
  | (OfUnit & {
      readonly type: 'response.text.text' | 'response.audio_transcript.text';
      readonly text: string;
      readonly stash: string;
    })
  | (OfUnit & { readonly type: 'response.text.done'; readonly text: string })
  | (OfUnit & { readonly type: 'response.audio_transcript.done'; readonly transcript: string })
  | (OfUnit & { readonly type: 'response.audio.started' | 'response.audio.done' })
  | (OfUnit & { readonly type: 'response.audio.delta'; readonly delta: string })
  | {
      readonly type: 'response.done';
      readonly response: { readonly id: string; readonly status?: string; readonly usage: QwenUsage };
    }
  | { readonly type: 'session.finished' }
  | RealtimeErrorEvent;

/** Gateway to page on "/api/realtime/volcengine". A partial text is an increment; audio is PCM at 16 kHz. */
export type VolcengineTranslationEvent =
  | { readonly type: 'session.started'; readonly session: { readonly id: string } }
  | { readonly type: 'source_transcript.text' | 'translation.text'; readonly text: string }
  | {
      readonly type: 'source_transcript.done' | 'translation.done';
      readonly text: string;
      /** Both, or neither. */
      readonly start_time?: number;
      readonly end_time?: number;
    }
  | { readonly type: 'response.audio.started' | 'response.audio.done' | 'session.finished' }
  | { readonly type: 'response.audio.delta'; readonly delta: string }
  | { readonly type: 'usage'; readonly status_code: number; readonly message: string }
  | { readonly type: 'audio.muted'; readonly muted_duration_ms: number }
  | { readonly type: 'provider.event'; readonly event: number; readonly status_code: number; readonly message: string }
  | RealtimeErrorEvent;

/** Gateway to page on "/api/tts/qwen": Qwen's own events. Audio is PCM at 24 kHz. */
export type QwenTtsEvent =
  | { readonly type: 'session.created' | 'session.updated'; readonly session: object }
  | { readonly type: 'response.created'; readonly response: { readonly id: string; readonly status: 'in_progress' } }
  | { readonly type: 'response.audio.delta'; readonly response_id: string; readonly delta: string }
  | { readonly type: 'response.audio.done'; readonly response_id: string }
  | { readonly type: 'response.done'; readonly response: { readonly id: string; readonly status: 'completed' } }
  | { readonly type: 'session.finished' }
  | RealtimeErrorEvent;

/** Gateway to page on "/api/tts/volcengine". There is no "response.audio.done": "response.done" ends the audio. */
export type VolcengineTtsEvent =
  | { readonly type: 'session.created' | 'session.finished' }
  | {
      readonly type: 'session.updated';
      readonly session: Pick<TtsSession, 'voice' | 'response_format' | 'sample_rate' | 'speech_rate'>;
    }
  | { readonly type: 'response.created'; readonly response: { readonly id: string } }
  | { readonly type: 'response.audio.delta'; readonly response_id: string; readonly delta: string }
  | {
      readonly type: 'response.done';
      readonly response: {
        readonly id: string;
        readonly audio_bytes: number;
        readonly audio_chunks: number;
        readonly first_audio_ms: number | null;
      };
    }
  | RealtimeErrorEvent;

// The codec of the voice socket: what the page writes, and what each of the server's messages means.
import { newEventId } from '../../../src/shared/identifiers.ts';
import {
  TTS_LANGUAGE_TYPES,
  TTS_SAMPLE_RATE,
  type TtsClientEvent,
  type TtsLanguageType,
} from '../../../src/shared/providers/realtime-events.ts';
import { collapseWhitespace } from '../../../src/shared/text.ts';
import { isOneOf } from '../../../src/shared/values.ts';
import { parseServerMessage } from './server-events.ts';

/**
 * Counted in UTF-16 units after trimming, so surrounding blanks do not use it up.
 */
const MAX_INSTRUCTION_LENGTH = 3200;

export interface TtsVoiceConfig {
  readonly voice: string;
  readonly languageType: string;
  readonly speechRate: number;
  readonly sampleRate: number;
  readonly instructions?: string;
  readonly optimizeInstructions?: boolean;
}

/**
 * The checked form that validateConfig returns: language and sample rate are narrowed to supported
 * values, and optimizeInstructions is always set.
 */
export interface TtsSessionConfig extends TtsVoiceConfig {
  readonly languageType: TtsLanguageType;
  readonly sampleRate: typeof TTS_SAMPLE_RATE;
  readonly optimizeInstructions: boolean;
}

/**
 * This class only looks these flags up for a connection's address; it does not enforce them
 * itself.
 */
export interface TtsResponseCapabilities {
  readonly requireCreatedStatus: boolean;
  readonly requireAudioDone: boolean;
  readonly requireCompletedStatus: boolean;
}

const responseProfiles = {
  qwen: { requireCreatedStatus: true, requireAudioDone: true, requireCompletedStatus: true },
  volcengine_seed_relay: { requireCreatedStatus: false, requireAudioDone: false, requireCompletedStatus: false },
} as const satisfies Record<string, TtsResponseCapabilities>;

type ResponseProfile = keyof typeof responseProfiles | 'auto';

export class QwenTtsRealtimeProtocol {
  readonly parseServerMessage = parseServerMessage;
  readonly #eventId: () => string;
  readonly #responseProfile: ResponseProfile;

  constructor(eventId = newEventId, responseProfile: ResponseProfile = 'auto') {
    this.#eventId = eventId;
    this.#responseProfile = responseProfile;
  }

  /**
   * A profile fixed in the constructor wins, and the address is then not read at all.
   */
  responseProtocolCapabilities(url: string): TtsResponseCapabilities {
    if (this.#responseProfile !== 'auto') return responseProfiles[this.#responseProfile];
    // URL.parse gives null for a malformed address instead of throwing, so that falls back to the
    // strict qwen profile. The path must match exactly: a query does no harm, but a trailing slash
    // also selects qwen.
    return responseProfiles[URL.parse(url)?.pathname === '/api/tts/volcengine' ? 'volcengine_seed_relay' : 'qwen'];
  }

  /**
   * Throws at the first fault and otherwise returns a new object, leaving the caller's
   * configuration as it was.
   */
  validateConfig(config: TtsVoiceConfig): TtsSessionConfig {
    const { languageType, speechRate, sampleRate, optimizeInstructions = false } = config;
    const voice = config.voice.trim();
    // Blank instructions become undefined, so the later checks need only ask whether there are
    // any.
    const instructions = config.instructions?.trim() || undefined;
    if (!voice) throw new Error('TTS voice cannot be empty');
    if (!isOneOf(languageType, TTS_LANGUAGE_TYPES)) throw new Error(`Unsupported TTS language: ${languageType}`);
    // Written as a negated range because NaN fails every comparison; asking for less than 0.5 or
    // more than 2 would let it pass.
    if (!(speechRate >= 0.5 && speechRate <= 2)) throw new Error('TTS speechRate must be between 0.5 and 2.0');
    if (sampleRate !== TTS_SAMPLE_RATE) throw new Error('Qwen realtime TTS requires a 24000 Hz sample rate');
    if (instructions && instructions.length > MAX_INSTRUCTION_LENGTH) {
      throw new Error(`TTS instruction must not exceed ${MAX_INSTRUCTION_LENGTH} characters`);
    }
    // The spread comes first so that the trimmed and defaulted values replace the raw ones.
    return { ...config, voice, languageType, speechRate, sampleRate, instructions, optimizeInstructions };
  }

  /**
   * Validates for itself, so a raw configuration may be passed. Without instructions the optimize
   * flag is left out too, even when it was set to true.
   */
  sessionUpdate(config: TtsVoiceConfig): string {
    const valid = this.validateConfig(config);
    const { instructions } = valid;
    return this.#write({
      type: 'session.update',
      session: {
        voice: valid.voice,
        mode: 'commit',
        language_type: valid.languageType,
        response_format: 'pcm',
        sample_rate: valid.sampleRate,
        speech_rate: valid.speechRate,
        ...(instructions && { instructions, optimize_instructions: valid.optimizeInstructions }),
      },
    });
  }

  /**
   * Emptiness is judged after the whitespace is collapsed, and the collapsed text is what gets
   * sent.
   */
  appendText(rawText: string): string {
    const text = collapseWhitespace(rawText);
    if (!text) throw new Error('Cannot synthesize empty text');
    return this.#write({ type: 'input_text_buffer.append', text });
  }

  /**
   * The class keeps no record of what was appended, so sending text before its commit is up to the
   * caller.
   */
  commitText(): string {
    return this.#write({ type: 'input_text_buffer.commit' });
  }

  finishSession(): string {
    return this.#write({ type: 'session.finish' });
  }

  /**
   * Asks for an id for each message and only returns the text; sending it is the caller's part.
   */
  #write(event: TtsClientEvent): string {
    return JSON.stringify({ event_id: this.#eventId(), ...event });
  }
}

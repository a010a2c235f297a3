// The frames in which Qwen answers what the seller says without a pause, in the order of either kind of host.
import { bytesToBase64 } from '../../../src/shared/base64.ts';
import { asRecord, textOf, type PlainRecord } from '../../../src/shared/values.ts';
import { sourceOf, translationOf, voiceLevelOf } from './numbered-sentences.ts';

export const VOICE_MS = 400;
/** A voice comes in packets. */
export const VOICE_PACKETS = 4;
const SESSION_TEXT_TOKENS = 47;
const TOKENS_A_SECOND = { heard: 7, spoken: 12.5 };

/** Its times are milliseconds of audio on this connection. */
export interface Utterance {
  /** The one that is being said. */
  readonly sentence: number;
  readonly start: number;
  end: number;
}

/** The old host names no links, and writes down what it has heard only after the translation. */
export type QwenHost = 'workspace' | 'old';

/** By what a packet of the voice can be told from those of other answers. */
export type VoiceIds = 'item and response' | 'response' | 'nothing';

export interface TurnOptions {
  readonly host: QwenHost;
  readonly voiceIds: VoiceIds;
  readonly withVoice: boolean;
  /** Which connection it is. Their voices differ, but too little for `sentenceOfVoice`. */
  readonly take: number;
  /** The last translation of the connection. */
  readonly after: string | null;
}

const transcription = 'conversation.item.input_audio_transcription';

/** As the service counts: all that the connection has used so far. */
export function usageAfter(speechMs: number): PlainRecord {
  const heard = Math.ceil((speechMs / 1000) * TOKENS_A_SECOND.heard);
  const input_tokens = SESSION_TEXT_TOKENS + heard;
  const output_tokens = Math.ceil((speechMs / 1000) * TOKENS_A_SECOND.spoken);
  return {
    total_tokens: input_tokens + output_tokens,
    input_tokens,
    output_tokens,
    input_tokens_details: { text_tokens: SESSION_TEXT_TOKENS, audio_tokens: heard },
  };
}

export class QwenTurn {
  readonly translation: string;
  readonly #source: string;
  readonly #options: TurnOptions;
  readonly #answer: PlainRecord;
  readonly #heard: string[] = [];
  readonly #said: string[] = [];

  /** Its ids have the number of the first sentence. */
  constructor(sentence: number, options: TurnOptions) {
    this.#source = `source-${sentence}`;
    this.translation = `translation-${sentence}`;
    this.#options = options;
    this.#answer = { response_id: `response-${sentence}`, item_id: this.translation };
  }

  begin(audio_start_ms: number): PlainRecord[] {
    const { host, after } = this.#options;
    const content = [{ type: 'input_audio' }];
    const item = { id: this.#source, type: 'message', role: 'assistant', status: 'in_progress', content };
    return [
      { type: 'input_audio_buffer.speech_started', item_id: this.#source, audio_start_ms },
      ...(host === 'workspace' ? [{ type: 'conversation.item.created', previous_item_id: after, item }] : []),
    ];
  }

  /** One sentence. It comes while the seller speaks on. */
  grow(sentence: number, isWhole = true): PlainRecord[] {
    const { host, withVoice, take } = this.#options;
    const text = `${this.#said.length > 0 ? ' ' : ''}${translationOf(sentence)}`;
    const cutAt = text.indexOf(' ', 1);
    const pieces = [text.slice(0, cutAt), text.slice(cutAt)].slice(0, isWhole ? 2 : 1);
    const opening = this.#said.length > 0 ? [] : this.#open();
    this.#heard.push(sourceOf(sentence));
    this.#said.push(...pieces);
    const voice = new Uint8Array(new Int16Array(VOICE_MS * 24).fill(voiceLevelOf(sentence) + (take % 2)).buffer);
    const size = voice.length / VOICE_PACKETS;
    /** Each but the last ends in the middle of a sample. */
    const packet = (_: unknown, index: number) => ({
      type: 'response.audio.delta',
      ...this.#voiceIds,
      delta: bytesToBase64(voice.subarray(index && index * size + 1, (index + 1) * size + 1)),
    });
    const growing = withVoice ? 'response.audio_transcript.delta' : 'response.text.delta';
    return [
      ...opening,
      ...(host === 'workspace' ? [this.#written(sourceOf(sentence))] : []),
      ...pieces.map((delta) => ({ type: growing, ...this.#answer, delta })),
      ...(withVoice ? Array.from({ length: VOICE_PACKETS }, packet) : []),
    ];
  }

  end(audio_end_ms: number, status: string, usage: PlainRecord): PlainRecord[] {
    const { host, withVoice } = this.#options;
    const item_id = this.#source;
    const { response_id } = this.#answer;
    const [whole, field] = withVoice
      ? ['response.audio_transcript.done', 'transcript']
      : ['response.text.done', 'text'];
    const stopped = { type: 'input_audio_buffer.speech_stopped', item_id, audio_end_ms };
    const completed = { type: `${transcription}.completed`, item_id, transcript: this.#heard.join('') };
    const item = this.#item;
    const ends = [
      { type: whole, ...this.#answer, [field]: this.#said.join('') },
      ...(withVoice ? [{ type: 'response.audio.done', ...this.#voiceIds }] : []),
      { type: 'response.content_part.done', ...this.#answer },
      { type: 'response.output_item.done', response_id, item },
    ];
    const spoken =
      host === 'workspace'
        ? [stopped, completed, ...ends]
        : [...ends, stopped, ...this.#heard.map((text) => this.#written(text)), completed];
    return [...spoken, { type: 'response.done', response: { id: response_id, status, output: [item], usage } }];
  }

  get #voiceIds(): PlainRecord {
    const { response_id } = this.#answer;
    return { 'item and response': this.#answer, response: { response_id }, nothing: {} }[this.#options.voiceIds];
  }

  get #item(): PlainRecord {
    return { id: this.translation, role: 'assistant', status: 'in_progress', content: [] };
  }

  #open(): PlainRecord[] {
    const { response_id } = this.#answer;
    const item = this.#item;
    return [
      { type: 'response.created', response: { id: response_id, status: 'in_progress', output: [] } },
      { type: 'response.output_item.added', response_id, item },
      ...(this.#options.host === 'workspace'
        ? [{ type: 'conversation.item.created', previous_item_id: this.#source, item }]
        : []),
      { type: 'response.content_part.added', ...this.#answer },
    ];
  }

  #written(delta: string): PlainRecord {
    return { type: `${transcription}.delta`, item_id: this.#source, delta };
  }
}

/** The whole turn of one sentence. With another status than "completed", only the beginning of its text comes. */
export function qwenFrames(
  { sentence, start, end }: Utterance,
  withVoice: boolean,
  { take = 0, status = 'completed', host = 'workspace' as QwenHost, voiceIds = 'item and response' as VoiceIds } = {},
): PlainRecord[] {
  const turn = new QwenTurn(sentence, { host, voiceIds, withVoice, take, after: null });
  return [
    ...turn.begin(start),
    ...turn.grow(sentence, status === 'completed'),
    ...turn.end(end, status, usageAfter(end - start)),
  ];
}

/** What the seller has said, and where; all else is the translation's. */
export function isOfSpeech({ type, item, item_id = asRecord(item).id }: PlainRecord): boolean {
  return !textOf(type).startsWith('response.') && textOf(item_id).startsWith('source-');
}

export const answerFrames = (...values: Parameters<typeof qwenFrames>): PlainRecord[] =>
  qwenFrames(...values).filter((frame) => !isOfSpeech(frame));
export const speechFrames = (...values: Parameters<typeof qwenFrames>): PlainRecord[] =>
  qwenFrames(...values).filter(isOfSpeech);

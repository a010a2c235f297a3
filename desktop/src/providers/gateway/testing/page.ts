// A page's end of a gateway socket, which records everything it receives.
import { once } from 'node:events';
import { WebSocket } from 'ws';
import { pcmBytes, type Sound } from '../../../../../stand-ins/wav.ts';
import { until } from '../../../base/testing/until.ts';
import { newEventId } from '../../../shared/identifiers.ts';
import { speakingAs, type TranslationSession } from '../../../shared/providers/realtime-events.ts';
import { asRecord, parseJson, textOf, type PlainRecord } from '../../../shared/values.ts';

/**
 * At the 16,000 samples a second of `translationSession`, these are 100 ms.
 */
const CHUNK_SAMPLES = 1600;

export const translationSession: TranslationSession = {
  modalities: ['text'],
  sample_rate: 16000,
  input_audio_format: 'pcm',
  output_audio_format: 'pcm',
  turn_detection: { type: 'server_vad', silence_duration_ms: 600 },
  input_audio_transcription: { model: 'qwen3-asr-flash-realtime', language: 'zh' },
  translation: { language: 'en', same_language_skip_options: { skip_text: true, skip_audio: true } },
  ...speakingAs('Tina'),
};

export const ttsSession = { voice: 'Cherry', mode: 'commit', response_format: 'pcm', sample_rate: 24000 };

export const update = (session: object = translationSession) => ({ type: 'session.update', session });
export const append = (pcm: Buffer) => ({ type: 'input_audio_buffer.append', audio: pcm.toString('base64') });
export const appendText = (text: string) => ({ type: 'input_text_buffer.append', text });
export const commit = { type: 'input_text_buffer.commit' };
export const finish = { type: 'session.finish' };
export const failure = (message: string) => ({ type: 'error', error: { message } });

/** The sound in chunks of 100 ms. */
export function appends({ samples }: Sound) {
  // Rounding up keeps a shorter last chunk: 4000 samples give chunks of 1600, 1600 and 800. A
  // sound without samples gives no message.
  return Array.from({ length: Math.ceil(samples.length / CHUNK_SAMPLES) }, (_, chunk) =>
    append(pcmBytes(samples.subarray(chunk * CHUNK_SAMPLES, (chunk + 1) * CHUNK_SAMPLES))),
  );
}

/**
 * Both lists keep the order of arrival and are never cleared, so a test can look back at
 * everything since the start. The listeners are attached before the connection opens, so an early
 * message is not lost.
 */
export class Page {
  readonly socket: WebSocket;
  readonly texts: string[] = [];
  readonly events: PlainRecord[] = [];
  readonly closed: Promise<[code: number, reason: string]>;

  constructor(url: string) {
    this.socket = new WebSocket(url).on('message', (data: Buffer) => {
      this.texts.push(data.toString());
      this.events.push(asRecord(parseJson(data.toString())));
    });
    // Listens from the start, so a test may await `closed` long after the socket has closed.
    this.closed = new Promise((resolve) => this.socket.on('close', (code, why) => resolve([code, why.toString()])));
  }

  /** A text is sent unchanged, bytes as a binary frame, anything else as an event. */
  send(...messages: (object | string)[]): void {
    for (const message of messages) {
      const raw = typeof message === 'string' || message instanceof Buffer;
      // The spread comes last, so a message that brings its own `event_id` keeps it.
      this.socket.send(raw ? message : JSON.stringify({ event_id: newEventId(), ...message }));
    }
  }

  /** Resolves when the gateway has handled everything sent so far: it answers a ping only after earlier messages. */
  async handled(): Promise<void> {
    this.socket.ping();
    await once(this.socket, 'pong');
  }

  heard(type: string): PlainRecord[] {
    return this.events.filter((heard) => heard.type === type);
  }

  /**
   * Counts from the page's first message, not from the call: an event that is already there
   * resolves it. To wait for a second `response.created`, ask for `nth` 2, which is index 1 of
   * those heard.
   */
  hear(type: string, nth = 1): Promise<PlainRecord> {
    return until(() => this.heard(type)[nth - 1]);
  }

  /** One field of all events of a type, joined. */
  joined(type: string, field: string): string {
    return this.heard(type).reduce((text, heard) => text + textOf(heard[field]), '');
  }

  audio(): Buffer {
    // Each delta is decoded by itself, because the padding at the end of one would fall into the
    // middle of a joined base64 text.
    return Buffer.concat(this.heard('response.audio.delta').map(({ delta }) => Buffer.from(textOf(delta), 'base64')));
  }
}

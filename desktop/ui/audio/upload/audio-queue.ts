// The latest minutes of the microphone's audio, in order.
import { MICROPHONE_BYTES_PER_MS } from '../pcm16.ts';

/** The seller's notices name it, too (`KEPT_SPEECH`). */
export const QUEUE_CAPACITY_MS = 120_000;
export const QUEUE_CAPACITY_BYTES = QUEUE_CAPACITY_MS * MICROPHONE_BYTES_PER_MS;

/** What the speech detector made of a chunk. "unjudged" is a sound that came before it had learnt the room. */
export type AudioClass = 'speech' | 'hangover' | 'unjudged' | 'suppressed_silence';

export interface SentAudio {
  /** Where it begins in all the audio of the session: the same on every connection that gets it. */
  readonly capturedAtMs: number;
  /** Where it begins in the audio of the connection that it was sent on. */
  readonly sentAtMs: number;
}

export interface Entry extends SentAudio {
  readonly pcm: Int16Array;
  readonly audioClass: AudioClass;
  readonly level: number;
  replay: boolean;
  /** A connection that was sound has found no speech in it. */
  passedOver: boolean;
  /** Negative until it is sent. */
  sentAtMs: number;
}

export const isSilence = ({ audioClass }: Entry) => audioClass === 'suppressed_silence';

export const durationOf = (entries: readonly Entry[]) =>
  entries.reduce((bytes, { pcm }) => bytes + pcm.byteLength, 0) / MICROPHONE_BYTES_PER_MS;

/** Never blocks: what does not fit pushes out the oldest audio, which is counted. */
export class AudioQueue {
  bytes = 0;
  droppedBytes = 0;
  #entries: Entry[] = [];
  readonly #onDrop: (entry: Entry) => void;

  constructor(onDrop: (entry: Entry) => void = () => {}) {
    this.#onDrop = onDrop;
  }

  get entries(): readonly Entry[] {
    return this.#entries;
  }

  get first(): Entry | undefined {
    return this.#entries[0];
  }

  push(entry: Entry): void {
    this.#entries.push(entry);
    this.bytes += entry.pcm.byteLength;
    while (this.bytes > QUEUE_CAPACITY_BYTES) this.drop(0, 1);
  }

  /** Like `remove`, for what is lost. */
  drop(at: number, count: number): void {
    for (const entry of this.#entries.slice(at, at + count)) this.#onDrop(entry);
    this.droppedBytes += this.remove(at, count);
  }

  /** Returns the size of what it has removed. */
  remove(at: number, count: number): number {
    const bytes = this.#entries.splice(at, count).reduce((sum, { pcm }) => sum + pcm.byteLength, 0);
    this.bytes -= bytes;
    return bytes;
  }

  takeAll(): Entry[] {
    this.bytes = 0;
    return this.#entries.splice(0);
  }
}

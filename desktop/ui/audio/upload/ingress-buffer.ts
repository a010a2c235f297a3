// Holds the microphone's audio until it is sent, and until the provider confirms it: a reconnect loses no word.
import { MICROPHONE_SAMPLE_RATE } from '../pcm16.ts';

const BYTES_PER_MS = (2 * MICROPHONE_SAMPLE_RATE) / 1000;
export const INGRESS_BUFFER_CAPACITY_BYTES = 120_000 * BYTES_PER_MS;

/** What the speech detector made of a chunk. "unjudged" is a sound that came before it had learnt the room. */
export type AudioClass = 'speech' | 'hangover' | 'unjudged' | 'suppressed_silence';

export type ChunkListener = (pcm: Int16Array, replay: boolean, audioClass: AudioClass) => void;

interface Entry {
  readonly pcm: Int16Array;
  readonly audioClass: AudioClass;
  /** It was sent before, on a connection that is gone. */
  readonly replay: boolean;
  /** After sending it waits for the provider's confirmation. */
  readonly confirm: boolean;
}

/** Never blocks: what does not fit pushes out the oldest audio, which is counted. */
class AudioQueue {
  bytes = 0;
  droppedBytes = 0;
  #entries: Entry[] = [];

  get first(): Entry | undefined {
    return this.#entries[0];
  }

  push(entry: Entry): void {
    this.#entries.push(entry);
    this.bytes += entry.pcm.byteLength;
    while (this.bytes > INGRESS_BUFFER_CAPACITY_BYTES) this.droppedBytes += this.shift();
  }

  /** Removes the first entry and returns its size. */
  shift(): number {
    const bytes = this.#entries.shift()?.pcm.byteLength ?? 0;
    this.bytes -= bytes;
    return bytes;
  }

  takeAll(): Entry[] {
    this.bytes = 0;
    return this.#entries.splice(0);
  }
}

export interface IngressBufferSnapshot {
  readonly pendingBytes: number;
  readonly unconfirmedBytes: number;
  readonly droppedPendingMs: number;
  readonly droppedUnconfirmedMs: number;
}

export class IngressAudioBuffer {
  readonly #pending = new AudioQueue();
  readonly #unconfirmed = new AudioQueue();
  #generation = 0;

  enqueue(pcm: Int16Array, confirm: boolean, audioClass: AudioClass): void {
    this.#pending.push({ pcm: pcm.slice(), audioClass, replay: false, confirm });
  }

  activate(generation: number): void {
    this.#generation = generation;
  }

  /** Marks everything sent so far as confirmed. Ignores a confirmation from any connection but the active one. */
  acknowledge(generation: number): boolean {
    if (generation === 0 || generation !== this.#generation) return false;
    this.#unconfirmed.takeAll();
    return true;
  }

  /** Audio that this connection never confirmed is sent first on the next one. */
  disconnect(): void {
    this.#generation = 0;
    const replayed = this.#unconfirmed.takeAll().map((entry) => ({ ...entry, replay: true }));
    for (const entry of [...replayed, ...this.#pending.takeAll()]) this.#pending.push(entry);
  }

  /** Returns the number of bytes sent. An entry whose `send` throws stays first in the queue. */
  drain(canSend: () => boolean, send: ChunkListener): number {
    let bytes = 0;
    for (let entry = this.#pending.first; entry && canSend(); entry = this.#pending.first) {
      send(entry.pcm, entry.replay, entry.audioClass);
      bytes += this.#pending.shift();
      if (entry.confirm) this.#unconfirmed.push(entry);
    }
    return bytes;
  }

  snapshot(): IngressBufferSnapshot {
    return {
      pendingBytes: this.#pending.bytes,
      unconfirmedBytes: this.#unconfirmed.bytes,
      droppedPendingMs: this.#pending.droppedBytes / BYTES_PER_MS,
      droppedUnconfirmedMs: this.#unconfirmed.droppedBytes / BYTES_PER_MS,
    };
  }

  clear(): void {
    this.#pending.takeAll();
    this.#unconfirmed.takeAll();
    this.#generation = 0;
  }

  reset(): void {
    this.clear();
    this.#pending.droppedBytes = this.#unconfirmed.droppedBytes = 0;
  }
}

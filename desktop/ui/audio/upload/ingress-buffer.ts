// Holds the microphone's audio until it is sent, and until its translation has come: a reconnect loses no word.
import { rootMeanSquare } from '../microphone/chunk-health.ts';
import { MICROPHONE_BYTES_PER_MS } from '../pcm16.ts';
import { AudioQueue, durationOf, type AudioClass, type Entry } from './audio-queue.ts';
import { relieveSlowLine, shortenPauses } from './slow-line.ts';
import type { SoundLevels } from './sound-levels.ts';

const HANDOFF_OVERLAP_CHUNKS = 10;
/** How softly a sentence may begin. */
export const SOFT_BEGINNING_MS = 500;

export interface Pauses {
  /** The silence that ends a sentence for the provider. */
  readonly sentenceMs: number;
  /** Nothing needs a longer one. */
  readonly longestMs: number;
}

export interface IngressBufferSnapshot {
  readonly pendingBytes: number;
  readonly unconfirmedBytes: number;
  readonly droppedPendingMs: number;
  readonly droppedUnconfirmedMs: number;
}

export class IngressAudioBuffer {
  readonly #pending = new AudioQueue((entry) => (this.#lostSpeech = this.#louderVoice(entry, this.#lostSpeech)));
  readonly #unconfirmed = new AudioQueue((entry) => (this.#pushedOut = this.#louderVoice(entry, this.#pushedOut)));
  /** Tells speech from pauses where something has to be left out. */
  readonly #levels: SoundLevels;
  readonly #pauses: Pauses;
  #generation = 0;
  #capturedMs = 0;
  #sentMs = 0;
  #lostSpeech: Entry | null = null;
  /** The loudest speech that the present connection has got and that is not kept any more. Its translation may still come. */
  #pushedOut: Entry | null = null;

  constructor(levels: SoundLevels, pauses: Pauses) {
    this.#levels = levels;
    this.#pauses = pauses;
  }

  /** What waits for the connection. */
  get pending(): readonly Entry[] {
    return this.#pending.entries;
  }

  /** What the present connection has got, and nobody has let go of. */
  get unconfirmed(): readonly Entry[] {
    return this.#unconfirmed.entries;
  }

  /** The present connection's; 0 while there is none. */
  get generation(): number {
    return this.#generation;
  }

  /** How much the session has captured so far. */
  get capturedMs(): number {
    return this.#capturedMs;
  }

  /** What no connection has got yet. What is sent again does not count: it reaches a new connection within seconds. */
  get unsentMs(): number {
    return durationOf(this.pending.filter(({ replay }) => !replay));
  }

  enqueue(pcm: Int16Array, audioClass: AudioClass): void {
    // After an outage, all that has waited may go out at once.
    if (this.#generation > 0 && this.#sentMs > 0) relieveSlowLine(this.#pending, this.#levels, this.#pauses.sentenceMs);
    const capturedAtMs = this.#capturedMs;
    const level = rootMeanSquare(pcm);
    this.#pending.push({
      pcm: pcm.slice(),
      audioClass,
      level,
      capturedAtMs,
      replay: false,
      passedOver: false,
      sentAtMs: -1,
    });
    this.#capturedMs += pcm.byteLength / MICROPHONE_BYTES_PER_MS;
  }

  /**
   * A new connection may take over from one that still works. It hears the end of the silence again, in which the
   * seller may just have begun to speak, and all that is as loud as speech but got no answer.
   */
  activate(generation: number): void {
    if (generation === this.#generation) return;
    this.#generation = generation;
    this.#sentMs = 0;
    this.#pushedOut = null;
    const entries = this.#unconfirmed.takeAll();
    const overlapStart = Math.max(0, entries.length - HANDOFF_OVERLAP_CHUNKS);
    const [speech] = this.#levels.missedIn(entries);
    const unanswered = speech ? Math.max(0, entries.indexOf(speech) - SOFT_BEGINNING_MS / 100) : overlapStart;
    this.#sendAgain(entries.slice(Math.min(unanswered, overlapStart)));
    shortenPauses(this.#pending, this.#levels, this.#pauses.longestMs);
  }

  /** Audio that this connection never confirmed is sent first on the next one. */
  disconnect(): void {
    this.#generation = 0;
    this.#sendAgain(this.#unconfirmed.takeAll());
  }

  /** The present connection translates what it got, in order. */
  noteTranslated(): void {
    this.#pushedOut = null;
  }

  /** Counts as lost what the present connection has got, although it is still kept. */
  lose(entries: readonly Entry[]): void {
    for (const entry of entries) this.#lostSpeech = this.#louderVoice(entry, this.#lostSpeech);
  }

  /** The provider hangs, so what it got and is not kept any more is lost. A sound one has found nothing to translate in it. */
  losePushedOut(): void {
    this.#lostSpeech = this.#louderVoice(this.#pushedOut, this.#lostSpeech);
    this.#pushedOut = null;
  }

  /** Lets go of what the present connection got before `untilMs`. Returns the last of it. */
  release(untilMs: number): Entry | undefined {
    const keptFrom = this.unconfirmed.findIndex(({ sentAtMs }) => sentAtMs >= untilMs);
    const count = keptFrom < 0 ? this.unconfirmed.length : keptFrom;
    const last = this.unconfirmed[count - 1];
    this.#unconfirmed.remove(0, count);
    return last;
  }

  /** Returns the number of bytes sent. An entry whose `send` throws stays first in the queue. */
  drain(canSend: () => boolean, send: (entry: Entry) => void): number {
    let bytes = 0;
    for (let entry = this.#pending.first; entry && canSend(); entry = this.#pending.first) {
      entry.sentAtMs = this.#sentMs;
      send(entry);
      bytes += this.#pending.remove(0, 1);
      this.#sentMs += entry.pcm.byteLength / MICROPHONE_BYTES_PER_MS;
      this.#unconfirmed.push(entry);
    }
    return bytes;
  }

  /** The loudest that was said of what was lost since the last call: no connection will get it any more. */
  takeLostSpeech(): Entry | null {
    const lost = this.#lostSpeech;
    this.#lostSpeech = null;
    return lost;
  }

  snapshot(): IngressBufferSnapshot {
    return {
      pendingBytes: this.#pending.bytes,
      unconfirmedBytes: this.#unconfirmed.bytes,
      droppedPendingMs: this.#pending.droppedBytes / MICROPHONE_BYTES_PER_MS,
      droppedUnconfirmedMs: this.#unconfirmed.droppedBytes / MICROPHONE_BYTES_PER_MS,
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

  #louderVoice(entry: Entry | null, than: Entry | null): Entry | null {
    return entry && this.#levels.isVoice(entry) && entry.level > (than?.level ?? 0) ? entry : than;
  }

  #sendAgain(entries: readonly Entry[]): void {
    for (const entry of entries) entry.replay = true;
    for (const entry of [...entries, ...this.#pending.takeAll()]) this.#pending.push(entry);
  }
}

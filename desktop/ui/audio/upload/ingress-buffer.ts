// Holds the microphone's audio until it is sent, and until its translation has come: a reconnect loses no word.
import { rootMeanSquare } from '../microphone/chunk-health.ts';
import { MICROPHONE_BYTES_PER_MS } from '../pcm16.ts';
import { AudioQueue, isSilence, type AudioClass, type Entry, type SentAudio } from './audio-queue.ts';
import { relieveSlowLine, shortenPauses } from './slow-line.ts';
import { SoundLevels } from './sound-levels.ts';

const HANDOFF_OVERLAP_CHUNKS = 10;
const SENTENCE_TAIL_CHUNKS = 3;
/** Less than the shortest pause that ends a sentence. */
const UNJUDGED_TAIL_CHUNKS = 2;
const PAUSE_CHUNKS = 3;
/** A pause that is just long enough may be missed. */
const PAUSE_MARGIN_MS = 200;
const SOFT_BEGINNING_MS = 500;
/** A provider may notice speech so late. */
const UNSURE_END_MS = 3000;
const BEGINNING_MS = 3000;
/** Nobody speaks for so long without a breath. */
const QUIET_WITHIN_MS = 5000;
/** How long the beats of music are, at most. */
const BEAT_CHUNKS = 3;
/** The next beat comes sooner. */
const AFTER_BEATS_CHUNKS = 10;
/** No cough lasts so long. */
const SPEECH_CHUNKS = 6;

export interface OutgoingChunk {
  readonly pcm: Int16Array;
  readonly audioClass: AudioClass;
  readonly level: number;
  /** It was sent before, on a connection that is gone. */
  readonly replay: boolean;
  /** It is as loud as the speech that the provider has translated so far. */
  readonly isVoice: boolean;
  /** It is no louder than the known music, and much quieter than that speech. */
  readonly isMusic: boolean;
  /** Where it begins in the audio of the connection. */
  readonly sentAtMs: number;
}

export type OutgoingChunkListener = (chunk: OutgoingChunk) => void;

export interface IngressBufferSnapshot {
  readonly pendingBytes: number;
  readonly unconfirmedBytes: number;
  readonly droppedPendingMs: number;
  readonly droppedUnconfirmedMs: number;
}

export class IngressAudioBuffer {
  readonly #pending = new AudioQueue((entry) => {
    if (this.#levels.isVoice(entry)) this.#lostSpeech = entry;
  });
  readonly #unconfirmed = new AudioQueue();
  readonly #levels = new SoundLevels();
  #generation = 0;
  #capturedMs = 0;
  #sentMs = 0;
  /** The last chunk that was let go of belonged to a sentence. */
  #afterSentence = false;
  #lostSpeech: Entry | null = null;
  readonly #sentencePauseChunks: number;

  constructor(sentencePauseMs: number) {
    this.#sentencePauseChunks = Math.ceil((sentencePauseMs + PAUSE_MARGIN_MS) / 100);
  }

  get isEmpty(): boolean {
    return this.#all.length === 0;
  }

  /** What no connection has got yet. What is sent again does not count: it reaches a new connection within seconds. */
  get unsentMs(): number {
    const unsent = this.#pending.entries.filter(({ replay }) => !replay);
    return unsent.reduce((bytes, { pcm }) => bytes + pcm.byteLength, 0) / MICROPHONE_BYTES_PER_MS;
  }

  /** The provider has translated some speech, so it is known how loud the seller is. */
  get knowsVoice(): boolean {
    return this.#levels.knowsVoice;
  }

  /** Something may have been said in the audio that it holds. */
  get holdsSpeech(): boolean {
    return this.#speechIn(this.#all).length > 0;
  }

  /** Some of that is as loud as the seller: our detector takes music for speech, too. */
  get holdsVoice(): boolean {
    return this.#speechIn(this.#all).some((entry) => this.#levels.isVoice(entry));
  }

  /** Audio of a connection that is gone is being translated again. */
  get repeats(): boolean {
    return this.#all.some(({ replay }) => replay);
  }

  /** The oldest speech that was sent on this connection and not confirmed. */
  get oldestSpeech(): SentAudio | undefined {
    return this.#speechIn(this.#unconfirmed.entries)[0];
  }

  /** Of that, the oldest that is as loud as the seller. */
  get oldestVoice(): SentAudio | undefined {
    return this.#speechIn(this.#unconfirmed.entries).find((entry) => this.#levels.isVoice(entry));
  }

  /** How long ago the oldest speech was said that has not been translated; 0 without any. */
  get oldestVoiceAgeMs(): number {
    const [oldest] = this.#levels.missedIn(this.#speechIn(this.#all));
    return oldest ? this.#capturedMs - oldest.capturedAtMs : 0;
  }

  /** How much of what this connection got had been sent before, to a sound one that found no speech in it. */
  get sentInVainMs(): number {
    const again = this.#unconfirmed.entries.filter(({ passedOver, replay }) => passedOver && replay);
    return again.reduce((bytes, { pcm }) => bytes + pcm.byteLength, 0) / MICROPHONE_BYTES_PER_MS;
  }

  /**
   * Where the seller first paused in the audio that was sent and not confirmed; infinite when that was nowhere. The beats of
   * music may be as loud as he is, but not for long. What is as short and stands alone is a word.
   */
  get firstPauseMs(): number {
    const { entries } = this.#unconfirmed;
    const isSound = (entry: Entry) => !isSilence(entry) && this.#levels.isVoice(entry);
    const lasts = (at: number) =>
      at + BEAT_CHUNKS < entries.length && entries.slice(at, at + BEAT_CHUNKS + 1).every(isSound);
    const pauseAfter = (start: number, chunks: number) =>
      entries.findIndex((_, at) => at > start && !entries.slice(at, at + chunks).some(isSound));
    const first = entries.findIndex(isSound);
    const sentence = entries.findIndex((_, at) => lasts(at));
    const beatsEnd = pauseAfter(first, AFTER_BEATS_CHUNKS);
    const start = beatsEnd < 0 || sentence < beatsEnd ? Math.max(first, sentence) : first;
    return start < 0 ? Infinity : (entries[pauseAfter(start, PAUSE_CHUNKS)]?.sentAtMs ?? Infinity);
  }

  /** The middle of the quietest moment in the seconds before `untilMs`; 0 when they were let go of. */
  quietestBefore(untilMs: number): number {
    const isNear = ({ sentAtMs }: Entry) => sentAtMs < untilMs && sentAtMs >= untilMs - QUIET_WITHIN_MS;
    const entries = this.#unconfirmed.entries.filter(isNear);
    const levels = entries.map(({ level }) => level);
    const loudness = levels.slice(1, -1).map((_, at) => Math.max(...levels.slice(at, at + 3)));
    return entries[loudness.indexOf(Math.min(...loudness)) + 1]?.sentAtMs ?? 0;
  }

  /** The chunk to be sent next is the first of a sentence. */
  get nextBeginsSpeech(): boolean {
    const [sent, next] = [this.#unconfirmed.entries.at(-1), this.#pending.first];
    return sent?.audioClass === 'suppressed_silence' && next !== undefined && next.audioClass !== sent.audioClass;
  }

  enqueue(pcm: Int16Array, audioClass: AudioClass): void {
    // After an outage, all that has waited may go out at once.
    if (this.#generation > 0 && this.#sentMs > 0)
      relieveSlowLine(this.#pending, this.#levels, this.#sentencePauseChunks);
    const capturedAtMs = this.#capturedMs;
    const level = rootMeanSquare(pcm);
    this.#pending.push({
      pcm: pcm.slice(),
      audioClass,
      level,
      capturedAtMs,
      replay: false,
      passedOver: false,
      sentAtMs: 0,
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
    const entries = this.#unconfirmed.takeAll();
    const overlapStart = Math.max(0, entries.length - HANDOFF_OVERLAP_CHUNKS);
    const [speech] = this.#levels.missedIn(entries);
    const unanswered = speech ? Math.max(0, entries.indexOf(speech) - SOFT_BEGINNING_MS / 100) : overlapStart;
    this.#sendAgain(entries.slice(Math.min(unanswered, overlapStart)));
    shortenPauses(this.#pending, this.#levels);
  }

  /** For a connection that another takes over from. Returns what to call when it turns out to have been sound. */
  handOver(untilMs: number): () => void {
    const heard = this.#heardBefore(Math.min(untilMs, this.#sentMs));
    // One that has left out something that may be the seller, speaking softly, may have hung until just now.
    if (heard.some((entry) => this.#levels.isSoftVoice(entry))) return () => {};
    return () => {
      for (const entry of heard) entry.passedOver = true;
    };
  }

  /** Between these places of the connection the provider has noticed no speech, although it has before and after them. */
  passOver(fromMs: number, untilMs: number): void {
    const passed = this.#unconfirmed.entries.filter(({ sentAtMs }) => sentAtMs >= fromMs && sentAtMs < untilMs);
    this.#levels.learnRoom(passed);
  }

  /**
   * What was sent before `untilMs`, counted in the audio of that connection, has been translated, and is let go of. Ignores
   * a confirmation from any connection but the active one.
   */
  acknowledge(generation: number, untilMs = Infinity): boolean {
    if (generation === 0 || generation !== this.#generation) return false;
    const translated = this.#unconfirmed.entries.filter(({ sentAtMs }) => sentAtMs < untilMs);
    this.#levels.learnVoice(translated);
    this.#release(untilMs);
    return true;
  }

  /**
   * Lets go of the silence at the beginning of what was sent before `untilMs`: no confirmation will ever name it. The same
   * goes for music and other sounds of the room when the provider has heard them `withoutAnswer`.
   */
  forgetSilence(untilMs: number, withoutAnswer = false): void {
    const speech = withoutAnswer ? this.oldestVoice : this.oldestSpeech;
    // The song is over.
    if (withoutAnswer && !this.oldestSpeech) this.#levels.forgetMusic();
    this.#release(Math.min(untilMs, (speech?.sentAtMs ?? Infinity) - (withoutAnswer ? SOFT_BEGINNING_MS : 0)));
  }

  /** Whether there is something long before `untilMs` that may have been said. */
  holdsUnheard(untilMs: number): boolean {
    return this.#levels.missedIn(this.#heardBefore(untilMs)).length > 0;
  }

  /** Whether the seller may have said what begins there: a song in the room is quieter than what was translated so far. */
  isSellerAt(sentAtMs: number): boolean {
    const isBeginning = (entry: Entry) => entry.sentAtMs >= sentAtMs && entry.sentAtMs < sentAtMs + BEGINNING_MS;
    const beginning = this.#unconfirmed.entries.filter(isBeginning);
    return beginning.filter((entry) => this.#levels.isLoudVoice(entry)).length >= SPEECH_CHUNKS;
  }

  /**
   * The provider has heard all that was sent before `untilMs`, and found no speech. It may have hung for a while, though. So
   * what is louder than the music so far is kept, and sent to one more connection.
   */
  forgetUnanswered(untilMs: number): void {
    const heard = this.#heardBefore(Math.min(untilMs, this.#sentMs));
    this.#levels.learnMusic(heard.filter(({ passedOver }) => passedOver));
    const [speech] = this.#levels.missedIn(heard.filter(({ passedOver }) => !passedOver));
    for (const entry of heard) entry.passedOver = true;
    this.#release(speech ? speech.sentAtMs - SOFT_BEGINNING_MS : (heard.at(-1)?.sentAtMs ?? 0));
  }

  /** Audio that this connection never confirmed is sent first on the next one. */
  disconnect(): void {
    this.#generation = 0;
    this.#sendAgain(this.#unconfirmed.takeAll());
  }

  /** The unconfirmed audio at that place of the connection. */
  at(sentAtMs: number): SentAudio | undefined {
    return this.#unconfirmed.entries.findLast((entry) => entry.sentAtMs <= sentAtMs);
  }

  /** How long ago that was said; 0 when it is not kept any more. */
  ageOf(sentAtMs: number): number {
    return this.#capturedMs - (this.at(sentAtMs)?.capturedAtMs ?? this.#capturedMs);
  }

  /** Returns the number of bytes sent. An entry whose `send` throws stays first in the queue. */
  drain(canSend: () => boolean, send: OutgoingChunkListener): number {
    let bytes = 0;
    for (let entry = this.#pending.first; entry && canSend(); entry = this.#pending.first) {
      this.#levels.noticeQuiet(entry);
      const [isVoice, isMusic] = [this.#levels.isVoice(entry), this.#levels.isMusic(entry)];
      send({ ...entry, isVoice, isMusic, sentAtMs: this.#sentMs });
      bytes += this.#pending.remove(0, 1);
      entry.sentAtMs = this.#sentMs;
      this.#sentMs += entry.pcm.byteLength / MICROPHONE_BYTES_PER_MS;
      this.#unconfirmed.push(entry);
    }
    return bytes;
  }

  /** The last that was said of what was pushed out since the last call: no connection will get it any more. */
  takeLostSpeech(): Pick<OutgoingChunk, 'replay'> | null {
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

  get #all(): Entry[] {
    return [...this.#unconfirmed.entries, ...this.#pending.entries];
  }

  #heardBefore(untilMs: number): Entry[] {
    return this.#unconfirmed.entries.filter(({ sentAtMs }) => sentAtMs < untilMs - UNSURE_END_MS);
  }

  #release(untilMs: number): void {
    const endMs = this.#endOfSpeechNear(untilMs);
    for (let { first } = this.#unconfirmed; first && first.sentAtMs < endMs; { first } = this.#unconfirmed) {
      this.#afterSentence = !isSilence(first);
      this.#unconfirmed.remove(0, 1);
    }
  }

  /** The provider's times are rough: the last sound of a sentence, sent again alone, would become one of its own. */
  #endOfSpeechNear(untilMs: number): number {
    const { entries } = this.#unconfirmed;
    const next = entries.findIndex(({ sentAtMs }) => sentAtMs >= untilMs);
    const last = entries[next - 1];
    if (last?.audioClass === 'unjudged') return entries[next + UNJUDGED_TAIL_CHUNKS]?.sentAtMs ?? untilMs;
    const isSpeech = (entry: Entry) => entry.audioClass === 'speech' || this.#levels.isVoice(entry);
    const isPause = !entries.slice(Math.max(0, next - PAUSE_CHUNKS), next).some((entry) => this.#levels.isVoice(entry));
    if (!last || !isSpeech(last) || (isPause && this.#levels.isVoice(entries[next]!))) return untilMs;
    const tail = entries.slice(next, next + SENTENCE_TAIL_CHUNKS + 1);
    // Over music our detector hears no end.
    const end = tail.find((entry) => !isSpeech(entry)) ?? tail.find((entry) => !this.#levels.isVoice(entry));
    return end?.sentAtMs ?? untilMs;
  }

  /** What follows a confirmed sentence without a pause is only its end. */
  #speechIn(entries: readonly Entry[]): Entry[] {
    const restEnd = entries.findIndex(({ audioClass }) => audioClass !== 'hangover');
    const rest = this.#afterSentence ? entries.slice(0, restEnd < 0 ? Infinity : restEnd) : [];
    return entries.slice(rest.length).filter((entry) => !isSilence(entry));
  }

  #sendAgain(entries: readonly Entry[]): void {
    for (const entry of entries) entry.replay = true;
    for (const entry of [...entries, ...this.#pending.takeAll()]) this.#pending.push(entry);
  }
}

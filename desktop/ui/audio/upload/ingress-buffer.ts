// Holds the microphone's audio until it is sent, and until its translation has come: a reconnect loses no word.
import { rootMeanSquare } from '../microphone/chunk-health.ts';
import { MICROPHONE_BYTES_PER_MS } from '../pcm16.ts';

export const INGRESS_BUFFER_CAPACITY_BYTES = 120_000 * MICROPHONE_BYTES_PER_MS;
const HANDOFF_OVERLAP_CHUNKS = 10;
const SENTENCE_TAIL_CHUNKS = 3;
/** Less than the shortest pause that ends a sentence. */
const UNJUDGED_TAIL_CHUNKS = 2;
const PAUSE_CHUNKS = 3;
/** A line that is up and so far behind is too slow for all the audio. */
const FAR_BEHIND_BYTES = 10_000 * MICROPHONE_BYTES_PER_MS;
/** A pause that is just long enough may be missed. */
const PAUSE_MARGIN_MS = 200;
/** Over music our detector hears no end of a sentence. */
const LONGEST_GAP_CHUNKS = 100;
/** Nearly all of a sentence is at most 12 dB quieter than its loudest syllables. Music in the room is quieter than that. */
const VOICE_RANGE = 4;
/** No whisper and no helper behind the seller is so much quieter than he is. */
const SILENCE_RANGE = 16;
/** How quickly a voice that has become quieter is believed, from one sentence to the next. */
const VOICE_DECAY = 0.9;
/** A sound that is half as loud as the voice may be the voice, however loud the room is. */
const ROOM_RANGE = 2;
/** How much louder a room may become than it has been. */
const ROOM_MARGIN = 1.5;
/** Music and rain are never so much quieter than they have been, unless they are over. */
const ROOM_DEPTH = 8;
const SOFT_BEGINNING_MS = 500;
/** A provider may notice speech so late. */
const UNSURE_END_MS = 3000;
/** How much louder than the music something must be that was said over it. */
const MUSIC_MARGIN = 1.5;
/** How much quieter than the last sentences the loudest syllables of the next one may be, whatever the music is like. */
const SENTENCE_RANGE = 1.4;
/** In PCM16 units, like every level here. */
const QUIETEST_MISSED_VOICE = 200;

/** What the speech detector made of a chunk. "unjudged" is a sound that came before it had learnt the room. */
export type AudioClass = 'speech' | 'hangover' | 'unjudged' | 'suppressed_silence';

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

export interface SentAudio {
  /** Where it begins in all the audio of the session: the same on every connection that gets it. */
  readonly capturedAtMs: number;
  /** Where it begins in the audio of the connection that it was sent on. */
  readonly sentAtMs: number;
}

interface Entry extends SentAudio {
  readonly pcm: Int16Array;
  readonly audioClass: AudioClass;
  readonly level: number;
  replay: boolean;
  /** A connection that was sound has found no speech in it. */
  passedOver: boolean;
  sentAtMs: number;
}

const isSilence = ({ audioClass }: Entry) => audioClass === 'suppressed_silence';

/** Never blocks: what does not fit pushes out the oldest audio, which is counted. */
class AudioQueue {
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
    while (this.bytes > INGRESS_BUFFER_CAPACITY_BYTES) this.drop(0, 1);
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

export interface IngressBufferSnapshot {
  readonly pendingBytes: number;
  readonly unconfirmedBytes: number;
  readonly droppedPendingMs: number;
  readonly droppedUnconfirmedMs: number;
}

export class IngressAudioBuffer {
  readonly #pending = new AudioQueue((entry) => {
    if (this.#isVoice(entry)) this.#lostSpeech = entry;
  });
  readonly #unconfirmed = new AudioQueue();
  #generation = 0;
  #capturedMs = 0;
  #sentMs = 0;
  /** The last chunk that was let go of belonged to a sentence. */
  #afterSentence = false;
  /** That of the speech which the provider has translated; 0 before the first sentence. */
  #voiceLevel = 0;
  /** That of music or rain: of what the provider has passed over between two sentences. */
  #roomLevel = 0;
  #lastPassedLevel = 0;
  /** That of what two sound connections have heard in silence: it was no speech. */
  #musicLevel = 0;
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
    return this.#voiceLevel > 0;
  }

  /** Something may have been said in the audio that it holds. */
  get holdsSpeech(): boolean {
    return this.#speechIn(this.#all).length > 0;
  }

  /** Some of that is as loud as the seller: our detector takes music for speech, too. */
  get holdsVoice(): boolean {
    return this.#speechIn(this.#all).some((entry) => this.#isVoice(entry));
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
    return this.#speechIn(this.#unconfirmed.entries).find((entry) => this.#isVoice(entry));
  }

  /** How long ago the oldest speech was said that has not been translated; 0 without any. */
  get oldestVoiceAgeMs(): number {
    const [oldest] = this.#unheardIn(this.#speechIn(this.#all));
    return oldest ? this.#capturedMs - oldest.capturedAtMs : 0;
  }

  /** Where the seller first paused in the audio that was sent and not confirmed; infinite when that was nowhere. */
  get firstPauseMs(): number {
    const { entries } = this.#unconfirmed;
    const isSound = (entry: Entry) => !isSilence(entry) && this.#isVoice(entry);
    const start = entries.findIndex(isSound);
    const pause = entries.findIndex((_, at) => at > start && !entries.slice(at, at + PAUSE_CHUNKS).some(isSound));
    return start < 0 ? Infinity : (entries[pause]?.sentAtMs ?? Infinity);
  }

  /** The chunk to be sent next is the first of a sentence. */
  get nextBeginsSpeech(): boolean {
    const [sent, next] = [this.#unconfirmed.entries.at(-1), this.#pending.first];
    return sent?.audioClass === 'suppressed_silence' && next !== undefined && next.audioClass !== sent.audioClass;
  }

  enqueue(pcm: Int16Array, audioClass: AudioClass): void {
    // After an outage, all that has waited may go out at once.
    if (this.#generation > 0 && this.#sentMs > 0) this.#relieveSlowLine();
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
    const [speech] = this.#unheardIn(entries);
    const unanswered = speech ? Math.max(0, entries.indexOf(speech) - SOFT_BEGINNING_MS / 100) : overlapStart;
    this.#sendAgain(entries.slice(Math.min(unanswered, overlapStart)));
  }

  /** For a connection that another takes over from. Returns what to call when it turns out to have been sound. */
  handOver(untilMs: number): () => void {
    const heard = this.#heardBefore(Math.min(untilMs, this.#sentMs));
    // One that has left out something that may be the seller, speaking softly, may have hung until just now.
    if (heard.some(({ level }) => level > this.#voiceLevel / ROOM_RANGE)) return () => {};
    return () => {
      for (const entry of heard) entry.passedOver = true;
    };
  }

  /** Between these places of the connection the provider has noticed no speech, although it has before and after them. */
  passOver(fromMs: number, untilMs: number): void {
    const passed = this.#unconfirmed.entries.filter(({ sentAtMs }) => sentAtMs >= fromMs && sentAtMs < untilMs);
    const [, , loud] = passed.map(({ level }) => level).toSorted((a, b) => b - a);
    if (loud === undefined) return;
    // What is loud only once is a laugh or a sentence that the provider has missed, and not the room.
    this.#roomLevel = Math.min(loud, this.#lastPassedLevel);
    this.#lastPassedLevel = loud;
  }

  /**
   * What was sent before `untilMs`, counted in the audio of that connection, has been translated, and is let go of. Ignores
   * a confirmation from any connection but the active one.
   */
  acknowledge(generation: number, untilMs = Infinity): boolean {
    if (generation === 0 || generation !== this.#generation) return false;
    const translated = this.#unconfirmed.entries.filter(({ sentAtMs }) => sentAtMs < untilMs);
    // The third loudest is no crack, unless there is hardly any speech.
    const [loudest = 0, , loud = 0] = translated.map(({ level }) => level).toSorted((a, b) => b - a);
    this.#voiceLevel = Math.max(loud, loudest / VOICE_RANGE, VOICE_DECAY * this.#voiceLevel);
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
    if (withoutAnswer && !this.oldestSpeech) this.#musicLevel = 0;
    this.#release(Math.min(untilMs, (speech?.sentAtMs ?? Infinity) - (withoutAnswer ? SOFT_BEGINNING_MS : 0)));
  }

  /** Whether there is something long before `untilMs` that may have been said. */
  holdsUnheard(untilMs: number): boolean {
    return this.#unheardIn(this.#heardBefore(untilMs)).length > 0;
  }

  /**
   * The provider has heard all that was sent before `untilMs`, and found no speech. It may have hung for a while, though. So
   * what is louder than the music so far is kept, and sent to one more connection.
   */
  forgetUnanswered(untilMs: number): void {
    const heard = this.#heardBefore(Math.min(untilMs, this.#sentMs));
    const heardTwice = heard.filter(({ passedOver }) => passedOver).map(({ level }) => level);
    const [, loud = 0] = heardTwice.toSorted((a, b) => b - a);
    this.#musicLevel = Math.max(loud, this.#musicLevel);
    const [speech] = this.#unheardIn(heard.filter(({ passedOver }) => !passedOver));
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
      // What it has hidden since may be the seller, who has turned away from the microphone.
      if (entry.level < this.#roomLevel / ROOM_DEPTH) this.#roomLevel = 0;
      send({ ...entry, isVoice: this.#isVoice(entry), isMusic: this.#isMusic(entry), sentAtMs: this.#sentMs });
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

  #isVoice({ audioClass, level }: Entry): boolean {
    if (this.#voiceLevel === 0) return audioClass === 'speech' || audioClass === 'unjudged';
    // Our detector may miss a voice, but not one that is as quiet as a room.
    const isHeard = audioClass !== 'suppressed_silence' || level >= QUIETEST_MISSED_VOICE;
    const room = Math.min(ROOM_MARGIN * this.#roomLevel, this.#voiceLevel / ROOM_RANGE);
    return isHeard && level >= Math.max(this.#voiceLevel / VOICE_RANGE, room);
  }

  /** Music that is half as loud as the voice may hide it, so then every sound counts. */
  #isMusic({ level }: Entry): boolean {
    return level <= Math.min(MUSIC_MARGIN * this.#musicLevel, this.#voiceLevel / ROOM_RANGE);
  }

  #heardBefore(untilMs: number): Entry[] {
    return this.#unconfirmed.entries.filter(({ sentAtMs }) => sentAtMs < untilMs - UNSURE_END_MS);
  }

  /** What may be speech that a provider has missed. A usual sentence is heard over music that is quieter than the voice. */
  #unheardIn(entries: readonly Entry[]): Entry[] {
    const usual = Math.max(this.#musicLevel, this.#voiceLevel / SENTENCE_RANGE);
    const isQuieter = this.#musicLevel < this.#voiceLevel;
    const music = Math.min(MUSIC_MARGIN * this.#musicLevel, isQuieter ? usual : Infinity);
    return entries.filter((entry) => this.#isVoice(entry) && entry.level > music);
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
    const isSpeech = (entry: Entry) => entry.audioClass === 'speech' || this.#isVoice(entry);
    const isPause = !entries.slice(Math.max(0, next - PAUSE_CHUNKS), next).some((entry) => this.#isVoice(entry));
    if (!last || !isSpeech(last) || (isPause && this.#isVoice(entries[next]!))) return untilMs;
    const tail = entries.slice(next, next + SENTENCE_TAIL_CHUNKS + 1);
    // Over music our detector hears no end.
    const end = tail.find((entry) => !isSpeech(entry)) ?? tail.find((entry) => !this.#isVoice(entry));
    return end?.sentAtMs ?? untilMs;
  }

  /** It gets no more of a pause than ends a sentence. */
  #relieveSlowLine(): void {
    const { bytes, entries } = this.#pending;
    if (bytes <= FAR_BEHIND_BYTES) return;
    const pause = entries.slice(-this.#sentencePauseChunks - 1);
    // Only the middle goes: the next sentence may begin softly.
    if (pause.every((entry) => isSilence(entry) && entry.level < this.#voiceLevel / SILENCE_RANGE))
      this.#pending.remove(entries.length - (pause.length >> 1), 1);
    if (this.#pending.bytes >= INGRESS_BUFFER_CAPACITY_BYTES) this.#makeRoom();
  }

  /** In a room with a fan, the pauses are still long. They go before any sentence does. */
  #makeRoom(): void {
    const longest = this.#sentencePauseChunks;
    let silentChunks = 0;
    const excessAt = this.#pending.entries.findIndex((entry) => {
      silentChunks = isSilence(entry) && !this.#isVoice(entry) ? silentChunks + 1 : 0;
      return silentChunks > longest;
    });
    if (excessAt < 0) this.#dropSentence();
    else this.#pending.remove(excessAt - ((longest + 1) >> 1), 1);
  }

  /** The audience misses one sentence, rather than some syllables of each. */
  #dropSentence(): void {
    const { entries } = this.#pending;
    // The first one may have been sent in part.
    const pauseAt = entries.slice(0, LONGEST_GAP_CHUNKS).findIndex(isSilence);
    const start = entries.findIndex((entry, at) => at > pauseAt && !isSilence(entry));
    const length = entries.slice(start, start + LONGEST_GAP_CHUNKS).findIndex(isSilence);
    if (start >= 0) this.#pending.drop(start, length < 0 ? LONGEST_GAP_CHUNKS : length);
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

// What may have been said in the audio that is kept, and what of it can be let go of: told by how loud it is, and by
// what the provider has translated and passed over.
import { durationOf, isSilence, type Entry, type SentAudio } from '../../audio/upload/audio-queue.ts';
import { IngressAudioBuffer, SOFT_BEGINNING_MS } from '../../audio/upload/ingress-buffer.ts';
import { SoundLevels, type JudgedChunk } from '../../audio/upload/sound-levels.ts';
import { NOTICES_WITHIN_MS } from './assumptions.ts';
import { speechByRhythm, SpeechRhythm } from './speech-rhythm.ts';

const SENTENCE_TAIL_CHUNKS = 3;
/** Less than the shortest pause that ends a sentence. */
const UNJUDGED_TAIL_CHUNKS = 2;
const PAUSE_CHUNKS = 3;
const BEGINNING_MS = 3000;
/** What leads up to a sentence. */
const LEAD_MS = 1500;
/** No cough lasts so long. */
const SPEECH_CHUNKS = 6;
const LONGEST_BANG_MS = 1000;
/** In PCM16 units. The noise of a quiet room is softer. */
const QUIETEST_SOUND = 100;

export class KeptSpeech {
  readonly buffer: IngressAudioBuffer;
  readonly #levels = new SoundLevels();
  #rhythm = new SpeechRhythm<JudgedChunk>();
  /** The last chunk that was let go of belonged to a sentence. */
  #afterSentence = false;
  #doubtfulLoss: Entry | null = null;

  constructor(sentencePauseMs: number) {
    this.buffer = new IngressAudioBuffer(this.#levels, {
      sentenceMs: sentencePauseMs,
      // So it is still clear which of two sentences a provider has left out.
      longestMs: NOTICES_WITHIN_MS + 1000,
    });
  }

  /** The provider has translated some speech, so it is known how loud the seller is. */
  get knowsVoice(): boolean {
    return this.#levels.knowsVoice;
  }

  /** There was no sentence yet, and what was sent last is music, by its rhythm. */
  get isOpeningMusic(): boolean {
    return !this.knowsVoice && this.#rhythm.isMusic;
  }

  get isEmpty(): boolean {
    return this.#all.length === 0;
  }

  /** Something may have been said in it. */
  get holdsSpeech(): boolean {
    return this.#speechIn(this.#all).length > 0;
  }

  /** Some of that is as loud as the seller: our detector takes music for speech, too. */
  get holdsVoice(): boolean {
    return this.#speechIn(this.#all).some((entry) => this.isVoice(entry));
  }

  /** How much the present connection has got that is no silence, as far as that is kept. */
  get sentSoundMs(): number {
    return durationOf(this.buffer.unconfirmed.filter(({ level }) => level >= QUIETEST_SOUND));
  }

  /** Audio of a connection that is gone is being translated again. */
  get repeats(): boolean {
    return this.#all.some(({ replay }) => replay);
  }

  /** The oldest speech on this connection that is as loud as the seller. */
  get oldestVoice(): SentAudio | undefined {
    return this.#speechIn(this.buffer.unconfirmed).find((entry) => this.isVoice(entry));
  }

  /** How long ago the oldest speech was said that has not been translated; 0 without any. */
  get oldestVoiceAgeMs(): number {
    const [oldest] = this.#levels.missedIn(this.#speechIn(this.#all));
    return oldest ? this.buffer.capturedMs - oldest.capturedAtMs : 0;
  }

  noteConnected(generation: number): void {
    // It holds chunks under their places on the last connection, and this one gets them again.
    this.#rhythm = new SpeechRhythm<JudgedChunk>();
    this.buffer.activate(generation);
  }

  /** The last connection was the wrong one to judge it. */
  forgetPassedOver(): void {
    for (const entry of this.#all) entry.passedOver = false;
  }

  /** It is as loud as the speech that the provider has translated so far. */
  isVoice(entry: Entry): boolean {
    return this.#levels.isVoice(entry);
  }

  /**
   * Takes each chunk as it is sent, and returns what counts as speech by now. Until a sentence was translated, nobody
   * knows how loud the seller is, and only the rhythm tells that, unless the music may hide his voice.
   */
  judge(sent: Entry, mayHideSpeech: boolean): readonly JudgedChunk[] {
    const chunk = this.#levels.judge(sent);
    return this.knowsVoice || mayHideSpeech ? [chunk] : this.#rhythm.take(chunk);
  }

  /** The seller may have said what begins there: a song in the room is quieter than what was translated so far. */
  isSellerAt(sentAtMs: number): boolean {
    return this.#isSellerIn(this.#sentBetween(sentAtMs, sentAtMs + BEGINNING_MS));
  }

  /** The same for all that the present connection owes. */
  get holdsSeller(): boolean {
    return this.#isSellerIn(this.buffer.unconfirmed);
  }

  /** Right before that place, nobody speaks and no music plays. */
  isQuietBefore(sentAtMs: number): boolean {
    const lead = this.#sentBetween(sentAtMs - LEAD_MS, sentAtMs);
    return lead.filter((entry) => this.#levels.isQuiet(entry)).length >= PAUSE_CHUNKS;
  }

  /** The seller has probably said something after that place. */
  holdsSentenceAfter(sentMs: number): boolean {
    return this.#sellerIn(this.#sentBetween(sentMs, Infinity)).length >= SPEECH_CHUNKS;
  }

  /** The seller has probably said a word that no connection has got yet. */
  get holdsUnsentWord(): boolean {
    return this.#sellerIn(this.buffer.pending).length > 0;
  }

  /** Whether there is something long before `untilMs` that may have been said. */
  holdsUnheard(untilMs: number): boolean {
    return this.#levels.missedIn(this.#heardBefore(untilMs)).length > 0;
  }

  /** No other connection will get what this one has left out before `untilMs`. */
  loseUnheard(untilMs: number): void {
    this.buffer.lose(this.#levels.missedIn(this.#heardBefore(untilMs)));
  }

  /** What is kept from that place of the connection. */
  at(sentAtMs: number): Readonly<Entry> | undefined {
    return this.buffer.unconfirmed.findLast((entry) => entry.sentAtMs <= sentAtMs);
  }

  /** How long ago that was said; 0 when it is not kept any more. */
  ageOf(sentAtMs: number): number {
    return this.buffer.capturedMs - (this.at(sentAtMs)?.capturedAtMs ?? this.buffer.capturedMs);
  }

  /**
   * What was sent before `untilMs`, counted in the audio of that connection, has been translated, and is let go of.
   * Ignores a confirmation from any connection but the active one.
   */
  acknowledge(generation: number, untilMs = Infinity): boolean {
    if (generation === 0 || generation !== this.buffer.generation) return false;
    this.#levels.learnVoice(this.buffer.unconfirmed.filter(({ sentAtMs }) => sentAtMs < untilMs));
    this.buffer.noteTranslated();
    this.#release(untilMs);
    return true;
  }

  /** The provider has noticed no speech between these places, although it has before and after them. */
  passOver(fromMs: number, untilMs: number): void {
    this.#levels.learnRoom(this.#sentBetween(fromMs, untilMs));
  }

  /**
   * Lets go of the silence at the beginning of what was sent before `untilMs`: no translation will ever name it. The
   * same goes for music and other sounds of the room when the provider has heard them `withoutAnswer`.
   */
  forgetSilence(untilMs: number, withoutAnswer = false): void {
    const [oldestSpeech] = this.#speechIn(this.buffer.unconfirmed);
    const speech = withoutAnswer ? this.oldestVoice : oldestSpeech;
    // The song is over.
    if (withoutAnswer && !oldestSpeech) this.#levels.forgetMusic();
    this.#release(Math.min(untilMs, (speech?.sentAtMs ?? Infinity) - (withoutAnswer ? SOFT_BEGINNING_MS : 0)));
  }

  /**
   * The provider has heard all that was sent before `untilMs`, and found no speech. It may have hung for a while,
   * though. So what is louder than the music so far is kept, and sent to one more connection. Where it `isSure`, only what
   * the seller has probably said is. Returns true when he has probably spoken.
   */
  forgetUnanswered(untilMs: number, isSure = false): boolean {
    const heard = this.#heardBefore(untilMs);
    this.#levels.learnMusic(heard.filter(({ passedOver }) => passedOver));
    const seller = this.#sellerIn(heard);
    const isSong = (isSure || !this.knowsVoice) && seller.length === 0;
    const heardFirst = (isSure && this.knowsVoice ? seller : heard).filter(({ passedOver }) => !passedOver);
    const [speech] = isSong ? [] : this.#levels.missedIn(heardFirst);
    for (const entry of heard) entry.passedOver = true;
    this.#release(speech ? speech.sentAtMs - SOFT_BEGINNING_MS : (heard.at(-1)?.sentAtMs ?? 0));
    return (seller.at(-1)?.sentAtMs ?? 0) - (seller[0]?.sentAtMs ?? 0) >= LONGEST_BANG_MS;
  }

  /** For a connection that another takes over from. Returns what to call when it turns out to have been sound. */
  handOver(untilMs: number): () => void {
    const heard = this.#heardBefore(untilMs);
    // One that has left out something that may be the seller, speaking softly, may have hung until just now.
    if (heard.some((entry) => this.#levels.isSoftVoice(entry))) return () => {};
    return () => {
      for (const entry of heard) entry.passedOver = true;
    };
  }

  /** Whether the seller has lost words since the last call, as far as that is clear by now. */
  takeLostSpeech(): boolean {
    const lost = this.buffer.takeLostSpeech() ?? this.#doubtfulLoss;
    this.#doubtfulLoss = null;
    if (!lost) return false;
    const wasSent = lost.sentAtMs >= 0;
    if (!wasSent) return true;
    // A provider has got it and not answered, so it may be a song. How loud the seller is, his first sentence tells.
    if (this.knowsVoice) return this.#levels.isLoudVoice(lost);
    if (!this.isOpeningMusic) this.#doubtfulLoss = lost;
    return false;
  }

  get #all(): Entry[] {
    return [...this.buffer.unconfirmed, ...this.buffer.pending];
  }

  #sentBetween(fromMs: number, untilMs: number): Entry[] {
    return this.buffer.unconfirmed.filter(({ sentAtMs }) => sentAtMs >= fromMs && sentAtMs < untilMs);
  }

  #isSellerIn(entries: readonly Entry[]): boolean {
    return entries.filter((entry) => this.#levels.isLoudVoice(entry)).length >= SPEECH_CHUNKS;
  }

  /** What the seller has most likely said. */
  #sellerIn(heard: readonly Entry[]): readonly Entry[] {
    return this.knowsVoice ? this.#levels.sentencesIn(heard) : speechByRhythm(heard);
  }

  #heardBefore(untilMs: number): Entry[] {
    return this.buffer.unconfirmed.filter(({ sentAtMs }) => sentAtMs < untilMs - NOTICES_WITHIN_MS);
  }

  #release(untilMs: number): void {
    const last = this.buffer.release(this.#endOfSpeechNear(untilMs));
    if (last) this.#afterSentence = !isSilence(last);
  }

  /** The provider's times are rough: the last sound of a sentence, sent again alone, would become one of its own. */
  #endOfSpeechNear(untilMs: number): number {
    const { unconfirmed } = this.buffer;
    const next = unconfirmed.findIndex(({ sentAtMs }) => sentAtMs >= untilMs);
    const last = unconfirmed[next - 1];
    if (last?.audioClass === 'unjudged') return unconfirmed[next + UNJUDGED_TAIL_CHUNKS]?.sentAtMs ?? untilMs;
    const isSpeech = (entry: Entry) => entry.audioClass === 'speech' || this.isVoice(entry);
    const isPause = !unconfirmed.slice(Math.max(0, next - PAUSE_CHUNKS), next).some((entry) => this.isVoice(entry));
    if (!last || !isSpeech(last) || (isPause && this.isVoice(unconfirmed[next]!))) return untilMs;
    const tail = unconfirmed.slice(next, next + SENTENCE_TAIL_CHUNKS + 1);
    // Over music our detector hears no end.
    const end = tail.find((entry) => !isSpeech(entry)) ?? tail.find((entry) => !this.isVoice(entry));
    return end?.sentAtMs ?? untilMs;
  }

  /** What follows a translated sentence without a pause is only its end. */
  #speechIn(entries: readonly Entry[]): Entry[] {
    const restEnd = entries.findIndex(({ audioClass }) => audioClass !== 'hangover');
    const rest = this.#afterSentence ? entries.slice(0, restEnd < 0 ? Infinity : restEnd) : [];
    return entries.slice(rest.length).filter((entry) => !isSilence(entry));
  }
}

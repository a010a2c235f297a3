// Learns how loud the seller, the room and its music are from what the provider translates and what it passes over.
import type { AudioClass, Entry } from './audio-queue.ts';

/** Nearly all of a sentence is at most 12 dB quieter than its loudest syllables. Music in the room is quieter than that. */
const VOICE_RANGE = 4;
/** No whisper and no helper behind the seller is so much quieter than he is. */
const SILENCE_RANGE = 16;
/** How quickly a voice that has become quieter is believed, from one sentence to the next. */
const VOICE_DECAY = 0.9;
/** Of so many sentences, these were soft ones: a second presenter sits farther away, or the seller has shouted before. */
const REMEMBERED_SENTENCES = 12;
const SOFT_SENTENCES = 3;
/** What is shorter may be a cough, or only the end of a sentence. */
const SENTENCE_CHUNKS = 4;
/** A sound that is half as loud as the voice may be the voice, however loud the room is. */
const ROOM_RANGE = 2;
/** How much louder a room may become than it has been. */
const ROOM_MARGIN = 1.5;
/** Music and rain are never so much quieter than they have been, unless they are over. */
const ROOM_DEPTH = 8;
/** No song pauses for so long. */
const SONG_END_CHUNKS = 30;
/** How much quieter than the voice a song in the room is. */
const SONG_RANGE = 2.2;
/** How much louder than the music something must be that was said over it. */
const MUSIC_MARGIN = 1.5;
/** How much quieter than the last sentences the loudest syllables of the next one may be, whatever the music is like. */
const SENTENCE_RANGE = 1.4;
/** No cough, and hardly a fit of coughing, goes on for so long without a pause. Most sentences and all music do. */
const LASTING_CHUNKS = 20;
/** Between two syllables, or two beats. */
const LONGEST_GAP_MS = 300;
/** In PCM16 units, like every level here. */
const QUIETEST_MISSED_VOICE = 200;

export interface JudgedChunk extends Readonly<Entry> {
  /** It is as loud as the speech that the provider has translated so far. */
  readonly isVoice: boolean;
  /** It is no louder than the known music, and much quieter than that speech. */
  readonly isMusic: boolean;
}

interface Sound {
  readonly audioClass: AudioClass;
  readonly level: number;
  readonly capturedAtMs: number;
}

const loudestFirst = (sounds: readonly Sound[]) => sounds.map(({ level }) => level).toSorted((a, b) => b - a);

/** Takes the sounds in order, without the silence. Returns those between two pauses together. */
function splitAtPauses<Heard extends Sound>(sounds: readonly Heard[]): Heard[][] {
  const parts: Heard[][] = [];
  for (const sound of sounds) {
    const part = parts.at(-1);
    if (part && sound.capturedAtMs - part.at(-1)!.capturedAtMs <= LONGEST_GAP_MS) part.push(sound);
    else parts.push([sound]);
  }
  return parts;
}

const lasts = (part: readonly Sound[]) => part.length >= LASTING_CHUNKS;

export class SoundLevels {
  /** How loud the speech was that the provider has translated; 0 before the first sentence. */
  #voice = 0;
  /** How loud each of the latest of these sentences was. */
  #sentences: readonly number[] = [];
  /** How loud the softer ones are; as loud as all while there are few of them. */
  #softVoice = 0;
  /** How loud the music or the rain is: what the provider has passed over between two sentences. */
  #room = 0;
  #lastPassed = 0;
  /** How loud that was on which two connections in good order have stayed silent: it was no speech. */
  #music = 0;
  /** The same without coughs, which may be as loud as the seller. */
  #lastingMusic = 0;
  /** For how many chunks it has been far quieter than the music. */
  #quietChunks = 0;
  /** The music has ended. It may come again. */
  #isMusicOver = false;

  /** The provider has translated some speech, so it is known how loud the seller is. */
  get knowsVoice(): boolean {
    return this.#voice > 0;
  }

  learnVoice(translated: readonly Sound[]): void {
    if (translated.length === 0) return;
    // The third loudest is no crack, unless there is hardly any speech.
    const [loudest = 0, , loud = 0] = loudestFirst(translated);
    this.#voice = Math.max(loud, loudest / VOICE_RANGE, VOICE_DECAY * this.#voice);
    const isSentence = translated.filter(({ audioClass }) => audioClass === 'speech').length >= SENTENCE_CHUNKS;
    // A song may have been as loud as the seller, and would hide him for ever.
    if (isSentence && this.#isMusicOver && this.missedIn(translated).length === 0) this.forgetMusic();
    if (isSentence) this.#sentences = [...this.#sentences, loud].slice(-REMEMBERED_SENTENCES);
    const soft = this.#sentences.toSorted((a, b) => a - b)[SOFT_SENTENCES - 1];
    this.#softVoice = Math.min(this.#voice, soft ?? Infinity);
  }

  /** Takes all that came between two sentences. */
  learnRoom(passedOver: readonly Sound[]): void {
    const [, , loud] = loudestFirst(passedOver);
    if (loud === undefined) return;
    // What is loud only once is a laugh or a sentence that the provider has missed, and not the room.
    this.#room = Math.min(loud, this.#lastPassed);
    this.#lastPassed = loud;
  }

  /** Takes what two connections in good order have passed over. */
  learnMusic(heardTwice: readonly Sound[]): void {
    this.#isMusicOver = false;
    const [, loud = 0] = loudestFirst(heardTwice);
    this.#music = Math.max(loud, this.#music);
    const parts = splitAtPauses(heardTwice.filter((sound) => this.isVoice(sound)));
    const [, lasting = 0] = loudestFirst(parts.filter(lasts).flat());
    this.#lastingMusic = Math.max(lasting, this.#lastingMusic);
  }

  forgetMusic(): void {
    this.#music = this.#lastingMusic = 0;
    this.#isMusicOver = false;
  }

  /** Takes each chunk in order. */
  judge(chunk: Entry): JudgedChunk {
    const { level } = chunk;
    // What the room has hidden since may be the seller, who has turned away from the microphone.
    if (level < this.#room / ROOM_DEPTH) this.#room = 0;
    this.#quietChunks = level < this.#music / ROOM_DEPTH ? this.#quietChunks + 1 : 0;
    this.#isMusicOver ||= this.#quietChunks >= SONG_END_CHUNKS;
    // Music that is half as loud as the voice may hide it, so then every sound counts.
    const isMusic = level <= Math.min(MUSIC_MARGIN * this.#music, this.#voice / ROOM_RANGE);
    return { ...chunk, isVoice: this.isVoice(chunk), isMusic };
  }

  /** It is as loud as the speech that the provider has translated so far. */
  isVoice({ audioClass, level }: Sound): boolean {
    if (this.#voice === 0) return audioClass === 'speech' || audioClass === 'unjudged';
    // Our detector may miss a voice, but not one that is as quiet as a room.
    const isHeard = audioClass !== 'suppressed_silence' || level >= QUIETEST_MISSED_VOICE;
    const room = Math.min(ROOM_MARGIN * this.#room, this.#voice / ROOM_RANGE);
    const quietest = Math.min(this.#voice / VOICE_RANGE, this.#softVoice / ROOM_RANGE);
    return isHeard && level >= Math.max(quietest, room);
  }

  /** However loud the room is, such a sound may be somebody who speaks softly. */
  isSoftVoice({ level }: Sound): boolean {
    return level > Math.min(this.#voice / ROOM_RANGE, this.#softVoice / SENTENCE_RANGE);
  }

  /** A soft voice may also be a song in the room, which is as loud as a second presenter. This is none. */
  isLoudVoice({ level }: Sound): boolean {
    return level > this.#voice / ROOM_RANGE;
  }

  /** The seller may speak half as loudly as usual, and a song in the room is hardly ever so loud for long. */
  sentencesIn<Heard extends Sound>(sounds: readonly Heard[]): Heard[] {
    const parts = splitAtPauses(sounds.filter(({ level }) => level > this.#voice / SONG_RANGE));
    return parts.filter(({ length }) => length >= SENTENCE_CHUNKS).flat();
  }

  /** Returns what may be speech that a provider has missed. No cough that it has passed over can hide a sentence. */
  missedIn<Heard extends Sound>(sounds: readonly Heard[]): Heard[] {
    const parts = splitAtPauses(sounds.filter((sound) => this.#isVoiceOver(this.#lastingMusic, sound)));
    return parts.flatMap((part) =>
      lasts(part) ? part : part.filter((sound) => this.#isVoiceOver(this.#music, sound)),
    );
  }

  /** Nobody speaks there, not even softly or from afar. */
  isPause({ audioClass, level }: Sound): boolean {
    return audioClass === 'suppressed_silence' && level < this.#voice / SILENCE_RANGE;
  }

  /** No music plays there, and nobody speaks. A pause between two words is enough. */
  isQuiet({ audioClass, level }: Sound): boolean {
    if (!this.knowsVoice) return audioClass === 'suppressed_silence';
    return audioClass !== 'speech' && level < this.#voice / SILENCE_RANGE;
  }

  /** A usual sentence is heard over music that is quieter than the voice. */
  #isVoiceOver(music: number, sound: Sound): boolean {
    const usual = Math.max(music, this.#voice / SENTENCE_RANGE);
    const isQuieter = music < this.#voice;
    return this.isVoice(sound) && sound.level > Math.min(MUSIC_MARGIN * music, isQuieter ? usual : Infinity);
  }
}

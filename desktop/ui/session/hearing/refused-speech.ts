// Finds the speech that the provider cannot process, and gives it up. It would otherwise be sent again for ever, and
// hold back all others.
//
// - Errors name it: the second one is enough. But where they name one sentence after another, the provider is in trouble.
// - Connections only end: four must have ended on it. And either nothing else gets through for 90 seconds, or the
//   provider has shown before that it refuses single sentences. Two are enough when it would soon be too old to be kept.
import { BoundedMap } from '../../../src/shared/bounded.ts';
import { MICROPHONE_BYTES_PER_MS } from '../../audio/pcm16.ts';
import { isSilence, QUEUE_CAPACITY_MS, type Entry, type SentAudio } from '../../audio/upload/audio-queue.ts';
import type { ProviderLink } from '../connection/provider-link.ts';
import type { SessionContext } from '../session-context.ts';
import { delayForAttempt, PROVIDER_RECONNECT_DELAYS_MS } from '../session-policy.ts';
import type { SessionEnding } from '../stop/session-ending.ts';
import type { KeptSpeech } from './kept-speech.ts';

/** How many errors that name a sentence speak against it. */
const NAMED_TIMES = 2;
/**
 * Any other end of a connection is the provider's own trouble, or the line's, as long as nothing else gets through
 * either. Soon after this time the oldest audio would be dropped anyway, and what was said after it as well.
 */
const FRUITLESS_MS = 90_000;
/** The last of these connections has got the speech alone. */
const FRUITLESS_TIMES = 4;
/** The same where the next ones would cost what was said after it. */
const URGENT_TIMES = 2;
/** Of a sentence that was given up, the rest may be refused as well, and so may the next one. */
const REFUSED_IN_A_ROW = 2;
/** A single outage may have ended just after speech was given up, and the next ones must not cost any. */
const PROVEN_TIMES = 2;
/** Two connections do not hear a sentence begin at quite the same moment. */
const SAME_SPEECH_MS = 500;
const REMEMBERED_SUSPECTS = 100;
/** Over music nobody can tell where a sentence ends, and all that waits must not be given up for one. */
const LONGEST_REFUSAL_MS = 15_000;
const PAUSE_CHUNKS = 3;
/** How long the beats of music are, at most. */
const BEAT_CHUNKS = 3;
/** The next beat comes sooner. */
const AFTER_BEATS_CHUNKS = 10;

/** How long a suspect sentence is alone on a new connection. */
const SUSPECT_ANSWER_MS = 5000;

interface Neighbours {
  readonly ctx: SessionContext;
  readonly ending: SessionEnding;
  readonly kept: KeptSpeech;
  readonly link: ProviderLink;
}

interface Charge {
  named: number;
  /** The connections that ended before it was translated. */
  ended: number;
}

export class RefusedSpeech {
  readonly #parts: Neighbours;
  /** By the time at which the speech was captured. */
  readonly #charges = new BoundedMap<number, Charge>(REMEMBERED_SUSPECTS);
  /** When connections began to end without any translation between them, and when the last one did. */
  #fruitlessSinceMs = 0;
  #lastEndMs = -Infinity;
  /** How much speech was given up meanwhile. */
  #givenUp = 0;
  /** The last connection that ended was taken to have ended for that. */
  #hasJustGivenUp = false;
  /** How many sentences errors have named since the last translation, each of them twice. */
  #namedInARow = 0;
  /** How often the provider has gone on after only so much, as one does that refuses words and will refuse others. */
  #refusals = 0;

  constructor(parts: Neighbours) {
    this.#parts = parts;
  }

  /** Several connections have ended with the speech that was sent last. What comes next would get the blame as well. */
  get holdsBackNext(): boolean {
    const { ctx, kept, link } = this.#parts;
    if ((link.lifecycle.sessionAge(ctx.now()) ?? 0) >= SUSPECT_ANSWER_MS) return false;
    const [sent, next] = [kept.buffer.unconfirmed.at(-1), kept.buffer.pending[0]];
    if (!sent || !next || !isSilence(sent) || isSilence(next)) return false;
    const { oldestVoice } = kept;
    if (!oldestVoice) return false;
    // What follows a refused sentence may be refused as well, or be sound.
    return this.#givenUp > 0 || (this.#charges.get(this.#keyOf(oldestVoice))?.ended ?? 0) > 2;
  }

  /** An error names the speech that begins there, perhaps for its words. Returns true when it has to be given up. */
  accuse(startMs: number, refusesWords: boolean): boolean {
    const speech = this.#parts.kept.at(startMs);
    if (!speech || ++this.#chargeOf(speech).named < NAMED_TIMES) return false;
    return refusesWords || this.#namedInARow++ < REFUSED_IN_A_ROW;
  }

  /** The connection has ended. Returns up to where its audio has to be given up; 0 for nothing. */
  noteEnd(): number {
    const { ending, kept, link } = this.#parts;
    const { oldestVoice: speech } = kept;
    if (!speech) return 0;
    // The buffer drops music without a loss, and in a stop nothing more comes that could push speech out.
    const mayLose = !ending.drain && kept.isSellerAt(speech.sentAtMs);
    const sentMs = link.lifecycle.speech.transmittedMs - speech.sentAtMs;
    const pendingMs = kept.buffer.snapshot().pendingBytes / MICROPHONE_BYTES_PER_MS;
    if (!this.#outlived(speech, mayLose ? sentMs + pendingMs : 0)) return 0;
    return Math.min(this.#firstPauseMs, speech.sentAtMs + LONGEST_REFUSAL_MS);
  }

  noteTranslated(): void {
    // In an outage, the next connections would most likely have ended as well.
    if (this.#hasJustGivenUp && this.#givenUp <= REFUSED_IN_A_ROW) this.#refusals++;
    this.#hasJustGivenUp = false;
    this.#givenUp = this.#namedInARow = 0;
    this.#lastEndMs = -Infinity;
  }

  /** `waitingMs` of audio wait from the speech on: a lot from the beginning when the audience is still behind. */
  #outlived(speech: SentAudio, waitingMs: number): boolean {
    const nowMs = this.#parts.ctx.now();
    // One that has lasted for so long was sound, even if nobody spoke.
    if (nowMs - this.#lastEndMs >= FRUITLESS_MS) [this.#fruitlessSinceMs, this.#givenUp] = [nowMs, 0];
    this.#lastEndMs = nowMs;
    const ended = ++this.#chargeOf(speech).ended;
    const isExpected = this.#refusals >= PROVEN_TIMES && this.#givenUp < REFUSED_IN_A_ROW;
    // The next connection would come too late for all of it.
    const isOverflow = waitingMs + delayForAttempt(PROVIDER_RECONNECT_DELAYS_MS, ended) >= QUEUE_CAPACITY_MS;
    // The last refusal has taken nearly all the time for which speech is kept.
    const isUrgent = isOverflow || (this.#refusals > 0 && waitingMs >= FRUITLESS_MS);
    const isRefusal = isExpected || isUrgent || nowMs - this.#fruitlessSinceMs >= FRUITLESS_MS;
    // Where one after another is given up, it may also be an outage, and each of them was sound.
    const times = isUrgent && this.#givenUp < REFUSED_IN_A_ROW ? URGENT_TIMES : FRUITLESS_TIMES;
    this.#hasJustGivenUp = isRefusal && ended >= times;
    if (this.#hasJustGivenUp) this.#givenUp++;
    return this.#hasJustGivenUp;
  }

  /**
   * Where the seller first paused in what the connection got; infinite when that was nowhere. The beats of music may be
   * as loud as he is, but not for long. What is as short and stands alone is a word.
   */
  get #firstPauseMs(): number {
    const { kept } = this.#parts;
    const entries = kept.buffer.unconfirmed;
    const isSound = (entry: Entry) => !isSilence(entry) && kept.isVoice(entry);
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

  #chargeOf(speech: SentAudio): Charge {
    const key = this.#keyOf(speech);
    const charge = this.#charges.get(key) ?? { named: 0, ended: 0 };
    this.#charges.set(key, charge);
    return charge;
  }

  #keyOf({ capturedAtMs }: SentAudio): number {
    return this.#charges.keys().find((atMs) => Math.abs(atMs - capturedAtMs) < SAME_SPEECH_MS) ?? capturedAtMs;
  }
}

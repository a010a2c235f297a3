// Finds the speech that the provider cannot process. It would otherwise be sent again for ever, and hold back all others.
import { BoundedMap } from '../../../src/shared/bounded.ts';
import { QUEUE_CAPACITY_MS, type SentAudio } from '../../audio/upload/audio-queue.ts';
import { delayForAttempt, PROVIDER_RECONNECT_DELAYS_MS } from '../session-policy.ts';

/** How many errors that name a sentence speak against it. */
const NAMED_TIMES = 2;
/**
 * Any other end of a connection is the provider's own trouble, or the line's, as long as nothing else gets through either.
 * Soon after this time the oldest audio would be dropped anyway, and what was said after it as well.
 */
const FRUITLESS_MS = 90_000;
/** The last of these connections has got the speech alone. */
const FRUITLESS_TIMES = 4;
/** Of a sentence that was given up, the rest may be refused as well, and so may the next one. */
const REFUSED_IN_A_ROW = 2;
/** A single outage may have ended just after speech was given up, and the next ones must not cost any. */
const PROVEN_TIMES = 2;
/** Two connections do not hear a sentence begin at quite the same moment. */
const SAME_SPEECH_MS = 500;
const REMEMBERED_SUSPECTS = 100;

interface Charge {
  named: number;
  /** The connections that ended before it was translated. */
  ended: number;
}

export class RefusedSpeech {
  /** By the time at which the speech was captured. */
  readonly #charges = new BoundedMap<number, Charge>(REMEMBERED_SUSPECTS);
  /** When connections began to end without any translation between them, and when the last one did. */
  #fruitlessSinceMs = 0;
  #lastEndMs = -Infinity;
  /** How much speech was given up meanwhile. */
  #givenUp = 0;
  /** The last connection that ended was taken to have ended for that. */
  #hasJustGivenUp = false;
  /** How often the provider has gone on after only so much, as one does that refuses words. Then it will refuse others as well. */
  #refusals = 0;

  /** An error names the speech. Returns true when it has to be given up. */
  accuse(speech: SentAudio): boolean {
    return ++this.#chargeOf(speech).named >= NAMED_TIMES;
  }

  /**
   * A connection has ended, and this is the oldest speech on it. `waitingMs` of audio wait from there on, which may be a lot
   * from the beginning when the audience is still behind. Returns true when the speech has to be given up.
   */
  outlived(speech: SentAudio, nowMs: number, waitingMs: number): boolean {
    // One that has lasted for so long was sound, even if nobody spoke.
    if (nowMs - this.#lastEndMs >= FRUITLESS_MS) [this.#fruitlessSinceMs, this.#givenUp] = [nowMs, 0];
    this.#lastEndMs = nowMs;
    const ended = ++this.#chargeOf(speech).ended;
    const isExpected = this.#refusals >= PROVEN_TIMES && this.#givenUp < REFUSED_IN_A_ROW;
    // The next connection would come too late for all of it.
    const isOverflow = waitingMs + delayForAttempt(PROVIDER_RECONNECT_DELAYS_MS, ended) >= QUEUE_CAPACITY_MS;
    const isRefusal = isExpected || isOverflow || nowMs - this.#fruitlessSinceMs >= FRUITLESS_MS;
    // What has just been given up leaves no room to wait for so many connections again.
    const isNext = isOverflow && this.#givenUp > 0 && this.#givenUp < REFUSED_IN_A_ROW;
    this.#hasJustGivenUp = isNext || (isRefusal && ended >= FRUITLESS_TIMES);
    if (this.#hasJustGivenUp) this.#givenUp++;
    return this.#hasJustGivenUp;
  }

  noteTranslated(): void {
    // In an outage, the next connections would most likely have ended as well.
    if (this.#hasJustGivenUp && this.#givenUp <= REFUSED_IN_A_ROW) this.#refusals++;
    this.#hasJustGivenUp = false;
    this.#givenUp = 0;
    this.#lastEndMs = -Infinity;
  }

  /** Several connections have ended with it. */
  isProbably(speech: SentAudio | undefined): boolean {
    return speech !== undefined && (this.#charges.get(this.#keyOf(speech))?.ended ?? 0) > 2;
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

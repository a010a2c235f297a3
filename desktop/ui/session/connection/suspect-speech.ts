// Finds the speech that the provider cannot process. It would otherwise be sent again for ever, and hold back all others.
import { BoundedMap } from '../../../src/shared/bounded.ts';
import type { SentAudio } from '../../audio/upload/audio-queue.ts';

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
/** Two connections do not hear a sentence begin at quite the same moment. */
const SAME_SPEECH_MS = 500;
const REMEMBERED_SUSPECTS = 100;

interface Charge {
  named: number;
  /** The connections that ended before it was translated. */
  ended: number;
}

export class SuspectSpeech {
  /** By the time at which the speech was captured. */
  readonly #charges = new BoundedMap<number, Charge>(REMEMBERED_SUSPECTS);
  /** When the first connection ended since the last translation. */
  #fruitlessSinceMs = Infinity;
  /** Speech was given up, and nothing has been translated since. */
  #hasGivenUp = false;
  /**
   * How much more speech may be given up without waiting for so long. A provider that has gone on after such speech will refuse
   * other words as well.
   */
  #expectedRefusals = 0;

  /** An error names the speech. Returns true when it has to be given up. */
  accuse(speech: SentAudio): boolean {
    return ++this.#chargeOf(speech).named >= NAMED_TIMES;
  }

  /** A connection has ended, and this is the oldest speech on it. Returns true when it has to be given up. */
  outlived(speech: SentAudio, nowMs: number): boolean {
    this.#fruitlessSinceMs = Math.min(this.#fruitlessSinceMs, nowMs);
    const isRefusal = this.#expectedRefusals > 0 || nowMs - this.#fruitlessSinceMs >= FRUITLESS_MS;
    if (++this.#chargeOf(speech).ended < FRUITLESS_TIMES || !isRefusal) return false;
    this.#hasGivenUp = true;
    this.#expectedRefusals = Math.max(0, this.#expectedRefusals - 1);
    return true;
  }

  noteTranslated(): void {
    if (this.#hasGivenUp) this.#expectedRefusals = REFUSED_IN_A_ROW;
    this.#hasGivenUp = false;
    this.#fruitlessSinceMs = Infinity;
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

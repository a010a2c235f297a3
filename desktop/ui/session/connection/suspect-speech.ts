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
const FRUITLESS_TIMES = 5;
/** Two connections do not hear a sentence begin at quite the same moment. */
const SAME_SPEECH_MS = 500;
const REMEMBERED_SUSPECTS = 100;

interface Charge {
  readonly sinceMs: number;
  named: number;
  /** The connections that ended before it was translated. */
  ended: number;
}

export class SuspectSpeech {
  /** By the time at which the speech was captured. */
  readonly #charges = new BoundedMap<number, Charge>(REMEMBERED_SUSPECTS);

  /** An error names the speech. Returns true when it has to be given up. */
  accuse(speech: SentAudio, nowMs: number): boolean {
    return ++this.#chargeOf(speech, nowMs).named >= NAMED_TIMES;
  }

  /** A connection has ended, and this is the oldest speech on it. Returns true when it has to be given up. */
  outlived(speech: SentAudio, nowMs: number): boolean {
    const charge = this.#chargeOf(speech, nowMs);
    return ++charge.ended >= FRUITLESS_TIMES && nowMs - charge.sinceMs >= FRUITLESS_MS;
  }

  /** Several connections have ended with it. */
  isProbably(speech: SentAudio | undefined): boolean {
    return speech !== undefined && (this.#charges.get(this.#keyOf(speech))?.ended ?? 0) > 2;
  }

  #chargeOf(speech: SentAudio, nowMs: number): Charge {
    const key = this.#keyOf(speech);
    const charge = this.#charges.get(key) ?? { sinceMs: nowMs, named: 0, ended: 0 };
    this.#charges.set(key, charge);
    return charge;
  }

  #keyOf({ capturedAtMs }: SentAudio): number {
    return this.#charges.keys().find((atMs) => Math.abs(atMs - capturedAtMs) < SAME_SPEECH_MS) ?? capturedAtMs;
  }
}

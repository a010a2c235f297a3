// Finds the speech that the provider cannot process. It would otherwise be sent again for ever, and hold back all others.
import { BoundedMap } from '../../../src/shared/bounded.ts';
import type { SentAudio } from '../../audio/upload/ingress-buffer.ts';

/**
 * What the end of a connection says against the oldest speech on it: an error that names the sentence, any other error of
 * the provider, and a close, for which the line is the likelier cause.
 */
export const BLAME = { sentenceRefused: 5, providerError: 3, closed: 1 };
const FULL_BLAME = 10;
/** Two connections do not hear a sentence begin at quite the same moment. */
const SAME_SPEECH_MS = 500;
const REMEMBERED_SUSPECTS = 100;

export class SuspectSpeech {
  /** By the time at which the speech was captured. */
  readonly #blame = new BoundedMap<number, number>(REMEMBERED_SUSPECTS);

  /** Returns true when the speech has to be given up. */
  accuse(speech: SentAudio, blame: number): boolean {
    const total = this.#blameOf(speech) + blame;
    this.#blame.set(this.#keyOf(speech), total);
    return total >= FULL_BLAME;
  }

  /** It was accused more than once. */
  isProbably(speech: SentAudio | undefined): boolean {
    return speech !== undefined && this.#blameOf(speech) > BLAME.providerError;
  }

  #blameOf(speech: SentAudio): number {
    return this.#blame.get(this.#keyOf(speech)) ?? 0;
  }

  #keyOf({ capturedAtMs }: SentAudio): number {
    return this.#blame.keys().find((atMs) => Math.abs(atMs - capturedAtMs) < SAME_SPEECH_MS) ?? capturedAtMs;
  }
}

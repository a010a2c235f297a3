// Finds the speech that the provider cannot process. It would otherwise be sent again for ever, and hold back all others.
import type { SentAudio } from '../../audio/upload/ingress-buffer.ts';

/**
 * What the end of a connection says against the oldest speech on it: an error that names the sentence, any other error of
 * the provider, and a close, for which the line is the likelier cause.
 */
export const BLAME = { sentenceRefused: 5, providerError: 3, closed: 1 };
const FULL_BLAME = 10;
/** Two connections do not hear a sentence begin at quite the same moment. */
const SAME_SPEECH_MS = 500;

export class SuspectSpeech {
  #capturedAtMs = -Infinity;
  #blame = 0;

  /** Returns true when the speech has to be given up. */
  accuse(speech: SentAudio, blame: number): boolean {
    this.#blame = blame + (this.#isSame(speech) ? this.#blame : 0);
    this.#capturedAtMs = speech.capturedAtMs;
    return this.#blame >= FULL_BLAME;
  }

  /** It was accused more than once. */
  isProbably(speech: SentAudio | undefined): boolean {
    return speech !== undefined && this.#blame > BLAME.providerError && this.#isSame(speech);
  }

  #isSame({ capturedAtMs }: SentAudio): boolean {
    return Math.abs(capturedAtMs - this.#capturedAtMs) < SAME_SPEECH_MS;
  }
}

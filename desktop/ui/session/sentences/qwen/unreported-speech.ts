// For a Qwen that sends its translations and says nothing of what it has heard: where the sentence of each has ended, as far as
// our own detector can tell.
import { BoundedMap } from '../../../../src/shared/bounded.ts';
import type { StreamNeighbours } from '../stream-neighbours.ts';
import { QWEN_REMEMBERED_UNITS } from './qwen-native-units.ts';

/** One translation may hold several sentences. But what was said so long ago has been translated by now. */
const LATEST_TRANSLATION_MS = 8000;

export class UnreportedSpeech {
  readonly #link: StreamNeighbours['link'];
  readonly #endMs = new BoundedMap<string, number>(QWEN_REMEMBERED_UNITS);
  #translatedMs = 0;

  constructor({ link }: Pick<StreamNeighbours, 'link'>) {
    this.#link = link;
  }

  /** The text of a translation is whole. */
  noteTranslation(unitId: string, silenceMs: number): void {
    if (this.#endMs.has(unitId)) return;
    const { speech } = this.#link.lifecycle;
    const nextMs = speech.nextSentenceEndMs(this.#translatedMs, silenceMs);
    this.#translatedMs = Math.max(nextMs, speech.lastSentenceEndMs(LATEST_TRANSLATION_MS));
    this.#endMs.set(unitId, this.#translatedMs);
  }

  /** How much of the audio needs no connection any more once the audience has that translation; 0 if Qwen tells itself. */
  endOf(unitId: string): number {
    return this.#link.lifecycle.speech.isNoticed ? 0 : (this.#endMs.get(unitId) ?? 0);
  }
}

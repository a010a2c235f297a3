// For a Qwen that sends its translations and says nothing of what it has heard: where the sentence of each has ended, as far as
// our own detector can tell.
import { BoundedMap } from '../../../../src/shared/bounded.ts';
import type { StreamNeighbours } from '../stream-neighbours.ts';
import { QWEN_REMEMBERED_UNITS } from './qwen-native-units.ts';

/** One translation may hold several sentences. But what was said so long ago has been translated by now. */
const LATEST_TRANSLATION_MS = 10_000;

type Neighbours = Pick<StreamNeighbours, 'ctx' | 'link'>;

export class UnreportedSpeech {
  readonly #parts: Neighbours;
  readonly #endMs = new BoundedMap<string, number>(QWEN_REMEMBERED_UNITS);
  #translatedMs = 0;

  constructor(parts: Neighbours) {
    this.#parts = parts;
  }

  /** The text of a translation is whole. */
  noteTranslation(unitId: string, silenceMs: number): void {
    if (this.#endMs.has(unitId)) return;
    const { ctx, link } = this.#parts;
    const { speech } = link.lifecycle;
    // After an outage, minutes are sent at once.
    const unheardMs = speech.unheardMs(ctx.now());
    const nextMs = speech.nextSentenceEndMs(this.#translatedMs, silenceMs + unheardMs);
    this.#translatedMs = Math.max(nextMs, speech.lastSentenceEndMs(LATEST_TRANSLATION_MS + unheardMs));
    this.#endMs.set(unitId, this.#translatedMs);
  }

  /** How much of the audio needs no connection any more once the audience has that translation; 0 if Qwen tells itself. */
  endOf(unitId: string): number {
    return this.#parts.link.lifecycle.speech.isNoticed ? 0 : (this.#endMs.get(unitId) ?? 0);
  }
}

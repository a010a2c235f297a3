// For a Qwen that does not say where it hears speech, and may send nothing but translations: how far in the audio each of them
// reaches, as far as we can tell by our own ear.
import { BoundedMap } from '../../../../src/shared/bounded.ts';
import type { StreamNeighbours } from '../stream-neighbours.ts';
import { QWEN_REMEMBERED_UNITS } from './qwen-native-units.ts';

/** One translation may hold several sentences. But what was said so long ago has been translated by now. */
const LATEST_TRANSLATION_MS = 10_000;

type Neighbours = Pick<StreamNeighbours, 'ctx' | 'link' | 'upload'>;

export class TranslationReach {
  readonly #parts: Neighbours;
  readonly #endMs = new BoundedMap<string, number>(QWEN_REMEMBERED_UNITS);
  #translatedMs = 0;

  constructor(parts: Neighbours) {
    this.#parts = parts;
  }

  /** The text of a translation is whole. */
  noteTranslation(unitId: string, silenceMs: number): void {
    if (this.#endMs.has(unitId)) return;
    const { ctx, link, upload } = this.#parts;
    const { speech } = link.lifecycle;
    // After an outage, minutes are sent at once.
    const unheardMs = speech.unheardMs(ctx.now());
    const nextMs = speech.isNoticed ? 0 : speech.nextSentenceEndMs(this.#translatedMs, silenceMs + unheardMs);
    // Over music, and where the seller hardly pauses, our detector hears no end.
    const translatedMs = speech.transmittedMs - LATEST_TRANSLATION_MS - unheardMs;
    this.#translatedMs = Math.max(nextMs, upload.quietestBefore(translatedMs));
    this.#endMs.set(unitId, this.#translatedMs);
  }

  /** How much of the audio needs no connection any more once the audience has that translation; 0 if Qwen tells itself. */
  endOf(unitId: string): number {
    return this.#parts.link.lifecycle.speech.isLocated ? 0 : (this.#endMs.get(unitId) ?? 0);
  }
}

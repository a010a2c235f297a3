// For a Qwen that does not say where it hears speech, and may send nothing but translations: how far in the audio each
// of them reaches, as far as we can tell by our own ear.
import { BoundedMap } from '../../../../src/shared/bounded.ts';
import type { SentAudio } from '../../../audio/upload/audio-queue.ts';
import { LATEST_TRANSLATION_MS } from '../../hearing/assumptions.ts';
import type { StreamNeighbours } from '../stream-neighbours.ts';
import { QWEN_REMEMBERED_UNITS } from './qwen-native-units.ts';

/** Nobody speaks for so long without a breath. */
const QUIET_WITHIN_MS = 5000;

type Neighbours = Pick<StreamNeighbours, 'ctx' | 'kept' | 'link'>;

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
    const { ctx, link } = this.#parts;
    const { speech } = link.lifecycle;
    // After an outage, minutes are sent at once.
    const unheardMs = speech.unheardMs(ctx.now());
    const nextMs = speech.isNoticed ? 0 : speech.nextSentenceEndMs(this.#translatedMs, silenceMs + unheardMs);
    // Over music, and where the seller hardly pauses, our detector hears no end.
    const translatedMs = speech.transmittedMs - LATEST_TRANSLATION_MS - unheardMs;
    this.#translatedMs = Math.max(nextMs, this.#quietestBefore(translatedMs));
    this.#endMs.set(unitId, this.#translatedMs);
  }

  /** How much of the audio is no longer needed once the audience has that translation; 0 if Qwen tells itself. */
  endOf(unitId: string): number {
    return this.#parts.link.lifecycle.speech.isLocated ? 0 : (this.#endMs.get(unitId) ?? 0);
  }

  /** The middle of the quietest moment in the seconds before `untilMs`; 0 when they were let go of. */
  #quietestBefore(untilMs: number): number {
    const isNear = ({ sentAtMs }: SentAudio) => sentAtMs < untilMs && sentAtMs >= untilMs - QUIET_WITHIN_MS;
    const entries = this.#parts.kept.buffer.unconfirmed.filter(isNear);
    const levels = entries.map(({ level }) => level);
    const loudness = levels.slice(1, -1).map((_, at) => Math.max(...levels.slice(at, at + 3)));
    return entries[loudness.indexOf(Math.min(...loudness)) + 1]?.sentAtMs ?? 0;
  }
}

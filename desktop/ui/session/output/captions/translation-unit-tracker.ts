// Turns translation events into caption units, also for a provider that gives its sentences no ids.
import { BoundedMap } from '../../../../src/shared/bounded.ts';
import {
  textOfEvent,
  textSideOf,
  timingKey,
  type NormalizedProviderEvent,
} from '../../provider-events/provider-event.ts';

const REMEMBERED_UNITS = 128;

export interface CaptionUnit {
  readonly unitId: string;
  readonly text: string;
  readonly final: boolean;
  readonly generation: number;
  readonly receivedAtMs: number;
}

export class TranslationUnitTracker {
  readonly #units = new BoundedMap<string, { readonly text: string; readonly final: boolean }>(REMEMBERED_UNITS);
  readonly #unitByTiming = new BoundedMap<string, string>(REMEMBERED_UNITS);
  #generation = -1;
  #ordinal = 0;
  /** The unit that an event without an id continues. */
  #activeId = '';

  update(event: NormalizedProviderEvent, generation: number, receivedAtMs: number): CaptionUnit | null {
    // Other providers may leave the id out; their events are matched by timing or by the active
    // unit.
    const lacksId = event.provider === 'qwen' && !event.providerUnitId;
    if (generation < this.#generation || textSideOf(event) !== 'translation' || lacksId) return null;
    if (generation > this.#generation) this.#begin(generation);
    const final = event.kind === 'translation_final';
    const timing = final ? timingKey(event) : '';
    const given = textOfEvent(event);
    // The provider's id wins, then the unit that an earlier final with this timing was given, then
    // the active unit. Provisional events look up the empty timing, which is not stored, so
    // without an id they fall through to the active unit.
    const unitId = event.providerUnitId ?? this.#unitByTiming.get(timing) ?? this.#activeUnit(event, timing);
    const known = this.#units.get(unitId);
    if (!unitId || (known?.final && !final)) return null;

    const previous = known?.text ?? '';
    const appends = !final && event.provisionalMode === 'append';
    // Appending turns "Item " and "2" into "Item 2". Otherwise the new text replaces the old, and
    // a blank one keeps it, so a final without text closes the unit with its last provisional
    // words.
    const text = appends ? previous + given : given.trim() ? given : previous;
    if (!text.trim()) return null;
    this.#units.set(unitId, { text, final });
    if (timing) this.#unitByTiming.set(timing, unitId);
    return { unitId, text, final, generation, receivedAtMs };
  }

  /**
   * The ordinal is not reset, so ids made here do not repeat in a later generation.
   */
  #begin(generation: number): void {
    this.#generation = generation;
    this.#activeId = '';
    this.#units.clear();
    this.#unitByTiming.clear();
  }

  /** Returns the empty text when a new unit is due but the event has nothing to show in it. */
  #activeUnit(event: NormalizedProviderEvent, timing: string): string {
    const active = this.#units.get(this.#activeId);
    const text = textOfEvent(event).trim();
    // Without timing, a repeated final can be known just by its text. It updates the finished unit
    // instead of opening a second one.
    const repeatsFinal = event.kind === 'translation_final' && !timing && text === active?.text.trim();
    if (active && (!active.final || repeatsFinal)) return this.#activeId;
    if (!text) return '';
    this.#activeId = `${event.provider}-native-${++this.#ordinal}`;
    return this.#activeId;
  }
}

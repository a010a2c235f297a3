// Rolling captions: the latest two sentences of one connection, one below the other.
import { BoundedSet } from '../../../../src/shared/bounded.ts';
import type { CaptionUnit } from './translation-unit-tracker.ts';

const SHOWN_UNITS = 2;

export interface Caption {
  readonly translation: string;
  readonly source: string;
  /** The newest of the shown units. */
  readonly unitId: string;
  readonly updatedUnitId: string;
  readonly generation: number;
  readonly sentenceCount: number;
  readonly receivedAtMs: number;
  readonly displayedAtMs: number;
}

export type CaptionLines = Pick<Caption, 'translation' | 'source' | 'unitId'>;

export class CaptionPublisher {
  readonly #publish: (caption: Caption) => void;
  readonly #now: () => number;
  /** Oldest first. */
  readonly #shown = new Map<string, { readonly text: string; readonly source: string; readonly final: boolean }>();
  readonly #retired = new BoundedSet<string>(128);
  #generation = -1;

  constructor(publish: (caption: Caption) => void, now: () => number) {
    this.#publish = publish;
    this.#now = now;
  }

  get generation(): number {
    return this.#generation;
  }

  get lines(): CaptionLines {
    const units = [...this.#shown.values()];
    return {
      translation: units.map((unit) => unit.text).join('\n'),
      source: units.flatMap((unit) => unit.source || []).join('\n'),
      unitId: [...this.#shown.keys()].at(-1) ?? '',
    };
  }

  get newestText(): string {
    return [...this.#shown.values()].at(-1)?.text ?? '';
  }

  /** The empty text when the unit is not shown. */
  textOf(unitId: string): string {
    return this.#shown.get(unitId)?.text ?? '';
  }

  reset(generation: number): void {
    if (generation < this.#generation) return;
    this.#generation = generation;
    this.#shown.clear();
    this.#retired.clear();
  }

  /** Returns false when the unit is not shown: it has scrolled away, or its final text is there already. */
  update({
    unitId,
    text,
    final,
    generation,
    receivedAtMs,
    source,
  }: CaptionUnit & { readonly source?: string }): boolean {
    const known = this.#shown.get(unitId);
    if (generation !== this.#generation || this.#retired.has(unitId) || !text.trim() || (known?.final && !final))
      return false;
    this.#shown.set(unitId, { text: text.trim(), source: source?.trim() || (known?.source ?? ''), final });
    for (const oldId of [...this.#shown.keys()].slice(0, -SHOWN_UNITS)) {
      this.#shown.delete(oldId);
      this.#retired.add(oldId);
    }
    this.#publish({
      ...this.lines,
      updatedUnitId: unitId,
      generation,
      sentenceCount: this.#shown.size,
      receivedAtMs,
      displayedAtMs: this.#now(),
    });
    return true;
  }

  /** Gives a unit the source that was paired with it after its last text. Returns null when the unit is not shown. */
  bindSource(unitId: string, source: string): CaptionLines | null {
    const known = this.#shown.get(unitId);
    if (!known) return null;
    this.#shown.set(unitId, { ...known, source: source.trim() });
    return this.lines;
  }

  /** For a unit that its provider may have given no id. */
  bindSourceByText(text: string, source: string): CaptionLines | null {
    const unitId = [...this.#shown.keys()].findLast((id) => this.#shown.get(id)?.text === text.trim());
    return unitId === undefined ? null : this.bindSource(unitId, source);
  }

  /** Takes back the given unit, or all that are unfinished. Returns null when nothing of them is shown. */
  withdraw(unitId?: string): CaptionLines | null {
    const withdrawn = [...this.#shown].filter(([id, { final }]) => (unitId === undefined ? !final : id === unitId));
    for (const [id] of withdrawn) this.#shown.delete(id);
    return withdrawn.length > 0 ? this.lines : null;
  }
}

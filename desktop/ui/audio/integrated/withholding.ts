// Blocks single sentences whose translation must not be heard.
import type { Lineup } from './lineup.ts';

const WITHHELD_UNIT_LIMIT = 20;

export class Withholding {
  /** Units whose sentence has not opened yet. */
  readonly #textUnitIds = new Set<string>();
  readonly #lineup: Lineup;

  constructor(lineup: Lineup) {
    this.#lineup = lineup;
  }

  reject(textUnitId: string): boolean {
    const lineup = this.#lineup;
    const plan = lineup.planOfUnit(textUnitId);
    if (!plan || plan.text.isFrozen || plan.started) return false;
    plan.markTranslationRejected();
    lineup.abort(plan, 'translation-safety-blocked');
    lineup.advance(plan);
    return true;
  }

  withhold(textUnitId: string): boolean {
    if (!textUnitId || this.#lineup.stopped) return false;
    if (this.#lineup.planOfUnit(textUnitId)) return this.reject(textUnitId);
    if (this.#textUnitIds.size < WITHHELD_UNIT_LIMIT) this.#textUnitIds.add(textUnitId);
    return this.#textUnitIds.has(textUnitId);
  }

  /** Returns whether the unit is withheld, and forgets it: it applies to one sentence only. */
  takeWithheld(textUnitId: string): boolean {
    return this.#textUnitIds.delete(textUnitId);
  }

  clear(): void {
    this.#textUnitIds.clear();
  }
}

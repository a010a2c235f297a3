// Releases clauses to the separate voice in order. One whose source is about to arrive waits a moment for it.
import type { Timer } from '../../../src/shared/timers.ts';
import { buildCuePlanEntries } from '../../audio/cues/cue-planner.ts';
import type { OutputClause } from '../output/output-clause.ts';
import { speakClause, type ClauseSpeakers } from '../output/voices/speak-clause.ts';
import { SPLIT_TTS_SOURCE_WAIT_MS } from '../session-policy.ts';
import { recallClauseMemory } from './memory-feed.ts';

type ClauseUnit = Omit<OutputClause, 'text' | 'source'>;

function shareSource(texts: readonly string[], sourceText: string, unit: ClauseUnit): OutputClause[] {
  return buildCuePlanEntries(texts, sourceText).map((entry) => ({
    ...unit,
    text: entry.translatedText,
    source: entry.sourceText,
  }));
}

export class ClauseRelease {
  readonly #parts: ClauseSpeakers;
  #pending: OutputClause[] = [];
  #waitTimer: Timer | null = null;

  constructor(parts: ClauseSpeakers) {
    this.#parts = parts;
  }

  get waiting(): boolean {
    return this.#pending.length > 0;
  }

  queue(texts: readonly string[], sourceText: string, unit: ClauseUnit): void {
    this.#pending.push(...shareSource(texts, sourceText, unit));
    this.#flush();
  }

  /** Divides a source that came late among the unit's waiting clauses. */
  bindSource(unit: ClauseUnit, sourceText: string): void {
    const own = this.#pending.filter(({ unitId }) => unitId === unit.unitId);
    const shared = shareSource(
      own.map(({ text }) => text),
      sourceText,
      unit,
    );
    this.#pending = this.#pending.map((clause) => shared[own.indexOf(clause)] ?? clause);
    this.#flush();
  }

  /** No source will come any more, so nothing waits for one. */
  end(): void {
    this.#flush({ waitIsOver: true });
  }

  #flush({ waitIsOver = false } = {}): void {
    const { ctx } = this.#parts;
    // Qwen's sources reach their cues later, inside the player, so its clauses never wait.
    const awaitsSource = ({ source, providerUnitId }: OutputClause) =>
      ctx.provider !== 'qwen' && !source && providerUnitId;
    const firstHeld = waitIsOver ? -1 : this.#pending.findIndex(awaitsSource);
    for (const clause of this.#pending.splice(0, firstHeld < 0 ? Infinity : firstHeld)) {
      recallClauseMemory(ctx, clause);
      speakClause(this.#parts, clause);
    }
    if (!this.waiting) {
      ctx.timers.clearTimer(this.#waitTimer);
      this.#waitTimer = null;
    } else this.#waitTimer ??= ctx.timers.setTimer(() => this.#flush({ waitIsOver: true }), SPLIT_TTS_SOURCE_WAIT_MS);
  }
}

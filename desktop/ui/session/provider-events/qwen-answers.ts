// Which translation a frame of Qwen belongs to when it does not say so. Hosts differ: a packet of the voice may name only
// its answer, or nothing, and a source text may be linked to its translation only by coming within the answer.
import { BoundedMap } from '../../../src/shared/bounded.ts';

const REMEMBERED_ANSWERS = 64;

interface Answer {
  readonly answerId: string;
  /** The translation. */
  readonly providerUnitId: string;
  sourceUnitId?: string;
  isOver: boolean;
}

export class QwenAnswers {
  readonly #answers = new BoundedMap<string, Answer>(REMEMBERED_ANSWERS);
  #newest: Partial<Pick<Answer, 'answerId' | 'providerUnitId'>> = {};
  #namesLinks = false;

  /** The answer that has begun last. */
  get newest() {
    return this.#newest;
  }

  /** Qwen says itself what belongs together. */
  noteLink(): void {
    this.#namesLinks = true;
  }

  begin(answerId: string | undefined, providerUnitId: string | undefined): void {
    if (!answerId || !providerUnitId) return;
    this.#newest = { answerId, providerUnitId };
    this.#answers.set(answerId, { answerId, providerUnitId, isOver: false });
  }

  /** Qwen works in order, so the answers before this one are over as well. */
  end(answerId = ''): void {
    if (!this.#answers.has(answerId)) return;
    for (const answer of this.#answers.values()) {
      answer.isOver = true;
      if (answer.answerId === answerId) return;
    }
  }

  unitOf(answerId = ''): string | undefined {
    return this.#answers.get(answerId)?.providerUnitId;
  }

  /** Returns the translation in whose answer this source text has come, unless Qwen names the links. */
  translationOf(sourceUnitId: string): string | undefined {
    if (this.#namesLinks) return undefined;
    const answers = [...this.#answers.values()];
    const answer =
      answers.find((known) => known.sourceUnitId === sourceUnitId) ??
      answers.find((known) => !known.isOver && !known.sourceUnitId);
    if (answer) answer.sourceUnitId = sourceUnitId;
    return answer?.providerUnitId;
  }
}

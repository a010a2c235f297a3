// All that belongs to the sentences of one provider connection. A handoff or a fault replaces it whole.
import { textSideOf, type NormalizedProviderEvent } from '../provider-events/provider-event.ts';
import { TranscriptAccumulator } from '../provider-events/transcript-accumulator.ts';
import { ClauseRelease } from './clause-release.ts';
import { CurrentUnit } from './current-unit.ts';
import { AnswerEnds } from './qwen/answer-ends.ts';
import type { FirstClauseDiagnostic } from './qwen/qwen-diagnostics.ts';
import { QwenSentences } from './qwen/qwen-sentences.ts';
import type { RepeatedSentences } from './repeated-sentences.ts';
import type { StreamNeighbours, StreamState } from './stream-neighbours.ts';
import { VolcengineSentences } from './volcengine/volcengine-sentences.ts';

/** What all streams of a session share. */
export interface SessionWide {
  readonly nextUnitId: () => string;
  readonly repeats: RepeatedSentences;
  readonly firstClause: FirstClauseDiagnostic;
}

export class TranslationStream implements StreamState {
  readonly accumulator = new TranscriptAccumulator();
  readonly unit: CurrentUnit;
  readonly clauses: ClauseRelease;
  readonly answerEnds: AnswerEnds;
  readonly #parts: StreamNeighbours;
  readonly #sentences: QwenSentences | VolcengineSentences;

  constructor(parts: StreamNeighbours, { nextUnitId, repeats, firstClause }: SessionWide) {
    this.#parts = parts;
    this.unit = new CurrentUnit(nextUnitId);
    this.clauses = new ClauseRelease(parts);
    this.answerEnds = new AnswerEnds(parts.ctx);
    this.#sentences =
      parts.ctx.provider === 'qwen'
        ? new QwenSentences(parts, this, repeats, firstClause)
        : new VolcengineSentences(parts, this);
  }

  /** No sentence is half translated, and no clause waits. */
  get outputSettled(): boolean {
    return this.unit.closed && !this.clauses.waiting;
  }

  /** Text has arrived that has not been passed to the output yet. */
  get holdsOutput(): boolean {
    return this.clauses.waiting || (this.#sentences instanceof VolcengineSentences && this.#sentences.holdsFinals);
  }

  /** A sentence's text has come, but Qwen's own voice for it has not begun or not ended yet. */
  get voiceDue(): boolean {
    return this.#sentences instanceof QwenSentences && this.#sentences.voiceDue;
  }

  get nothingLeft(): boolean {
    return this.outputSettled && this.#sentences.allFinal;
  }

  /** Without a separate voice, captions roll with every event. Returns true when that was all there is to do with it. */
  presentAtOnce(event: NormalizedProviderEvent): boolean {
    const { ctx, link, subtitles } = this.#parts;
    if (ctx.splitTtsEnabled || textSideOf(event) !== 'translation') return false;
    if (this.#sentences instanceof QwenSentences) return this.#sentences.acceptNativeText(event);
    subtitles.presentNativeCaption(event, link.generation, undefined);
    return false;
  }

  accept(event: NormalizedProviderEvent): void {
    this.#sentences.accept(event);
  }

  /** Releases what waits for another event, and cancels its timers. */
  end(): void {
    this.answerEnds.acceptAll();
    this.#sentences.end();
    this.clauses.end();
  }

  /** The provider translates nothing more. */
  finish(): void {
    if (this.#sentences instanceof QwenSentences) this.#sentences.finish();
  }

  /** For an error that names the speech. Calls `refuse` unless that is translated all the same. */
  refuseUntranslated(sourceUnitId: string, refuse: (goesOn: boolean) => void): void {
    if (this.#sentences instanceof QwenSentences) this.#sentences.refuseUntranslated(sourceUnitId, refuse);
    else refuse(false);
  }

  get owedFinals(): NormalizedProviderEvent[] {
    return this.#sentences instanceof QwenSentences ? this.#sentences.owedFinals : [];
  }

  /** The unit of the speech that an error refuses; empty when its translation has come whole. */
  speechBehind({ translationProviderUnitId = '' }: NormalizedProviderEvent): string {
    return this.#sentences instanceof QwenSentences ? this.#sentences.speechBehind(translationProviderUnitId) : '';
  }

  /** The seller speaks on, and Qwen has broken off that translation for it. */
  isInterrupted({ translationProviderUnitId = '' }: NormalizedProviderEvent): boolean {
    return this.#sentences instanceof QwenSentences && this.#sentences.isInterrupted(translationProviderUnitId);
  }

  /** The connection is lost. What it has not brought to its end will be translated again. */
  withdrawUnfinished(): void {
    if (this.#sentences instanceof QwenSentences) this.#sentences.withdrawUnfinished();
  }
}

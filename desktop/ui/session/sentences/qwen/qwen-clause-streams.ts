// Cuts Qwen's confirmed text into clauses for a separate voice while the sentence still grows. Provisional text is never spoken.
import { TtsPhraseSegmenter } from '../../../audio/speech-core/phrase-segmenter.ts';
import { qwenClauseUnit } from '../../output/output-clause.ts';
import { DEFAULT_TUNING } from '../../session-policy.ts';
import type { ClauseRelease } from '../clause-release.ts';
import type { StreamNeighbours } from '../stream-neighbours.ts';
import type { FirstClauseDiagnostic } from './qwen-diagnostics.ts';
import { QWEN_REMEMBERED_UNITS } from './qwen-native-units.ts';

/**
 * Each translation unit gets a segmenter of its own, opened by its first text and dropped after
 * its final or when the unit is discarded. Partials and finals take the same path: the text goes
 * through the segmenter, the outcome is noted for the diagnostic, and the clauses are queued under
 * a unit made from connection generation and unit id. The `emitted` flag carries over from
 * partials to the final and decides whether the source text goes with it.
 */
interface ClauseStream {
  readonly segmenter: TtsPhraseSegmenter;
  emitted: boolean;
}

type Neighbours = Pick<StreamNeighbours, 'ctx' | 'link'>;

export class QwenClauseStreams {
  readonly #parts: Neighbours;
  readonly #clauses: ClauseRelease;
  readonly #diagnostic: FirstClauseDiagnostic;
  readonly #streams = new Map<string, ClauseStream>();

  constructor(parts: Neighbours, clauses: ClauseRelease, diagnostic: FirstClauseDiagnostic) {
    this.#parts = parts;
    this.#clauses = clauses;
    this.#diagnostic = diagnostic;
  }

  pushPartial(unitId: string, confirmedText: string): void {
    const { events } = this.#parts.ctx;
    const activeStreamCount = this.#streams.size;
    // Only a new unit is turned away. With 40 open, the 41st gets no early clauses, but
    // `pushFinal` has no such limit and still speaks its final.
    if (!this.#streams.has(unitId) && activeStreamCount >= QWEN_REMEMBERED_UNITS) {
      const detail = { reasonCode: 'active-stream-capacity', activeStreamCount, finalFallbackPreserved: true } as const;
      return events.record('provider.stable_translation_partial_ignored', detail);
    }
    const releasedClauseCount = this.#release(unitId, confirmedText, '', false);
    if (releasedClauseCount > 0) events.record('provider.stable_translation_clause_released', { releasedClauseCount });
  }

  /**
   * `emitted` is read before `#release` can set it, so it tells of earlier partials only. A second
   * final for the same id would meet a fresh segmenter and be queued again; the caller must let
   * just one through.
   */
  pushFinal(unitId: string, text: string, sourceText: string): void {
    // The whole source would be wrong under the rest of a sentence that is partly spoken.
    this.#release(unitId, text, this.#streams.get(unitId)?.emitted ? '' : sourceText, true);
    this.discard(unitId);
  }

  discard(unitId: string): void {
    this.#streams.delete(unitId);
  }

  #release(unitId: string, text: string, sourceText: string, final: boolean): number {
    const stream = this.#streams.get(unitId) ?? this.#open(unitId);
    const phrases = stream.segmenter.push(text, text, final);
    const isEnglish = this.#parts.ctx.settings.targetLanguage === 'en';
    // In English, phrases cut by one push are spoken as one clause: two phrases become one string
    // and count as 1.
    const clauses = isEnglish && phrases.length > 1 ? [phrases.join(' ')] : phrases;
    const released = final ? 'released-final' : 'released-stable';
    const reasonCode = clauses.length > 0 ? released : 'waiting-for-boundary';
    this.#diagnostic.note(unitId, { reasonCode, confirmedChars: text.length, releasedClauseCount: clauses.length });
    // Once true it stays true, even when a later push yields nothing.
    stream.emitted ||= clauses.length > 0;
    this.#clauses.queue(clauses, sourceText, qwenClauseUnit(this.#parts.link.generation, unitId));
    return clauses.length;
  }

  #open(unitId: string): ClauseStream {
    const tuning = this.#parts.ctx.translationTuning ?? DEFAULT_TUNING;
    const segmenter = new TtsPhraseSegmenter({
      emitProvisionalOpening: false,
      emitThresholdCuts: false,
      emitWeakBoundaries: tuning.qwenSpeechSegmentation !== 'sentence',
      minWeakBoundaryWords: tuning.qwenMinClauseWords,
      minWeakBoundaryChars: tuning.qwenMinClauseChars,
    });
    const stream = { segmenter, emitted: false };
    this.#streams.set(unitId, stream);
    return stream;
  }
}

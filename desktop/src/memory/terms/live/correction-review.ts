// What becomes of a session's corrections after it: they wait for the seller's confirmation, except for the risky ones.
import { errorCode, errorMessage } from '../../../shared/errors.ts';
import type { CorrectionReview, SessionCorrection } from '../../../shared/memory/session-memory-types.ts';
import { parseJson } from '../../../shared/values.ts';
import { change, type StoreParts } from '../store-parts.ts';
import { CANDIDATES_FULL, saveCandidate } from '../stored/candidates.ts';
import { normalizedCandidate } from '../stored/term-requests.ts';
import { MAX_SESSION_CORRECTIONS } from './corrections.ts';

function candidateOf({ sourceText, targetText, targetLanguage, scope }: SessionCorrection) {
  return {
    category: 'correction',
    sourceText,
    targetText,
    targetLanguage,
    scope,
    priority: 90,
    validUntil: null,
    highRisk: false,
    evidenceKind: 'explicit-correction',
    evidenceExcerpt: '直播中由操作员明确纠正；停播后等待人工确认',
  } as const;
}

export function createCorrectionReview(parts: StoreParts) {
  const { database, candidates, now, log } = parts;

  /**
   * Suggests a correction for the seller's review. One that is not saved stays on disk, and a later start of the program
   * tries again. `row` is its place there: it must not replace what the seller has wanted for the same term since. The
   * seller waits for the end of the session, so this waits for no lock.
   */
  function propose(id: string, suggestion: unknown, row = Infinity): 'saved' | 'waiting' | 'failed' {
    try {
      const request = normalizedCandidate(suggestion);
      const save = (at: string) => {
        candidates.expectNoMore(id);
        return candidates.suggestedSince(request, row) ? null : saveCandidate(parts, request, at);
      };
      const saved = change(parts, save, database.transactionWithoutWaiting);
      if (saved) {
        const { candidate, replacedExisting } = saved;
        log('memory.candidate_created', { id: candidate.id, highRisk: candidate.highRisk, replacedExisting });
      }
      return 'saved';
    } catch (error) {
      log('memory.live_correction_review_failed', { reason: errorMessage(error) || 'unknown' });
      return errorCode(error) === CANDIDATES_FULL ? 'waiting' : 'failed';
    }
  }

  /** Keeps a correction on disk, or a crash would lose it. The sale goes on meanwhile, so this waits for no lock. */
  function keep(correction: SessionCorrection): void {
    const { id, highRisk } = correction;
    try {
      database.transactionWithoutWaiting(() => {
        if (highRisk) candidates.expectNoMore(id);
        else candidates.expect(id, JSON.stringify(candidateOf(correction)), now());
      });
    } catch (error) {
      // Only a crash would lose it now: the session has it, too.
      log('memory.live_correction_not_kept', { reason: errorMessage(error) });
    }
  }

  return {
    keep,

    saveLiveCorrectionsForReview(corrections: readonly SessionCorrection[]): CorrectionReview {
      // Once more: those that find no room are read from the disk later, and it may have been locked when they were made.
      corrections.forEach(keep);
      const harmless = corrections.filter(({ highRisk }) => !highRisk);
      const outcomes = harmless.map((correction) => propose(correction.id, candidateOf(correction)));
      const count = (wanted: string) => outcomes.filter((outcome) => outcome === wanted).length;
      return {
        saved: count('saved'),
        highRiskSkipped: corrections.length - harmless.length,
        waiting: count('waiting'),
        failed: count('failed'),
      };
    },

    /**
     * For the corrections of sessions that ended with the program, and those that found the list full. Thousands can
     * wait for room, and all of them would hold up the start: it takes as many as one session leaves, the latest first.
     */
    saveLeftoverCorrections(): void {
      for (const { id, suggestion, row } of candidates.expected(MAX_SESSION_CORRECTIONS))
        if (propose(id, parseJson(suggestion), row) === 'waiting') return;
    },
  };
}

export type CorrectionReviews = ReturnType<typeof createCorrectionReview>;

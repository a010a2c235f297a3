// What the store knows of a running session: its language, scope and corrections. It follows the session to a standby
// provider and ends with it, and then the corrections go to review.
import { sha256Digest } from '../../../base/digest.ts';
import type {
  CorrectionReview,
  SessionCorrectionResult,
  WorkingContextSummary,
} from '../../../shared/memory/session-memory-types.ts';
import type { LiveContextMemory } from '../../live-context/live-context-memory.ts';
import {
  normalizeLanguage,
  normalizeScope,
  normalizeSessionId,
  refuseForbiddenKeys,
  requiredText,
} from '../request-rules.ts';
import type { StoreParts } from '../store-parts.ts';
import type { CorrectionReviews } from './correction-review.ts';
import { withCorrection, type CorrectedSession, type CorrectionRequest } from './corrections.ts';
import { charsOf, pruned, withSentence, type RecentSentence } from './recent-sentences.ts';
import { phrasesOf } from './term-pairs.ts';

const SECRET_IN_SESSION = '会话工作记忆不能包含密钥字段';

/**
 * A session is replaced as a whole and its fields are not changed in place. A spread of the old
 * object is therefore enough to carry recent and corrections over to a new id.
 */
interface WorkingSession extends CorrectedSession {
  readonly sessionId: string;
  readonly startedAt: string;
  readonly updatedAt: string;
  readonly recent: readonly RecentSentence[];
}

export interface SessionStart {
  readonly sessionId: string;
  readonly targetLanguage?: string;
  readonly scope?: unknown;
}

/**
 * A language or scope that is left out is taken from the old session, if there is one.
 */
export interface SessionTransfer extends Omit<SessionStart, 'sessionId'> {
  readonly fromSessionId: string;
  readonly toSessionId: string;
}

export interface EndedWorkingSession extends WorkingContextSummary {
  readonly correctionCount: number;
  /** False: there was no such session. */
  readonly cleared: boolean;
  readonly correctionReview: CorrectionReview;
}

/**
 * atMs is the time of the sentence in milliseconds since the epoch. It counts only while the
 * sessions keep their own sentences, because the buffer is not given it.
 */
export interface StableSentence {
  readonly sessionId: string;
  readonly stableSourceText: unknown;
  readonly sourceId?: unknown;
  readonly isFinal?: unknown;
  readonly atMs?: number;
}

/** In live-context mode the stable sentences go to the buffer, and the sessions keep none themselves. */
export function createWorkingSessions(
  parts: StoreParts,
  buffer: LiveContextMemory,
  review: CorrectionReviews,
  startInLiveContextMode: boolean,
) {
  const { now, log } = parts;
  // Held in memory only, which is why the results say persisted: false. The key is the normalized
  // id and equals the sessionId inside the value.
  const sessions = new Map<string, WorkingSession>();
  let liveContextMode = startInLiveContextMode;

  const nowMs = () => Date.parse(now());

  // Stores under the id that the changes leave in place. Changes with a new sessionId thus add a
  // second session and leave the old one for the caller to delete. updatedAt comes last, so
  // changes cannot set it.
  function update(session: WorkingSession, changes: Partial<WorkingSession> = {}): void {
    const updated = { ...session, ...changes, updatedAt: now() };
    sessions.set(updated.sessionId, updated);
  }

  // The numbers come from whichever side holds the sentences in the current mode. Outside
  // live-context mode the list is pruned against the present time at each reading, and the pruned
  // list is not stored.
  function recentSize(session: WorkingSession) {
    if (liveContextMode) {
      const { bufferCount, bufferChars } = buffer.getStatus(session.sessionId);
      return { recentCount: bufferCount, recentChars: bufferChars };
    }
    const recent = pruned(session.recent, nowMs());
    return { recentCount: recent.length, recentChars: charsOf(recent) };
  }

  function getWorkingContext(id: string): WorkingContextSummary {
    const sessionId = normalizeSessionId(id);
    const session = sessions.get(sessionId);
    // An unknown session is an ordinary answer and not an error. Only a malformed id throws.
    if (!session) return { active: false, sessionId, recentCount: 0, recentChars: 0, persisted: false };
    const { targetLanguage, scope, startedAt, updatedAt, corrections } = session;
    return {
      active: true,
      sessionId,
      targetLanguage,
      scope: { ...scope },
      startedAt,
      updatedAt,
      ...recentSize(session),
      correctionCount: corrections.size,
      persisted: false,
    };
  }

  // Language and scope are normalized while the new value is being built, before it enters the
  // map, so a refused one leaves both the map and the buffer as they were. A session already held
  // under this id is replaced by an empty one.
  function beginSession(request: SessionStart): WorkingContextSummary {
    refuseForbiddenKeys(request, SECRET_IN_SESSION);
    const sessionId = normalizeSessionId(request.sessionId);
    const at = now();
    sessions.set(sessionId, {
      sessionId,
      targetLanguage: normalizeLanguage(request.targetLanguage || 'en'),
      scope: normalizeScope(request.scope),
      startedAt: at,
      updatedAt: at,
      recent: [],
      corrections: new Map(),
    });
    buffer.beginSession({ sessionId });
    log('memory.working_session_started', { sessionId, persisted: false });
    return getWorkingContext(sessionId);
  }

  // Moves recent sentences, corrections and startedAt to the new id. For example, s1 in "en" with
  // 3 corrections, transferred to s2 with the language "ja", leaves s2 in "ja" with the same scope
  // and the same 3 corrections, and no s1.
  function transferSession(request: SessionTransfer) {
    refuseForbiddenKeys(request, '会话工作记忆交接不能包含密钥字段');
    const fromSessionId = normalizeSessionId(request.fromSessionId);
    const toSessionId = normalizeSessionId(request.toSessionId);
    if (fromSessionId === toSessionId) throw new Error('新旧会话编号不能相同');
    // A session that already stands under the new id would otherwise be overwritten along with its
    // corrections.
    if (sessions.has(toSessionId)) throw new Error('新会话工作记忆已经存在');
    const { targetLanguage, scope } = request;
    const previous = sessions.get(fromSessionId);
    // With nothing to take over, the new session starts empty, with 'en' if no language is given.
    // transferred: false tells the caller so.
    if (!previous) {
      const begun = beginSession({ sessionId: toSessionId, targetLanguage, scope });
      return { ...begun, transferred: false, previousSessionId: fromSessionId };
    }

    // The old session goes only once the new one stands: a refused language or scope must not lose the corrections.
    update(previous, {
      sessionId: toSessionId,
      targetLanguage: normalizeLanguage(targetLanguage || previous.targetLanguage),
      scope: normalizeScope(scope ?? previous.scope),
    });
    sessions.delete(fromSessionId);
    // The buffer has to know the new id before the summary is read, because in live-context mode
    // the counts come from the buffer under that id.
    buffer.transferSession({ fromSessionId, toSessionId });
    const summary = getWorkingContext(toSessionId);
    const { recentCount, correctionCount } = summary;
    log('memory.working_session_transferred', {
      fromSessionId,
      toSessionId,
      recentCount,
      correctionCount,
      persisted: false,
    });
    return { ...summary, transferred: true, previousSessionId: fromSessionId };
  }

  // A sentence for an unknown session is dropped without an error, and the summary then says
  // active: false.
  function updateWorkingContext(request: StableSentence): WorkingContextSummary {
    refuseForbiddenKeys(request, SECRET_IN_SESSION);
    const sessionId = normalizeSessionId(request.sessionId);
    const session = sessions.get(sessionId);
    const { stableSourceText, sourceId, isFinal, atMs = Number.NaN } = request;
    if (session && liveContextMode) {
      // The text goes to the buffer unchecked by requiredText, and the session keeps just the new
      // updatedAt.
      buffer.ingest({ sessionId, sourceId, kind: 'speech-final', text: stableSourceText, isFinal });
      update(session);
    } else if (session) {
      const text = requiredText(stableSourceText, '稳定原文', 1000);
      // The default NaN for atMs fails the test for a finite number, so a missing time and an
      // unusable one both become the present time.
      update(session, { recent: withSentence(session.recent, { text, atMs: Number.isFinite(atMs) ? atMs : nowMs() }) });
    }
    return getWorkingContext(sessionId);
  }

  function addSessionCorrection(request: CorrectionRequest): SessionCorrectionResult {
    refuseForbiddenKeys(request, '本场纠错不能包含密钥字段');
    const session = sessions.get(normalizeSessionId(request.sessionId));
    if (!session) throw new Error('当前没有可接收纠错的直播会话');
    // Works out the new corrections without storing them. If it throws, the session and the review
    // are still as they were.
    const { key, correction, corrections, phrases } = withCorrection(session, request, parts);
    update(session, { corrections });
    review.keep(correction);
    const outcome = { correctionCount: corrections.size, persisted: false } as const;
    // The log gets a digest of the term's key in place of its text.
    log('memory.session_correction_added', {
      sessionId: session.sessionId,
      sourceHash: sha256Digest(key),
      highRisk: correction.highRisk,
      ...outcome,
    });
    // A copy, so that a caller who changes the result does not change the correction held by the
    // session.
    return { correction: structuredClone(correction), phrases, ...outcome };
  }

  function getSessionCorrections(id: string) {
    const sessionId = normalizeSessionId(id);
    const entries = structuredClone([...(sessions.get(sessionId)?.corrections.values() ?? [])]);
    return { active: sessions.has(sessionId), sessionId, entries, phrases: phrasesOf(entries), persisted: false };
  }

  // The summary and the corrections are read first, because the deletion and buffer.endSession
  // take away what they are read from. A second call for the same id finds nothing: cleared is
  // false, correctionCount is 0 and the review gets an empty list.
  function endSession(id: string): EndedWorkingSession {
    const sessionId = normalizeSessionId(id);
    const summary = getWorkingContext(sessionId);
    const { recentCount, correctionCount = 0 } = summary;
    const corrections = [...(sessions.get(sessionId)?.corrections.values() ?? [])];
    const cleared = sessions.delete(sessionId);
    if (cleared) {
      buffer.endSession(sessionId);
      log('memory.working_session_cleared', { sessionId, recentCount, correctionCount, persisted: false });
    }
    const correctionReview = review.saveLiveCorrectionsForReview(corrections);
    return { ...summary, active: false, correctionCount, cleared, correctionReview };
  }

  return {
    beginSession,
    transferSession,
    updateWorkingContext,
    getWorkingContext,
    addSessionCorrection,
    getSessionCorrections,
    endSession,
    // The ids are copied into an array first, since endSession deletes from the map while the loop
    // runs.
    endAll: () => [...sessions.keys()].forEach(endSession),
    scopeOf: (sessionId: string) => sessions.get(sessionId)?.scope,
    // Adds a recalled sentence to the session's own list, with the present time. In live-context
    // mode it does nothing, as the sessions keep no sentences then.
    noteRecalled(sessionId: string, text: string): void {
      const session = sessions.get(sessionId);
      if (session && !liveContextMode)
        update(session, { recent: withSentence(session.recent, { text, atMs: nowMs() }) });
    },
    /** There is no way back. */
    enterLiveContextMode(): void {
      liveContextMode = true;
      // Empties the lists that are no longer read. Setting a key that the map already has adds no
      // new step to the loop, and corrections and updatedAt stay.
      for (const [sessionId, session] of sessions) sessions.set(sessionId, { ...session, recent: [] });
    },
    /** With everything else that the store holds, so nothing goes to review. */
    dropAll(): void {
      // The ids come from the map, so the buffer has to be told before the map is cleared.
      for (const sessionId of sessions.keys()) buffer.endSession(sessionId);
      sessions.clear();
    },
  };
}

export type WorkingSessions = ReturnType<typeof createWorkingSessions>;

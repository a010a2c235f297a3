// The recall for one sentence of a live session. It runs between two chunks of sound, so it is short and never waits.
import { sha256Digest } from '../../../base/digest.ts';
import { errorMessage } from '../../../shared/errors.ts';
import type { MemoryRecallResult, SentenceRecallRequest } from '../../../shared/memory/session-memory-types.ts';
import { fieldsOf, type Unchecked } from '../../../shared/unchecked.ts';
import { roundedBetween } from '../../../shared/values.ts';
import { DEFAULT_RECALL_LIMIT, DEFAULT_RECALL_PAYLOAD_BYTES } from '../limits.ts';
import * as rules from '../request-rules.ts';
import type { StoreParts } from '../store-parts.ts';
import type { RecallIndex } from './recall-index.ts';
import { recallEntries } from './recall-ranking.ts';
import { applied } from './term-pairs.ts';
import { MAX_SENTENCE_CHARS, usageRow } from './usage.ts';
import type { WorkingSessions } from './working-sessions.ts';

export type RecallRequest = Unchecked<SentenceRecallRequest>;

/**
 * Used by the recall and by its fallback, so the check holds whichever of the two is called.
 */
const refuseSecrets = (request: RecallRequest) =>
  rules.refuseForbiddenKeys(request, '逐句检索请求包含不允许的密钥字段');

function readRequest(request: RecallRequest, sessions: WorkingSessions) {
  const fields = fieldsOf(request);
  const targetLanguage = rules.normalizeLanguage(fields.targetLanguage);
  const sourceText = rules.requiredText(fields.sourceText, '本句原文', MAX_SENTENCE_CHARS);
  const translation = rules.normalizedKey(rules.optionalText(fields.translatedText, 4000));
  const sessionId = fields.sessionId ? rules.normalizeSessionId(fields.sessionId) : undefined;
  // Keeps the sentence twice: as it came for the usage rows, and in key form for matching. A scope
  // in the request wins over the session's. Usage is recorded unless the request says exactly
  // `false`.
  return {
    targetLanguage,
    sourceText,
    query: rules.normalizedKey(sourceText),
    translation,
    sessionId,
    scope: rules.normalizeScope(fields.scope ?? (sessionId && sessions.scopeOf(sessionId))),
    limit: roundedBetween(fields.limit, 1, 20, DEFAULT_RECALL_LIMIT),
    maxBytes: roundedBetween(fields.maxBytes, 256, 16_384, DEFAULT_RECALL_PAYLOAD_BYTES),
    provider: fields.provider,
    recordUsage: fields.recordUsage !== false,
  };
}

export function createRecall(parts: StoreParts, index: RecallIndex, sessions: WorkingSessions) {
  const { settings, usage, ftsIndexAvailable, now, log } = parts;

  return function recallForSentence(request: RecallRequest): MemoryRecallResult {
    refuseSecrets(request);
    const startedAt = performance.now();
    // Read before the settings, so a malformed request fails even while the memory is switched
    // off.
    const sentence = readRequest(request, sessions);
    const { sessionId, targetLanguage, sourceText, scope, provider } = sentence;
    const { enabled, revision } = settings.read();
    // While switched off, a recall leaves no trace: it returns before the session, the usage table
    // or the log hears of the sentence.
    if (!enabled) return { enabled, revision, ...applied([]), latencyMs: 0, fallback: false, scope };

    // The revision just read tells the index whether it is out of date, so a change of the memory
    // takes effect with the next sentence.
    const entries = recallEntries(index.eligible(revision, targetLanguage, scope), sentence);
    // Taken before the usage rows are written, so the time covers reading the request and
    // matching, not the bookkeeping after it.
    const latencyMs = performance.now() - startedAt;

    // The session is told of the sentence even when no entry matched or usage is not recorded.
    if (sessionId) sessions.noteRecalled(sessionId, sourceText);
    if (sessionId && sentence.recordUsage) {
      const at = now();
      const shared = { sessionId, sourceText, provider, latencyMs };
      usage.append(
        entries.map(({ id, reasons, adopted }) =>
          usageRow({ ...shared, memoryId: id, reason: reasons.join('；'), adopted }, at),
        ),
      );
    }
    // The log gets a digest of the key form instead of the sentence, so "Logo" and "ｌｏｇｏ" give the
    // same hash.
    log('memory.sentence_recalled', {
      ...(sessionId && { sessionId }),
      targetLanguage,
      appliedCount: entries.length,
      latencyMs: Number(latencyMs.toFixed(3)),
      queryHash: sha256Digest(sentence.query),
      rawTextPersisted: false,
    });
    return {
      enabled,
      revision,
      ...applied(entries),
      latencyMs,
      fallback: false,
      scope,
      retrievalMode: 'exact-contains-token-overlap',
      ftsIndexAvailable,
      workingContext: sessionId ? sessions.getWorkingContext(sessionId) : null,
    };
  };
}

/**
 * Called while an error is already being handled, so a second failure here must not replace the
 * reply.
 */
function revisionOrZero({ settings }: StoreParts): number {
  try {
    return settings.read().revision;
  } catch {
    // The database is closed or unreadable, which the fallback's reason already tells.
    return 0;
  }
}

/** A failed recall becomes an empty reply. Only a secret-like key, or a scope that cannot be read, still fails. */
export function withFallback(parts: StoreParts, recall: (request: RecallRequest) => MemoryRecallResult) {
  return (request: RecallRequest): MemoryRecallResult => {
    // Stands outside the `try`, so that a forbidden key reaches the caller as an error instead of
    // an empty reply.
    refuseSecrets(request);
    const startedAt = performance.now();
    try {
      return recall(request);
    } catch (error) {
      const latencyMs = performance.now() - startedAt;
      // The log and the reply share this text, cut to 240 characters.
      const reason = errorMessage(error).slice(0, 240);
      // Only the request's own scope is used here; unlike the recall itself, the fallback does not
      // ask the session for one.
      const scope = rules.normalizeScope(request?.scope);
      parts.log('memory.sentence_recall_fallback', { reason, latencyMs, blockedLivePath: false });
      const revision = revisionOrZero(parts);
      // `enabled` is false here whatever the settings say; `fallback` tells a failure from a
      // memory that is switched off.
      return { enabled: false, revision, ...applied([]), latencyMs, fallback: true, fallbackReason: reason, scope };
    }
  };
}

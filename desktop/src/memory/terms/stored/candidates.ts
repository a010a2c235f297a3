// Suggestions that wait for the seller. None of them reaches a live session before it is approved.
import { codedError } from '../../../shared/errors.ts';
import { CANDIDATE_STATUSES, type MemoryCandidate } from '../../../shared/memory/memory-types.ts';
import { asRecord, isOneOf, recordOf, roundedBetween, type PlainRecord } from '../../../shared/values.ts';
import { MAX_MEMORY_CANDIDATES } from '../limits.ts';
import { CANDIDATE_ID_PATTERN } from '../request-rules.ts';
import { change, type StoreParts } from '../store-parts.ts';
import { saveEdit } from './entries.ts';
import { normalizedCandidate, normalizedEntry, type NormalizedCandidate } from './term-requests.ts';

/**
 * Lets a caller tell a full list from other failures by its code and not by the wording of the
 * message.
 */
export const CANDIDATES_FULL = 'CANDIDATES_FULL';

/** What the seller may still change when approving. The risk is not among it. */
const EDITABLE = [
  'category',
  'sourceText',
  'targetText',
  'targetLanguage',
  'priority',
  'scope',
  'validFrom',
  'validUntil',
] as const;

function newCandidate({ candidates, newId }: StoreParts, request: NormalizedCandidate, at: string): MemoryCandidate {
  // The limit concerns new candidates alone. A suggestion absorbed by a pending one does not come
  // through here and is accepted even when the list is full.
  if (candidates.countPending() >= MAX_MEMORY_CANDIDATES)
    throw codedError(CANDIDATES_FULL, `待确认记忆已达到 ${MAX_MEMORY_CANDIDATES} 条上限`);
  const id = newId('cand');
  // Stops an id built from an unsuitable randomUUID before it is stored.
  if (!CANDIDATE_ID_PATTERN.test(id)) throw new Error('候选记忆编号生成失败');
  return { id, ...request, status: 'pending', memoryId: null, createdAt: at, resolvedAt: null };
}

/** Inside the caller's transaction. A pending candidate for the same term absorbs the suggestion. */
export function saveCandidate(parts: StoreParts, request: NormalizedCandidate, at: string) {
  const pending = parts.candidates.pendingDuplicateFor(request);
  // The spread order keeps id, status and createdAt of the pending candidate and takes the content
  // of the new request. sourceText is put back, so the first spelling stays. If "Silk Scarf" is
  // pending and "silk scarf" is matched to it with a new translation, the result has "Silk Scarf"
  // with that translation.
  const candidate = pending
    ? { ...pending, ...request, sourceText: pending.sourceText }
    : newCandidate(parts, request, at);
  parts.candidates.suggest(candidate, at);
  return { candidate, replacedExisting: pending !== undefined };
}

function approvedEntry(candidate: MemoryCandidate, options: PlainRecord) {
  // A field that is null or undefined in the options keeps the candidate's value. Other values
  // replace it, so a priority of 0 counts as an edit.
  const edited = recordOf(EDITABLE, (key) => options[key] ?? candidate[key]);
  // highRisk comes from the candidate, so an approval cannot lower it through the options.
  return normalizedEntry({ ...edited, id: options.memoryId, highRisk: candidate.highRisk });
}

export function createCandidateOperations(parts: StoreParts) {
  const { candidates, log } = parts;
  return {
    createCandidate(value: unknown) {
      // Checked before the transaction begins, so a refused suggestion does not raise the
      // revision.
      const request = normalizedCandidate(value);
      const saved = change(parts, (at) => saveCandidate(parts, request, at));
      const { id, highRisk } = saved.candidate;
      log('memory.candidate_created', { id, highRisk, replacedExisting: saved.replacedExisting });
      return saved;
    },

    listCandidates({ status, limit }: { readonly status?: unknown; readonly limit?: unknown } = {}) {
      // An unknown status becomes null and is not refused.
      return candidates.list(isOneOf(status, CANDIDATE_STATUSES) ? status : null, roundedBetween(limit, 1, 500, 100));
    },

    resolveCandidate(id: unknown, decision: unknown, given?: unknown) {
      const options = asRecord(given);
      // Looks among pending candidates only, so one that is already resolved cannot be approved or
      // rejected a second time.
      const pending = typeof id === 'string' ? candidates.findPending(id) : undefined;
      if (!pending) throw new Error('待确认记忆不存在或已经处理');
      if (!isOneOf(decision, ['approve', 'reject'])) throw new Error('候选记忆处理方式不正确');
      // The confirmation must be exactly true; a text such as "true" is not enough. A rejection
      // needs none.
      if (decision === 'approve' && pending.highRisk && options.confirmedHighRisk !== true)
        throw new Error('这条记忆涉及价格、承诺或高风险事实，必须再次人工确认后才能启用');

      const request = decision === 'approve' ? approvedEntry(pending, options) : null;
      // The saved entry and the resolved candidate share one transaction, one time and one step of
      // the revision. If saving the entry fails, the candidate stays pending and can be tried
      // again.
      const resolved = change(parts, (at) => {
        const memory = request && saveEdit(parts, request, 'candidate-approved', at).entry;
        // A rejection has no request and so no memory, which gives 'rejected' and a null memoryId.
        const status = memory ? 'approved' : 'rejected';
        const candidate: MemoryCandidate = { ...pending, status, memoryId: memory?.id ?? null, resolvedAt: at };
        candidates.resolve(candidate);
        return { candidate, memory };
      });
      const { memoryId, highRisk } = resolved.candidate;
      log('memory.candidate_resolved', { id, decision, memoryId, highRisk });
      return resolved;
    },
  };
}

// The record of what was recalled in live sessions. It keeps a digest of each sentence, never its text.
import { sha256Digest } from '../../../base/digest.ts';
import type { MemoryUsage, MemoryUsageRequest } from '../../../shared/memory/session-memory-types.ts';
import type { Unchecked } from '../../../shared/unchecked.ts';
import { finiteBetween, isOneOf, roundedBetween } from '../../../shared/values.ts';
import * as rules from '../request-rules.ts';
import type { StoreParts } from '../store-parts.ts';

export const MAX_SENTENCE_CHARS = 2000;

export interface UsageRequest {
  readonly sessionId: string;
  readonly memoryId?: string;
  readonly sourceText: string;
  readonly reason?: string;
  readonly provider?: unknown;
  readonly adopted?: boolean;
  readonly fallback?: boolean;
  readonly latencyMs?: number;
}

/**
 * A malformed sessionId throws, while a memoryId that is not "mem_" and 32 hex digits becomes null
 * and a provider outside the two names becomes 'unknown'. The digest is taken from the normalized
 * key, so "ＡＢＣ" and "abc" give the same queryHash and can be matched without the text.
 */
export function usageRow(request: UsageRequest, createdAt: string): MemoryUsage {
  return {
    sessionId: rules.normalizeSessionId(request.sessionId),
    memoryId: rules.isMemoryId(request.memoryId) ? request.memoryId : null,
    queryHash: sha256Digest(
      rules.normalizedKey(rules.requiredText(request.sourceText, '命中原文', MAX_SENTENCE_CHARS)),
    ),
    reason: rules.optionalText(request.reason, 240) || '逐句相关记忆命中',
    provider: isOneOf(request.provider, ['qwen', 'volcengine']) ? request.provider : 'unknown',
    adopted: Boolean(request.adopted),
    fallback: Boolean(request.fallback),
    latencyMs: finiteBetween(request.latencyMs, 0, 60_000, 0),
    createdAt,
  };
}

/**
 * The keys are checked before the row is built, so a refused request leaves nothing in the table.
 * The caller gets the row as it was appended, with its fallbacks filled in.
 */
export function recordUsage({ usage, now }: StoreParts, request: UsageRequest): MemoryUsage {
  rules.refuseForbiddenKeys(request, '记忆使用记录不能包含密钥字段');
  const row = usageRow(request, now());
  usage.append([row]);
  return row;
}

export function listUsage({ usage }: StoreParts, request?: Unchecked<MemoryUsageRequest>) {
  // Without a sessionId the filter is null. One that is given but malformed throws, so a mistyped
  // id is not taken for a request without one.
  const sessionId = request?.sessionId ? rules.normalizeSessionId(request.sessionId) : null;
  return usage.list(sessionId, roundedBetween(request?.limit, 1, 500, 100));
}

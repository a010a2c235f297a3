// Reads an entry or a candidate as a page, an import file or an old version describes it.
import {
  CATEGORIES,
  EVIDENCE_KINDS,
  type MemoryEvidence,
  type MemoryTerm,
} from '../../../shared/memory/memory-types.ts';
import { isOneOf, isPlainRecord, textOf, type PlainRecord } from '../../../shared/values.ts';
import { MAX_SOURCE_CHARS, MAX_TARGET_CHARS } from '../limits.ts';
import * as rules from '../request-rules.ts';

/**
 * A request after all rules have passed. It has no version and no times, as saveNormalized
 * supplies them.
 */
export interface NormalizedEntry extends MemoryTerm {
  /** Undefined also for an id of the wrong form. */
  readonly id: string | undefined;
  readonly enabled: boolean;
  readonly approved: boolean;
}

export type NormalizedCandidate = MemoryTerm & MemoryEvidence;

/**
 * Runs before any field is read, so a forbidden key is refused wherever the rule finds it, even
 * inside the scope and with an empty value.
 */
function secretFreeRecord(request: unknown): PlainRecord {
  if (!isPlainRecord(request)) throw new Error('记忆内容格式不正确');
  rules.refuseForbiddenKeys(request, '记忆库不能保存 API Key、Token、密码或其他密钥字段');
  return request;
}

function normalizePriority(value: unknown, fallback: number): number {
  // Rounding comes before the range check: 100.4 passes as 100, while 100.5 becomes 101 and is
  // refused.
  const priority = rules.isMissing(value) ? fallback : Math.round(Number(textOf(value)));
  // Written as a negation so that NaN, for which both comparisons are false, is refused too.
  if (!(priority >= 0 && priority <= 100)) throw new Error('记忆优先级必须在 0 到 100 之间');
  return priority;
}

function normalizeValidity(request: PlainRecord) {
  const validFrom = rules.normalizeIso(request.validFrom, '生效时间');
  const validUntil = rules.normalizeIso(request.validUntil, '失效时间');
  // Equal times are refused as well: the end is not part of the period, so such a term would never
  // be current.
  if (validFrom && validUntil && Date.parse(validUntil) <= Date.parse(validFrom))
    throw new Error('失效时间必须晚于生效时间');
  return { validFrom, validUntil };
}

/** The seller is told of the first field that is wrong, in this order. */
function normalizedTerm(request: PlainRecord): MemoryTerm {
  // An unknown category is not an error but becomes term. It also decides the priority of a
  // request without one: 90 for a correction, otherwise 70.
  const category = isOneOf(request.category, CATEGORIES) ? request.category : 'term';
  const sourceLabel = request.targetLanguage === 'zh' ? '原词' : '中文原词';
  return {
    category,
    sourceText: rules.requiredText(request.sourceText, sourceLabel, MAX_SOURCE_CHARS),
    targetText: rules.requiredText(request.targetText, '固定译法', MAX_TARGET_CHARS),
    targetLanguage: rules.normalizeLanguage(request.targetLanguage),
    scope: rules.normalizeScope(request.scope),
    ...normalizeValidity(request),
    priority: normalizePriority(request.priority, category === 'correction' ? 90 : 70),
    highRisk: Boolean(request.highRisk),
  };
}

/**
 * Only a literal false disables an entry or withdraws its approval; a missing field counts as
 * true. An id of the wrong form is dropped, and the request is then treated as one without an id.
 */
export function normalizedEntry(value: unknown): NormalizedEntry {
  const request = secretFreeRecord(value);
  return {
    ...normalizedTerm(request),
    id: rules.isMemoryId(request.id) ? request.id : undefined,
    enabled: request.enabled !== false,
    approved: request.approved !== false,
  };
}

/**
 * Takes over no id, enabled or approved flag from the request. An unknown kind of evidence becomes
 * operator-suggestion.
 */
export function normalizedCandidate(value: unknown): NormalizedCandidate {
  const request = secretFreeRecord(value);
  return {
    ...normalizedTerm(request),
    evidenceKind: isOneOf(request.evidenceKind, EVIDENCE_KINDS) ? request.evidenceKind : 'operator-suggestion',
    evidenceExcerpt: rules.optionalText(request.evidenceExcerpt, 300),
    sourceReference: rules.optionalText(request.sourceReference, 200),
  };
}

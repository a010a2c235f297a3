// Asks the rule library about one text. Whatever goes wrong there makes the outcome "unknown" and never fails a reply.
import { DISCLAIMER, RISK_LEVELS } from '../../shared/business/market-rules.ts';
import type { MarketScopeCheck, MarketScopeMatch, TextScope } from '../../shared/business/translation-analysis.ts';
import { foldText } from '../../shared/text.ts';
import { asRecord, isCount, isOneOf, isPlainRecord, recordOf, textOf, type PlainRecord } from '../../shared/values.ts';
import { NO_ACTION_TAKEN, type CheckRequest } from '../market-rules/rule-check.ts';
import { highestRisk } from './risk-scan.ts';

/**
 * The answer is typed unknown because nothing here vouches for its shape. askLibrary narrows it to
 * a plain record, and findingsOf and sanitizeCheckResult then copy out named fields one at a time.
 */
export interface RuleChecker {
  check(request: CheckRequest): unknown;
}

const COUNTS = ['approvedRuleCount', 'currentRuleCount', 'expiredRuleCount', 'futureRuleCount'] as const;

/**
 * Folding comes before the cut, so the maximum counts characters of the folded text, not of the
 * raw one.
 */
const safeText = (value: unknown, maximum: number) => foldText(textOf(value)).slice(0, maximum);

/** Returns no match for one that names no rule, version or risk level. */
function sanitizeMatch(match: PlainRecord): MarketScopeMatch[] {
  const { version } = match;
  const ruleId = safeText(match.ruleId, 80);
  const riskLevel = safeText(match.riskLevel, 20).toLowerCase();
  // The level was lowercased above, so "HIGH" is accepted as "high". Version 0 is refused although
  // it is a count. The empty list makes flatMap in findingsOf drop the match without losing its
  // neighbours.
  if (!ruleId || !isOneOf(riskLevel, RISK_LEVELS) || !isCount(version) || version < 1) return [];
  const approval = asRecord(match.approval);
  // Kept in a variable because it is both returned and half of the proof of approval. The other
  // half is a reviewer, whose name only feeds the recorded flag and is not passed on. matchEffect
  // blocks on a high risk only when that flag is true.
  const approvedAt = safeText(approval.approvedAt, 60);
  return [
    {
      ruleId,
      version,
      ...recordOf(['market', 'language', 'category'], (field) => safeText(match[field], 40)),
      riskLevel,
      ...recordOf(['reason', 'suggestedAction', 'sourceReference'], (field) => safeText(match[field], 500)),
      sourceLabel: safeText(match.sourceLabel, 160),
      approval: {
        recorded: approvedAt !== '' && safeText(approval.reviewer, 120) !== '',
        approvedAt,
        reviewReference: safeText(approval.reviewReference, 500),
      },
    },
  ];
}

function findingsOf(
  result: PlainRecord,
): Pick<MarketScopeCheck, 'outcome' | 'unknownReason' | 'overallRisk' | 'matches'> {
  const unknown = (unknownReason: string) =>
    ({ outcome: 'unknown', unknownReason, overallRisk: 'unknown', matches: [] }) as const;
  if (result.outcome === 'no-match')
    return { outcome: 'no-match', unknownReason: null, overallRisk: 'none', matches: [] };
  // Every outcome other than the two known ones ends here, including the records made by
  // askLibrary, which carry a reason but no outcome.
  if (result.outcome !== 'flagged') return unknown(safeText(result.unknownReason, 80) || 'unspecified-unknown');

  const matches = Array.isArray(result.matches) ? result.matches.map(asRecord).flatMap(sanitizeMatch) : [];
  // A flagged result whose matches were all dropped becomes "unknown", not "no-match", so the gate
  // still gets a warning. With one usable match out of three it stays flagged and is rated by that
  // one.
  if (matches.length === 0) return unknown('invalid-flagged-result');
  const overallRisk = highestRisk(matches.map(({ riskLevel }) => riskLevel));
  return { outcome: 'flagged', unknownReason: null, overallRisk, matches };
}

/**
 * Market and language fall back to those of the request when the library's answer leaves them
 * blank, and a missing or malformed count becomes 0.
 */
function sanitizeCheckResult(result: PlainRecord, scope: TextScope, request: CheckRequest): MarketScopeCheck {
  return {
    scope,
    ...recordOf(['market', 'language'], (field) => safeText(result[field], 40) || request[field]),
    ...findingsOf(result),
    ...recordOf(COUNTS, (field) => (isCount(result[field]) ? result[field] : 0)),
    ...NO_ACTION_TAKEN,
    disclaimer: safeText(result.disclaimer, 500) || DISCLAIMER,
  };
}

function askLibrary(ruleStore: RuleChecker, request: CheckRequest): PlainRecord {
  try {
    const result = ruleStore.check(request);
    return isPlainRecord(result) ? result : { unknownReason: 'invalid-rule-store-result' };
  } catch {
    // The gate then warns that no market rule could be confirmed.
    return { unknownReason: 'rule-store-error' };
  }
}

export function checkScope(ruleStore: RuleChecker, scope: TextScope, request: CheckRequest): MarketScopeCheck {
  return sanitizeCheckResult(askLibrary(ruleStore, request), scope, request);
}

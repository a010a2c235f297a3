// Finds risky business wordings in a text and rates it by the worst of them.
import { RISK_LEVELS, type RiskLevel } from '../../shared/business/market-rules.ts';
import type { BusinessRiskScan, Severity } from '../../shared/business/translation-analysis.ts';
import { requiredText } from '../assistant/text-rules.ts';
import type { Search } from '../patterns.ts';
import { RISK_RULES } from './risk-rules.ts';

export const MAX_SCANNED_LENGTH = 5000;
const MAX_MATCHES = 10;

export function highestRisk(levels: readonly RiskLevel[]): Severity {
  // This relies on RISK_LEVELS running from the mildest to the worst, since the last level present
  // wins. An empty list gives "none".
  return RISK_LEVELS.findLast((level) => levels.includes(level)) ?? 'none';
}

function distinctMatches(text: string, patterns: readonly Search[]): string[] {
  const found = new Set<string>();
  for (const search of patterns)
    for (const [words] of search.matchesIn(text)) {
      // Trimming before the set makes matches that differ only in outer spaces count once, as with
      // a phone number and the spaces around it.
      found.add(words.trim());
      // The set grows by at most one per step, so the equality cannot be jumped over, and later
      // patterns are then not tried.
      if (found.size === MAX_MATCHES) return [...found];
    }
  return [...found];
}

export function scanBusinessRisk(given: unknown): BusinessRiskScan {
  const text = requiredText(given, '待扫描话术', MAX_SCANNED_LENGTH);
  const reasons = RISK_RULES.map(({ patterns, ...rule }) => ({
    ...rule,
    matches: distinctMatches(text, patterns),
  })).filter(({ matches }) => matches.length > 0);
  return {
    flagged: reasons.length > 0,
    severity: highestRisk(reasons.map(({ severity }) => severity)),
    reasons,
    autoSend: false,
  };
}

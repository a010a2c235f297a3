// Warns the seller, right after a sentence, that it contained a claim which the streaming platform may punish.
import { RISK_PATTERNS, type RiskCode } from './risk-patterns.ts';

export const MAX_SENTENCE_LENGTH = 5000;

/** If a sentence has several risks, the first in this list is reported. */
const REMINDERS: readonly (readonly [RiskCode, string])[] = [
  ['absolute-promise', '绝对化说法，TikTok 可能判为虚假宣传'],
  ['medical-efficacy', '功效或医疗说法，TikTok 可能判违规'],
  ['platform-diversion', '引导到站外，TikTok 可能判违规'],
];

/** The reminder to show, or the empty text. */
export function speechRiskReminder(sentence: string): string {
  const text = sentence.trim();
  if (text.length > MAX_SENTENCE_LENGTH) return '';
  for (const [code, advice] of REMINDERS) {
    const words = RISK_PATTERNS[code].map((pattern) => pattern.exec(text)?.[0].trim()).find(Boolean);
    if (words) return `刚才说了「${words}」：${advice}`;
  }
  return '';
}

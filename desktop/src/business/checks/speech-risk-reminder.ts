// Warns the seller, right after a sentence, that it contained a claim which the streaming platform may punish.
import type { RiskCode } from '../../shared/business/translation-analysis.ts';
import { MAX_SCANNED_LENGTH, scanBusinessRisk } from './risk-scan.ts';

/** Prices, stock and delivery are a seller's daily words, and get no reminder. */
const REMINDERS: Partial<Record<RiskCode, string>> = {
  'absolute-promise': '绝对化说法，TikTok 可能判为虚假宣传',
  'medical-efficacy': '功效或医疗说法，TikTok 可能判违规',
  'platform-diversion': '引导到站外，TikTok 可能判违规',
};

/** The reminder for the first risk in the order of `RISK_RULES`, or the empty text. */
export function speechRiskReminder(sentence: string): string {
  const text = sentence.trim();
  if (!text || text.length > MAX_SCANNED_LENGTH) return '';
  const risk = scanBusinessRisk(text).reasons.find(({ code }) => code in REMINDERS);
  return risk ? `刚才说了「${risk.matches[0]}」：${REMINDERS[risk.code]}` : '';
}

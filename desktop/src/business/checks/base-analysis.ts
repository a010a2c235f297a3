// Runs the checks that need only the two texts. The evidence is reduced to counts, so the result quotes neither text.
import type {
  BaseTranslationAnalysis,
  BusinessRiskScan,
  BusinessRiskSummary,
  NumericEvidenceSummary,
} from '../../shared/business/translation-analysis.ts';
import { checkNumericConsistency } from '../numbers/numeric-consistency.ts';
import type { NumericEvidence } from '../numbers/numeric-evidence.ts';
import { gated } from './gate.ts';
import { checkNegationConsistency } from './negation.ts';
import { scanBusinessRisk } from './risk-scan.ts';
import { buildSpeechGate } from './speech-gate.ts';

/**
 * Keeps how much was found, but not what. A text with two prices is reported by its counts, never
 * by the amounts.
 */
const countEvidence = (evidence: NumericEvidence): NumericEvidenceSummary => ({
  numberCount: evidence.numbers.length,
  percentageCount: evidence.percentages.length,
  multiplierCount: evidence.multipliers.length,
  currencySymbolCount: evidence.currencies.length,
  unitCount: evidence.units.length,
  modelIdentifierCount: evidence.modelIdentifiers.length,
  entityNumberBindingCount: evidence.entityNumberBindings.length,
  unsupportedSignalCount: evidence.unsupportedSignals.length,
});

/**
 * The count is taken from the original matches, so it survives the emptied list: "¥2", "2" and "9"
 * become a `matchCount` of 3 with no matches. The list itself stays, which keeps the shape of a
 * reason.
 */
const redactRisk = (scan: BusinessRiskScan): BusinessRiskSummary => ({
  ...scan,
  reasons: scan.reasons.map((reason) => ({ ...reason, matchCount: reason.matches.length, matches: [] })),
  evidenceRedacted: true,
});

/**
 * A blank or overlong text raises an error in the first check that refuses it, and no partial
 * analysis is returned. The numeric check runs first, so its message is the one seen for a blank
 * text.
 */
export function buildBusinessTranslationAnalysis(
  sourceText: unknown,
  translatedText: unknown,
  options?: { readonly targetLanguage?: unknown },
): BaseTranslationAnalysis {
  const numeric = checkNumericConsistency(sourceText, translatedText, options?.targetLanguage);
  const negation = checkNegationConsistency(sourceText, translatedText, options?.targetLanguage);
  const sourceRisk = scanBusinessRisk(sourceText);
  const translationRisk = scanBusinessRisk(translatedText);
  // The gate is built from the full findings, and only the returned copies are reduced. The
  // negation result is passed on as it is, so its messages must not quote the texts themselves.
  return {
    numeric: {
      ...numeric,
      source: countEvidence(numeric.source),
      translation: countEvidence(numeric.translation),
      evidenceRedacted: true,
    },
    negation,
    sourceRisk: redactRisk(sourceRisk),
    translationRisk: redactRisk(translationRisk),
    ...gated(buildSpeechGate({ numeric, negation, sourceRisk, translationRisk })),
    evidenceClass: 'runtime-assistance-only',
  };
}

// Derives a gate's status and flags from its items. Each layer of the analysis adds its items and brings its own words.
import type { SpeechGate } from '../../shared/business/translation-analysis.ts';

export type GateItems = Partial<Pick<SpeechGate, 'reasons' | 'warnings'>>;

export interface GateLayer extends Pick<SpeechGate, 'decisionSource'> {
  readonly messages: Readonly<Record<SpeechGate['status'], string>>;
}

export const SCOPE_WORDS = { source: '源文', translation: '译文' } as const;

export function composeGate(items: readonly GateItems[], { decisionSource, messages }: GateLayer): SpeechGate {
  const reasons = items.flatMap((part) => part.reasons ?? []);
  const warnings = items.flatMap((part) => part.warnings ?? []);
  const unblocked = warnings.length > 0 ? 'review' : 'passed';
  const status = reasons.length > 0 ? 'blocked' : unblocked;
  return {
    status,
    blockVoice: status === 'blocked',
    requiresReview: status !== 'passed',
    warningOnly: status === 'review',
    reasons,
    warnings,
    message: messages[status],
    decisionSource,
    cloudCalls: 0,
  };
}

/** The fields of an analysis that follow from its gate. */
export const gated = (speechGate: SpeechGate) => ({ speechGate, automaticBlockApplied: speechGate.blockVoice });

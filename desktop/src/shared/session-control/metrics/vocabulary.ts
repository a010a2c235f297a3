// The closed lists of words that session metrics may hold. Any other word is dropped, or counted as "other".
import { PROVIDERS } from '../../providers/provider-types.ts';

/** A session that only passes the original sound on has the provider "none". */
export const SESSION_PROVIDERS = [...PROVIDERS, 'none'] as const;
/**
 * Derived from the list, so a provider added to `PROVIDERS` becomes a valid session provider
 * without a change here.
 */
export type SessionProvider = (typeof SESSION_PROVIDERS)[number];

/**
 * Shares six words with `NUMERIC_REASON_CODES`, such as `numbers-mismatch`, but neither list
 * contains the other. A new numeric reason may therefore have to be added to both.
 */
export const PRE_SPEECH_REASON_CODES = [
  'absolute-promise',
  'business-risk-review',
  'currency-symbols-mismatch',
  'high-risk-business-item',
  'medical-efficacy',
  'negation-consistency-failed',
  'negation-consistency-review',
  'negation-equivalence-uncertain',
  'negation-language-signals-unconfirmed',
  'negation-polarity-mismatch',
  'no-verifiable-negation',
  'no-verifiable-number',
  'numbers-mismatch',
  'numeric-consistency-failed',
  'numeric-consistency-review',
  'numeric-consistency-unverified',
  'numeric-order-changed',
  'percentages-mismatch',
  'product-reference-ambiguous',
  'source-pair-unavailable',
  'unspecified-high-risk',
  'unsupported-numeric-expression',
] as const;

/**
 * Finer than the numeric part of the list above: the mismatches of units, multipliers, model
 * identifiers and entity bindings appear only here. There is no "other" to take up an unknown
 * word.
 */
export const NUMERIC_REASON_CODES = [
  'currency-symbols-mismatch',
  'entity-number-bindings-mismatch',
  'model-identifiers-mismatch',
  'multipliers-mismatch',
  'no-verifiable-number',
  'numbers-mismatch',
  'numeric-order-changed',
  'percentages-mismatch',
  'target-unit-language-unsupported',
  'units-mismatch',
  'unsupported-numeric-expression',
] as const;

/**
 * The status says how the lookup ended and `PRODUCT_REFERENCE_REASONS` says why. The two lists are
 * independent, so the types do not stop a pair that contradicts itself.
 */
export const PRODUCT_REFERENCE_STATUSES = ['manual-confirmation-required', 'no-product-reference', 'resolved'] as const;

export const PRODUCT_REFERENCE_REASONS = [
  'explicit-current-product',
  'explicit-product-id',
  'explicit-product-not-approved',
  'multiple-named-products',
  'multiple-pronouns-require-confirmation',
  'multiple-recent-products',
  'no-current-or-recent-product',
  'no-name-or-pronoun-detected',
  'single-recent-product',
  'unique-name-or-alias',
] as const;

/**
 * Ends with "other", so a drop with an unlisted reason can still be counted. Both failures and
 * deliberate drops are here, for example `decode-failed` beside `subtitle-only-audio-packet`; a
 * total over all words is therefore not a count of faults.
 */
export const INTEGRATED_AUDIO_DROP_REASONS = [
  'decode-failed',
  'empty-packet',
  'stopping',
  'audio-context-unavailable',
  'invalid-sample-rate',
  'webaudio-schedule-failed',
  'stopping-late-provider-event',
  'orphan-audio-packet',
  'orphan-sentence-done',
  'provider-done-timeout',
  'provider-done-without-audio',
  'translation-safety-blocked',
  'translation-safety-timeout',
  'translation-safety-boundary-timeout',
  'sentence-plan-capacity',
  'overlapping-sentence-start',
  'cross-unit-text-update',
  'text-update-after-playback-start',
  'invalid-text-update',
  'subtitle-publish-failed',
  'subtitle-only-new-sentence',
  'subtitle-only-audio-packet',
  'missing-translation-text',
  'severe-backlog-future-sentence',
  'acoustic-recovery-future-sentence',
  'session-handoff-buffered-audio',
  'session-stop-buffered-audio',
  'other',
] as const;

/**
 * Has no "other", so an unlisted reason has no word to be counted under.
 */
export const INPUT_QUALITY_REASONS = [
  'signal-fault',
  'intermittent-digital-silence',
  'sustained-clipping',
  'unstable-noise-floor',
  'repeated-speech-rejection',
  'dominant-background-noise',
] as const;
export type InputQualityReason = (typeof INPUT_QUALITY_REASONS)[number];

export const PUBLIC_CHAT_BUDGET_REASONS = [
  'incoming-minute-limit',
  'session-request-limit',
  'session-budget-limit',
  'other',
] as const;

/**
 * Not every diagnosis is a fault: `provider-response-observed` names the case in which an answer
 * did arrive.
 */
export const AUDIO_DATA_PATH_DIAGNOSES = [
  'no-audio-captured',
  'provider-ingress-blocked',
  'provider-send-failed',
  'provider-error-observed',
  'provider-response-not-observed',
  'provider-response-observed',
] as const;
export type AudioDataPathDiagnosis = (typeof AUDIO_DATA_PATH_DIAGNOSES)[number];

/** The provider events that prove that the provider heard the microphone. */
export const PROVIDER_RESPONSE_EVIDENCE_KINDS = [
  'speech_started',
  'speech_stopped',
  'source_partial',
  'source_final',
  'translation_partial',
  'translation_final',
  'audio_started',
  'audio',
  'audio_done',
] as const;

/**
 * Runs from best to worst.
 */
export const INPUT_QUALITY_LEVELS = ['good', 'degraded', 'unsafe'] as const;

/**
 * Built from the list above, so a new level becomes a valid final level too.
 * `insufficient-evidence` is valid only as a final level; code that handles final levels needs a
 * branch for it.
 */
export const INPUT_QUALITY_FINAL_LEVELS = [...INPUT_QUALITY_LEVELS, 'insufficient-evidence'] as const;

/** The moment from which every first-output latency is measured. */
export const OFFICIAL_FIRST_WORD_MEASUREMENT_START = 'first_confirmed_speech';
/**
 * Takes the official start from its constant, so a change of that word reaches this list as well.
 * The other two name different moments, so latencies with different starts should not be compared
 * or averaged together.
 */
export const ALL_MEASUREMENT_STARTS = [
  OFFICIAL_FIRST_WORD_MEASUREMENT_START,
  'first_detected_speech',
  'session_start_fallback',
] as const;

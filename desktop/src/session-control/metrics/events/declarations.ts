// Events in which other services declare facts: the session's configuration, blocked sentences, the chat's budget.
import { isDeepStrictEqual } from 'node:util';
import {
  NUMERIC_REASON_CODES,
  PRE_SPEECH_REASON_CODES,
  PRODUCT_REFERENCE_REASONS,
  PRODUCT_REFERENCE_STATUSES,
  PUBLIC_CHAT_BUDGET_REASONS,
} from '../../../shared/session-control/metrics/vocabulary.ts';
import type { PlainRecord } from '../../../shared/values.ts';
import { aiConfigurationFingerprint, externalCallPlan, normalizeBlindTestSegmentFreeze } from '../declared-facts.ts';
import { always, countIf, wordOrOther, type EventRule, type EventRules } from './event-rule.ts';

/**
 * Bounds the number of entries read from one event, whatever length of list the sender passes.
 */
const MAX_PRE_SPEECH_REASON_CODES = 50;
const MAX_PRE_SPEECH_DETAIL_REASON_CODES = 20;

/**
 * Cuts the list before looking at the words, so 25 entries under a limit of 20 give 20 results and
 * the last 5 are ignored. Duplicates are kept, unknown entries become 'other', and anything but an
 * array gives an empty list.
 */
function listedWords(list: unknown, words: readonly string[], limit: number): string[] {
  return Array.isArray(list) ? list.slice(0, limit).map((entry) => wordOrOther(entry, words)) : [];
}

/** A member that is present counts, even if it is null. */
function statedWord(detail: PlainRecord, key: string, words: readonly string[]): string[] {
  // A status of null gives ['other'] and a missing status gives [], so the counts tell an unusable
  // statement from none.
  return Object.hasOwn(detail, key) ? [wordOrOther(detail[key], words)] : [];
}

/**
 * Shared by the reserved and the degraded event, so both refresh the same budget figures. Only
 * requestLimit changes its name.
 */
const budgetOf = ({ requestLimit, budgetUnitsUsed, budgetUnitsLimit }: PlainRecord) => ({
  sessionRequestLimit: requestLimit,
  budgetUnitsUsed,
  budgetUnitsLimit,
});

/** A segment is bound once, before the microphone starts. Binding the same one again does no harm. */
const bindSegment: EventRule = (session, detail) => {
  const freeze = normalizeBlindTestSegmentFreeze(detail, session);
  if (!freeze) return false;
  // This comes before the microphone test, so a repeat of the same binding is still accepted after
  // the start. A different one is refused and the first stays in force.
  if (session.blindTestSegmentFreeze) return isDeepStrictEqual(session.blindTestSegmentFreeze, freeze);
  // Only an accepted start is in this set, because applyMetricEvent adds a type after its rule has
  // returned true.
  if (session.observedEventTypes.has('microphone.started')) return false;
  session.blindTestSegmentFreeze = freeze;
  return true;
};

/**
 * Only the segment binding can refuse. A blocked sentence is put down either to a rule or to a
 * failed gate, so blockedSentences rises by one with exactly one of the two narrower counters.
 */
export const declarationRules = {
  'runtime.external_call_plan': always((session, detail, observedAt) => {
    // A later declaration replaces the earlier one as a whole; nothing is merged. The same holds
    // for the fingerprint below.
    session.externalCallPlan = externalCallPlan(detail, observedAt);
  }),
  'runtime.ai_configuration_fingerprint': always((session, detail, observedAt) => {
    session.aiConfigurationFingerprint = aiConfigurationFingerprint(detail, observedAt);
  }),
  'blind_test.segment_freeze_bound': bindSegment,

  'business_assistant.pre_speech_blocked': always(({ preSpeech }, detail) =>
    preSpeech.report({
      blockedSentences: 1,
      ruleBlockedSentences: 1,
      reasonCounts: listedWords(detail.reasonCodes, PRE_SPEECH_REASON_CODES, MAX_PRE_SPEECH_REASON_CODES),
      numericReasonCounts: listedWords(
        detail.numericReasonCodes,
        NUMERIC_REASON_CODES,
        MAX_PRE_SPEECH_DETAIL_REASON_CODES,
      ),
      productReferenceStatusCounts: statedWord(detail, 'productReferenceStatus', PRODUCT_REFERENCE_STATUSES),
      productReferenceReasonCounts: statedWord(detail, 'productReferenceReason', PRODUCT_REFERENCE_REASONS),
      productReferenceCandidateCount: detail.productReferenceCandidateCount,
    }),
  ),
  'business_assistant.pre_speech_gate_failed': always(({ preSpeech }) =>
    preSpeech.report({ blockedSentences: 1, gateFailureBlockedSentences: 1, reasonCounts: ['gate-unavailable'] }),
  ),

  'public_chat.translation_budget_reserved': always(({ publicChat }, detail) =>
    publicChat.report({
      translationRequests: detail.requestCount,
      incomingTranslationRequests: countIf(detail.direction === 'incoming'),
      outgoingTranslationRequests: countIf(detail.direction === 'outgoing'),
      ...budgetOf(detail),
    }),
  ),
  'public_chat.translation_budget_degraded': always(({ publicChat }, detail) =>
    publicChat.report({
      degradedCount: 1,
      degradationReasonCounts: [wordOrOther(detail.reason, PUBLIC_CHAT_BUDGET_REASONS)],
      ...budgetOf(detail),
    }),
  ),
} satisfies EventRules;

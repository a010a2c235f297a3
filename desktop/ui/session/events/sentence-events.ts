// The events of the provider's texts: pairing, repeats, and the first translation.
import { ofProvider, plain, type DevelopmentTranscript } from './event-row.ts';

/**
 * The type argument of a row is the detail that its sender passes, and the call's argument holds
 * the fields that stay the same each time. SessionEvents merges the provider, the passed detail
 * and then the fixed fields, so a fixed field wins over a passed one of the same name. For
 * example, `record('provider.session_finished', { eventCount: 12 })` in a Qwen session sends `{
 * provider: 'qwen', eventCount: 12 }`. The keys are the accepted event types as well: a renamed
 * one breaks its senders at compile time, and the same key in OUTPUT_EVENTS would replace the row
 * here, because that table is spread later.
 */
export const SENTENCE_EVENTS = {
  'business_assistant.sentence_pair_skipped': plain({
    reason: 'provider_event_pair_unavailable',
    rawTextPersisted: false,
  }),
  'local_analysis.transcript': plain<DevelopmentTranscript>({}),
  'media.provider_output_stale_generation_discarded': ofProvider<{
    /**
     * Both generations go into the event, because only the comparison of the two shows that the
     * output was stale.
     */
    connectionGeneration: number;
    activeGeneration: number;
    deferredInternalRelease: boolean;
  }>({ persisted: false, rawProviderMessagePersisted: false }),
  'provider.duplicate_translation_final_ignored': ofProvider<{ rawType: string }>({
    sourceClaimed: false,
    unitOpened: false,
    rawTextPersisted: false,
  }),
  'provider.empty_translation_final_ignored': ofProvider<{
    rawType: string;
    /**
     * The three flags tell whether a field was there, not what it held. An absent text and an
     * empty one both go out with `normalizedTextLength: 0`, and this flag tells them apart.
     */
    textFieldPresent: boolean;
    startTimePresent: boolean;
    endTimePresent: boolean;
  }>({
    normalizedTextLength: 0,
    provisionalStatePreserved: true,
    sourceClaimed: false,
    unitOpened: false,
    rawTextPersisted: false,
  }),
  'provider.error': ofProvider<{
    rawType: string;
    providerErrorCode: string;
    providerErrorType: string;
    /**
     * Without a value, null has to be passed: leaving the key out does not compile, unlike the
     * optional `provisionalChars` further down.
     */
    providerErrorParam: string | null;
    providerErrorCategory: string;
    /**
     * Only the length of the detail is sent, and the message below only as a hash, in keeping with
     * `rawProviderMessagePersisted: false`.
     */
    providerErrorDetailLength: number;
    providerTraceId: string | null;
    providerRequestIdHash: string | null;
    providerErrorMessageHash: string | null;
    providerErrorEnvelope: string | null;
  }>({ phase: 'realtime-session', rawProviderMessagePersisted: false }),
  'provider.first_clause_diagnostic': ofProvider<{
    connectionGeneration: number;
    /**
     * A closed set, unlike the free string in `provider.sentence_pair_record_dropped`: a new
     * reason has to be added here before a sender can use it.
     */
    reasonCode: 'released-final' | 'released-stable' | 'waiting-for-boundary' | 'no-confirmed-text';
    confirmedChars: number;
    /**
     * May be left out. The event then lacks the key, which is not the same as a count of 0.
     */
    provisionalChars?: number;
    releasedClauseCount: number;
    elapsedMs: number;
  }>({ rawTextPersisted: false }),
  'provider.first_confirmed_translation_observed': ofProvider<{
    observedAtMonotonicMs: number;
    /**
     * Null is not 0: 0 is a measured span, and null says that there is none.
     * `provider.first_translation` accepts no null for its latency, so a first translation without
     * one has two rows of its own below, which carry only the time of observation.
     */
    sinceFirstVisibleTextMs: number | null;
    latencyMs: number | null;
  }>({ rawTextPersisted: false }),
  'provider.first_translation': ofProvider<{ observedAtMonotonicMs: number; latencyMs: number }>({
    measurementStart: 'first_confirmed_speech',
    retrospectivelyBound: true,
  }),
  'provider.first_translation_pending_measurement': ofProvider<{ observedAtMonotonicMs: number }>({
    displayed: true,
    measurementStartAvailable: false,
    rawTextPersisted: false,
  }),
  'provider.first_translation_unmeasurable': ofProvider<{ observedAtMonotonicMs: number }>({
    reason: 'provider-output-preceded-local-speech-evidence',
    displayed: true,
    rawTextPersisted: false,
  }),
  'provider.sentence_pair_record_dropped': ofProvider<{ reasonCode: string }>({
    sessionAction: 'continue',
    rawTextPersisted: false,
  }),
  'provider.sentence_pair_released': ofProvider<{ sourceProviderUnitIdPresent: boolean; rawType: string }>({
    pairMethod: 'explicit-provider-relation-and-both-finals',
    recordCode: 'explicit_relation',
    translationProviderUnitIdPresent: true,
    rawTextPersisted: false,
  }),
  'provider.sentence_pair_state_evicted': ofProvider<{ evictedRecords: number }>({
    sessionAction: 'continue',
    rawTextPersisted: false,
  }),
  'provider.session_finished': ofProvider<{ eventCount: number }>({}),
  'provider.source_translation_relation': ofProvider<{
    /**
     * Three separate flags rather than one state. The type allows each combination, so the sender
     * has to keep them consistent.
     */
    accepted: boolean;
    duplicate: boolean;
    conflict: boolean;
    rawType: string;
  }>({ rawIdentifiersPersisted: false }),
  'provider.source_translation_relation_dropped': ofProvider<{
    droppedParentBatches: number;
    currentProtected: boolean;
  }>({ reasonCode: 'relation-conflict', sessionAction: 'continue', rawTextPersisted: false }),
  'provider.stable_translation_clause_released': ofProvider<{ releasedClauseCount: number }>({
    confirmedTextOnly: true,
    provisionalTextUsed: false,
    final: false,
    rawTextPersisted: false,
  }),
  'provider.stable_translation_partial_ignored': ofProvider<
    | { reasonCode: 'relation-conflict' | 'provider-unit-already-final' }
    | { reasonCode: 'active-stream-capacity'; activeStreamCount: number; finalFallbackPreserved: true }
  >({ rawTextPersisted: false }),
  'provider.timed_translation_final_replay_ignored': ofProvider({
    exactTimingMatch: true,
    accumulatorMutated: false,
    sourceClaimed: false,
    unitOpened: false,
    rawTextPersisted: false,
  }),
  'provider.timed_translation_final_wait_capacity_fallback': ofProvider<{ boundedCapacity: number }>({
    fallback: 'oldest-target-only-final',
    rawTextPersisted: false,
  }),
  'provider.timed_translation_final_wait_duplicate_ignored': ofProvider({
    exactTimingMatch: true,
    rawTextPersisted: false,
  }),
  'provider.timed_translation_final_wait_expired': ofProvider({
    exactTimingMatchRequired: true,
    fallback: 'target-only-final',
    rawTextPersisted: false,
  }),
  'provider.timed_translation_final_wait_started': ofProvider<{ boundedCapacity: number; timeoutMs: number }>({
    exactTimingMatchRequired: true,
    rawTextPersisted: false,
  }),
  'provider.translation_final_revision_applied': ofProvider({
    providerUnitIdPresent: true,
    unitOpened: false,
    sourceClaimed: false,
    speechRequeued: false,
    rawTextPersisted: false,
  }),
  'provider.translation_output_held_for_source': ofProvider({
    outputKind: 'final',
    reasonCode: 'missing-provider-unit-id',
    publicSubtitleAction: 'hold',
    voiceAction: 'block',
    sessionAction: 'continue',
    rawTextPersisted: false,
  }),
};

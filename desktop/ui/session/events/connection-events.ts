// The events of the translation socket: handshake, handoff, faults and reconnects.
import type { IngressBufferSnapshot } from '../../audio/upload/ingress-buffer.ts';
import { ofProvider, plain } from './event-row.ts';

/**
 * Describes what is reported about the life of the translation socket, as a table from event name
 * to row. A row pairs a compile-time type for what the sender supplies with constants that belong
 * to the event. Rows made with ofProvider are marked to get the provider's name when they are
 * sent, and rows made with plain are not. Nothing here sends an event or checks a constant at run
 * time, so a value such as rawAudioPersisted: false is a statement that the sending code has to
 * keep true.
 */
const NOTHING_RAW = {
  rawAudioPersisted: false,
  sourceTextPersisted: false,
  translatedTextPersisted: false,
  providerRawMessagePersisted: false,
  credentialMaterialPersisted: false,
  deviceRawLabelPersisted: false,
};

/**
 * A constant is the same for each sending of its event. A field that starts to vary, or that may
 * be null, has to move into the type argument, because fixed values can only be strings, numbers
 * or booleans.
 */
export const CONNECTION_EVENTS = {
  'audio.recovery_buffer_overflow': plain<IngressBufferSnapshot>({ rawAudioPersisted: false }),
  'media.provider_connection_boundary_reset': ofProvider<{
    reason: string;
    inputPreflightAccepted: boolean;
    /**
     * Tells the connections of a session apart, so that a late event can be matched with the
     * connection it speaks of.
     */
    connectionGeneration: number;
  }>({ rawProviderMessagePersisted: false }),
  'provider.ingress_while_output_gate_closed_observed': ofProvider<{
    connectionGeneration: number;
    /**
     * Captured, sent, suppressed and failed chunks are reported as separate counts, and only the
     * sent ones also carry a size in bytes. The state of the gate is not for the sender to fill
     * in, as the row fixes it as closed.
     */
    capturedProviderPcmChunks: number;
    sentProviderPcmChunks: number;
    sentProviderPcmBytes: number;
    suppressedProviderPcmChunks: number;
    failedProviderPcmSendChunks: number;
  }>({
    providerOutputGateOpen: false,
    observedAfterProviderReady: true,
    rawPcmPersisted: false,
    sourceTextPersisted: false,
    translatedTextPersisted: false,
    providerRawMessagePersisted: false,
    credentialMaterialPersisted: false,
    deviceRawLabelPersisted: false,
  }),
  'provider.initial_handshake_recovering': ofProvider<{ reason: string; providerErrorCode: string | null }>({
    sessionAction: 'continue',
    automaticLiveStop: false,
    rawProviderErrorPersisted: false,
  }),
  'provider.post_ingress_input_response_observed': ofProvider<{ responseKind: string; connectionGeneration: number }>({
    observedAfterIngressBoundary: true,
    sourceTextPersisted: false,
    translatedTextPersisted: false,
    providerRawMessagePersisted: false,
    rawPcmPersisted: false,
  }),
  'provider.replacement_close_unconfirmed': ofProvider<{ handoffReason: string }>({
    waitMs: 2500,
    socketReuseAllowed: false,
    callbacksAccepted: false,
    rawCloseReasonPersisted: false,
  }),
  'provider.runtime_fault_generation_sealed': ofProvider<{ invalidatedGeneration: number | null }>({
    kind: 'provider',
    unconfirmedAudioReplay: true,
    rawAudioPersisted: false,
    rawTextPersisted: false,
  }),
  'provider.session_handoff_previous_closed': ofProvider<{
    handoffReason: string;
    sessionFinishedAcknowledged: boolean;
  }>({}),
  'provider.session_ready': ofProvider<{
    connectionGeneration: number;
    latencyMs: number;
    outputMode: string;
    automaticCorrectionHandoff: boolean;
    /**
     * Null is allowed, but the key is required: a sender without a handoff reason has to say so.
     */
    handoffReason: string | null;
    phraseCount: number;
  }>({}),
  'provider.translation_connection_stage': ofProvider<{
    connectionGeneration: number;
    /**
     * Any string compiles here, so a misspelt stage is not caught by the type.
     */
    stage: string;
    elapsedMs: number;
  }>({ rawProviderMessagePersisted: false, credentialMaterialPersisted: false }),
  'provider.translation_handshake_ended': ofProvider<{
    connectionGeneration: number;
    stage: string;
    reasonCode: string;
    elapsedMs: number;
  }>({}),
  'provider.translation_reconnect_attempt': ofProvider<{
    attempt: number;
    /**
     * Null states no limit. A reader has to check for it before working out how many attempts are
     * left.
     */
    maxAttempts: number | null;
    delayMs: number;
  }>({ crossProviderFailover: false, unconfirmedAudioReplay: true }),
  'provider.translation_reconnect_exhausted': ofProvider<{ attempts: number }>({
    reasonCode: 'same_provider_reconnect_exhausted',
    staleAudioReplayed: false,
    crossProviderFailover: false,
    rawProviderErrorPersisted: false,
  }),
  'provider.translation_reconnect_failed': ofProvider<{
    attempt: number;
    /**
     * A closed list, unlike the reason codes typed as string: a third code has to be added here
     * before a sender can compile with it.
     */
    reasonCode: 'translation_attempt_timeout' | 'same_provider_reconnect_failed';
    elapsedMs: number;
  }>({ rawProviderErrorPersisted: false }),
  'provider.translation_reconnect_started': ofProvider<{ attempt: number; timeoutMs: number }>({}),
  'provider.translation_recovered': ofProvider<IngressBufferSnapshot & { attempts: number; elapsedMs: number }>({
    transportReady: true,
    outputReady: true,
    unconfirmedAudioReplay: true,
    crossProviderFailover: false,
  }),
  'provider.translation_rollover_attempt': ofProvider<{ previousSessionAgeMs: number | null }>({
    trigger: 'field-observed-session-lifetime-safety-margin',
    sentenceBoundary: true,
    staleAudioReplay: false,
  }),
  'provider.translation_rollover_completed': ofProvider<{
    previousSessionAgeMs: number | null;
    handoffLatencyMs: number;
  }>({ staleAudioReplay: false }),
  'provider.translation_rollover_failed': ofProvider<{
    previousSessionAgeMs: number | null;
    /**
     * The length stands in for the text, in line with rawErrorPersisted: false. A message of 42
     * characters is reported as 42.
     */
    errorDetailLength: number;
    /**
     * Given by the sender because a failed rollover may or may not leave the old session in place.
     */
    oldSessionPreserved: boolean;
  }>({ reasonCode: 'safe-handoff-failed', rawErrorPersisted: false }),
  'provider.translation_session_rejected': ofProvider<{
    phase: string;
    providerErrorCode: string;
    providerErrorType: string;
    providerErrorParam: string | null;
    providerErrorCategory: string;
    providerErrorDetailLength: number;
    /**
     * The request id and the message are reported as hashes. Equal hashes let two rejections be
     * matched without showing what they said. Null means that there is no hash to give.
     */
    providerRequestIdHash: string | null;
    providerErrorMessageHash: string | null;
    providerErrorEnvelope: string | null;
  }>({ rawProviderErrorPersisted: false }),
  'provider.translation_socket_close_requested': ofProvider<{
    connectionGeneration: number;
    /**
     * A monotonic time is good for order and distance within one run. It is no date and must not
     * be compared with wall-clock times.
     */
    requestedAtMonotonicMs: number;
  }>({
    localCloseRequested: true,
    remoteCloseObserved: false,
    rawCloseReasonPersisted: false,
    ...NOTHING_RAW,
  }),
  'provider.translation_socket_closed': ofProvider<{
    connectionGeneration: number;
    /**
     * For a WebSocket, code 1006 means that the connection ended without a close frame, and
     * wasClean is then false. Read the two together.
     */
    closeCode: number;
    wasClean: boolean;
    reasonLength: number;
    sessionAgeMs: number | null;
    rapidCloseCount: number;
  }>({ rawCloseReasonPersisted: false }),
  'provider.upstream_stalled': plain<{ timeoutMs: number }>({ rawAudioPersisted: false }),
  'qwen.prewarm.live_translate_ready': plain<{ latencyMs: number; profile: string; ttsDualSessionReady: boolean }>({}),
  'qwen.server_vad_confirmation_failed': ofProvider<{ phase: 'replacement-handshake' | 'initial-handshake' }>({
    rawProviderMessagePersisted: false,
  }),
  'qwen.server_vad_silence_confirmation': plain<{
    connectionGeneration: number;
    requestedMs: number;
    /**
     * Null is not the same as 0. Check for it before comparing this with requestedMs.
     */
    actualMs: number | null;
    confirmed: boolean;
  }>({ rawProviderMessagePersisted: false }),
  'session.renderer_stop_requested': ofProvider<{ connectionGeneration: number; requestedAtMonotonicMs: number }>({
    localStopRequested: true,
    rawStopReasonPersisted: false,
    ...NOTHING_RAW,
  }),
};

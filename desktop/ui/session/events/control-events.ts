// The events of a whole session: its start, its diagnostics, pauses, corrections and its stop.
import type { TranslationProgressSnapshot } from '../../../src/shared/session-control/metrics/progress-point.ts';
import type { StopDrainResult } from '../stop/finish-drain.ts';
import { ofProvider, plain, type ReportFields } from './event-row.ts';

/**
 * Describes the events that concern a session as a whole, with the sender's fields as types and
 * the rest as constants. Some rows borrow their shape from the code that makes the data: the
 * progress snapshot is what the translation health sampler sends, and the end of the drain uses
 * the result type of the stop code. A change to those types therefore changes the event as well.
 * Rows typed with ReportFields accept any keys, so the compiler does not guard their content. A
 * plain row gets no provider added, which is why the runtime failure decision has its own
 * activeProvider field, while the pause after exhausted reconnects leaves the name to ofProvider.
 */
export const CONTROL_EVENTS = {
  'memory.live_correction_confirmed': plain<{ highRisk: boolean; riskReasonCount: number; correctionCount: number }>({
    providerAcknowledged: true,
    automaticSessionHandoff: true,
    sameSessionUpdateAttempted: false,
    persisted: false,
  }),
  'memory.sentence_recall_fallback': plain<{ reason: string }>({ blockedLivePath: false }),
  'memory.session_fallback': plain<{ reason: string }>({}),
  'memory.session_snapshot': plain<{
    /**
     * The snapshot is described by numbers, flags and labels. There is no field for the remembered
     * content itself, and one added here would become part of the event.
     */
    revision: number;
    enabled: boolean;
    appliedCount: number;
    /**
     * A separate flag, because appliedCount alone can't tell a complete list from one that was cut
     * short.
     */
    truncated: boolean;
    targetLanguage: string;
    scopeSpecificity: number;
    retrievalMode: string;
  }>({}),
  'provider.runtime_failure_decision': plain<{ activeProvider: string; occurrenceCount: number }>({
    failureKind: 'reconnect_exhausted',
    action: 'pause_translation',
    reasonCode: 'manual_switch_required',
    automaticProviderSwitch: false,
  }),
  'provider.stop_drain_finished': ofProvider<StopDrainResult>({ rawAudioPersisted: false, rawTextPersisted: false }),
  'provider.stop_drain_started': ofProvider<{ reconnecting: boolean }>({
    rawAudioPersisted: false,
    rawTextPersisted: false,
  }),
  'provider.translation_paused_after_reconnect_exhausted': ofProvider<{ occurrenceCount: number }>({
    failureKind: 'reconnect_exhausted',
    sessionAction: 'continue',
    translationAction: 'pause',
    automaticProviderSwitch: false,
    staleAudioReplay: false,
  }),
  'provider.translation_socket_close_unconfirmed': ofProvider<{ connectionGeneration: number }>({
    localCloseRequested: true,
    remoteCloseObserved: false,
    rawCloseReasonPersisted: false,
  }),
  'runtime.ai_configuration_fingerprint': plain<ReportFields>({}),
  'runtime.ai_configuration_fingerprint_unavailable': plain({
    reason: 'local-fingerprint-construction-failed',
    rawBusinessContentPersisted: false,
    credentialsPersisted: false,
  }),
  'runtime.recoverable_fault': plain<{
    /**
     * Null is for a fault that comes without a code. The key must still be given.
     */
    providerErrorCode: string | null;
    /**
     * Only the size of the message is reported: an error text of 120 characters gives 120. This
     * keeps to the rawErrorPersisted: false below.
     */
    originalMessageLength: number;
    /**
     * The way of recovery varies and comes from the sender, whereas the row fixes that the session
     * goes on.
     */
    recoveryMode: string;
  }>({
    kind: 'provider',
    sessionAction: 'continue',
    terminalLatchWritten: false,
    automaticLiveStop: false,
    rawErrorPersisted: false,
  }),
  'runtime.renderer_stop_joined': plain<{ reason: string }>({ firstStopReasonWins: true, rawTextPersisted: false }),
  'runtime.source_witness_stop_ack_failed': plain({
    failureClass: 'renderer-cleanup-ack-failed',
    rawErrorPersisted: false,
  }),
  /** The notice is what the seller read. */
  'runtime.start_failed': plain<{ notice: string }>({}),
  'runtime.translation_user_pause_failed': plain<{ errorLength: number }>({
    platformLiveAction: 'continue',
    publicChatAction: 'continue',
    rawErrorPersisted: false,
  }),
  'runtime.translation_user_paused': plain({
    platformLiveAction: 'continue',
    publicChatAction: 'continue',
    inputTailAction: 'discard',
    staleAudioReplay: false,
    rawAudioPersisted: false,
  }),
  'runtime.translation_user_resumed': ofProvider<{ startupState: string }>({
    platformRuntimeRestarted: false,
    publicChatRestarted: false,
    pausedAudioReplayed: false,
    rawAudioPersisted: false,
  }),
  'session.renderer_stop_joined': plain<{ reason: string }>({ firstStopReasonWins: true, rawAudioPersisted: false }),
  'session.renderer_stopped': plain<ReportFields>({
    integratedAudioReceiveSemantics: 'provider-packet-before-decode',
    integratedAudioBytesReceivedSemantics: 'successfully-decoded-pcm-bytes',
    integratedAudioDropReasonSemantics: 'event-count',
    rawAudioPersisted: false,
  }),
  'translation.progress_snapshot': plain<TranslationProgressSnapshot & { sessionId: string }>({}),
};

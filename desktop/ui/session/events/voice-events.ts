// The events of the separate voice. Each type is sent with the name of a provider before it.
import { ofProvider } from './event-row.ts';

/** How fast a sentence is to be played, and the backlog that asks for it. */
interface PlaybackPace {
  mode: string;
  requestedRate: number;
  queuedAudioMs: number;
  /**
   * The two estimates may be left out, while the measured backlog and its age are required.
   */
  estimatedPendingAudioMs?: number;
  estimatedTotalWorkMs?: number;
  oldestPendingAgeMs: number;
}

/**
 * Shared by the four stretch rows, so a field added here becomes required of the senders of all
 * four.
 */
interface TimeStretch extends PlaybackPace {
  /**
   * The rate that was reached, beside the inherited `requestedRate`. It must be a number here,
   * whereas `.queue.playback_mode_selected` also takes null.
   */
  actualRate: number;
  inputAudioMs: number;
  /**
   * Together with the input length, this shows the effect of the stretch: 3000 ms of speech at a
   * rate of 1.5 would last 2000 ms.
   */
  outputAudioMs: number;
  processingDurationMs: number;
}

/**
 * One object serves three rows, which works because sending copies the fixed fields into a new
 * object. The completed stretch must not use it: fixed fields are merged last, so `applied: false`
 * would overwrite the sender's true.
 */
const UNPLAYED_STRETCH = { applied: false, sentenceBoundary: true, rawTextPersisted: false };

/**
 * The keys are only suffixes and need their leading dot, because `recordVoice` puts the provider
 * directly before them. `recordVoice('qwen', '.queue.playback_underflow', { underflowMs: 40 })`
 * sends `qwen.queue.playback_underflow` with `{ provider: 'qwen', underflowMs: 40,
 * rawTextPersisted: false }`. The provider is the one passed in that call, which need not be the
 * one that the session was made with.
 */
export const VOICE_EVENTS = {
  '.prewarm.independent_tts_ready': ofProvider<{ latencyMs: number; voice: string; speechRate: number }>({
    actualProviderCall: true,
  }),
  '.prewarm.independent_tts_unavailable': ofProvider<{ errorLength: number }>({
    platformLiveAction: 'continue',
    translationAction: 'continue_with_subtitles_during_bounded_tts_recovery',
    rawErrorPersisted: false,
  }),
  '.queue.capacity_backpressure': ofProvider<{ pendingItems: number; maxPendingItems: number }>({
    existingSentencePairsPreserved: true,
    rejectedNewestSentence: false,
    action: 'wait_for_queue_capacity',
    rawTextPersisted: false,
  }),
  '.queue.local_time_stretch_cancelled': ofProvider<TimeStretch>(UNPLAYED_STRETCH),
  '.queue.local_time_stretch_completed': ofProvider<
    TimeStretch & {
      /**
       * Passed by the sender, because a completed stretch may or may not have been applied. The
       * other three stretch rows fix this field and the next.
       */
      applied: boolean;
      sentenceBoundary: boolean;
      pitchPreserving: boolean;
      subtitleActivatedBeforeAudio: boolean;
    }
  >({ rawTextPersisted: false }),
  '.queue.local_time_stretch_scheduled': ofProvider<TimeStretch>(UNPLAYED_STRETCH),
  '.queue.local_time_stretch_transformed': ofProvider<TimeStretch>(UNPLAYED_STRETCH),
  '.queue.playback_mode_selected': ofProvider<
    PlaybackPace & { sentenceBoundary: boolean; pitchPreserving: boolean; actualRate: number | null }
  >({ applied: false, rawTextPersisted: false }),
  '.queue.playback_segment_completed': ofProvider<{
    observedAtMonotonicMs: number;
    /**
     * The schedule and the gap may be missing, but the time of observation and both lengths may
     * not.
     */
    scheduledStartAtMonotonicMs?: number;
    scheduledEndAtMonotonicMs?: number;
    gapBeforeMs?: number;
    inputAudioMs: number;
    outputAudioMs: number;
  }>({ synthesisComplete: true, evidenceClass: 'renderer_observation_not_device_observed', rawTextPersisted: false }),
  '.queue.playback_underflow': ofProvider<{ underflowMs: number }>({ rawTextPersisted: false }),
  '.queue.sentences_explicitly_dropped': ofProvider<{ newlyDropped: number; totalDropped: number }>({
    sentencePairBindingPreserved: true,
  }),
  '.queue.severe_backlog_rejected_before_synthesis': ofProvider<{
    queuedAudioMs: number;
    oldestPendingAgeMs: number;
    protectedParentBatches: number;
    droppedParentBatches: number;
    subtitleOnlyReady: boolean;
  }>({ action: 'continue_with_catchup_and_backpressure', rawTextPersisted: false }),
  '.tts.background_recovery_completed': ofProvider<{ connected: boolean; attempt: number }>({
    platformLiveAction: 'continue',
    rawErrorPersisted: false,
  }),
  '.tts.background_recovery_failed': ofProvider<{ attempt: number; errorLength: number }>({
    platformLiveAction: 'continue',
    rawErrorPersisted: false,
  }),
  '.tts.background_recovery_scheduled': ofProvider<{ attempt: number; delayMs: number }>({
    platformLiveAction: 'continue',
    rawErrorPersisted: false,
  }),
  '.tts.background_recovery_waiting_for_playback_boundary': ofProvider({
    timeoutMs: 30000,
    platformLiveAction: 'continue',
    currentAudioAction: 'finish_naturally',
    rawErrorPersisted: false,
  }),
  '.tts.first_audio_packet': ofProvider<{
    observedAtMonotonicMs: number;
    /**
     * The fixed fields below give the span: from the first confirmed speech to the arrival of the
     * provider's packet, not to sound from the device. The provider's own latency is a separate
     * figure.
     */
    latencyMs: number;
    providerTtsLatencyMs: number;
    speechRate: number;
  }>({
    measurementStart: 'first_confirmed_speech',
    measurementEnd: 'provider_audio_packet_received',
    evidenceClass: 'provider_response_packet_not_device_observed',
    actualProviderCall: true,
  }),
  '.tts.observable_error': ofProvider<{ messageLength: number; providerErrorCategory: string }>({
    platformLiveAction: 'continue',
    permanentSubtitleOnlyActivated: false,
    rawErrorPersisted: false,
  }),
  '.tts.output_temporarily_unavailable': ofProvider<{ status: string; fallbackSubtitleCues: number }>({
    platformLiveAction: 'continue',
    newTranslationAction: 'publish_subtitles_during_background_tts_recovery',
    rawErrorPersisted: false,
  }),
  '.tts.playback_boundary_timeout': ofProvider<{ reason: string }>({
    timeoutMs: 30000,
    platformLiveAction: 'continue',
    subtitleAction: 'continue_after_bounded_wait',
    rawErrorPersisted: false,
  }),
};

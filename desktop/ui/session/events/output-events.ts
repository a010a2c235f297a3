// The events of the audio graph, the subtitles and the provider's own voice.
import type { ProviderId } from '../../../src/shared/providers/provider-types.ts';
import { ofProvider, plain } from './event-row.ts';

/**
 * Describes the events of everything the listener or viewer gets: the audio graph, captions, the
 * provider's own voice and the handover to subtitles or separate speech. The rows keep several
 * kinds of evidence apart, such as a packet received, a start planned in the audio graph and a
 * node that ended. The evidenceClass and deviceAudibilityVerified constants say how far a figure
 * can be trusted, and none of these rows claims that sound was heard at the device. Text appears
 * as lengths, counts and flags, not as the words themselves.
 */
export const OUTPUT_EVENTS = {
  'audio.context_ready': ofProvider<{ state: string }>({ actualAudioGraph: true, deviceAudibilityVerified: false }),
  'audio.context_resume_failed': ofProvider<{ state: string; errorDetailLength: number; code?: 'RESOURCE_BUSY' }>({
    rawErrorPersisted: false,
  }),
  'audio.routing_prepared': plain<{
    /**
     * These settings vary, while the limiter is fixed in the row at -3 dB, which is about 0.71 of
     * full amplitude. A change to the limiter in the graph has to be repeated here.
     */
    liveMixEnabled: boolean;
    outputMode: string;
    outputDeviceSelected: boolean;
    sourceVolume: number;
    translatedVolume: number;
  }>({ peakLimiterEnabled: true, limiterThresholdDb: -3, actualAudioGraph: true, platformAudienceVerified: false }),
  'media.provider_output_without_confirmed_speech': plain<{
    provider: ProviderId;
    /**
     * A closed list. It tells which of the later optional fields make sense, but the compiler does
     * not enforce that link.
     */
    outputKind: 'webaudio_schedule' | 'split_tts_audio_packet' | 'integrated_audio_packet';
    observedAtMonotonicMs: number;
    providerTtsLatencyMs?: number;
    scheduledDelayMs?: number;
    /**
     * Web Audio time in seconds, unlike the neighbouring fields in milliseconds: 12.5 here is
     * 12500 ms on the clock of the context.
     */
    startAtContextTime?: number;
  }>({ discardedFromOfficialLatency: true, rawTextPersisted: false }),
  'provider.caption_presented': ofProvider<{
    generation: number;
    sentenceCount: number;
    receivedAtMs: number;
    displayedAtMs: number;
    /**
     * The time between receipt and display: received at 1000 and displayed at 1350 makes 350.
     */
    presentationDelayMs: number;
    unitReference?: string;
    /**
     * Optional, so a missing value has to be told apart from false.
     */
    firstPresentation?: boolean;
    firstReceivedAtMs?: number;
    textLength: number;
  }>({ rawTextPersisted: false }),
  'provider.first_audio_scheduled': plain<{
    provider: ProviderId;
    /**
     * Measured from the first confirmed speech to the scheduled start, as the constants below
     * state. It is a planned time, so delay in the output device is not covered.
     */
    latencyMs: number;
    scheduledDelayMs: number;
    startAtContextTime: number;
    splitTts: boolean;
    /**
     * May be left out, because this event also serves the separate voice, marked by splitTts.
     */
    subtitleActivatedBeforeAudio?: boolean;
    observedAtMonotonicMs: number;
  }>({
    measurementStart: 'first_confirmed_speech',
    measurementEnd: 'webaudio_scheduled_start',
    evidenceClass: 'planned_not_device_observed',
    rawTextPersisted: false,
  }),
  'provider.first_integrated_audio_packet': ofProvider<{ latencyMs: number }>({
    measurementStart: 'first_confirmed_speech',
    measurementEnd: 'provider_audio_packet_received',
    evidenceClass: 'provider_response_packet_not_device_observed',
    actualProviderCall: true,
  }),
  'provider.integrated_audio_dropped': ofProvider<{ reason: string; decodedSamples: number; chunkCount: number }>({
    rawAudioPersisted: false,
  }),
  'provider.integrated_audio_node_cancelled': ofProvider<{ remainingDurationMs: number; reason: string }>({
    naturalEnd: false,
    rawAudioPersisted: false,
  }),
  'provider.integrated_audio_node_ended': ofProvider<{
    /**
     * The length that was planned for the node. Only a natural end is reported here, as cancelled
     * nodes have an event of their own with the remaining time.
     */
    scheduledDurationMs: number;
    unitReference?: string;
    audioEndedAtMs: number;
  }>({ naturalEnd: true, deviceAudibilityVerified: false }),
  'provider.integrated_audio_provider_done': ofProvider<{ acceptedPlayableSentence: boolean }>({
    providerBoundaryObserved: true,
    naturalPlaybackCompleted: false,
    rawTextPersisted: false,
  }),
  'provider.integrated_audio_received': ofProvider<{
    chunkBytes: number;
    decodedSamples: number;
    /**
     * Needed because the packet is counted before decoding, so a packet that fails to decode is
     * still reported as received.
     */
    decodeSucceeded: boolean;
  }>({ countingPoint: 'provider-packet-before-decode', actualProviderCall: true, rawAudioPersisted: false }),
  'provider.integrated_audio_scheduled': ofProvider<{
    /**
     * Says that an id was there without giving it. unitReference is the field for linking events.
     */
    itemIdPresent: boolean;
    unitReference?: string;
    audioPlannedStartAtMs: number;
    /**
     * Planned end. For a start at 2000 and a duration of 800 this is 2800, and the ended event
     * tells when it really stopped.
     */
    audioPlannedEndAtMs: number;
    scheduledDurationMs: number;
    scheduledDelayMs: number;
    sampleRate: number;
    decodedSamples: number;
    subtitleActivatedBeforeAudio: boolean;
  }>({ splitTts: false, evidenceClass: 'planned_not_device_observed', rawTextPersisted: false }),
  'provider.integrated_audio_sentence_done': ofProvider<{
    itemIdPresent: boolean;
    providerBoundaryObserved: boolean;
    responseDone: boolean;
    acousticRecoverySealed: boolean;
    playable: boolean;
    started: boolean;
    /**
     * Separate from responseDone: a provider can finish sending while scheduled sound is still to
     * be played.
     */
    naturalPlaybackCompleted: boolean;
    scheduledChunkCount: number;
    /**
     * To be read with the scheduled and cancelled counts. With 5 scheduled, 3 ended and 2
     * cancelled, the sentence was cut short.
     */
    naturallyEndedChunkCount: number;
    cancelledChunkCount: number;
    scheduleFailed: boolean;
  }>({ rawTextPersisted: false }),
  'provider.integrated_audio_sentence_started': ofProvider<{
    accepted: boolean;
    /**
     * The binding flags describe the moment of the start. Text that arrives later does not change
     * them.
     */
    finalTextBoundAtStart: boolean;
    textUnitIdBoundAtStart: boolean;
    failClosedNoBinding: boolean;
    translatedTextPresent: boolean;
    sourceTextPresent: boolean;
    localTranslationGateStatus?: string;
  }>({ providerBoundaryObserved: true, rawTextPersisted: false }),
  'provider.integrated_boundary_sync_failed': ofProvider<{ reasonCode: string }>({
    fallback: 'subtitle-only',
    rawTextPersisted: false,
    rawAudioPersisted: false,
  }),
  'provider.native_time_stretch': ofProvider<{
    requestedRate: number;
    /**
     * At 24000 samples a second, 48000 samples last 2000 ms, so the sample counts can be checked
     * against the durations below.
     */
    inputSamples: number;
    outputSamples: number;
    sampleRate: number;
    unitReference?: string;
    inputAudioMs: number;
    outputAudioMs: number;
    /**
     * Time spent on the computation, not the length of any audio.
     */
    processingDurationMs: number;
  }>({ pitchPreserving: true, evidenceClass: 'transformed_not_device_observed', rawAudioPersisted: false }),
  'provider.native_unit_skipped': plain<{ unitReference?: string; chunkCount: number }>({
    skipped: true,
    rawTextPersisted: false,
    rawAudioPersisted: false,
  }),
  'translation.direct_to_integrated_audio': ofProvider({
    secondTextModelCall: false,
    localPreSpeechGate: false,
    gateStatus: 'not-run-by-product-scope',
    contentRewritten: false,
    rawTextPersisted: false,
  }),
  'translation.direct_to_subtitle': plain<{
    /**
     * The actions for text, subtitle, voice and session are reported one by one, since one output
     * can stop while the others go on.
     */
    operatorTextAction: string;
    publicSubtitleAction: string;
    voiceAction: string;
    sessionAction: string;
  }>({
    reviewStatus: 'not-run-by-product-scope',
    secondTextModelCall: false,
    contentRewritten: false,
    rawTextPersisted: false,
  }),
  'translation.direct_to_tts': plain<{
    provider: ProviderId;
    /**
     * Monotonic, so it can be set against other monotonic times of the same run but not against a
     * date.
     */
    observedAtMonotonicMs: number;
    operatorTextAction: string;
    publicSubtitleAction: string;
    voiceAction: string;
    sessionAction: string;
    synchronizedCueCount: number;
  }>({
    secondTextModelCall: false,
    localPreSpeechGate: false,
    reviewStatus: 'not-run-by-product-scope',
    contentRewritten: false,
  }),
  'translation.synchronized_cue_planning_rejected': plain<{
    reasonCode: string;
    visualBudget: number;
    maxCues: number;
    /**
     * Null when no number of cues can be given. Otherwise compare it with maxCues: 5 required with
     * 3 allowed explains a rejection.
     */
    requiredCues: number | null;
    blockedVisualUnits: number | null;
  }>({ fallback: 'single-complete-cue', rawTextPersisted: false }),
  'tts.queue_enqueue_failed': plain<{ reason: string }>({
    fallback: 'subtitle',
    sessionAction: 'continue',
    rawTextPersisted: false,
  }),
  'volcengine.queue.degraded_to_subtitles': ofProvider<{ reason: string }>({
    afterCurrentSentence: true,
    sameSentenceBindingPreserved: true,
    pendingSentencePairPolicy: 'future_integrated_audio_explicitly_dropped',
    rawTextPersisted: false,
  }),
};

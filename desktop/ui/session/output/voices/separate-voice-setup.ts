// How a session sets up the player of the separate voice, and what it makes of the player's reports.
import { accountRefusalIn } from '../../../../src/shared/providers/account-refusal.ts';
import { TTS_SAMPLE_RATE } from '../../../../src/shared/providers/realtime-events.ts';
import type { TimeStretchMetric } from '../../../audio/split-tts/catch-up.ts';
import type { SplitTtsCallbacks, SplitTtsPlayerConfig } from '../../../audio/split-tts/player-options.ts';
import { LIVE_NOTICES } from '../../../messages/live-notices.ts';
import type { FirstLatencies } from '../../diagnostics/first-latencies.ts';
import type { TranslationProgress } from '../../diagnostics/translation-progress.ts';
import type { EchoGuard } from '../../input/echo-guard.ts';
import { connectionVoiceId, presenterInstructions, ttsLanguageName } from '../../routes/voice-choice.ts';
import type { SessionContext } from '../../session-context.ts';
import type { AudioOutput } from '../audio-output.ts';
import type { SubtitleOutput } from '../subtitle-output.ts';

/**
 * Bounds the player's queue. When it is full, speakClause's next clause waits for room, and the
 * later ones wait behind it.
 */
const MAX_WAITING_CLAUSES = 6;
/** Of one clause. */
export const MAX_CUES = 6;

/** The platform session's opening, while it is still to be played. */
export function dueServerOpening({ settings, window }: SessionContext) {
  // With any other API source there is no opening, even if the window still knows of a hosted
  // session.
  const opening = settings.apiSource === 'platform' ? window.facts().hostedSession?.aiOpening : undefined;
  // Gives undefined instead of false or null, so that separateVoiceConfig can pass the absence on
  // with a plain &&.
  return opening?.enabled && !opening.completed ? opening : undefined;
}

/**
 * SeparateVoice.connect calls this for each new player. A reconnect therefore reads the settings
 * anew, and leaves out an opening that has been marked completed since.
 */
export function separateVoiceConfig(ctx: SessionContext, output: AudioOutput) {
  const { settings, voiceProvider } = ctx;
  const opening = dueServerOpening(ctx);
  return {
    voice: connectionVoiceId(settings, ctx.voiceConnection),
    languageType: ttsLanguageName(voiceProvider, settings.targetLanguage),
    speechRate: settings.speechRate,
    sampleRate: TTS_SAMPLE_RATE,
    maxPendingItems: MAX_WAITING_CLAUSES,
    maxCuesPerBatch: MAX_CUES,
    volume: settings.translatedVolume,
    instructions: presenterInstructions(voiceProvider, settings, ctx.window.facts().bootstrapReply.styleCatalog),
    optimizeInstructions: false,
    serverOpeningText: opening && { text: opening.text ?? '', textSha256: opening.text_sha256 ?? '' },
    audioContext: output.stages?.graph,
    audioDestination: output.stages?.mixLimiter,
    localTimeStretch: {
      enabled: voiceProvider === 'qwen' && settings.localTimeStretchEnabled,
      preservePitch: true,
      catchupQueuedAudioMs: settings.localCatchupQueuedAudioMs,
      catchupOldestPendingAgeMs: settings.localCatchupOldestPendingAgeMs,
      catchupRate: settings.localCatchupRate,
      strongCatchupQueuedAudioMs: settings.localStrongCatchupQueuedAudioMs,
      strongCatchupOldestPendingAgeMs: settings.localStrongCatchupOldestPendingAgeMs,
      strongCatchupRate: settings.localStrongCatchupRate,
      subtitleOnlyQueuedAudioMs: settings.subtitleOnlyQueuedAudioMs,
      oldestPendingSevereMs: settings.oldestPendingSevereMs,
    },
    socketFactory: ctx.media.openSocket,
    now: ctx.now,
    timers: ctx.timers,
  } satisfies SplitTtsPlayerConfig;
}

/**
 * The figures that a decision at a playback boundary and a finished stretch have in common, so
 * that rateFigures can serve both.
 */
type RateChoice = Pick<
  TimeStretchMetric,
  | 'mode'
  | 'requestedRate'
  | 'queuedAudioMs'
  | 'estimatedPendingAudioMs'
  | 'estimatedTotalWorkMs'
  | 'oldestPendingAgeMs'
  | 'sentenceBoundary'
>;

/**
 * Copies field by field instead of spreading, so that whatever else the argument carries stays out
 * of the event. A new figure has to be added both here and in RateChoice. The sentenceBoundary
 * written is fixed and does not come from the argument.
 */
function rateFigures(choice: RateChoice): RateChoice {
  const { mode, requestedRate, queuedAudioMs, estimatedPendingAudioMs, estimatedTotalWorkMs, oldestPendingAgeMs } =
    choice;
  return {
    mode,
    requestedRate,
    queuedAudioMs,
    estimatedPendingAudioMs,
    estimatedTotalWorkMs,
    oldestPendingAgeMs,
    sentenceBoundary: true,
  };
}

/**
 * Adds what the stretch achieved to what was asked of it, so one event shows requestedRate beside
 * actualRate.
 */
function stretchFigures(metric: TimeStretchMetric) {
  const { actualRate, inputAudioMs, outputAudioMs, processingDurationMs } = metric;
  return { ...rateFigures(metric), actualRate, inputAudioMs, outputAudioMs, processingDurationMs };
}

interface Listeners {
  readonly ctx: SessionContext;
  readonly echo: EchoGuard;
  readonly latencies: FirstLatencies;
  readonly progress: TranslationProgress;
  readonly subtitles: SubtitleOutput;
}

/** The callbacks that only show and report; none of them changes the voice's state. */
export function reportingCallbacks(parts: Listeners): SplitTtsCallbacks {
  // SeparateVoice.connect wraps onSubtitle, onSubtitleFallback and onError with its own checks and
  // state changes before these run. The others it passes to the player as they are.
  const { ctx, echo, latencies, progress, subtitles } = parts;
  // Events go under the provider of the voice, which is held apart from ctx.provider;
  // onTimeStretchApplied reads both.
  const { events, window, voiceProvider: voice } = ctx;
  return {
    onSubtitle(text, item) {
      // Comes first and also runs without an item: the empty id tells the subtitles that no
      // sentence is playing any more.
      subtitles.notePlaying(item?.id ?? '');
      // A cue needs both its text and its item. A call that lacks either one ends the cue that is
      // shown.
      if (text && item) subtitles.showCue(text, item.sourceText, item.id);
      else subtitles.endCue();
    },
    // Through SeparateVoice only the reason 'audio_output_unavailable' gets here. For other
    // reasons the sentences are kept for the recovery.
    onSubtitleFallback: (cues, reason) => subtitles.queueSubtitles(cues, reason),
    onFirstAudio: (latencyMs) => latencies.noteSeparateVoicePacket(latencyMs),
    onFirstWebAudioScheduled: (first) => latencies.noteAudioScheduled(first),
    onAudioChunk: (samples, sampleRate) => echo.rememberPlaybackForLoopback(samples, sampleRate),
    // The first of three stages: received here, then scheduled, then played. Sound that arrives
    // but is never heard shows up as a gap between them.
    onProviderAudioReceived: () => progress.observe('providerAudio'),
    onAudioScheduled: (chunk) => progress.observeScheduled(chunk),
    onNodeEnded: () => progress.observePlayed(),
    onPlaybackUnderflow: ({ underflowMs }) => events.recordVoice(voice, '.queue.playback_underflow', { underflowMs }),
    onQueueOverflow: (queue) => events.recordVoice(voice, '.queue.capacity_backpressure', queue),
    // Reported when the mode is chosen, before any stretching is measured. The actual rate is
    // therefore known only in normal mode, where it is 1; otherwise it is null, and
    // onTimeStretchApplied reports the measured one.
    onPlaybackBoundaryDecision: (decision) =>
      events.recordVoice(voice, '.queue.playback_mode_selected', {
        ...rateFigures(decision),
        pitchPreserving: decision.pitchPreserving,
        actualRate: decision.mode === 'normal' ? 1 : null,
      }),
    onTimeStretchApplied: (metric) =>
      events.recordVoice(voice, '.queue.local_time_stretch_completed', {
        ...stretchFigures(metric),
        applied: metric.applied,
        pitchPreserving: metric.pitchPreserving,
        subtitleActivatedBeforeAudio: ctx.provider !== 'qwen',
      }),
    onTimeStretchLifecycle(phase, metric) {
      // Every phase but the last is recorded under its own name, so a new phase gives a new event
      // name without a change here.
      if (phase !== 'completed')
        return events.recordVoice(voice, `.queue.local_time_stretch_${phase}`, stretchFigures(metric));
      // A segment may finish playing while its synthesis is still going on. Only one whose
      // synthesis is complete is recorded.
      if (!metric.synthesisComplete) return;
      events.recordVoice(voice, '.queue.playback_segment_completed', {
        observedAtMonotonicMs: ctx.now(),
        scheduledStartAtMonotonicMs: metric.scheduledStartAtMonotonicMs,
        scheduledEndAtMonotonicMs: metric.scheduledEndAtMonotonicMs,
        gapBeforeMs: metric.gapBeforeMs,
        inputAudioMs: metric.inputAudioMs,
        outputAudioMs: metric.outputAudioMs,
      });
    },
    // The reason is taken out only to keep it from the recorded backlog; the event name already
    // tells what happened.
    onSevereBacklogRejected({ reason: _reason, ...backlog }) {
      // The worse of the two delays is told, in whole seconds: 7400 ms queued and an oldest wait
      // of 12600 ms give 13.
      const seconds = Math.round(Math.max(backlog.queuedAudioMs, backlog.oldestPendingAgeMs) / 1000);
      // The live screen tells it too, and for as long as it lasts. An error would hide what the seller has yet to read there.
      window.showWorkbenchMessage(`译音落后约 ${seconds} 秒，稍停一下再说，观众就能跟上。`, 'normal');
      events.recordVoice(voice, '.queue.severe_backlog_rejected_before_synthesis', backlog);
    },
    onError(message) {
      window.showWorkbenchMessage(LIVE_NOTICES.voiceReconnecting, 'error');
      // The provider's own text is neither shown nor recorded. The event holds just its length and
      // the kind of account refusal found in it, or 'unknown' if there is none.
      const providerErrorCategory = accountRefusalIn(message) ?? 'unknown';
      events.recordVoice(voice, '.tts.observable_error', { messageLength: message.length, providerErrorCategory });
    },
  };
}

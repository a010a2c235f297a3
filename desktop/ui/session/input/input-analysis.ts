// Judges every chunk of the microphone and reports the speech in it. It never holds a chunk back.
import { LastingTrouble, type InputQualitySnapshot } from '../../audio/microphone/input-quality.ts';
import { SpeechActivityDetector, type SpeechDecision } from '../../audio/speech-activity/speech-activity-detector.ts';
import type { ProviderLink } from '../connection/provider-link.ts';
import type { FirstLatencies } from '../diagnostics/first-latencies.ts';
import type { TranslationProgress } from '../diagnostics/translation-progress.ts';
import { elapsedMs } from '../events/rounding.ts';
import type { ProviderHearing } from '../hearing/provider-hearing.ts';
import type { SessionContext } from '../session-context.ts';
import { speechDetectorPolicy } from '../session-policy.ts';
import type { SessionEnding } from '../stop/session-ending.ts';
import { appliedProcessing, calibrationFigures, rejectionFigures, thresholdFigures } from './input-reports.ts';
import type { InputStopLifecycle } from './input-stop-lifecycle.ts';
import { NoSpeechReminderThrottle } from './no-speech-reminder.ts';
import { SignalFaults } from './signal-faults.ts';
import { SignalWatch } from './signal-watch.ts';

const detectorPolicyVersion = speechDetectorPolicy.version;

/** Another program may turn the microphone down. Our detector then still finds a voice in what no provider can hear. */
const FAINTEST_VOICE_DB = -50;

interface Neighbours {
  readonly ctx: SessionContext;
  readonly ending: SessionEnding;
  readonly hearing: ProviderHearing;
  readonly input: InputStopLifecycle;
  readonly latencies: FirstLatencies;
  readonly link: ProviderLink;
  readonly onMicrophoneFault: () => void;
  readonly progress: TranslationProgress;
}

export const isSpeaking = ({ reason }: SpeechDecision) => reason === 'speech' || reason === 'speech_confirmed';

export class InputAnalysis {
  readonly #parts: Neighbours;
  readonly #detector = new SpeechActivityDetector(speechDetectorPolicy);
  readonly #reminder = new NoSpeechReminderThrottle();
  readonly #faults = new SignalFaults();
  /** A mute key has the microphone opened again each time, and that is no reason to repeat a notice. */
  readonly #troubles = { clipping: new LastingTrouble('clipping'), noisy: new LastingTrouble('noisy') };
  #processing = appliedProcessing({});
  #captureConstraintProfile = 'unknown';
  #signal: SignalWatch;
  #burstActive = false;
  #translatedBefore = 0;

  constructor(parts: Neighbours) {
    this.#parts = parts;
    this.#signal = this.#watchSignal();
  }

  get quality(): InputQualitySnapshot {
    return this.#signal.quality;
  }

  /** The microphone was opened again, and its signal has not been good since. */
  get faultPending(): boolean {
    return this.#faults.pending;
  }

  /** For a microphone that is opened again: it may be another device. */
  restart(): void {
    this.#faults.noteReopening();
    this.#detector.reset();
    this.#signal = this.#watchSignal();
  }

  noteMicrophone(processing: ReturnType<typeof appliedProcessing>, captureConstraintProfile: string): void {
    this.#processing = processing;
    this.#captureConstraintProfile = captureConstraintProfile;
    this.#signal.noteNewStream();
  }

  /** What leaks out of headphones is no speech that the room has hidden. */
  judge(chunk: Int16Array, nowMs: number, isLeak = false): SpeechDecision {
    const { ctx, ending, progress } = this.#parts;
    const { inputHeld } = ctx.window.facts();
    const chunkHealth = this.#signal.checkHealth(chunk);
    // The tail of a stop comes all at once.
    if (!ending.begun) this.#signal.checkContinuity(nowMs);
    const decision = this.#detector.decide(chunk, nowMs);
    if (isSpeaking(decision) && !inputHeld) progress.observe('confirmedSpeech');
    this.remindOfSilence(isSpeaking(decision) && chunkHealth.rmsDb >= FAINTEST_VOICE_DB, nowMs);
    this.#signal.checkQuality(isLeak ? { ...decision, candidateRejected: false } : decision, chunkHealth, nowMs);
    if (decision.justCalibrated) {
      ctx.events.record('media.speech_detector_ready', {
        ...calibrationFigures(decision),
        ...this.#processing,
        captureConstraintProfile: this.#captureConstraintProfile,
      });
      this.#signal.restartQuality();
    }
    if (decision.candidateRejected) ctx.events.record('media.speech_candidate_rejected', rejectionFigures(decision));
    this.#trackBurst(decision, nowMs);
    if (!inputHeld) this.#reportConfirmedSpeech(decision, nowMs);
    return decision;
  }

  /** The reminder lies above all windows: the streaming software often covers the main window, and what that says. */
  remindOfSilence(speaking: boolean, nowMs: number): void {
    const { ctx, ending, hearing, progress } = this.#parts;
    const { inputHeld, liveRunning } = ctx.window.facts();
    // Our detector misses a whisper, and a voice under loud music. The provider may hear both.
    const isHeard = (speaking && !hearing.turnDetection.findsNobody) || progress.translated > this.#translatedBefore;
    this.#translatedBefore = progress.translated;
    if (!this.#reminder.observe(isHeard, inputHeld || ending.begun || !liveRunning, nowMs)) return;
    // A reminder that cannot be shown changes nothing for the translation.
    ctx.host.noSpeechReminder().catch(() => {});
  }

  endBurst(reason: string): void {
    if (!this.#burstActive) return;
    this.#burstActive = false;
    this.#parts.ctx.events.record('media.speech_burst_ended', { detectorPolicyVersion, reason });
  }

  #watchSignal(): SignalWatch {
    return new SignalWatch({ ...this.#parts, faults: this.#faults, troubles: this.#troubles });
  }

  #trackBurst({ reason, speechActive, confirmedSpeechAt }: SpeechDecision, nowMs: number): void {
    if (!speechActive) return this.endBurst(reason);
    if (reason !== 'speech_confirmed' || this.#burstActive) return;
    this.#burstActive = true;
    const backdatedByMs = confirmedSpeechAt === null ? null : elapsedMs(confirmedSpeechAt, nowMs);
    this.#parts.ctx.events.record('media.speech_burst_started', { detectorPolicyVersion, backdatedByMs });
  }

  #reportConfirmedSpeech(decision: SpeechDecision, nowMs: number): void {
    const { ctx, input, latencies, link } = this.#parts;
    const { confirmedSpeechAt } = decision;
    if (confirmedSpeechAt === null || !input.isOpen || link.reconnecting || link.generation === 0) return;
    const isFirst = !latencies.speechConfirmed;
    // The seller may have begun to speak while the first connection was still being made.
    if (decision.reason !== 'speech_confirmed' && !(isFirst && link.generation === 1)) return;
    ctx.events.record(isFirst ? 'media.first_speech_confirmed' : 'media.speech_confirmed', {
      connectionGeneration: link.generation,
      detectorPolicyVersion,
      confirmationChunks: speechDetectorPolicy.confirmationChunks,
      backdatedByMs: elapsedMs(confirmedSpeechAt, nowMs),
      ...thresholdFigures(decision),
      ...this.#processing,
    });
    if (isFirst) latencies.noteFirstSpeech(confirmedSpeechAt);
  }
}

// The detector's state machine once the room is known: idle, a candidate of a chunk or two, speech with its hangover.
import { Ambience } from './ambience.ts';
import type { SpeechDetectorOptions } from './detector-options.ts';
import {
  couldBeLowVoice,
  floorObservation,
  hasVoicedShape,
  isSpeechOverAmbient,
  matchesTemplate,
  movesLikeVoice,
  type NoiseFrame,
  type NoiseKind,
} from './noise-frames.ts';

export interface SpeechVerdict {
  readonly reason:
    | 'speech'
    | 'hangover'
    | 'ambient_noise'
    | 'silence'
    | 'candidate'
    | 'speech_confirmed'
    | 'transient_rejected';
  readonly candidateRejected?: boolean;
  readonly rejectedCandidateChunks?: number;
}

/** Sound that may turn out to be speech. */
interface Candidate {
  readonly startedAt: number;
  /** It began below the entry threshold, and was accepted only because it has the shape of a voice. */
  readonly lowLevelVoice: boolean;
  chunks: number;
  /** Chunks of noise since it began. */
  ambiguousChunks: number;
}

interface Speech {
  readonly startedAt: number;
  hangoverRemaining: number;
}

const AMBIENT_NOISE: SpeechVerdict = { reason: 'ambient_noise' };
const VOICED_EVIDENCE_MS = 800;
const VOICED_EVIDENCE_FRAMES = 6;

/** A signal fault takes fewer chunks to confirm than room noise. */
const chunksToConfirm = (frame: NoiseFrame, usual: number) => (frame.kind === 'signal_fault' ? 2 : usual);

export class SpeechJudge {
  readonly ambience: Ambience;
  readonly #options: SpeechDetectorOptions;
  #candidate: Candidate | null = null;
  #speech: Speech | null = null;
  #voicedEvidence: { atMs: number; frame: NoiseFrame }[] = [];

  constructor(options: SpeechDetectorOptions) {
    this.#options = options;
    this.ambience = new Ambience(options);
  }

  get candidateChunks(): number {
    return this.#candidate?.chunks ?? 0;
  }

  get speechStartedAt(): number | null {
    return this.#speech?.startedAt ?? null;
  }

  judge(heard: NoiseFrame, nowMs: number): SpeechVerdict & { readonly noiseKind: NoiseKind } {
    this.ambience.admitQuiet(heard);
    const voicedBoundary =
      this.#observeVoicing(heard, nowMs) && this.candidateChunks >= this.#options.confirmationChunks - 1;
    // What looked like wind or hum has moved like a voice for as long as it takes to confirm one.
    const frame: NoiseFrame = voicedBoundary ? { ...heard, kind: 'none' } : heard;
    const overAmbient = isSpeechOverAmbient(this.ambience.template, frame, this.ambience.noiseFloorDb);
    const noisy = frame.kind !== 'none' && !overAmbient;

    let verdict: SpeechVerdict;
    if (this.#speech)
      verdict = noisy ? this.#noiseDuringSpeech(this.#speech, frame) : this.#continueSpeech(this.#speech, frame);
    else
      verdict = noisy
        ? this.#judgeNoise(frame, nowMs)
        : this.#judgeSound(frame, nowMs, { voicedBoundary, overAmbient });
    return { ...verdict, noiseKind: frame.kind };
  }

  #observeVoicing(frame: NoiseFrame, nowMs: number): boolean {
    const { confirmationChunks } = this.#options;
    const qualifies = couldBeLowVoice(frame) && frame.rmsDb >= this.ambience.audibleAbove(8);
    const recent = this.#voicedEvidence.filter(({ atMs }) => nowMs - atMs <= VOICED_EVIDENCE_MS);
    this.#voicedEvidence = qualifies ? [...recent, { atMs: nowMs, frame }].slice(-VOICED_EVIDENCE_FRAMES) : [];
    const latest = this.#voicedEvidence.slice(-confirmationChunks).map((entry) => entry.frame);
    return latest.length === confirmationChunks && movesLikeVoice(latest);
  }

  #continueSpeech(speech: Speech, frame: NoiseFrame): SpeechVerdict {
    this.ambience.clearEvidence();
    if (frame.rmsDb >= this.ambience.exitThresholdDb) {
      speech.hangoverRemaining = this.#options.hangoverChunks;
      return { reason: 'speech' };
    }
    if (speech.hangoverRemaining-- > 0) return { reason: 'hangover' };
    this.#speech = null;
    this.ambience.moveFloorToward(frame.rmsDb);
    return { reason: 'silence' };
  }

  #noiseDuringSpeech(speech: Speech, frame: NoiseFrame): SpeechVerdict {
    const { ambience } = this;
    const steady = ambience.observeNoise(frame) >= chunksToConfirm(frame, this.#options.noiseConfirmationChunks);
    const ambient = steady || matchesTemplate(ambience.template, frame);
    if (ambient) ambience.provisional = frame;
    if (--speech.hangoverRemaining > 0) return { reason: 'hangover' };
    this.#speech = null;
    return { reason: ambient ? 'ambient_noise' : 'silence' };
  }

  /** Outside speech, a chunk that is no noise: it opens, feeds or ends a candidate. */
  #judgeSound(
    frame: NoiseFrame,
    nowMs: number,
    evidence: { voicedBoundary: boolean; overAmbient: boolean },
  ): SpeechVerdict {
    const { ambience } = this;
    ambience.clearEvidence();
    const belowEntry = frame.rmsDb < ambience.enterThresholdDb;
    const lowLevelVoice =
      belowEntry && frame.kind === 'none' && hasVoicedShape(frame) && frame.rmsDb >= ambience.audibleAbove(12);
    // Both kinds of evidence include their own, lower level check, so the entry threshold does not apply.
    const hasVoiceEvidence =
      evidence.voicedBoundary || evidence.overAmbient || (lowLevelVoice && (this.#candidate?.lowLevelVoice ?? true));
    if (belowEntry && !hasVoiceEvidence) return this.#judgeQuiet(frame);

    const { chunks, startedAt } = this.#feedCandidate(nowMs, lowLevelVoice);
    if (chunks < this.#options.confirmationChunks) return { reason: 'candidate' };
    this.#speech = { startedAt, hangoverRemaining: this.#options.hangoverChunks };
    this.#clearCandidate();
    ambience.provisional = null;
    return { reason: 'speech_confirmed' };
  }

  #judgeQuiet(frame: NoiseFrame): SpeechVerdict {
    if (this.#candidate) return this.#rejectCandidate('transient_rejected');
    this.#clearCandidate();
    this.ambience.moveFloorToward(frame.rmsDb);
    return { reason: 'silence' };
  }

  /** Outside speech, a chunk of noise. */
  #judgeNoise(frame: NoiseFrame, nowMs: number): SpeechVerdict {
    const { template, provisional, enterThresholdDb } = this.ambience;
    if (matchesTemplate(template, frame) || matchesTemplate(provisional, frame)) return this.#familiarNoise(frame);
    return frame.rmsDb >= enterThresholdDb ? this.#loudNoise(frame, nowMs) : this.#faintNoise(frame);
  }

  #familiarNoise(frame: NoiseFrame): SpeechVerdict {
    const { ambience } = this;
    const steady = ambience.observeNoise(frame) >= this.#options.noiseConfirmationChunks;
    if (this.#candidate) return this.#keepOrRejectCandidate(this.#candidate, frame, this.#options.confirmationChunks);
    if (ambience.provisional && !matchesTemplate(ambience.provisional, frame)) ambience.suspect(frame);
    else if (steady || !ambience.provisional) ambience.adopt(frame);
    return AMBIENT_NOISE;
  }

  /** The chunk counts toward a candidate, since many words begin with a hiss, but it cannot confirm speech. */
  #loudNoise(frame: NoiseFrame, nowMs: number): SpeechVerdict {
    const { ambience } = this;
    if (!this.#candidate) ambience.clearEvidence();
    const { chunks } = this.#feedCandidate(nowMs, false);
    const steady = ambience.observeNoise(frame) >= chunksToConfirm(frame, this.#options.noiseConfirmationChunks);
    if (!steady && chunks < this.#options.confirmationChunks) return { reason: 'candidate' };
    ambience.suspect(frame);
    return this.#rejectCandidate('ambient_noise');
  }

  #faintNoise(frame: NoiseFrame): SpeechVerdict {
    const { ambience } = this;
    ambience.observeNoise(frame);
    if (this.#candidate)
      return this.#keepOrRejectCandidate(
        this.#candidate,
        frame,
        chunksToConfirm(frame, this.#options.confirmationChunks),
      );
    this.#clearCandidate();
    if (!ambience.provisional) ambience.moveFloorToward(floorObservation(frame));
    return AMBIENT_NOISE;
  }

  /** Noise inside a candidate leaves it open until it has had all the chunks that speech would have needed. */
  #keepOrRejectCandidate(candidate: Candidate, frame: NoiseFrame, limit: number): SpeechVerdict {
    this.ambience.provisional = frame;
    if (candidate.chunks + ++candidate.ambiguousChunks < limit) return AMBIENT_NOISE;
    this.ambience.clearEvidence();
    return this.#rejectCandidate('ambient_noise');
  }

  #feedCandidate(nowMs: number, lowLevelVoice: boolean): Candidate {
    this.#candidate ??= { startedAt: nowMs, lowLevelVoice, chunks: 0, ambiguousChunks: 0 };
    this.#candidate.chunks++;
    return this.#candidate;
  }

  #rejectCandidate(reason: SpeechVerdict['reason']): SpeechVerdict {
    const rejectedCandidateChunks = this.candidateChunks;
    this.#clearCandidate();
    return { reason, candidateRejected: true, rejectedCandidateChunks };
  }

  #clearCandidate(): void {
    this.#candidate = null;
    this.#voicedEvidence = [];
  }
}

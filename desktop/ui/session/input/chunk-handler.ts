// The way of each 100 ms chunk: it is judged, checked for echo and uploaded, and may find the moment for a rollover.
import type { PlaybackEchoEvaluation } from '../../audio/microphone/playback-echo.ts';
import type { SpeechDecision } from '../../audio/speech-activity/speech-activity-detector.ts';
import type { AudioClass } from '../../audio/upload/audio-queue.ts';
import { LIVE_NOTICES } from '../../messages/live-notices.ts';
import type { AudioUpload } from '../connection/audio-upload.ts';
import type { ConnectionHandoff } from '../connection/connection-handoff.ts';
import type { ProviderConnector } from '../connection/provider-connector.ts';
import type { ProviderLink } from '../connection/provider-link.ts';
import type { TranslationProgress } from '../diagnostics/translation-progress.ts';
import { roundTo } from '../events/rounding.ts';
import type { SessionContext } from '../session-context.ts';
import { speechDetectorPolicy } from '../session-policy.ts';
import type { EchoGuard } from './echo-guard.ts';
import { isSpeaking, type InputAnalysis } from './input-analysis.ts';

/** An echo is confirmed with this many risky chunks in a row, and reported only then. */
const ECHO_REPORTED_AT_CHUNK = 3;
const AUDIBLE_DB = -50;

interface Neighbours {
  readonly ctx: SessionContext;
  readonly analysis: InputAnalysis;
  readonly connector: ProviderConnector;
  readonly echo: EchoGuard;
  readonly handoff: ConnectionHandoff;
  readonly link: ProviderLink;
  readonly progress: TranslationProgress;
  readonly upload: AudioUpload;
}

/** While the detector learns the room, as after a lost microphone, it recognises no speech: any sound may be some. */
const isUnjudgedSound = ({ calibrated, rmsDb }: SpeechDecision) => !calibrated && rmsDb > AUDIBLE_DB;

function audioClassOf(decision: SpeechDecision): AudioClass {
  if (isSpeaking(decision)) return 'speech';
  if (isUnjudgedSound(decision)) return 'unjudged';
  return decision.reason === 'candidate' || decision.reason === 'hangover' ? 'hangover' : 'suppressed_silence';
}

function mayBeginSpeech(decision: SpeechDecision): boolean {
  return isUnjudgedSound(decision) || (decision.reason === 'candidate' && decision.candidateChunks === 1);
}

export class ChunkHandler {
  readonly #parts: Neighbours;
  /** For so long the seller may only be taking a breath. */
  #breathChunks = 0;
  /**
   * Headphones may have let it out. It waits for the next chunk, since many a word begins as softly: "四百" without its first
   * consonant may become another price.
   */
  #maybeLeak: { readonly pcm: Int16Array; readonly audioClass: AudioClass } | null = null;

  constructor(parts: Neighbours) {
    this.#parts = parts;
  }

  /** The chunks of a busy moment come late and all at once, so they are judged by the time at which they were captured. */
  handlePcmChunk(chunk: Int16Array, capturedAtMs = this.#parts.ctx.now()): void {
    const { ctx, analysis, echo, handoff, progress, upload } = this.#parts;
    progress.observe('captured');
    const isLeak = echo.takeChunk(chunk, capturedAtMs);
    const decision = analysis.judge(chunk, capturedAtMs, isLeak);
    if (!ctx.translates) return;

    const inputHeld = ctx.window.facts().wasInputHeldAt(capturedAtMs);
    if (ctx.provider === 'qwen' && mayBeginSpeech(decision) && !inputHeld) this.#keepConnectionForSpeech(capturedAtMs);
    this.#breathChunks = isSpeaking(decision) && !isLeak ? speechDetectorPolicy.hangoverChunks : this.#breathChunks - 1;
    const echoRisk = echo.evaluateMicrophone(chunk);
    const isSilenced = echoRisk.confirmedRisk || inputHeld;
    const heardClass = isLeak ? this.#classOfLeak : audioClassOf(decision);
    const audioClass = isSilenced ? 'suppressed_silence' : heardClass;
    this.#sendMaybeLeak(isLeak || isSilenced);
    if (isLeak && !isSilenced) this.#maybeLeak = { pcm: chunk, audioClass };
    else if (!upload.send(chunk, audioClass, isSilenced)) return;
    handoff.rolloverWhenDue(audioClass);
    if (echoRisk.consecutiveRiskChunks === ECHO_REPORTED_AT_CHUNK) this.#reportEcho(echoRisk);
  }

  /** The silence in its place must not end the sentence: the second half would count as another, and be translated again. */
  get #classOfLeak(): AudioClass {
    return this.#breathChunks > 0 ? 'hangover' : 'suppressed_silence';
  }

  #sendMaybeLeak(zeroFill: boolean): void {
    if (this.#maybeLeak) this.#parts.upload.send(this.#maybeLeak.pcm, this.#maybeLeak.audioClass, zeroFill);
    this.#maybeLeak = null;
  }

  /** A handoff now would split the sentence between two connections. */
  #keepConnectionForSpeech(nowMs: number): void {
    const { ctx, connector, link } = this.#parts;
    link.lifecycle.observeLocalSpeechCandidate(nowMs);
    if (!connector.abortPendingReplacementConnection('fresh_local_candidate_during_handoff')?.aborted) return;
    ctx.events.record('provider.replacement_handoff_cancelled_for_local_candidate', {
      connectionGeneration: link.generation,
      candidateChunks: 1,
      oldSessionPreserved: link.isOpen,
    });
  }

  #reportEcho({ consecutiveRiskChunks, similarity }: PlaybackEchoEvaluation): void {
    const { window, events } = this.#parts.ctx;
    window.showWorkbenchMessage(LIVE_NOTICES.echo, 'error');
    events.record('audio.loopback_blocked', { consecutiveRiskChunks, similarity: roundTo(similarity, 3) });
  }
}

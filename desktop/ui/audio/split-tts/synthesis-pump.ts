// Sends the queued cues to synthesis one at a time, and passes their audio through a compressor to playback.
import { errorMessage } from '../../../src/shared/errors.ts';
import { decodeBase64Pcm16 } from '../pcm16.ts';
import type { Notify } from '../playback/guarded-callbacks.ts';
import { PitchPreservingTimeCompressor } from '../playback/time-compression.ts';
import type { Admission } from './admission.ts';
import {
  chooseBoundaryDecision,
  compressionFigures,
  initialMetric,
  isSevereBacklog,
  type Backlog,
  type LocalTimeStretch,
  type PlaybackBoundaryDecision,
} from './catch-up.ts';
import type { Cue, CueLedger } from './cue-ledger.ts';
import type { SplitTtsCallbacks } from './player-options.ts';
import type { PlaybackLine } from './split-playback.ts';

const KEPT_PACE_MEASURES = 8;

interface CueSynthesis {
  readonly cue: Cue;
  readonly decision: PlaybackBoundaryDecision;
  readonly compressor: PitchPreservingTimeCompressor;
}

interface SynthesisPumpOptions {
  readonly ledger: CueLedger;
  readonly admission: Admission;
  readonly line: PlaybackLine;
  readonly sampleRate: number;
  readonly timeStretch: LocalTimeStretch;
  readonly now: () => number;
  readonly notify: Notify<SplitTtsCallbacks>;
  /** Throws when the client refuses. */
  readonly request: (cue: Cue) => void;
  readonly fallBackToSubtitle: (id: string, reason: string) => void;
}

/**
 * A request cannot be taken back. When its cue leaves the ledger meanwhile, the synthesis counts as discarded: it
 * keeps the pump busy until the client has answered, and its audio is ignored.
 */
export class SynthesisPump {
  readonly #options: SynthesisPumpOptions;
  #current: CueSynthesis | null = null;
  #msPerCharacter: number[] = [];
  #inSevereBacklog = false;
  #firstAudioReported = false;

  constructor(options: SynthesisPumpOptions) {
    this.#options = options;
  }

  get currentCue(): Cue | undefined {
    return this.#current?.cue;
  }

  /** Takes one step towards the next request. The client must be ready. Returns false when there is nothing to do. */
  step(): boolean {
    const { ledger, line, timeStretch, now } = this.#options;
    const [next] = ledger.inState('queued');
    if (this.#current || !next) return false;
    const backlog = { queuedAudioMs: line.queuedAudioMs, oldestPendingAgeMs: Math.round(now() - next.createdAtMs) };
    const wasSevere = this.#inSevereBacklog;
    this.#inSevereBacklog = isSevereBacklog(backlog, timeStretch);
    // A step of its own, because the owner may answer it by dropping cues.
    if (this.#inSevereBacklog && !wasSevere) this.#reportSevere(backlog);
    else this.#handOff(ledger.startSynthesis(), backlog);
    return true;
  }

  receiveFirstAudio(latencyMs: number): void {
    if (this.#firstAudioReported || !this.#liveSynthesis()) return;
    this.#firstAudioReported = true;
    this.#options.notify('onFirstAudio', latencyMs);
  }

  receiveAudio(base64: string): void {
    const samples = this.#liveSynthesis() && this.#decode(base64);
    if (!samples) return;
    this.#options.notify('onProviderAudioReceived');
    const synthesis = this.#liveSynthesis();
    if (synthesis) this.#play(synthesis, synthesis.compressor.push(samples).output);
  }

  complete(): void {
    const synthesis = this.#take();
    if (!synthesis) return;
    const { ledger, line, sampleRate } = this.#options;
    const { cue } = synthesis;
    const result = synthesis.compressor.finish();
    this.#play(synthesis, result.output);
    if (!line.has(cue.id)) return ledger.fail(cue.id, 'tts_response_without_audio');
    const pace = (result.inputSamples * 1000) / sampleRate / cue.text.length;
    this.#msPerCharacter = [...this.#msPerCharacter, pace].slice(-KEPT_PACE_MEASURES);
    line.close(cue.id, compressionFigures(result, sampleRate));
  }

  /** A cue that is already heard ends with what has arrived; any other is handed back as a subtitle. */
  interrupt(reason: string, connectionLost: boolean): void {
    const { ledger, notify, fallBackToSubtitle } = this.#options;
    const cue = this.#liveSynthesis()?.cue;
    if (cue && cue === ledger.playing) {
      // Without its connection it was only unlucky. A cue that the service cannot end would begin for ever.
      if (connectionLost) notify('onCutShort');
      return this.cutShort(reason);
    }
    this.#current = null;
    if (cue) fallBackToSubtitle(cue.id, reason);
  }

  /** Ends the synthesis, and lets the audio that has arrived play. */
  cutShort(reason: string): void {
    const synthesis = this.#take();
    if (!synthesis) return;
    const { ledger, line } = this.#options;
    const { id } = synthesis.cue;
    this.#play(synthesis, synthesis.compressor.finish().output);
    if (line.has(id)) line.close(id);
    else ledger.drop(id, reason);
  }

  /** Call this when the voice changes: the measured pace belongs to the old voice. */
  forgetPace(): void {
    this.#msPerCharacter = [];
  }

  #liveSynthesis(): CueSynthesis | null {
    return this.#current && this.#options.ledger.has(this.#current.cue.id) ? this.#current : null;
  }

  /** Frees the pump, and returns the synthesis unless it was discarded. */
  #take(): CueSynthesis | null {
    const synthesis = this.#liveSynthesis();
    this.#current = null;
    return synthesis;
  }

  #reportSevere(backlog: Backlog): void {
    this.#options.notify('onSevereBacklogRejected', {
      ...backlog,
      reason: 'severe_backlog_before_synthesis',
      protectedParentBatches: this.#options.ledger.protectedBatchCount,
      droppedParentBatches: 0,
      subtitleOnlyReady: false,
    });
  }

  #handOff(cue: Cue, backlog: Backlog): void {
    const { sampleRate, notify, request, fallBackToSubtitle } = this.#options;
    try {
      const decision = this.#decide(cue, backlog);
      const compressor = new PitchPreservingTimeCompressor(decision.requestedRate, sampleRate);
      this.#current = { cue, decision, compressor };
      notify('onPlaybackBoundaryDecision', { ...decision });
      if (this.#liveSynthesis()) request(cue);
      else this.#current = null;
    } catch (error) {
      // No answer will ever come: waiting for one would leave the voice silent for the rest of the session.
      this.#current = null;
      fallBackToSubtitle(cue.id, errorMessage(error));
      notify('onError', errorMessage(error));
    }
  }

  #decide(cue: Cue, backlog: Backlog): PlaybackBoundaryDecision {
    const { ledger, admission, timeStretch } = this.#options;
    const waiting = [...ledger.inState('queued'), ...admission.deferredCues];
    const characters = {
      ownCharacters: cue.text.length,
      waitingCharacters: waiting.reduce((sum, { text }) => sum + text.length, 0),
      msPerCharacter: this.#msPerCharacter,
    };
    return chooseBoundaryDecision({ itemId: cue.id, ...backlog, ...characters }, timeStretch);
  }

  #decode(base64: string): Int16Array | null {
    try {
      return decodeBase64Pcm16(base64);
    } catch {
      this.#options.notify('onError', '独立发声返回了无效声音数据，已跳过该分块');
      return null;
    }
  }

  #play({ cue, decision }: CueSynthesis, chunk: Int16Array): void {
    const { ledger, line } = this.#options;
    if (chunk.length === 0) return;
    if (line.has(cue.id)) return line.append(cue.id, chunk);
    ledger.markReady(cue.id);
    line.open(initialMetric(decision), chunk);
  }
}

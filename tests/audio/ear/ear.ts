// The microphone's modules, connected as a session connects them. Runs in a page and under Node.
import { bytesToBase64 } from '../../../desktop/src/shared/base64.ts';
import { newEventId } from '../../../desktop/src/shared/identifiers.ts';
import { InputQualityMonitor, SustainedHealthMonitor } from '../../../desktop/ui/audio/microphone/input-quality.ts';
import { PcmChunker } from '../../../desktop/ui/audio/microphone/pcm-chunker.ts';
import { PlaybackEchoMonitor } from '../../../desktop/ui/audio/microphone/playback-echo.ts';
import { StreamingResampler } from '../../../desktop/ui/audio/microphone/streaming-resampler.ts';
import {
  SpeechActivityDetector,
  type SpeechDecision,
} from '../../../desktop/ui/audio/speech-activity/speech-activity-detector.ts';
import { RealtimePcmIngress } from '../../../desktop/ui/audio/upload/pcm-ingress.ts';

export const CHUNK_MS = 100;
export const HANGOVER_MS = 800;

/** In milliseconds of heard audio: from the first chunk of the speech to the end of its hangover. */
export interface Burst {
  readonly startMs: number;
  endMs: number;
}

export class Ear {
  readonly echo = new PlaybackEchoMonitor({ now: () => this.heardMs });
  readonly quality = new InputQualityMonitor();
  readonly ingress: RealtimePcmIngress;
  readonly connection = { inputPreflightAccepted: true, reconnecting: false, activeConnectionGeneration: 1 };
  readonly bursts: Burst[] = [];
  heardMs = 0;
  readonly #resampler: StreamingResampler;
  readonly #chunker = new PcmChunker();
  readonly #health = new SustainedHealthMonitor();
  readonly #detector = new SpeechActivityDetector({ calibrationWarmupChunks: 5 });

  constructor(sampleRate: number, send: (frame: string) => void = () => {}) {
    this.#resampler = new StreamingResampler(sampleRate);
    this.ingress = new RealtimePcmIngress((bytes) =>
      send(JSON.stringify({ event_id: newEventId(), type: 'input_audio_buffer.append', audio: bytesToBase64(bytes) })),
    );
  }

  /** Takes one block from the audio graph, and returns the result for each chunk that it completed. */
  hear(channels: readonly Float32Array[]): SpeechDecision[] {
    return this.#chunker.push(this.#resampler.pushChannels(channels)).map((chunk) => this.#handle(chunk));
  }

  #handle(chunk: Int16Array): SpeechDecision {
    const decision = this.#detector.decide(chunk, this.heardMs);
    this.heardMs += CHUNK_MS;
    this.quality.push(decision, this.#health.push(chunk).health);
    this.ingress.executeContinuous('qwen', this.connection, chunk, this.echo.evaluateMicrophone(chunk).confirmedRisk);
    if (decision.reason === 'speech_confirmed') this.bursts.push({ startMs: decision.confirmedSpeechAt!, endMs: 0 });
    if (decision.speechActive) this.bursts.at(-1)!.endMs = this.heardMs;
    return decision;
  }
}

/** Cuts samples into blocks, as the audio graph delivers them. */
export function blocksOf(samples: Float32Array): Float32Array[] {
  return Array.from({ length: Math.ceil(samples.length / 1024) }, (_, k) => samples.subarray(1024 * k, 1024 * (k + 1)));
}

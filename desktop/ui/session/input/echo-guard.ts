// Remembers the translated voice at the microphone's rate, to notice when the microphone hears it: as the exact copy that a
// wrong route returns, from loudspeakers in the room, or from a phone that plays the live stream.
import { PcmChunker } from '../../audio/microphone/pcm-chunker.ts';
import { PlaybackEchoMonitor, type PlaybackEchoEvaluation } from '../../audio/microphone/playback-echo.ts';
import { RoomEchoSearch } from '../../audio/microphone/room-echo.ts';
import { StreamingResampler } from '../../audio/microphone/streaming-resampler.ts';
import { MICROPHONE_SAMPLE_RATE, pcm16ToFloat } from '../../audio/pcm16.ts';
import type { SessionContext } from '../session-context.ts';

/** How far behind the viewers of a live stream are. */
const STREAM_DELAYS_MS = [1000, 19_000] as const;

export class EchoGuard {
  readonly #now: () => number;
  readonly #monitor: PlaybackEchoMonitor;
  readonly #room = new RoomEchoSearch();
  readonly #stream = new RoomEchoSearch(...STREAM_DELAYS_MS);
  readonly #chunker = new PcmChunker();
  #resampler: StreamingResampler | null = null;

  constructor({ now }: SessionContext) {
    this.#now = now;
    this.#monitor = new PlaybackEchoMonitor({ now });
  }

  rememberPlaybackForLoopback(pcm: Int16Array, sampleRate: number): void {
    const samples = this.#atMicrophoneRate(pcm, sampleRate);
    for (const search of [this.#room, this.#stream]) search.rememberPlayback(samples, this.#now());
    for (const chunk of this.#chunker.push(samples)) this.#monitor.rememberPlayback(chunk);
  }

  evaluateMicrophone(chunk: Int16Array): PlaybackEchoEvaluation {
    return this.#monitor.evaluateMicrophone(chunk);
  }

  /** Silence no chunk for this: the seller may be speaking in it, too. */
  hearsRoom(chunk: Int16Array, capturedAtMs: number): boolean {
    return this.#room.hearsPlayback(chunk, capturedAtMs);
  }

  /** No echo canceller removes what comes back so late. */
  hearsStream(chunk: Int16Array, capturedAtMs: number): boolean {
    return this.#stream.hearsPlayback(chunk, capturedAtMs);
  }

  #atMicrophoneRate(pcm: Int16Array, sampleRate: number): Int16Array {
    if (sampleRate === MICROPHONE_SAMPLE_RATE) return pcm;
    if (this.#resampler?.inputRate !== sampleRate) this.#resampler = new StreamingResampler(sampleRate);
    return this.#resampler.pushMono(pcm16ToFloat(pcm));
  }
}

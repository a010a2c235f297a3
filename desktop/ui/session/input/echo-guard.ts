// Remembers the translated voice at the microphone's rate, to notice when the microphone hears it: as the exact copy that a
// wrong route returns, from loudspeakers in the room, or from a phone that plays the live stream.
import { rmsDbfs } from '../../audio/microphone/chunk-health.ts';
import { PcmChunker } from '../../audio/microphone/pcm-chunker.ts';
import {
  AUDIBLE_ECHO_DB,
  PlaybackEchoMonitor,
  type PlaybackEchoEvaluation,
} from '../../audio/microphone/playback-echo.ts';
import { RoomEchoSearch } from '../../audio/microphone/room-echo.ts';
import { StreamingResampler } from '../../audio/microphone/streaming-resampler.ts';
import { MICROPHONE_SAMPLE_RATE, pcm16ToFloat } from '../../audio/pcm16.ts';
import type { ProviderLink } from '../connection/provider-link.ts';
import { areHeadphones } from '../devices/output-names.ts';
import type { SessionContext } from '../session-context.ts';

/** How far behind the viewers of a live stream are. */
const STREAM_DELAYS_MS = [1000, 19_000] as const;
/**
 * What leaks out of headphones is so much quieter than a seller's loudest syllables. Not even a helper behind him is. A louder
 * leak is treated like loudspeakers: the echo canceller takes over.
 */
const LEAK_DEPTH_DB = 28;
/** Of a very quiet microphone, and of a usual one. What is louder may be a hair dryer on show. */
const LOUDEST_SYLLABLES_DB = [-40, -14] as const;
/** What leaks of the notice about the AI is quieter. It plays before the seller's first word, so nobody knows how loud he is. */
const LOUDEST_LEAK_OF_NOTICE_DB = -44;
/** Into a quiet microphone, his loudest syllables are hardly louder than that. For so long after one, he may go on softly. */
const SOFT_SPEECH_MS = 1000;
/** How they follow a chunk that is louder, and one that is not. */
const STEPS_DB = [2, -0.1] as const;
const SILENT_CHUNK = new Int16Array(1);

export class EchoGuard {
  /** The voice plays on headphones. Some that are called so are loudspeakers in that socket. */
  readonly throughHeadphones: boolean;
  /** No echo canceller works on what the microphone delivers. */
  isEchoLeftIn = false;
  readonly #link: Pick<ProviderLink, 'everReady'>;
  readonly #now: () => number;
  readonly #monitor: PlaybackEchoMonitor;
  readonly #room = new RoomEchoSearch();
  readonly #stream = new RoomEchoSearch(...STREAM_DELAYS_MS);
  readonly #chunker = new PcmChunker();
  #resampler: StreamingResampler | null = null;
  #microphoneLabel = '';
  #loudestDb: number = LOUDEST_SYLLABLES_DB[0];
  #isFaint = false;
  #heardAtMs = -Infinity;
  #noticeEndsAtMs = -Infinity;

  constructor({ now, window }: SessionContext, link: Pick<ProviderLink, 'everReady'>) {
    this.#link = link;
    this.throughHeadphones = areHeadphones(window.usedOutputLabel());
    this.#now = now;
    this.#monitor = new PlaybackEchoMonitor({ now });
  }

  /** Another microphone may be so much quieter that all speech would pass for a leak. */
  noteMicrophone(label: string): void {
    if (label !== this.#microphoneLabel) this.#loudestDb = LOUDEST_SYLLABLES_DB[0];
    this.#microphoneLabel = label;
  }

  rememberPlaybackForLoopback(pcm: Int16Array, sampleRate: number): void {
    const samples = this.#atMicrophoneRate(pcm, sampleRate);
    for (const search of [this.#room, this.#stream]) search.rememberPlayback(samples, this.#now());
    if (!this.#link.everReady) this.#noticeEndsAtMs = this.#room.playedUntilMs;
    for (const chunk of this.#chunker.push(samples)) this.#monitor.rememberPlayback(chunk);
  }

  evaluateMicrophone(chunk: Int16Array): PlaybackEchoEvaluation {
    return this.#monitor.evaluateMicrophone(chunk);
  }

  /**
   * Takes every chunk, before `hearsRoom` does, and learns how loud the seller is. Returns true when it holds nothing but what
   * headphones may let out, which a provider could translate again. A single faint chunk may be the end of a word.
   */
  takeChunk(chunk: Int16Array, capturedAtMs: number): boolean {
    const levelDb = rmsDbfs(chunk);
    const wasFaint = this.#isFaint;
    // What comes later is no echo in the room.
    const isNotice = capturedAtMs < this.#noticeEndsAtMs + STREAM_DELAYS_MS[0];
    const usualLeakDb = this.#loudestDb - LEAK_DEPTH_DB;
    const loudestLeakDb = isNotice ? LOUDEST_LEAK_OF_NOTICE_DB : usualLeakDb;
    this.#isFaint = this.throughHeadphones && this.isEchoLeftIn && levelDb < loudestLeakDb;
    if (levelDb >= LOUDEST_LEAK_OF_NOTICE_DB) this.#heardAtMs = capturedAtMs;
    const mayBeSpeech = levelDb >= usualLeakDb && capturedAtMs <= this.#heardAtMs + SOFT_SPEECH_MS;
    if (wasFaint && this.#isFaint && !mayBeSpeech && this.#room.isPlayedBefore(capturedAtMs)) return true;
    const stepDb = STEPS_DB[levelDb > this.#loudestDb ? 0 : 1];
    if (levelDb > AUDIBLE_ECHO_DB) this.#loudestDb = Math.min(LOUDEST_SYLLABLES_DB[1], this.#loudestDb + stepDb);
    return false;
  }

  /** Silence no chunk for this: the seller may be speaking in it, too. */
  hearsRoom(chunk: Int16Array, capturedAtMs: number): boolean {
    return this.#room.hearsPlayback(this.#isFaint ? SILENT_CHUNK : chunk, capturedAtMs);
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

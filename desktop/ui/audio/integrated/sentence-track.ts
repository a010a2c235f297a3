// The audio of one sentence: the chunks that wait, the samples inside its two compressors, and the chunks on the graph.
import type { ScheduledChunk } from '../playback/pcm-playback.ts';
import { PitchPreservingTimeCompressor, SilenceRunCompressor } from '../playback/time-compression.ts';

export interface PcmChunk {
  readonly samples: Int16Array;
  readonly sampleRate: number;
}

const LONGEST_PART_SECONDS = 0.5;

export class SentenceTrack {
  readonly #pending: PcmChunk[] = [];
  readonly #sources = new Set<ScheduledChunk>();
  readonly #counts = { scheduledChunkCount: 0, naturallyEndedChunkCount: 0, cancelledChunkCount: 0 };
  #compressor: PitchPreservingTimeCompressor | null = null;
  #silence: { readonly compressor: SilenceRunCompressor; readonly sampleRate: number } | null = null;
  #lastScheduledEndAt: number | null = null;

  get pending(): readonly PcmChunk[] {
    return this.#pending;
  }

  /** The chunks on the graph that have neither ended nor been cancelled. */
  get sources(): ReadonlySet<ScheduledChunk> {
    return this.#sources;
  }

  get counts() {
    return { ...this.#counts };
  }

  /** In seconds of the graph's clock. */
  get lastScheduledEndAt(): number | null {
    return this.#lastScheduledEndAt;
  }

  /** The speed of the running time compression; 1 without one. */
  get rate(): number {
    return this.#compressor?.requestedRate ?? 1;
  }

  get isEmpty(): boolean {
    return this.#sources.size === 0 && this.#pending.length === 0 && !this.#compressor;
  }

  enqueue(chunk: PcmChunk): void {
    this.#pending.push(chunk);
  }

  /** Takes a long packet in parts: a speed is chosen for each part, and the first one always plays at normal speed. */
  dequeue(): PcmChunk | undefined {
    const chunk = this.#pending.shift();
    if (!chunk) return undefined;
    const { samples, sampleRate } = chunk;
    const size = Math.ceil(LONGEST_PART_SECONDS * sampleRate);
    if (samples.length > size) this.#pending.unshift({ samples: samples.subarray(size), sampleRate });
    return { samples: samples.subarray(0, size), sampleRate };
  }

  /** Discards all audio that is not on the graph yet, and returns the chunks that were waiting. */
  discardUnscheduled(): PcmChunk[] {
    this.#compressor = this.#silence = null;
    return this.#pending.splice(0);
  }

  shortenPauses({ samples, sampleRate }: PcmChunk): PcmChunk {
    this.#silence ??= { compressor: new SilenceRunCompressor(), sampleRate };
    return { samples: this.#silence.compressor.push(samples, sampleRate), sampleRate };
  }

  /** Returns the samples that were held back from an unfinished pause. */
  finishPauses(): PcmChunk | null {
    const silence = this.#silence;
    this.#silence = null;
    return silence && { samples: silence.compressor.finish(), sampleRate: silence.sampleRate };
  }

  isCompressingAt(rate: number, sampleRate: number): boolean {
    return this.#compressor?.requestedRate === rate && this.#compressor.sampleRate === sampleRate;
  }

  /** Call `finishCompression` first when the speed or the sample rate changes. */
  compress({ samples, sampleRate }: PcmChunk, rate: number): PcmChunk {
    if (rate > 1) this.#compressor ??= new PitchPreservingTimeCompressor(rate, sampleRate);
    return { samples: this.#compressor?.push(samples).output ?? samples, sampleRate };
  }

  /** Returns the remaining output and the figures of the time compression, or null when none is running. */
  finishCompression() {
    const compressor = this.#compressor;
    if (!compressor) return null;
    this.#compressor = null;
    return { requestedRate: compressor.requestedRate, sampleRate: compressor.sampleRate, ...compressor.finish() };
  }

  addSource(source: ScheduledChunk): void {
    this.#sources.add(source);
    this.#counts.scheduledChunkCount++;
    this.#lastScheduledEndAt = source.endAt;
  }

  /** Returns false for a chunk that was cancelled before. */
  endSource(source: ScheduledChunk): boolean {
    const wasPlaying = this.#sources.delete(source);
    if (wasPlaying) this.#counts.naturallyEndedChunkCount++;
    return wasPlaying;
  }

  cancelSource(source: ScheduledChunk): void {
    this.#sources.delete(source);
    this.#counts.cancelledChunkCount++;
    source.stop();
  }
}

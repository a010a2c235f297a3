// Finds the translated voice in the microphone's sound as a room returns it: late, quiet, and under whatever else is heard.
// A phone that plays the live stream returns it many seconds later.
import { slidingDotProducts } from '../dot-products.ts';
import { MICROPHONE_SAMPLE_RATE } from '../pcm16.ts';
import { rmsDbfs } from './chunk-health.ts';
import { CHUNK_MS } from './pcm-chunker.ts';
import { AUDIBLE_ECHO_DB } from './playback-echo.ts';

/** Only every fourth sample is compared; speech loses nothing by it. */
const SAMPLE_STEP = 4;
const COMPARED_PER_MS = MICROPHONE_SAMPLE_RATE / SAMPLE_STEP / 1000;
/** Streaming software that plays a cable aloud adds some hundred milliseconds to those of the devices. */
const LONGEST_DELAY_MS = 1000;
/** What was played within this time may be heard in one chunk. */
const HEARD_TOGETHER_MS = CHUNK_MS + LONGEST_DELAY_MS;
/** The microphone's chunks follow one another without a gap, though the times of their arrival vary by less than this. */
const CLOCK_TOLERANCE_MS = 50;
const MEMORY_OF_CHUNKS = 0.9;
/** For so many chunks, each second of the past is searched. All seconds at once would take too much of the processor. */
const CHUNKS_PER_SECOND_OF_DELAY = 20;
/** Where an echo was found, it is expected for so much longer: the seller may be talking over it. */
const MORE_CHUNKS_AFTER_ECHO = 300;
/** An echo reaches 0.4 to 0.7 within a second. A seller who talks over the voice, with music or without, stays below 0.13. */
const CERTAIN_LIKENESS = 0.3;

interface PlayedPiece {
  readonly startMs: number;
  readonly endMs: number;
  readonly samples: Int16Array;
}

/** In a seller's speech and in music, the bass would drown what a phone's small loudspeaker returns, which has none. */
function weakenBass(signal: Float64Array): void {
  for (let k = signal.length - 1; k > 0; k--) signal[k]! -= 0.875 * signal[k - 1]!;
  signal[0] = 0;
}

export class RoomEchoSearch {
  readonly #firstDelayMs: number;
  readonly #lastDelayMs: number;
  /** An echo is searched for that is later than this, by less than a second. */
  #delayMs: number;
  #chunksInVain = 0;
  #played: PlayedPiece[] = [];
  #playedUntilMs = 0;
  #heardUntilMs = 0;
  readonly #heard = new Float64Array(CHUNK_MS * COMPARED_PER_MS);
  readonly #playback = new Float64Array((LONGEST_DELAY_MS + CHUNK_MS) * COMPARED_PER_MS);
  readonly #products = new Float64Array(LONGEST_DELAY_MS * COMPARED_PER_MS);
  /** For each delay, the mean correlation of the latest chunks, in which only a true echo adds up. */
  readonly #likeness = new Float64Array(this.#products.length);

  /** Searches one second after the other, from the first to the last of these delays, and then begins anew. */
  constructor(firstDelayMs = 0, lastDelayMs = firstDelayMs) {
    this.#firstDelayMs = this.#delayMs = firstDelayMs;
    this.#lastDelayMs = lastDelayMs;
  }

  get playedUntilMs(): number {
    return this.#playedUntilMs;
  }

  /** Call it when the samples are scheduled: they play when those before them have ended. */
  rememberPlayback(samples: Int16Array, nowMs: number): void {
    const startMs = Math.max(nowMs, this.#playedUntilMs);
    this.#playedUntilMs = startMs + (1000 * samples.length) / MICROPHONE_SAMPLE_RATE;
    this.#played = this.#played.filter(({ endMs }) => endMs > nowMs - this.#lastDelayMs - 2 * LONGEST_DELAY_MS);
    this.#played.push({ startMs, endMs: this.#playedUntilMs, samples });
  }

  /** Whether the microphone may hear the voice then. */
  isPlayedBefore(nowMs: number): boolean {
    return this.#piecesBefore(nowMs).length > 0;
  }

  /** Takes every chunk of the microphone, and returns whether they carry the voice. */
  hearsPlayback(chunk: Int16Array, capturedAtMs: number): boolean {
    const expectedAtMs = this.#heardUntilMs + CHUNK_MS;
    const inTime = Math.abs(capturedAtMs - expectedAtMs) < CLOCK_TOLERANCE_MS;
    this.#heardUntilMs = inTime ? expectedAtMs : capturedAtMs;
    if (rmsDbfs(chunk) <= AUDIBLE_ECHO_DB) return false;
    for (let k = 0; k < this.#heard.length; k++) this.#heard[k] = chunk[k * SAMPLE_STEP]!;
    const isFound = this.#gatherPlayback() && this.#compare() >= CERTAIN_LIKENESS;
    this.#chunksInVain = isFound ? -MORE_CHUNKS_AFTER_ECHO : this.#chunksInVain + 1;
    if (this.#chunksInVain >= CHUNKS_PER_SECOND_OF_DELAY) this.#searchNextSecond();
    return isFound;
  }

  #searchNextSecond(): void {
    this.#chunksInVain = 0;
    if (this.#firstDelayMs === this.#lastDelayMs) return;
    this.#delayMs = this.#delayMs < this.#lastDelayMs ? this.#delayMs + LONGEST_DELAY_MS : this.#firstDelayMs;
    this.#likeness.fill(0);
  }

  /** Returns whether anything was played that the chunk may hold. */
  #gatherPlayback(): boolean {
    const untilMs = this.#heardUntilMs - this.#delayMs;
    const fromMs = untilMs - HEARD_TOGETHER_MS;
    const pieces = this.#piecesBefore(untilMs);
    this.#playback.fill(0);
    for (const { startMs, samples } of pieces) {
      const offset = Math.round((startMs - fromMs) * COMPARED_PER_MS * SAMPLE_STEP);
      const first = Math.max(0, Math.ceil(offset / SAMPLE_STEP));
      const end = Math.min(this.#playback.length, Math.ceil((offset + samples.length) / SAMPLE_STEP));
      for (let k = first; k < end; k++) this.#playback[k] = samples[k * SAMPLE_STEP - offset]!;
    }
    return pieces.length > 0;
  }

  #piecesBefore(untilMs: number): PlayedPiece[] {
    return this.#played.filter(({ startMs, endMs }) => endMs > untilMs - HEARD_TOGETHER_MS && startMs < untilMs);
  }

  #compare(): number {
    const heard = this.#heard;
    const playback = this.#playback;
    // Loudspeakers in the room do have bass, and walls blur the rest.
    if (this.#firstDelayMs > 0) for (const signal of [heard, playback]) weakenBass(signal);
    slidingDotProducts(heard, playback, this.#products);
    const heardEnergy = heard.reduce((sum, sample) => sum + sample * sample, 0);
    // A sum of whole numbers or eighths, so sliding it along never drifts.
    let energy = playback.subarray(0, heard.length).reduce((sum, sample) => sum + sample * sample, 0);
    let greatest = 0;
    for (let shift = 0; shift < this.#products.length; shift++) {
      const correlation = this.#products[shift]! / Math.sqrt(Math.max(1, heardEnergy * energy));
      const likeness = MEMORY_OF_CHUNKS * this.#likeness[shift]! + (1 - MEMORY_OF_CHUNKS) * correlation;
      this.#likeness[shift] = likeness;
      greatest = Math.max(greatest, Math.abs(likeness));
      energy += playback[shift + heard.length]! ** 2 - playback[shift]! ** 2;
    }
    return greatest;
  }
}

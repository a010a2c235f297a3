// An audio graph that runs on a manual clock and remembers everything that was started on it.
import type { ManualClock } from '../../../src/shared/testing/manual-clock.ts';
import type { Timer } from '../../../src/shared/timers.ts';
import { PCM16_FULL_SCALE } from '../pcm16.ts';
import type { AudioGraph, AudioSink, AudioStage, GainStage, PcmBuffer, PcmSource } from '../playback/audio-graph.ts';

export class FakeStage implements GainStage {
  readonly gain = { value: 1 };
  connectedTo: AudioStage | null = null;

  connect(destination: AudioStage): void {
    this.connectedTo = destination;
  }

  disconnect(): void {
    this.connectedTo = null;
  }
}

interface FakeBuffer extends PcmBuffer {
  readonly sampleRate: number;
}

class FakeSource extends FakeStage implements PcmSource {
  buffer: FakeBuffer | null = null;
  /** Both in seconds of the graph's clock, as they were planned. */
  startAt = 0;
  endAt = 0;
  /** Whether it was stopped before it had played out. */
  stopped = false;
  ended = false;
  readonly #graph: FakeAudioGraph;
  #endTimer: Timer | null = null;
  #onEnded = () => {};

  constructor(graph: FakeAudioGraph) {
    super();
    this.#graph = graph;
  }

  get samples(): Int16Array {
    return Int16Array.from(this.buffer!.getChannelData(0), (sample) => sample * PCM16_FULL_SCALE);
  }

  addEventListener(_type: 'ended', listener: () => void): void {
    this.#onEnded = listener;
  }

  start(when: number, offset = 0): void {
    if (this.#graph.refusesToStart) throw new Error('The graph refused to start a source');
    this.startAt = when;
    this.endAt = when + this.buffer!.getChannelData(0).length / this.buffer!.sampleRate - offset;
    this.#graph.sources.push(this);
    if (this.#graph.runs) this.#endAfter((this.endAt - this.#graph.currentTime) * 1000);
  }

  stop(when = 0): void {
    const playsOutBefore = when > this.endAt - 1e-6;
    if (this.ended || playsOutBefore) return;
    this.stopped = true;
    this.#endAfter(0);
  }

  /** Its graph was closed, so nobody hears the rest or learns of an end. */
  cut(): void {
    if (this.ended || this.stopped) return;
    this.stopped = true;
    this.#graph.clock.clearTimer(this.#endTimer);
  }

  #endAfter(delayMs: number): void {
    const { clock } = this.#graph;
    clock.clearTimer(this.#endTimer);
    // Rounded to a microsecond, so that a test can tick exactly onto an end.
    const dueAt = Math.round((clock.now() + delayMs) * 1000) / 1000;
    this.#endTimer = clock.setTimer(() => {
      this.ended = true;
      this.#onEnded();
    }, dueAt - clock.now());
  }
}

export class FakeAudioGraph implements AudioGraph {
  readonly clock: ManualClock;
  readonly destination = new FakeStage();
  /** Every source that was started, in that order. */
  readonly sources: FakeSource[] = [];
  readonly gains: FakeStage[] = [];
  /** A source that is started while this is not "running" never ends by itself. */
  state: AudioContextState = 'running';
  refusesToStart = false;
  sinkId = '';

  constructor(clock: ManualClock) {
    this.clock = clock;
  }

  /** Whether it gets on with its sources. */
  get runs(): boolean {
    return this.state === 'running';
  }

  get currentTime(): number {
    return this.clock.now() / 1000;
  }

  createBuffer(_channels: number, length: number, sampleRate: number): FakeBuffer {
    if (length === 0) throw new Error('An audio buffer cannot be empty');
    const channel = new Float32Array(length);
    return { sampleRate, getChannelData: () => channel };
  }

  createBufferSource(): FakeSource {
    return new FakeSource(this);
  }

  createGain(): FakeStage {
    const gain = new FakeStage();
    this.gains.push(gain);
    return gain;
  }

  async setSinkId(sink: AudioSink): Promise<void> {
    this.sinkId = typeof sink === 'string' ? sink : sink.type;
  }

  async close(): Promise<void> {
    this.state = 'closed';
    for (const source of this.sources) source.cut();
  }
}

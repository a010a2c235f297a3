// A microphone and an audio graph on a manual clock, which know what a session has left open.
import { EventEmitter } from 'node:events';
import type { ManualClock } from '../../../src/shared/testing/manual-clock.ts';
import type { BlockListener, MicrophoneCapture } from '../../audio/microphone/microphone-capture.ts';
import type {
  AudioSink,
  InputStream,
  InputTrack,
  LimiterStage,
  LiveAudioGraph,
} from '../../audio/playback/audio-graph.ts';
import { FakeAudioGraph } from '../../audio/testing/fake-audio-graph.ts';

const parameter = () => ({ value: 0 });

export class FakeMicrophone extends EventEmitter implements InputStream, InputTrack {
  label = '';
  contentHint = '';
  muted = false;
  stopped = false;

  getAudioTracks = () => [this];
  getSettings = () => ({ autoGainControl: false });
  addEventListener = (type: string, listener: () => void) => void this.once(type, listener);
  stop = () => void (this.stopped = true);
}

export class FakeCapture implements MicrophoneCapture {
  readonly sampleRate: number;
  closed = false;
  /** While the page is busy, the blocks wait. */
  pageBusy = false;
  /** So many blocks always wait: the page keeps up with the sound, but is never on time. */
  blocksBehind = 0;
  /** How long a busy page takes for each of them when it is asked for all. */
  blockTakesMs = 0;
  /** The audio thread has stopped: nothing is captured, and no question answered. */
  stuck = false;
  readonly #clock: ManualClock;
  readonly #underWay: { channels: Float32Array[]; atMs: number }[] = [];
  #onBlock: BlockListener = () => {};

  constructor(clock: ManualClock, sampleRate: number) {
    this.#clock = clock;
    this.sampleRate = sampleRate;
  }

  listen(onBlock: BlockListener): void {
    this.#onBlock = onBlock;
  }

  hear(...channels: Float32Array[]): void {
    if (!this.stuck) this.#underWay.push({ channels, atMs: this.#clock.now() });
    if (!this.pageBusy) this.#deliver(Math.max(0, this.#underWay.length - this.blocksBehind));
  }

  async flush(): Promise<void> {
    await (this.stuck ? new Promise(() => {}) : null);
    for (let waiting = this.#underWay.length; waiting > 0 && this.blockTakesMs > 0; waiting--) {
      await new Promise<void>((done) => this.#clock.setTimer(done, this.blockTakesMs));
      this.#deliver(1);
    }
    this.#deliver();
  }

  close(): void {
    this.closed = true;
  }

  #deliver(most = Infinity): void {
    for (const { channels, atMs } of this.#underWay.splice(0, most))
      if (!this.closed) this.#onBlock(channels, this.#clock.now() - atMs);
  }
}

/** Every stage is also one of `gains`, so one list shows what is still connected. */
export class FakeLiveGraph extends FakeAudioGraph implements LiveAudioGraph {
  #onStateChange = () => {};
  #stoppedAt: number | null = null;
  deviceMissing = false;

  override get currentTime(): number {
    return this.#stoppedAt ?? super.currentTime;
  }

  override get runs(): boolean {
    return super.runs && this.#stoppedAt === null;
  }

  async resume(): Promise<void> {}

  async suspend(): Promise<void> {
    if (this.state === 'running') this.loseDevice();
  }

  addEventListener(_type: 'statechange', listener: () => void): void {
    this.#onStateChange = listener;
  }

  override async setSinkId(sink: AudioSink): Promise<void> {
    if (this.deviceMissing && typeof sink === 'string')
      throw new DOMException('The device is not found', 'NotFoundError');
    await super.setSinkId(sink);
  }

  loseDevice(): void {
    this.loseDeviceSilently();
    this.state = 'suspended';
    this.#onStateChange();
  }

  /** As an older browser does: the graph counts as running for ever, but its clock stands still. */
  loseDeviceSilently(): void {
    this.#stoppedAt = this.currentTime;
    for (const source of this.sources) source.cut();
  }

  override async close(): Promise<void> {
    await super.close();
    this.#onStateChange();
  }

  createMediaStreamSource = () => this.createGain();

  createDynamicsCompressor(): LimiterStage {
    const [threshold, knee, ratio, attack, release] = [parameter(), parameter(), parameter(), parameter(), parameter()];
    return Object.assign(this.createGain(), { threshold, knee, ratio, attack, release });
  }
}

// A microphone and an audio graph on a manual clock, which know what a session has left open.
import { EventEmitter } from 'node:events';
import type {
  AudioSink,
  BlockListener,
  FilterStage,
  InputStream,
  InputTrack,
  LimiterStage,
  LiveAudioGraph,
  TapStage,
} from '../../audio/playback/audio-graph.ts';
import { FakeAudioGraph } from '../../audio/testing/fake-audio-graph.ts';

const parameter = () => ({ value: 0 });

export class FakeMicrophone extends EventEmitter implements InputStream, InputTrack {
  readonly label = 'Studio microphone';
  contentHint = '';
  stopped = false;

  getAudioTracks = () => [this];
  getSettings = () => ({ autoGainControl: false });
  addEventListener = (type: string, listener: () => void) => void this.once(type, listener);
  stop = () => void (this.stopped = true);
}

/** Every stage is also one of `gains`, so one list shows what is still connected. */
export class FakeLiveGraph extends FakeAudioGraph implements LiveAudioGraph {
  sampleRate = 16_000;
  readonly #listeners = new Set<BlockListener>();

  #onStateChange = () => {};
  deviceMissing = false;

  async resume(): Promise<void> {}

  addEventListener(_type: 'statechange', listener: () => void): void {
    this.#onStateChange = listener;
  }

  override async setSinkId(sink: AudioSink): Promise<void> {
    if (this.deviceMissing && typeof sink === 'string') throw new Error('NotFoundError');
    if (this.deviceMissing) this.state = 'running';
    await super.setSinkId(sink);
  }

  loseDevice(): void {
    this.deviceMissing = true;
    this.state = 'suspended';
    this.#onStateChange();
  }

  override async close(): Promise<void> {
    await super.close();
    this.#onStateChange();
  }

  createMediaStreamSource = () => this.createGain();

  createBiquadFilter(): FilterStage {
    return Object.assign(this.createGain(), { type: 'lowpass' as const, frequency: parameter(), Q: parameter() });
  }

  createDynamicsCompressor(): LimiterStage {
    const [threshold, knee, ratio, attack, release] = [parameter(), parameter(), parameter(), parameter(), parameter()];
    return Object.assign(this.createGain(), { threshold, knee, ratio, attack, release });
  }

  createScriptProcessor(): TapStage {
    return Object.assign(this.createGain(), {
      addEventListener: (_type: string, listener: BlockListener) => void this.#listeners.add(listener),
      removeEventListener: (_type: string, listener: BlockListener) => void this.#listeners.delete(listener),
    });
  }

  capture(...channels: Float32Array[]): void {
    if (this.state !== 'running') return;
    for (const listener of this.#listeners)
      listener({ inputBuffer: { numberOfChannels: channels.length, getChannelData: (index) => channels[index]! } });
  }
}

// The player's output: its own volume stage, on the session's audio graph or on a graph that it creates.
import { clamp } from '../../../src/shared/values.ts';
import type { AudioGraph, AudioStage } from '../playback/audio-graph.ts';
import { closeGraph, openOutputDevice } from '../playback/output-device.ts';
import type { SplitTtsPlayerConfig } from './player-options.ts';

/**
 * A graph passed in as config.audioContext is only borrowed, while one made here belongs to this
 * object. Both selectDevice and close test config.audioContext for that, so a borrowed graph is
 * neither moved to another device nor closed.
 */
export class VoiceOutput {
  readonly graph: AudioGraph;
  readonly destination: AudioStage;
  readonly #config: SplitTtsPlayerConfig;

  constructor(config: SplitTtsPlayerConfig) {
    const { audioContext, createAudioContext = () => new AudioContext({ latencyHint: 'interactive' }) } = config;
    this.#config = config;
    this.graph = audioContext ?? createAudioContext();
    const volume = this.graph.createGain();
    // Without a setting the voice plays at full volume; a value such as 1.5 is cut to 1.
    volume.gain.value = clamp(config.volume ?? 1, 0, 1);
    volume.connect(config.audioDestination ?? this.graph.destination);
    this.destination = volume;
  }

  async selectDevice(): Promise<void> {
    const { audioContext, outputDeviceId } = this.#config;
    if (!audioContext && outputDeviceId) await openOutputDevice(this.graph, outputDeviceId);
  }

  close(): void {
    // Takes only this volume stage off the graph, so a borrowed graph goes on running.
    this.destination.disconnect();
    if (!this.#config.audioContext) void closeGraph(this.graph);
  }
}

// The parts of Web Audio that the players and the live session use. A page's `AudioContext` and its nodes fit these types as they are.

export interface AudioStage {
  connect(destination: AudioStage): unknown;
  disconnect(): void;
}

export interface GainStage extends AudioStage {
  readonly gain: { value: number };
}

export interface PcmBuffer {
  getChannelData(channel: number): Float32Array;
}

export interface PcmSource extends AudioStage {
  buffer: PcmBuffer | null;
  /** `offset` is how much of the buffer is left out, in seconds. */
  start(when: number, offset?: number): void;
  /** At once, or at a time of the graph's clock. */
  stop(when?: number): void;
  addEventListener(type: 'ended', listener: () => void): void;
}

export interface AudioGraph {
  /** In seconds. */
  readonly currentTime: number;
  readonly state: AudioContextState;
  readonly destination: AudioStage;
  createBuffer(channels: number, length: number, sampleRate: number): PcmBuffer;
  createBufferSource(): PcmSource;
  createGain(): GainStage;
  /** Absent where the platform cannot choose the output device. */
  setSinkId?(sink: AudioSink): Promise<void>;
  close(): Promise<void>;
}

/** A device's id, or no device at all: the graph then runs on without being heard. */
export type AudioSink = string | { readonly type: 'none' };

type AudioParameters<Name extends string> = { readonly [Key in Name]: { value: number } };

export type LimiterStage = AudioStage & AudioParameters<'threshold' | 'knee' | 'ratio' | 'attack' | 'release'>;

export interface InputTrack {
  readonly label: string;
  contentHint: string;
  /** By the computer or the device's own key. Only silence comes then. */
  readonly muted: boolean;
  getSettings(): MediaTrackSettings;
  addEventListener(type: 'ended' | 'mute', listener: () => void, options: { once: true }): void;
  stop(): void;
}

export interface InputStream {
  getAudioTracks(): InputTrack[];
}

/** A graph that can also play a microphone, and that limits what it plays. */
export interface LiveAudioGraph extends AudioGraph {
  /** How long after the graph the device plays, in seconds. */
  readonly outputLatency?: number;
  resume(): Promise<void>;
  suspend(): Promise<void>;
  addEventListener(type: 'statechange', listener: () => void): void;
  createMediaStreamSource(stream: InputStream): AudioStage;
  createDynamicsCompressor(): LimiterStage;
}

// The parts of Web Audio that the players use. A page's `AudioContext` and its nodes fit these types as they are.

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
  start(when: number): void;
  stop(): void;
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
  setSinkId?(deviceId: string): Promise<void>;
  close(): Promise<void>;
}

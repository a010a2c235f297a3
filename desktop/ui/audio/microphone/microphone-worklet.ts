// Runs on the audio thread, as a file of its own, and posts the microphone's sound to the page in blocks. A busy page gets
// them late, but all of them and in order.

export interface CapturedBlock {
  readonly channels: readonly Float32Array[];
  /** On the graph's clock, in seconds. */
  readonly capturedAt: number;
}

interface Processor {
  process(inputs: readonly (readonly Float32Array[])[]): boolean;
}

// TypeScript has no types for what the audio thread offers.
declare const currentTime: number;
declare const AudioWorkletProcessor: new () => { readonly port: MessagePort };
declare const registerProcessor: (name: string, processor: new () => Processor) => void;

const BLOCK_FRAMES = 1024;
/** The browser calls `process` once for each of these. */
const QUANTUM_FRAMES = 128;

const emptyBlock = () => [new Float32Array(BLOCK_FRAMES), new Float32Array(BLOCK_FRAMES)];

class MicrophoneTap extends AudioWorkletProcessor implements Processor {
  #channels = emptyBlock();
  #frames = 0;

  constructor() {
    super();
    // Any message asks for the rest. A null tells that nothing captured before the question is left.
    this.port.onmessage = () => {
      this.#post();
      this.port.postMessage(null);
    };
  }

  process([channels = []]: readonly (readonly Float32Array[])[]): boolean {
    for (const [index, samples] of channels.entries()) this.#channels[index]!.set(samples, this.#frames);
    this.#frames += QUANTUM_FRAMES;
    if (this.#frames === BLOCK_FRAMES) this.#post();
    return true;
  }

  #post(): void {
    const channels = this.#channels.map((samples) => samples.subarray(0, this.#frames));
    const block: CapturedBlock = { channels, capturedAt: currentTime };
    this.port.postMessage(
      block,
      channels.map(({ buffer }) => buffer),
    );
    this.#channels = emptyBlock();
    this.#frames = 0;
  }
}

registerProcessor('microphone-tap', MicrophoneTap);

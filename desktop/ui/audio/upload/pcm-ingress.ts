// The upload: every chunk of an accepted microphone is kept, and sent in order as soon as the connection takes it.
import type { ProviderId } from '../../../src/shared/providers/provider-types.ts';
import type { AudioClass, Entry } from './audio-queue.ts';
import type { IngressAudioBuffer } from './ingress-buffer.ts';

/** Beyond this the audio waits in the buffer, where it can still be replayed, rather than inside the socket. */
export const SOCKET_BACKLOG_LIMIT_BYTES = 64 * 1024;

export interface IngressState {
  /** The microphone is open. */
  readonly inputPreflightAccepted: boolean;
  readonly reconnecting: boolean;
  /** 0 while no connection is ready. */
  readonly activeConnectionGeneration: number;
}

type Refusal = 'reconnecting' | 'missing-connection-generation' | 'preflight-not-accepted';

export interface TransportDecision {
  readonly allowTransport: boolean;
  readonly reason: Refusal | 'provider-continuity' | 'active';
}

function refusalOf(state: IngressState): Refusal | null {
  if (state.reconnecting) return 'reconnecting';
  if (state.activeConnectionGeneration <= 0) return 'missing-connection-generation';
  return state.inputPreflightAccepted ? null : 'preflight-not-accepted';
}

export function transportDecision(provider: ProviderId, state: IngressState): TransportDecision {
  const refusal = refusalOf(state);
  if (refusal) return { allowTransport: false, reason: refusal };
  return { allowTransport: true, reason: provider === 'volcengine' ? 'provider-continuity' : 'active' };
}

const NO_COUNTS = { localPreflight: 0, captured: 0, sent: 0, sentBytes: 0, suppressed: 0, sendFailed: 0 };

export type PcmIngressCounters = typeof NO_COUNTS;

export interface PcmIngressResult {
  readonly decision: TransportDecision;
  /** Includes audio that was buffered earlier and sent by this call. */
  readonly bytesSent: number;
  readonly counters: PcmIngressCounters;
  /** What this one call added to each counter. */
  readonly frameCounters: PcmIngressCounters;
}

function growth(before: PcmIngressCounters, after: PcmIngressCounters): PcmIngressCounters {
  const grown = { ...after };
  for (const counter of Object.keys(grown) as (keyof PcmIngressCounters)[]) grown[counter] -= before[counter];
  return grown;
}

export class RealtimePcmIngress {
  readonly audioBuffer: IngressAudioBuffer;
  readonly #send: (bytes: Uint8Array) => void;
  readonly #canSend: () => boolean;
  readonly #onSent: (chunk: Entry) => void;
  #counters = { ...NO_COUNTS };
  #acceptingInput = true;

  constructor(
    send: (bytes: Uint8Array) => void,
    canSend: () => boolean,
    onSent: (chunk: Entry) => void,
    audioBuffer: IngressAudioBuffer,
  ) {
    if (typeof send !== 'function') throw new Error('Realtime PCM ingress requires a send function');
    this.#send = send;
    this.#canSend = canSend;
    this.#onSent = onSent;
    this.audioBuffer = audioBuffer;
  }

  get acceptingInput(): boolean {
    return this.#acceptingInput;
  }

  execute({
    provider,
    state,
    chunk,
    audioClass = 'suppressed_silence',
  }: {
    provider: ProviderId;
    state: IngressState;
    chunk: Int16Array;
    /** Stays with the chunk, and is given to `onSent` whenever it goes out. */
    audioClass?: AudioClass;
  }): PcmIngressResult {
    if (chunk.length === 0) throw new TypeError('Realtime PCM ingress requires a non-empty PCM16 chunk');
    const before = this.snapshot();
    const connected = state.activeConnectionGeneration > 0;
    if (connected) this.#counters.captured++;
    else if (!state.reconnecting) this.#counters.localPreflight++;
    if (connected && !state.inputPreflightAccepted) this.#counters.suppressed++;

    if (this.#acceptingInput && state.inputPreflightAccepted) this.audioBuffer.enqueue(chunk, audioClass);
    const bytesSent = this.flush(state);
    const counters = this.snapshot();
    return {
      decision: transportDecision(provider, state),
      bytesSent,
      counters,
      frameCounters: growth(before, counters),
    };
  }

  /** With `zeroFill` silence goes in the chunk's place, so that the provider's timeline keeps its length. */
  executeContinuous(
    provider: ProviderId,
    state: IngressState,
    chunk: Int16Array,
    zeroFill: boolean,
    audioClass?: AudioClass,
  ): PcmIngressResult & { readonly zeroFilled: boolean } {
    const result = this.execute({
      provider,
      state,
      chunk: zeroFill ? new Int16Array(chunk.length) : chunk,
      audioClass,
    });
    return { ...result, zeroFilled: zeroFill && result.decision.allowTransport };
  }

  /** Sends buffered audio while the socket accepts it, and returns the number of bytes sent. */
  flush(state: IngressState): number {
    if (!this.#acceptingInput || refusalOf(state)) return 0;
    this.audioBuffer.activate(state.activeConnectionGeneration);
    return this.audioBuffer.drain(this.#canSend, (chunk) => {
      this.transmit(chunk.pcm);
      this.#onSent(chunk);
    });
  }

  transmit(pcm: Int16Array): number {
    try {
      this.#send(new Uint8Array(pcm.buffer, pcm.byteOffset, pcm.byteLength));
    } catch (error) {
      this.#counters.sendFailed++;
      throw error;
    }
    this.#counters.sent++;
    this.#counters.sentBytes += pcm.byteLength;
    return pcm.byteLength;
  }

  stop(): void {
    this.#acceptingInput = false;
    this.audioBuffer.clear();
  }

  reset(): void {
    this.#counters = { ...NO_COUNTS };
    this.#acceptingInput = true;
    this.audioBuffer.reset();
  }

  snapshot(): PcmIngressCounters {
    return { ...this.#counters };
  }
}

// The options, limits and callbacks of a voice session.
import type { Timers } from '../../../src/shared/timers.ts';
import type { SocketFactory } from '../text-socket.ts';
import type { QwenTtsRealtimeProtocol, TtsVoiceConfig } from './protocol.ts';

export type TtsStatus =
  | 'idle'
  | 'connecting'
  | 'reconnecting'
  | 'configuring'
  | 'ready'
  | 'synthesizing'
  | 'finishing'
  | 'closed'
  | 'failed';

export type TtsConfigUpdate = 'unchanged' | 'deferred_reconnect' | 'requires_reconnect';

export interface RealtimeTtsCallbacks {
  /** Called after every handshake, including that of a reconnect. */
  onReady?(): void;
  onStatus?(status: TtsStatus): void;
  onFirstAudio?(first: { requestId: string; latencyMs: number }): void;
  onAudio?(audio: { requestId: string; base64: string }): void;
  onResponseDone?(requestId: string): void;
  /** The request gets no more audio, and is never sent again. */
  onInterrupted?(interruption: { requestId: string; reason: string; connectionLost: boolean }): void;
  onError?(message: string): void;
}

/** A sound service ends connections on which nothing is said, but not so soon. */
export const SHORTEST_SILENCE_MS = 5000;

export const defaultLimits = {
  /** Also the time that the server has to confirm a finish. */
  connectTimeoutMs: 12_000,
  /** The limit for a whole response. Arriving audio does not restart it. */
  synthesisTimeoutMs: 12_000,
  /** The count starts again after each completed response. */
  maxReconnectAttempts: 2,
  reconnectDelayMs: 250,
  /** When a new connection in place of a silent one takes longer, that is told. */
  unnoticedRenewalMs: 3000,
};

export interface RealtimeTtsOptions extends Readonly<Partial<typeof defaultLimits>> {
  readonly config: TtsVoiceConfig;
  readonly socketFactory: SocketFactory;
  readonly protocol?: QwenTtsRealtimeProtocol;
  readonly callbacks?: RealtimeTtsCallbacks;
  readonly now?: () => number;
  readonly timers?: Timers;
}

// How every provider is dialled.
import { WebSocket } from 'ws';
import type { Timers } from '../shared/timers.ts';

export const MIB = 1024 * 1024;

interface DialOptions {
  readonly headers: Record<string, string>;
  readonly handshakeTimeout: number;
  readonly maxPayload: number;
  readonly perMessageDeflate: false;
}

/** Compression is always off: it would cost time on every frame of sound. */
export function dialOptions(
  headers: DialOptions['headers'],
  handshakeTimeout: number,
  maxPayload: number,
): DialOptions {
  return { headers, handshakeTimeout, maxPayload, perMessageDeflate: false };
}

export const isOpen = (socket: WebSocket) => socket.readyState === WebSocket.OPEN;

export interface Timing {
  readonly timers?: Timers;
  /** Whole milliseconds of a clock that never goes back. */
  readonly now?: () => number;
}

export const monotonicMs = () => Math.round(performance.now());

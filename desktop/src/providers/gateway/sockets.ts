// Sending and closing on sockets that may be gone already, and the close codes that all relays share.
import { WebSocket } from 'ws';
import type { RealtimeErrorEvent } from '../../shared/providers/realtime-events.ts';
import { isOpen } from '../provider-socket.ts';

export type Close = readonly [code: number, reason: string];

export const CLOSE = {
  finished: [1000, 'finished'],
  shutdown: [1001, 'application shutdown'],
  providerClosed: [1011, 'provider closed'],
  providerFailed: [1011, 'provider failed'],
  providerError: [1011, 'provider error'],
  seedTtsFailed: [1011, 'seed tts failed'],
  pageFailed: [1011, 'local client failed'],
} as const satisfies Record<string, Close>;

export const afterProviderClose = (code: number): Close => (code === 1000 ? CLOSE.finished : CLOSE.providerClosed);
export const afterPageClose = (code: number): Close => [code === 1000 ? 1000 : 1001, 'local client closed'];

export const BINARY_FROM_PAGE = '本机界面发送了不支持的二进制控制消息';

export function sendJson(socket: WebSocket, value: object): void {
  if (isOpen(socket)) socket.send(JSON.stringify(value));
}

export function sendError(socket: WebSocket, error: RealtimeErrorEvent['error']): void {
  sendJson(socket, { type: 'error', error });
}

export function closeSocket(socket: WebSocket | undefined, code = 1000, reason = 'closed'): void {
  if (!socket || socket.readyState >= WebSocket.CLOSING) return;
  try {
    // A paused socket would never see that the other side closes too.
    socket.resume();
    socket.close(code, reason.slice(0, 120));
  } catch {
    // Ignored: the caller no longer needs the socket.
  }
}

/** Wraps a listener so that its exception goes to `fail`. Thrown from a socket event, it would be uncaught. */
export function guarded<Arguments extends unknown[]>(
  listener: (...values: Arguments) => void,
  fail: (error: unknown) => void,
): (...values: Arguments) => void {
  return (...values) => {
    try {
      listener(...values);
    } catch (error) {
      fail(error);
    }
  };
}

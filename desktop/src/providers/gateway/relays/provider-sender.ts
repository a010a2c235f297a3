// Hands a provider's socket no more than it is about to send. Node makes one write of all that waits in a socket, and on a
// slow line nobody can tell for many seconds whether that still moves.
import type { WebSocket } from 'ws';
import { isOpen } from '../../provider-socket.ts';
import { totalLength } from './page-brake.ts';

/** A line that carries a tenth of the seller's speech takes so much in eight seconds. */
const MOST_IN_SOCKET_BYTES = 32 * 1024;

/** `onSent` is called after each message that has left the socket. What waits here is dropped with the connection. */
export function createProviderSender(provider: () => WebSocket | undefined, onSent: () => void) {
  const waiting: (string | Uint8Array)[] = [];

  function sendNext(): void {
    const socket = provider();
    while (socket && isOpen(socket) && socket.bufferedAmount < MOST_IN_SOCKET_BYTES && waiting.length > 0)
      socket.send(waiting.shift()!, handleSent);
  }

  function handleSent(): void {
    sendNext();
    onSent();
  }

  function send(message: string | Uint8Array): void {
    waiting.push(message);
    sendNext();
  }

  return Object.freeze({ send, waitingBytes: () => totalLength(waiting) + (provider()?.bufferedAmount ?? 0) });
}

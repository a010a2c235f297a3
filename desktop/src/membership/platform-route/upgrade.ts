// A page's socket as the gateway offers it to the platform transports, after its own loopback and token checks.
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';

export interface OfferedUpgrade {
  readonly request: IncomingMessage;
  readonly socket: Duplex;
  readonly head: Buffer;
  readonly url: URL;
  readonly provider: string;
  readonly component: string;
}

export function refuseUpgrade({ socket }: OfferedUpgrade): void {
  // Ignored: the page has already disconnected.
  socket.on('error', () => {});
  socket.end('HTTP/1.1 409 Conflict\r\nConnection: close\r\n\r\n', () => socket.destroy());
}

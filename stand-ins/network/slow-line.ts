// A line to a stand-in, like a seller's home connection: it carries only so much upward, and it can be cut.
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { connect, createServer, type Socket } from 'node:net';
import { pipeline } from 'node:stream';

export async function startSlowLine(port: number, bytesPerSecond: number) {
  // A socket without a port: Linux would at once take four MiB from a TCP socket on the loopback address, while here it
  // takes some 200 KiB, as from a real connection.
  const path = `${process.platform === 'win32' ? '\\\\.\\pipe\\' : '\0'}slow-line-${randomUUID()}`;
  const sockets = new Set<Socket>();
  let isCut = false;
  let freeAtMs = 0;

  /** All connections share the line, so each waits until it is free. */
  async function* slowly(upload: AsyncIterable<Buffer>) {
    for await (const bytes of upload) {
      const now = performance.now();
      freeAtMs = Math.max(now, freeAtMs) + (1000 * bytes.length) / bytesPerSecond;
      await new Promise((free) => setTimeout(free, freeAtMs - now));
      yield bytes;
    }
  }

  const server = createServer((near) => {
    if (isCut) return near.destroy();
    const far = connect(port, '127.0.0.1');
    for (const socket of [near, far]) sockets.add(socket.on('close', () => sockets.delete(socket)));
    // A side that ends in an error takes the other one with it.
    const end = () => [near, far].forEach((socket) => socket.destroy());
    pipeline(near, slowly, far, end);
    pipeline(far, near, end);
  });
  await once(server.listen(path), 'listening');

  function cut(): void {
    isCut = true;
    for (const socket of sockets) socket.destroy();
  }

  return Object.freeze({
    path,
    cut,
    restore: () => void (isCut = false),
    async close(): Promise<void> {
      cut();
      await new Promise((closed) => server.close(closed));
    },
  });
}

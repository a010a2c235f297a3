// Opens a server that only programs on this computer can reach.
import { once } from 'node:events';
import type { AddressInfo, Server } from 'node:net';

/** Returns the port. Without a wish, the system chooses a free one. */
export async function listenLocally(server: Server, wantedPort = 0): Promise<number> {
  await once(server.listen(wantedPort, '127.0.0.1'), 'listening');
  return (server.address() as AddressInfo).port;
}

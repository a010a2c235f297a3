// Refuses a page's socket that names a platform session which is not running.
import type { OfferedUpgrade } from '../../base/offered-upgrade.ts';

export function refuseUpgrade({ socket }: OfferedUpgrade): void {
  // Ignored: the page has already disconnected.
  socket.on('error', () => {});
  socket.end('HTTP/1.1 409 Conflict\r\nConnection: close\r\n\r\n', () => socket.destroy());
}

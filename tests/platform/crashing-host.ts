// The real host, which meets an uncaught exception as soon as it has started.
import { start as startHost } from '../../desktop/src/host/main.ts';
import { acceptAgreement } from '../../desktop/src/host/testing/started-host.ts';
import type { Platform } from '../../desktop/src/platform/platform.ts';

export async function start(platform: Platform): Promise<void> {
  acceptAgreement(platform.lifecycle.userData());
  await startHost(platform);
  setImmediate(() => {
    throw new RangeError('too far');
  });
}

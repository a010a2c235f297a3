// The bridge of the first-run agreement page: three requests, and nothing of the application's own bridge.
import type { BridgeChannel } from '../../src/shared/bridge/bridge-channel.ts';
import { privacyRequestKind, type StartupPrivacyCalls } from '../../src/shared/host/agreements.ts';

export const name = 'startupPrivacy';

export function members(channel: BridgeChannel): Record<keyof StartupPrivacyCalls, () => Promise<unknown>> {
  const requestOf = (member: string) => () => channel.request(privacyRequestKind(member));
  return { documents: requestOf('documents'), accept: requestOf('accept'), decline: requestOf('decline') };
}

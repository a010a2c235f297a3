// `morvikHost`: all that the pages of the main window and the overlay can ask of the host or hear from it.
import type { BridgeChannel } from '../../src/shared/bridge/bridge-channel.ts';
import { verificationResult } from '../../src/shared/bridge/bridge-checks.ts';
import { bridgeRequests, type BridgeRequest } from '../../src/shared/bridge/bridge-contract.ts';
import { bridgeEvents } from '../../src/shared/bridge/bridge-events.ts';

export const name = 'morvikHost';

export function members(channel: BridgeChannel): object {
  // A shape turns the positional arguments into one payload; without it they go out as they are.
  // Because the function is async, a shape that throws rejects the promise before anything is
  // sent.
  const requests = Object.entries<BridgeRequest>(bridgeRequests).map(([kind, { shape }]) => [
    kind,
    async (...values: unknown[]) => channel.request(kind, ...(shape ? [shape(...values)] : values)),
  ]);
  // Each call wraps the callback anew, so one callback can be subscribed twice and ended
  // separately.
  const subscriptions = bridgeEvents.map((kind) => [
    kind,
    (callback: unknown) =>
      typeof callback === 'function' ? channel.listen(kind, (payload) => callback(payload)) : () => {},
  ]);
  return {
    ...Object.fromEntries([...requests, ...subscriptions]),
    // It stands behind the spread, so it wins over a generated member of the same name.
    requestMembershipVerification: async (request: unknown) =>
      verificationResult(await channel.request('requestMembershipVerification', request)),
  };
}

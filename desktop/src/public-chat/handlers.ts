// The bridge's members for the public chat.
import type { Log } from '../base/log.ts';
import type { BridgeHandlers } from '../shared/bridge/bridge-sides.ts';
import type { PublicChatService } from './service/vodivezi-public-chat.ts';

/**
 * Thin adapters from bridge calls to the service. `satisfies` checks them against the bridge's
 * types while the return type still lists exactly these members.
 */
export function createPublicChatHandlers({ service, log }: { readonly service: PublicChatService; readonly log: Log }) {
  return {
    getPublicChatConfiguration: () => service.configuration(),
    getPublicChatStatus: () => service.snapshot(),
    async probePublicChat() {
      const result = await service.probe();
      const { ok, ready, actualProviderConnection, latencyMs } = result;
      // Only these fields are logged, while the caller gets the whole result. If the probe
      // rejects, nothing is logged and the rejection passes on.
      log('public_chat.probe', { outcome: ok ? 'passed' : 'failed', ready, actualProviderConnection, latencyMs });
      return result;
    },
    setPublicChatPaused: (paused) => service.setPaused(Boolean(paused)),
    preparePublicChatReply: (request) => service.prepareManualReply(request),
    sendPreparedPublicChatReply: (request) => service.sendPreparedReply(request),
  } satisfies Partial<BridgeHandlers>;
}

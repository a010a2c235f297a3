// What the host hands to the gateway.
import type { WebSocketServer } from 'ws';
import type { Log } from '../../base/log.ts';
import type { Dial } from '../../base/network.ts';
import type { OfferedUpgrade } from '../../base/offered-upgrade.ts';
import type { Settings } from '../../shared/host/settings.ts';
import type {
  ApiConnection,
  Credentials,
  EndpointConsentRequest,
  ProtocolKind,
  ProviderId,
} from '../../shared/providers/provider-types.ts';
import type { Timing } from '../provider-socket.ts';
import type { ProbeSubstitutes } from './probes/probe-phase.ts';
import type { CreateTtsClient } from './seed-tts.ts';

export type GatewaySettings = Pick<Settings, 'apiSource' | 'targetLanguage' | 'providerConfigs'>;

/** Every getter is called again for each socket, status and probe. */
export interface ProviderGatewayOptions extends Timing, ProbeSubstitutes {
  readonly getSettings: () => GatewaySettings;
  readonly getCredentials: (provider: ProviderId) => Promise<Credentials | null | undefined>;
  readonly getApiConnection?: (connectionId: string) => ApiConnection | null | undefined;
  readonly getConnectionCredentials?: (
    connectionId: string,
    protocolKind: ProtocolKind,
  ) => Promise<Credentials | null | undefined>;
  readonly isEndpointConsentGranted: (endpoint: EndpointConsentRequest & { readonly connectionId: string }) => boolean;
  readonly logger: Log;
  /** Opens every socket to a provider, for relays and probes alike. */
  readonly dial?: Dial;
  /** True when a platform transport has taken the socket; it then completes or refuses the upgrade itself. */
  readonly hostedUpgrade?: (upgrade: OfferedUpgrade, server: WebSocketServer) => boolean;
  readonly createVolcengineTtsClient?: CreateTtsClient;
}

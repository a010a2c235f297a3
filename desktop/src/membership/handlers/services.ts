// What the membership's bridge handlers use of the rest of the host.
import type { Log } from '../../base/log.ts';
import type { Settings } from '../../shared/host/settings.ts';
import type { ProviderProbeResult } from '../../shared/providers/provider-probe.ts';
import type {
  ApiConnection,
  ApiConnectionSnapshot,
  CredentialStatus,
  CredentialStatuses,
  DirectStatuses,
  ProtocolChoice,
  ProtocolKind,
  ProviderConfigs,
  ProviderId,
  SavedConnections,
} from '../../shared/providers/provider-types.ts';
import type { DialogOptions } from '../dialogs.ts';
import type { MembershipClient } from '../membership-client.ts';
import type { PlatformSessions } from '../platform-route/platform-sessions.ts';

/** `Decision` is what the preparation of a save found out about one endpoint; the handlers only pass it on. */
export interface MembershipServices<Decision = unknown> extends DialogOptions {
  readonly client: MembershipClient;
  readonly platformSessions: PlatformSessions;
  readonly vault: {
    statuses(): Promise<CredentialStatuses>;
    save(provider: unknown, credentials: unknown): Promise<CredentialStatus>;
    remove(provider: unknown): Promise<CredentialStatus>;
    saveConnection(connectionId: string, protocolKind: ProtocolKind, credentials: unknown): Promise<unknown>;
    removeConnection(connectionId: string, protocolKind: ProtocolKind): Promise<unknown>;
  };
  readonly connectionStore: {
    readonly protocolCatalog: readonly ProtocolChoice[];
    get(connectionId: unknown): ApiConnection | null;
    save(input: unknown): SavedConnections;
    select(input: unknown): unknown;
    remove(connectionId: string): unknown;
  };
  readonly gateway: {
    statuses(): Promise<DirectStatuses>;
    probe(
      provider: ProviderId,
      targetLanguage: string,
      outputMode: string,
      connectionId: string,
    ): Promise<ProviderProbeResult>;
  };
  readonly publicChat: { cancelPreflight(): unknown; stop(reason: string): unknown };
  readonly defaultProviderConfigs: ProviderConfigs;
  apiConnectionSnapshot(): Promise<ApiConnectionSnapshot>;
  prepareApiConnectionForSave(request: unknown): Promise<{ input: unknown; endpointDecisions: readonly Decision[] }>;
  /** Revokes the connection's consents, then grants those of the decisions. */
  replaceApiConnectionConsents(connection: ApiConnection, endpointDecisions: readonly Decision[]): unknown;
  validateRechargeUrl(address: string): string;
  settings(): Settings;
  saveSettings(settings: Settings): unknown;
  /** Turns off the settings that only the previous account could use. Never fails. */
  fitSettingsToAccount(): Promise<void>;
  isLive(): boolean;
  readonly log: Log;
}

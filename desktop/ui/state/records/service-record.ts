// The translation services at hand: saved connections, saved keys and the platform's catalog.
import type { HostedCatalog } from '../../../src/shared/membership/membership-platform-types.ts';
import type { ApiConnectionSnapshot, CredentialStatuses } from '../../../src/shared/providers/provider-types.ts';

const NO_CONNECTIONS: ApiConnectionSnapshot = {
  connections: [],
  selection: { unifiedConnectionId: null, translationConnectionId: null, voiceConnectionId: null },
  resolved: { translationConnectionId: null, voiceConnectionId: null },
  protocolCatalog: [],
};

export class ServiceRecord {
  apiConnectionState = NO_CONNECTIONS;
  currentCredentialStatuses: Partial<CredentialStatuses> | null = null;
  hostedCatalog: HostedCatalog | null = null;
  connectionSaveBusy = false;
  serviceSwitchBusy = false;
  /** The account whose connection was chosen while the settings that must follow were not saved. It cannot start. */
  unsavedServiceAccountId: string | null = null;

  /** No session may start meanwhile. */
  get busy(): boolean {
    return this.connectionSaveBusy || this.serviceSwitchBusy;
  }

  keepConnections(snapshot: ApiConnectionSnapshot): void {
    this.apiConnectionState = snapshot;
  }

  mergeCredentialStatuses(statuses: Partial<CredentialStatuses>): void {
    this.currentCredentialStatuses = { ...this.currentCredentialStatuses, ...statuses };
  }

  keepHostedCatalog(catalog: HostedCatalog | null): void {
    this.hostedCatalog = catalog;
  }

  setConnectionSaveBusy(busy: boolean): void {
    this.connectionSaveBusy = busy;
  }

  setServiceSwitchBusy(busy: boolean): void {
    this.serviceSwitchBusy = busy;
  }

  setUnsavedServiceAccount(accountId: string | null): void {
    this.unsavedServiceAccountId = accountId;
  }

  forgetAccount(): void {
    this.apiConnectionState = { ...NO_CONNECTIONS, protocolCatalog: this.apiConnectionState.protocolCatalog };
    this.hostedCatalog = null;
  }
}

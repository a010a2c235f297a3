// The bridge handlers for the member's own API connections and keys.
import { buildConfig } from '../../base/build-config.ts';
import type { BridgeHandlers, RequestOf } from '../../shared/bridge/bridge-sides.ts';
import { markValue } from '../../shared/generation.ts';
import { MEMBERSHIP_NOTICES } from '../../shared/membership/membership-notices.ts';
import type { ServiceTemplates } from '../../shared/membership/membership-types.ts';
import {
  PROVIDERS,
  type ApiConnection,
  type CredentialStatus,
  type ProviderId,
} from '../../shared/providers/provider-types.ts';
import { plainString } from '../../shared/text.ts';
import { fieldsOf } from '../../shared/unchecked.ts';
import { isOneOf } from '../../shared/values.ts';
import { openAfterConfirmation } from '../dialogs.ts';
import type { MembershipServices } from './services.ts';

/**
 * Most changes here pass through nested steps: `changeConnections` or `changeCredentials` wraps
 * the change, `changeForChat` cancels the preflight around it, and the inner function writes to
 * the vault or the store.
 */
export function createConnectionHandlers(services: MembershipServices) {
  const { client, vault, connectionStore, gateway, publicChat, log } = services;

  // The id comes from the bridge unchecked, so handlers work with the stored connection this
  // returns. A null from the store becomes an error whose text the caller may choose.
  function connectionOf(id: unknown, unknownId = '所选 API 连接不存在'): ApiConnection {
    const connection = connectionStore.get(id);
    if (!connection) throw new Error(unknownId);
    return connection;
  }

  /**
   * The bridge's checks passed when the request arrived, but the state may change during a dialog or a service call.
   */
  async function recheckAfter<Result>(wait: () => Promise<Result>): Promise<Result> {
    // The mark must be taken before `wait` is called, otherwise an account change during the wait
    // would go unnoticed.
    const account = markValue(client.accountScope);
    const result = await wait();
    if (!account.isCurrent() || services.isLive()) throw new Error('账号或同传状态已变化，请重新操作。');
    return result;
  }

  /** Cancels the chat's preflight, because its result is for the old keys. Another may have begun during the change. */
  async function changeForChat<Result>(change: () => Result): Promise<Awaited<Result>> {
    publicChat.cancelPreflight();
    const result = await change();
    publicChat.cancelPreflight();
    return result;
  }

  // The change's own result is dropped. The snapshot is read only after the change is done, so the
  // reply shows the new state, and a failed change rejects without one.
  async function changeConnections(change: () => unknown) {
    await changeForChat(change);
    return services.apiConnectionSnapshot();
  }

  // Only `vodivezi` and `qwen` credentials cancel the chat's preflight. A change for `volcengine`,
  // for example, runs directly, and `context-text` is refused before the vault is reached.
  async function changeCredentials(provider: unknown, change: () => Promise<CredentialStatus>) {
    if (provider === 'context-text') throw new Error('请使用本场记忆的独立配置入口');
    return provider === 'vodivezi' || provider === 'qwen' ? changeForChat(change) : change();
  }

  // The consents come last because `prepareApiConnectionForSave` only gathers the decisions, and a
  // new connection can be found in the list only once the store has saved it.
  async function saveConnection(request: RequestOf<'saveApiConnection'>): Promise<void> {
    const { id, protocolKind } = fieldsOf(request);
    const existing = connectionStore.get(id);
    // The protocol is compared only when the id is found. An id the store does not know counts as
    // a new connection, for which this check accepts whatever kind is given.
    if (existing && existing.protocolKind !== protocolKind) throw new Error(MEMBERSHIP_NOTICES.protocolIsFixed);
    // Nothing has been written at this point, so a change of account or a live session during the
    // preparation leaves the store and the consents as they were.
    const { input, endpointDecisions } = await recheckAfter(() => services.prepareApiConnectionForSave(request));
    const { connections } = connectionStore.save(input);
    // The store puts a new connection last.
    const saved = connections.find((connection) => connection.id === existing?.id) ?? connections.at(-1)!;
    // This runs even when there are no decisions, because the consents given for the former
    // endpoints must still be revoked.
    await services.replaceApiConnectionConsents(saved, endpointDecisions);
  }

  // The store's record goes last. If the vault or the consents fail, the connection is still
  // listed and the removal can be asked for again.
  async function removeConnection(id: unknown): Promise<void> {
    const connection = connectionOf(id, '要删除的 API 连接不存在');
    await vault.removeConnection(connection.id, connection.protocolKind);
    await services.replaceApiConnectionConsents(connection, []);
    connectionStore.remove(connection.id);
  }

  // The config is a shallow copy, so setting one of its top-level fields leaves the shared
  // defaults alone. The catalogue must have an entry for both ids, or reading `protocolKind`
  // throws.
  function builtInTemplates(): ServiceTemplates {
    const templateOf = (id: ProviderId) => ({
      protocolKind: connectionStore.protocolCatalog.find(({ provider }) => provider === id)!.protocolKind,
      config: { ...services.defaultProviderConfigs[id] },
    });
    return { revision: 0, providers: { qwen: templateOf('qwen'), volcengine: templateOf('volcengine') } };
  }

  return {
    getApiConnections: () => services.apiConnectionSnapshot(),
    getCredentialStatuses: () => vault.statuses(),
    saveApiConnection: (request) => changeConnections(() => saveConnection(request)),
    selectApiConnections: (request) => changeConnections(() => connectionStore.select(request)),
    removeApiConnection: (id) => changeConnections(() => removeConnection(id)),

    // The lookup comes before `changeConnections`, so an unknown id throws without cancelling a
    // preflight. The protocol is taken from the stored connection, not from the request.
    saveApiConnectionCredentials(request) {
      const { connectionId, credentials } = fieldsOf(request);
      const { id, protocolKind } = connectionOf(connectionId);
      return changeConnections(() => vault.saveConnection(id, protocolKind, credentials));
    },

    // Only the vault entry goes. The connection and its consents stay, unlike in
    // `removeConnection`.
    removeApiConnectionCredentials(connectionId) {
      const { id, protocolKind } = connectionOf(connectionId);
      return changeConnections(() => vault.removeConnection(id, protocolKind));
    },

    async probeApiConnection(request) {
      const { connectionId, targetLanguage, outputMode } = fieldsOf(request);
      const { id, provider } = connectionOf(connectionId);
      publicChat.cancelPreflight();
      const result = await gateway.probe(provider, plainString(targetLanguage), plainString(outputMode), id);
      const status = { build: 'desktop-direct-connection', ...(await gateway.statuses()) } as const;
      // The result is spread first, so the id, provider and status set here win over fields of the
      // same name in it.
      return { ...result, connectionId: id, provider, status };
    },

    openApiRecharge(connectionId) {
      const address = services.validateRechargeUrl(connectionOf(connectionId).rechargeUrl);
      if (!address) throw new Error(MEMBERSHIP_NOTICES.noRechargeAddress);
      return openAfterConfirmation(services, '充值页面', address);
    },

    async openProviderConsole(provider) {
      if (!isOneOf(provider, PROVIDERS)) throw new Error('请选择豆包或千问。');
      await services.dialogs.openAddress(buildConfig.providerKeyPages[provider]);
      return { opened: true };
    },

    // When the service fails, the member gets the built-in templates, but only if the account is
    // still the same. After a change of account the error is passed on instead.
    async getClientServiceTemplates() {
      const account = markValue(client.accountScope);
      if (!client.accountScope()) throw new Error('请先登录会员账号。');
      return client.getServiceTemplates().catch((error: unknown) => {
        if (!account.isCurrent()) throw error;
        return builtInTemplates();
      });
    },

    async saveCredentials(provider, credentials) {
      // The consent is asserted before the vault is touched, and the recheck covers the time that
      // this takes. Other providers skip both.
      if (provider === 'vodivezi') await recheckAfter(() => client.compliance.assertConsent('vodivezi_channel'));
      const status = await changeCredentials(provider, () => vault.save(provider, credentials));
      // The log gets fields of the returned status, never the `credentials` argument.
      log('credentials.saved', { provider, authMode: status.authMode, presentFields: status.presentFields });
      return status;
    },

    async removeCredentials(provider) {
      const status = await changeCredentials(provider, () => vault.remove(provider));
      log('credentials.removed', { provider });
      return status;
    },
  } satisfies Partial<BridgeHandlers>;
}

// Keys go to a custom endpoint only after the member confirmed that exact address in the host's own dialog.
import type { Log } from '../../base/log.ts';
import type { Question } from '../../platform/platform.ts';
import { canonicalizeProviderEndpointConsent } from '../../providers/access/provider-endpoint-consent.ts';
import { providerOfProtocol } from '../../providers/catalog/provider-catalog.ts';
import type { RequestOf } from '../../shared/bridge/bridge-sides.ts';
import { ENDPOINT_KEYS, validateRealtimeWsUrl } from '../../shared/providers/provider-endpoints.ts';
import {
  ENDPOINT_PURPOSES,
  PROVIDERS,
  type ApiConnection,
  type EndpointConsentReply,
  type EndpointConsentRequest as Endpoint,
  type EndpointPurpose,
  type ProviderId,
} from '../../shared/providers/provider-types.ts';
import { sha256 } from '../../shared/sha256.ts';
import { plainString } from '../../shared/text.ts';
import { fieldsOf } from '../../shared/unchecked.ts';
import { asRecord, isOneOf, recordOf, type PlainRecord } from '../../shared/values.ts';
import { initializeProviderEndpointConsentStore } from './endpoint-consent-file.ts';

export interface EndpointConsentOptions {
  readonly filePath: string;
  /** The signed-in account; while it is empty no custom endpoint is allowed. */
  readonly getScope: () => string;
  /** Shows a native question over the main window and returns the index of the pressed button. */
  readonly ask: (question: Question) => Promise<number>;
  readonly log: Log;
}

export type EndpointConsents = ReturnType<typeof createEndpointConsents>;

export interface EndpointDecision extends Endpoint {
  readonly granted: boolean;
  readonly official: boolean;
}

/** The settings' own endpoints belong to no saved connection. */
const SETTINGS_CONNECTION = 'legacy';

const PROVIDER_ENDPOINT_SPECS = PROVIDERS.flatMap((provider) =>
  ENDPOINT_PURPOSES.map((purpose) => ({ provider, purpose, ...ENDPOINT_KEYS[purpose] })),
);

/** The gateway adds the model to a Qwen address. */
const endpointAllowedQueryKeys = (provider: ProviderId) => (provider === 'qwen' ? ['model'] : []);

/** Checks only the format of the address. The consents decide whether it is allowed. */
const checkForm = (provider: ProviderId, address: unknown) =>
  validateRealtimeWsUrl(address, { provider, advancedConfirmed: true });

const CANCEL = 0;
const CONFIRM = 1;

const questionAbout = (displayEndpoint: string): Question => ({
  kind: 'warning',
  title: '确认高级自定义接口',
  message: '此地址不属于厂商官方域名',
  detail: `接口：${displayEndpoint}\n\n继续后，主程序会把本连接的真实鉴权凭据和直播数据发送到该地址。只有在你确认该网关运营方可信时才授权。`,
  buttons: ['取消', '我确认授权此接口'],
  defaultButton: CANCEL,
  cancelButton: CANCEL,
});

/** Reads the consent file at once. */
export function createEndpointConsents({ filePath, getScope, ask, log }: EndpointConsentOptions) {
  const store = initializeProviderEndpointConsentStore(filePath, log);

  function endpointConsentContextFingerprint(connectionId = ''): string {
    const account = getScope();
    return account && sha256(`${account}:${connectionId.slice(0, 80) || SETTINGS_CONNECTION}`);
  }

  const inContext = ({ provider, purpose, url }: Endpoint, connectionId?: string) => ({
    provider,
    purpose,
    url,
    contextFingerprint: endpointConsentContextFingerprint(connectionId),
    allowedQueryKeys: endpointAllowedQueryKeys(provider),
  });

  const revoke = (provider: ProviderId, purpose: EndpointPurpose, connectionId?: string) =>
    store.forChange().revoke(provider, purpose, endpointConsentContextFingerprint(connectionId));

  /** The gateway calls this before each connection to a provider. */
  function isEndpointConsentGranted(endpoint: Endpoint & { readonly connectionId?: string }): boolean {
    return store.forReading().isGranted(inContext(endpoint, endpoint.connectionId));
  }

  /**
   * A copy of a settings record whose confirmed and rejected flags come from the consents, whatever a page or a file
   * claimed. `strict` refuses a record with a rejected endpoint; `revokeUnused` ends the consents it no longer needs.
   */
  function applyTrustedProviderEndpointConsents(
    settings: unknown,
    { strict = false, revokeUnused = false } = {},
  ): PlainRecord {
    const given = asRecord(settings);
    const providerConfigs = recordOf(PROVIDERS, (provider) => ({
      ...asRecord(asRecord(given.providerConfigs)[provider]),
    }));
    for (const { provider, purpose, urlKey, confirmedKey, rejectedKey } of PROVIDER_ENDPOINT_SPECS) {
      const config = providerConfigs[provider];
      const verdict = checkForm(provider, config[urlKey]);
      const needsNoConsent = verdict.ok && !verdict.advancedConfirmed;
      const confirmed =
        verdict.ok && !needsNoConsent && isEndpointConsentGranted({ provider, purpose, url: verdict.value });
      const rejected = !needsNoConsent && !confirmed;
      if (strict && rejected)
        throw new Error(
          verdict.ok ? '高级自定义接口尚未在主程序安全确认框中授权，已拒绝保存和发送厂商凭据' : verdict.error,
        );
      if (revokeUnused && needsNoConsent && getScope()) revoke(provider, purpose);
      config[confirmedKey] = confirmed;
      config[rejectedKey] = rejected;
    }
    return { ...given, providerConfigs };
  }

  async function confirmAdvancedEndpoint(
    provider: ProviderId,
    purpose: EndpointPurpose,
    address: unknown,
  ): Promise<EndpointDecision> {
    const verdict = checkForm(provider, address);
    if (!verdict.ok) throw new Error(verdict.error);
    if (!verdict.value) throw new Error('高级接口地址不能为空');
    const endpoint = { provider, purpose, url: verdict.value };
    if (verdict.official) return { ...endpoint, granted: true, official: true };
    const { displayEndpoint } = canonicalizeProviderEndpointConsent(inContext(endpoint, 'preview'));
    return { ...endpoint, granted: (await ask(questionAbout(displayEndpoint))) === CONFIRM, official: false };
  }

  /** A page's request for one of the settings' own endpoints; the page then saves the settings with it. */
  async function requestAdvancedEndpointConsent(
    request: RequestOf<'requestAdvancedEndpointConsent'>,
  ): Promise<EndpointConsentReply> {
    const { provider, purpose, url } = fieldsOf(request);
    if (!isOneOf(provider, PROVIDERS) || !isOneOf(purpose, ENDPOINT_PURPOSES))
      throw new Error('高级接口授权请求不完整');
    const decision = await confirmAdvancedEndpoint(provider, purpose, url);
    const { granted, official } = decision;
    if (official) revoke(provider, purpose);
    if (official || !granted) return { granted, official, endpointFingerprint: '' };

    const endpointFingerprint = store.forChange().grant(inContext(decision)).fingerprint;
    log('security.advanced_endpoint_consent_granted', {
      provider,
      purpose,
      endpointFingerprint,
      consentUi: 'main-process-native-dialog',
      rawEndpointPersisted: false,
    });
    return { granted, official, endpointFingerprint };
  }

  /** Asks about each custom endpoint of a connection. Nothing is granted yet: a new connection has no id so far. */
  async function prepareApiConnectionForSave(
    request: unknown,
  ): Promise<{ input: PlainRecord; endpointDecisions: EndpointDecision[] }> {
    const given = asRecord(request);
    const provider = providerOfProtocol(given.protocolKind);
    const config = { ...asRecord(given.config) };
    const endpointDecisions: EndpointDecision[] = [];
    for (const purpose of ENDPOINT_PURPOSES) {
      const { urlKey, confirmedKey } = ENDPOINT_KEYS[purpose];
      config[confirmedKey] = false;
      if (!plainString(config[urlKey])) continue;
      const decision = await confirmAdvancedEndpoint(provider, purpose, config[urlKey]);
      if (!decision.granted) throw new Error('已取消保存：自定义接口尚未授权');
      config[urlKey] = decision.url;
      config[confirmedKey] = !decision.official;
      endpointDecisions.push(decision);
    }
    return { input: { ...given, config }, endpointDecisions };
  }

  /** Replaces a connection's consents with those of these decisions. Pass none when the connection is removed. */
  function replaceApiConnectionConsents(
    { id }: Pick<ApiConnection, 'id'>,
    endpointDecisions: readonly EndpointDecision[],
  ): void {
    for (const { provider, purpose } of PROVIDER_ENDPOINT_SPECS) revoke(provider, purpose, id);
    for (const decision of endpointDecisions) if (!decision.official) store.forChange().grant(inContext(decision, id));
  }

  return Object.freeze({
    isEndpointConsentGranted,
    applyTrustedProviderEndpointConsents,
    requestAdvancedEndpointConsent,
    prepareApiConnectionForSave,
    replaceApiConnectionConsents,
  });
}

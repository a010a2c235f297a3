// The custom endpoints to which a member has allowed keys and speech to go. Only fingerprints are kept, no addresses.
import { isNewerVersion } from '../../base/durable-json.ts';
import { canonicalHostname } from '../../shared/providers/provider-endpoints.ts';
import {
  ENDPOINT_PURPOSES,
  PROVIDERS,
  type EndpointPurpose,
  type ProviderId,
} from '../../shared/providers/provider-types.ts';
import { isSha256, sha256 } from '../../shared/sha256.ts';
import { asRecord, isOneOf } from '../../shared/values.ts';

export const CONSENT_SCHEMA_VERSION = 2;

/** What a consent applies to. A later grant with the same values replaces the earlier one. */
interface ConsentPlace {
  readonly provider: ProviderId;
  readonly purpose: EndpointPurpose;
  /** Identifies the account and the connection. */
  readonly contextFingerprint: string;
}

export interface ConsentedEndpoint extends ConsentPlace {
  readonly url: string;
  /** The keys that the address may carry in its query; their values do not matter. */
  readonly allowedQueryKeys: readonly string[];
}

export interface ProviderEndpointConsent extends ConsentPlace {
  readonly fingerprint: string;
  readonly grantedAt: string;
}

export interface ProviderEndpointConsentSnapshot {
  readonly schemaVersion: typeof CONSENT_SCHEMA_VERSION;
  readonly consents: readonly ProviderEndpointConsent[];
}

export const NO_CONSENTS: ProviderEndpointConsentSnapshot = { schemaVersion: CONSENT_SCHEMA_VERSION, consents: [] };

function isValidConsent(entry: unknown): boolean {
  const { provider, purpose, contextFingerprint, fingerprint, grantedAt } = asRecord(entry);
  return (
    isOneOf(provider, PROVIDERS) &&
    isOneOf(purpose, ENDPOINT_PURPOSES) &&
    isSha256(contextFingerprint) &&
    isSha256(fingerprint) &&
    typeof grantedAt === 'string' &&
    !Number.isNaN(Date.parse(grantedAt))
  );
}

export function isValidProviderEndpointConsentSnapshot(content: unknown): content is ProviderEndpointConsentSnapshot {
  const { schemaVersion, consents } = asRecord(content);
  return schemaVersion === CONSENT_SCHEMA_VERSION && Array.isArray(consents) && consents.every(isValidConsent);
}

export const isNewerConsentSnapshot = (content: unknown) =>
  isNewerVersion(asRecord(content).schemaVersion, CONSENT_SCHEMA_VERSION);

function checkPlace({ provider, purpose, contextFingerprint }: ConsentPlace): void {
  if (!PROVIDERS.includes(provider)) throw new Error('供应商不受支持');
  if (!ENDPOINT_PURPOSES.includes(purpose)) throw new Error('接口用途不受支持');
  if (!isSha256(contextFingerprint)) throw new Error('高级接口授权范围无效');
}

function parseEndpoint(address: string, allowedQueryKeys: readonly string[]) {
  const url = URL.parse(address.trim());
  if (!url) throw new Error('高级接口地址格式不正确');
  if (url.protocol !== 'wss:') throw new Error('高级接口必须使用 WSS 加密连接');
  if (url.username || url.password) throw new Error('高级接口地址不能包含账号或密码');
  if (url.hash) throw new Error('高级接口地址不能包含片段');
  if (url.searchParams.keys().some((key) => !allowedQueryKeys.includes(key)))
    throw new Error('高级接口地址包含未获准的查询参数');
  const hostname = canonicalHostname(url.hostname);
  if (!hostname) throw new Error('高级接口地址缺少主机名');
  return { hostname, port: url.port || '443', pathname: url.pathname };
}

/** One identity for all the spellings of an endpoint. */
export function canonicalizeProviderEndpointConsent(endpoint: ConsentedEndpoint) {
  checkPlace(endpoint);
  const { provider, purpose, contextFingerprint } = endpoint;
  const allowedQueryKeys = [...new Set(endpoint.allowedQueryKeys)]
    .filter((key) => /^[a-z][\w.-]{0,63}$/i.test(key))
    .sort();
  const { hostname, port, pathname } = parseEndpoint(endpoint.url, allowedQueryKeys);
  // Stored fingerprints depend on these names and their order.
  const identity = {
    provider,
    purpose,
    context: contextFingerprint,
    scheme: 'wss',
    hostname,
    port,
    pathname,
    allowedQueryKeys,
  };
  return {
    provider,
    purpose,
    contextFingerprint,
    fingerprint: sha256(JSON.stringify(identity)),
    allowedQueryKeys,
    displayEndpoint: `${hostname}:${port}${pathname}`,
  };
}

const samePlace = (a: ConsentPlace, b: ConsentPlace) =>
  a.provider === b.provider && a.purpose === b.purpose && a.contextFingerprint === b.contextFingerprint;

export interface ConsentStoreOptions {
  readonly initial?: unknown;
  /** Runs before a change takes effect; when it throws, nothing changes. */
  readonly persist?: (next: ProviderEndpointConsentSnapshot) => void;
  readonly now?: () => number;
}

export function createProviderEndpointConsentStore({ initial, persist, now = Date.now }: ConsentStoreOptions = {}) {
  let { consents } = isValidProviderEndpointConsentSnapshot(initial) ? initial : NO_CONSENTS;

  function commit(next: readonly ProviderEndpointConsent[]): void {
    persist?.({ schemaVersion: CONSENT_SCHEMA_VERSION, consents: next });
    consents = next;
  }

  return Object.freeze({
    snapshot: (): ProviderEndpointConsentSnapshot => ({
      schemaVersion: CONSENT_SCHEMA_VERSION,
      consents: structuredClone(consents),
    }),

    grant(endpoint: ConsentedEndpoint): ProviderEndpointConsent {
      const { provider, purpose, contextFingerprint, fingerprint } = canonicalizeProviderEndpointConsent(endpoint);
      const consent = { provider, purpose, contextFingerprint, fingerprint, grantedAt: new Date(now()).toISOString() };
      commit([...consents.filter((other) => !samePlace(other, consent)), consent]);
      return { ...consent };
    },

    /** Whether there was a consent to revoke. */
    revoke(provider: ProviderId, purpose: EndpointPurpose, contextFingerprint: string): boolean {
      const place = { provider, purpose, contextFingerprint };
      checkPlace(place);
      const kept = consents.filter((consent) => !samePlace(consent, place));
      if (kept.length === consents.length) return false;
      commit(kept);
      return true;
    },

    isGranted(endpoint: ConsentedEndpoint): boolean {
      try {
        const { fingerprint } = canonicalizeProviderEndpointConsent(endpoint);
        return consents.some((consent) => samePlace(consent, endpoint) && consent.fingerprint === fingerprint);
      } catch {
        // An invalid endpoint cannot have a consent.
        return false;
      }
    },
  });
}

// Names a provider's address for the log: an official host in the clear, any other only by a hash.
import {
  canonicalHostname,
  isOfficialProviderEndpointHost,
  OFFICIAL_PROVIDER_ENDPOINTS,
} from '../../../src/shared/providers/provider-endpoints.ts';
import type { ProviderId } from '../../../src/shared/providers/provider-types.ts';
import { canonicalJsonSha256 } from '../../../src/shared/sorted-json.ts';

export interface EndpointIdentity {
  readonly endpointClass: 'official' | 'advanced-custom';
  readonly officialHost: string | null;
  readonly advancedIdentityHash: string | null;
}

export function endpointIdentity(provider: ProviderId, address: string): EndpointIdentity {
  const url = URL.parse(address);
  if (!url || url.search || url.hash) throw new Error('endpoint fingerprint refuses query or fragment');
  const hostname = canonicalHostname(url.hostname);
  if (isOfficialProviderEndpointHost(provider, hostname)) {
    // A workspace's host begins with the workspace id, which stays out of the log.
    const suffix = OFFICIAL_PROVIDER_ENDPOINTS[provider].suffixes.find((known) => hostname.endsWith(known));
    return { endpointClass: 'official', officialHost: suffix ? `*${suffix}` : hostname, advancedIdentityHash: null };
  }
  const advancedIdentityHash = canonicalJsonSha256({
    scheme: url.protocol.slice(0, -1),
    hostname,
    effectivePort: url.port || '443',
    pathname: url.pathname || '/',
    allowedQueryKeys: provider === 'qwen' ? ['model'] : [],
  });
  return { endpointClass: 'advanced-custom', officialHost: null, advancedIdentityHash };
}

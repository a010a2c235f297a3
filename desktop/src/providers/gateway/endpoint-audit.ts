// The last check before a key leaves the machine: the address is the provider's own, or the user consented to it.
import { ENDPOINT_KEYS, isOfficialProviderEndpointHost } from '../../shared/providers/provider-endpoints.ts';
import type { EndpointPurpose } from '../../shared/providers/provider-types.ts';
import { sha256 } from '../../shared/sha256.ts';
import { endpointUrl, type ProviderContext } from './context.ts';
import type { ProviderGatewayOptions } from './options.ts';

export function auditEndpoint(
  { isEndpointConsentGranted, logger }: ProviderGatewayOptions,
  { provider, connectionId, configs }: ProviderContext,
  purpose: EndpointPurpose,
): void {
  const url = endpointUrl(configs, provider, purpose);
  const { hostname } = new URL(url);
  if (isOfficialProviderEndpointHost(provider, hostname)) return;

  // The flag alone proves nothing: a page can set it. The consent was given in the host's own dialog.
  const flagged = configs[provider][ENDPOINT_KEYS[purpose].confirmedKey];
  const consented = flagged && isEndpointConsentGranted({ provider, purpose, url, connectionId });
  logger(consented ? 'direct.advanced_endpoint.accepted' : 'direct.advanced_endpoint.rejected', {
    provider,
    purpose,
    endpointClass: 'advanced-custom',
    official: false,
    advancedConfirmed: consented,
    endpointHostFingerprint: sha256(hostname),
    mainProcessConsentVerified: consented,
  });
  if (!consented) throw new Error('高级自定义接口没有与当前完整地址绑定的主程序授权，已拒绝发送厂商凭据');
}

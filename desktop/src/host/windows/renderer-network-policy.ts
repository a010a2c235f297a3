// The only two places that a page may reach: the provider gateway on this machine, and a secure proxy of the settings.
import { isLoopbackHostname } from '../../shared/loopback.ts';
import { validateProxyBaseUrl } from '../settings/proxy-address.ts';

export interface ReachableAddresses {
  /** Empty while the gateway has not started. */
  readonly directGatewayBaseUrl: string;
  readonly proxyBaseUrl: string;
}

const PLAIN_SCHEMES = ['http:', 'ws:'];
const SECURE_SCHEMES = ['https:', 'wss:'];

/** Host names are compared literally: "localhost" does not match a gateway at 127.0.0.1. */
const reaches = (target: URL, server: URL, schemes: readonly string[]) =>
  target.host === server.host && schemes.includes(target.protocol);

function reachesGateway(target: URL, baseUrl: string): boolean {
  const gateway = URL.parse(baseUrl);
  if (!gateway || !isLoopbackHostname(gateway.hostname)) return false;
  return reaches(target, gateway, gateway.protocol === 'https:' ? SECURE_SCHEMES : PLAIN_SCHEMES);
}

function reachesProxy(target: URL, baseUrl: string): boolean {
  const verdict = validateProxyBaseUrl(baseUrl);
  return verdict.ok && verdict.value !== '' && reaches(target, new URL(verdict.value), SECURE_SCHEMES);
}

export function rendererNetworkRequestAllowed(address: string, reachable: ReachableAddresses): boolean {
  const target = URL.parse(address);
  if (!target) return false;
  return reachesGateway(target, reachable.directGatewayBaseUrl) || reachesProxy(target, reachable.proxyBaseUrl);
}

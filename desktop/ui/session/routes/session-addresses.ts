// The addresses of the translation socket and the voice socket. They hold the gateway's token: never log one.
import type { Settings } from '../../../src/shared/host/settings.ts';
import type { ApiConnection, GatewayConnection } from '../../../src/shared/providers/provider-types.ts';

type AddressSettings = Pick<Settings, 'apiSource' | 'connectionMode' | 'proxyBaseUrl' | 'provider' | 'targetLanguage'>;
type PlannedConnection = Pick<ApiConnection, 'id' | 'provider'> | null;

export interface SocketTargets {
  readonly gateway: GatewayConnection;
  /** The running platform session, if there is one. */
  readonly hostedSession: { readonly urls: { readonly translation?: string; readonly tts?: string } } | null;
}

function ownKeyUrl(
  service: 'realtime' | 'tts',
  settings: AddressSettings,
  connection: PlannedConnection,
  gateway: GatewayConnection,
): URL {
  // Direct mode goes to the local gateway and may follow the planned connection's provider;
  // otherwise the proxy address and the provider in the settings are used.
  const direct = settings.connectionMode === 'direct';
  const provider = direct && connection ? connection.provider : settings.provider;
  // The path starts with a slash, so it replaces any path in the base address and keeps only its
  // host and port.
  const url = new URL(`/api/${service}/${provider}`, direct ? gateway.baseUrl : settings.proxyBaseUrl);
  // Secure schemes stay secure: https and wss become wss, and whatever else comes in becomes ws.
  url.protocol = ['https:', 'wss:'].includes(url.protocol) ? 'wss:' : 'ws:';
  url.searchParams.set('target', settings.targetLanguage);
  // Set in direct mode only, so the proxy address never carries the gateway's token.
  if (direct) url.searchParams.set('gateway_token', gateway.gatewayToken);
  if (direct && connection) url.searchParams.set('connection_id', connection.id);
  return url;
}

export function realtimeTranslationUrl(
  settings: AddressSettings,
  generation: number,
  connection: PlannedConnection,
  { gateway, hostedSession }: SocketTargets,
): string {
  // The platform's address is returned as it is, before the generation is checked, and the
  // generation is not added to it.
  if (settings.apiSource === 'platform') {
    if (!hostedSession?.urls.translation) throw new Error('平台翻译连接不可用，请等待本场结算后重新开始');
    return hostedSession.urls.translation;
  }
  // Zero, fractions and negative numbers are refused before an address is built, also outside
  // direct mode, where the number is not sent.
  if (!Number.isSafeInteger(generation) || generation <= 0)
    throw new Error('Provider connection generation must be a positive safe integer');
  const url = ownKeyUrl('realtime', settings, connection, gateway);
  if (settings.connectionMode === 'direct') url.searchParams.set('connection_generation', String(generation));
  return url.href;
}

export function ttsStreamUrl(
  settings: AddressSettings,
  connection: PlannedConnection,
  { gateway, hostedSession }: SocketTargets,
): string {
  // Unlike the translation address, this one carries no generation.
  if (settings.apiSource !== 'platform') return ownKeyUrl('tts', settings, connection, gateway).href;
  if (!hostedSession?.urls.tts) throw new Error('平台发声连接不可用，请等待本场结算后重新开始');
  return hostedSession.urls.tts;
}

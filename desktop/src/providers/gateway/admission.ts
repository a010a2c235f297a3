// Decides which page sockets the gateway accepts, and for what. The functions are pure, so each refusal is easy to
// test.
import { timingSafeEqual } from 'node:crypto';
import { isProviderIdentifier } from '../../shared/identifiers.ts';
import { PROVIDERS, type EndpointPurpose, type ProviderId } from '../../shared/providers/provider-types.ts';
import { servesTarget, statusOf, type ProviderContext } from './context.ts';
import { isConnectionGeneration } from './relays/volcengine-events.ts';

export const FORBIDDEN = 'HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n';
export const BAD_REQUEST = 'HTTP/1.1 400 Bad Request\r\nConnection: close\r\n\r\n';

export interface Route {
  readonly provider: ProviderId;
  readonly purpose: EndpointPurpose;
}

const routes = new Map<string, Route>(
  PROVIDERS.flatMap((provider) => [
    [`/api/realtime/${provider}`, { provider, purpose: 'translation' }],
    [`/api/tts/${provider}`, { provider, purpose: 'tts' }],
  ]),
);

export function isLoopback(address: string | undefined): boolean {
  return address === '127.0.0.1' || address === '::1' || address === '::ffff:127.0.0.1';
}

export function secureTokenEqual(expected: string, actual: string | null): boolean {
  const [left, right] = [Buffer.from(expected), Buffer.from(actual ?? '')];
  return left.length === right.length && timingSafeEqual(left, right);
}

/** Returns undefined for an unknown peer, a wrong token or an unknown path, without saying which. */
export function authorizedRoute(peer: string | undefined, url: URL, token: string): Route | undefined {
  const authorized = isLoopback(peer) && secureTokenEqual(token, url.searchParams.get('gateway_token'));
  return authorized ? routes.get(url.pathname) : undefined;
}

/** The refusal that follows from the query alone. Checked after no platform transport has taken the socket. */
export function queryRefusal({ provider, purpose }: Route, query: URLSearchParams): string | undefined {
  if (query.has('hosted_session') || query.has('direct_session')) return FORBIDDEN;
  const [voice, ...moreVoices] = query.getAll('preview_voice');
  if (voice === undefined) return undefined;
  const allowed =
    provider === 'volcengine' && purpose === 'tts' && moreVoices.length === 0 && isProviderIdentifier(voice);
  return allowed ? undefined : BAD_REQUEST;
}

export interface RelayOrder {
  readonly context: ProviderContext;
  readonly purpose: EndpointPurpose;
  readonly targetLanguage: string;
  readonly connectionGeneration: number;
  readonly previewVoice: string | null;
}

/** Returns undefined when the provider cannot serve what is asked. */
export function relayOrder(
  context: ProviderContext,
  purpose: EndpointPurpose,
  query: URLSearchParams,
): RelayOrder | undefined {
  const { provider, settings } = context;
  const targetLanguage = query.get('target') || settings.targetLanguage || 'en';
  const connectionGeneration = Number(query.get('connection_generation'));
  const { configured, splitTtsConfigured } = statusOf(context);
  if (!(purpose === 'tts' ? splitTtsConfigured : configured)) return undefined;
  if (!servesTarget(provider, purpose, targetLanguage)) return undefined;
  if (provider === 'volcengine' && purpose === 'translation' && !isConnectionGeneration(connectionGeneration))
    return undefined;
  return { context, purpose, targetLanguage, connectionGeneration, previewVoice: query.get('preview_voice') };
}

// What a Seed TTS connection may be given: its address, identifiers, credentials and speed.
import { randomUUID } from 'node:crypto';
import { RATE_MAX, RATE_MIN } from '../../shared/host/settings.ts';
import { isProviderIdentifier } from '../../shared/identifiers.ts';
import { DEFAULT_PROVIDER_CONFIGS } from '../../shared/providers/provider-configs.ts';
import type { Credentials } from '../../shared/providers/provider-types.ts';

export const {
  ttsWsUrl: DEFAULT_ENDPOINT,
  ttsResourceId: DEFAULT_RESOURCE_ID,
  ttsVoice: DEFAULT_VOICE,
} = DEFAULT_PROVIDER_CONFIGS.volcengine;

export const MAX_CLAUSE_LENGTH = 4000;

/**
 * A blank value counts as missing, since trimming leaves an empty string and `||` moves on to the
 * fallback. The fallback goes through the same check.
 */
export function boundedIdentifier(value: string | undefined, fallback: string): string {
  const identifier = value?.trim() || fallback;
  if (!isProviderIdentifier(identifier)) throw new Error('Seed TTS identifier contains unsupported characters');
  return identifier;
}

/**
 * Returns the parsed and normalized form, which may differ from the text given. A blank address
 * means the default one, and URL.parse gives null for a malformed address where the constructor
 * would throw.
 */
export function validateEndpoint(value?: string): string {
  const url = URL.parse(value?.trim() || DEFAULT_ENDPOINT);
  if (!url) throw new Error('Seed TTS WebSocket address is invalid');
  if (url.protocol !== 'wss:' || url.username || url.password)
    throw new Error('Seed TTS must use a credential-free WSS address');
  // WebSocket addresses may not carry a fragment, so it is removed before the address is used.
  url.hash = '';
  return url.href;
}

/**
 * Both bounds are allowed. NaN fails the comparisons and is refused without a separate test.
 */
export const isSpeedRatio = (value: unknown): value is number =>
  typeof value === 'number' && value >= RATE_MIN && value <= RATE_MAX;

/**
 * Nothing is clamped or rounded: a ratio out of range throws.
 */
export function normalizeSpeedRatio(value: number): number {
  if (!isSpeedRatio(value)) throw new Error('Seed TTS speed ratio must be between 0.5 and 2.0');
  return value;
}

/**
 * An API key is sent without other credentials. If the app id or the app key is missing, the other is used for both.
 */
function credentialHeaders(credentials: Credentials): Record<string, string> {
  const { apiKey, appId, appKey, accessKey } = credentials;
  if (apiKey?.trim()) return { 'X-Api-Key': apiKey.trim() };
  const app = appId?.trim() || appKey?.trim();
  if (!app || !accessKey?.trim()) throw new Error('Seed TTS requires App ID/App Key and Access Token credentials');
  return { 'X-Api-App-Id': app, 'X-Api-App-Key': appKey?.trim() || app, 'X-Api-Access-Key': accessKey.trim() };
}

/** The service wants another one for each connection. */
export const newConnectId = () => ({ 'X-Api-Connect-Id': randomUUID() });

/**
 * Without a request identifier each call makes a new one. Missing credentials default to an empty
 * object, so the caller gets the error that names what is required, not a failed property read.
 */
export function buildVolcengineTtsHeaders(
  credentials: Credentials = {},
  { resourceId, requestId }: { readonly resourceId?: string; readonly requestId?: string } = {},
): Record<string, string> {
  return {
    'X-Api-Resource-Id': boundedIdentifier(resourceId, DEFAULT_RESOURCE_ID),
    'X-Api-Request-Id': boundedIdentifier(requestId, randomUUID()),
    ...newConnectId(),
    ...credentialHeaders(credentials),
  };
}

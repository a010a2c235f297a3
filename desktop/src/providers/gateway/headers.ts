// The request headers that carry the keys to the providers, and the one response header that is read.
import { randomUUID } from 'node:crypto';
import { isProviderIdentifier } from '../../shared/identifiers.ts';
import type { Credentials, QwenConfig } from '../../shared/providers/provider-types.ts';

export function qwenHeaders({ apiKey }: Credentials, { workspaceId }: Partial<QwenConfig>): Record<string, string> {
  return { Authorization: `Bearer ${apiKey}`, ...(workspaceId && { 'X-DashScope-WorkSpace': workspaceId }) };
}

/** Speech translation gets all credentials, unlike Seed TTS. Without an API key, it wants the app id as the app key. */
export function volcengineHeaders(credentials: Credentials, resourceId: string): Record<string, string> {
  const { apiKey, appId, accessKey } = credentials;
  const appKey = credentials.appKey || (apiKey ? undefined : appId);
  return {
    'X-Api-Resource-Id': resourceId,
    'X-Api-Connect-Id': randomUUID(),
    ...(apiKey && { 'X-Api-Key': apiKey }),
    ...(appId && { 'X-Api-App-Id': appId }),
    ...(appKey && { 'X-Api-App-Key': appKey }),
    ...(accessKey && { 'X-Api-Access-Key': accessKey }),
  };
}

/** Empty unless the header has the format of an id: it goes into the log and to the page. */
export function normalizeProviderTraceId(header: string | readonly string[] | undefined): string {
  const traceId = (typeof header === 'string' ? header : header?.[0])?.trim() ?? '';
  return isProviderIdentifier(traceId) ? traceId : '';
}

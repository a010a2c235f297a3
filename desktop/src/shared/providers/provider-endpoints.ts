// Which realtime addresses are a provider's own, and whether any other may be used.
import { plainString } from '../text.ts';
import { deepFreeze, isOneOf } from '../values.ts';
import { PROVIDER_HOSTS } from './provider-hosts.ts';
import { PROVIDERS, type ProviderId } from './provider-types.ts';

interface OfficialHosts {
  readonly exact: readonly string[];
  readonly suffixes: readonly string[];
}

export const OFFICIAL_PROVIDER_ENDPOINTS: Readonly<Record<ProviderId, OfficialHosts>> = deepFreeze({
  qwen: {
    exact: [PROVIDER_HOSTS.dashscopeMainland, PROVIDER_HOSTS.dashscopeInternational],
    suffixes: [PROVIDER_HOSTS.dashscopeWorkspaceSuffix],
  },
  volcengine: { exact: [PROVIDER_HOSTS.volcengineSpeech], suffixes: [] },
});

/** Where a provider's configuration keeps the address of each purpose, and the two flags that go with it. */
export const ENDPOINT_KEYS = deepFreeze({
  translation: {
    urlKey: 'realtimeWsUrl',
    confirmedKey: 'advancedRealtimeWsConfirmed',
    rejectedKey: 'realtimeWsRejected',
  },
  tts: { urlKey: 'ttsWsUrl', confirmedKey: 'advancedTtsWsConfirmed', rejectedKey: 'ttsWsRejected' },
});

export const MAX_ADDRESS_LENGTH = 2048;

export function canonicalHostname(hostname: string): string {
  return hostname.toLowerCase().replace(/\.$/, '');
}

/** Without a known provider, the hosts of both count. */
export function isOfficialProviderEndpointHost(provider: unknown, hostname: string): boolean {
  // Check the whole name: truncating it first could make a foreign name end in an official suffix.
  const host = canonicalHostname(hostname.trim());
  return (isOneOf(provider, PROVIDERS) ? [provider] : PROVIDERS).some((id) => {
    const { exact, suffixes } = OFFICIAL_PROVIDER_ENDPOINTS[id];
    return exact.includes(host) || suffixes.some((suffix) => host.endsWith(suffix) && host !== suffix);
  });
}

/** An accepted empty `value` stands for the official default, and has no flags. */
export type AddressVerdict =
  | { readonly ok: true; readonly value: string; readonly official?: boolean; readonly advancedConfirmed?: boolean }
  | { readonly ok: false; readonly error: string; readonly requiresAdvancedConfirmation?: true };

export function validateRealtimeWsUrl(
  address: unknown,
  {
    provider,
    advancedConfirmed = false,
  }: { readonly provider?: ProviderId; readonly advancedConfirmed?: boolean } = {},
): AddressVerdict {
  const text = plainString(address, MAX_ADDRESS_LENGTH);
  if (!text) return { ok: true, value: '' };
  const url = URL.parse(text);
  if (!url) return { ok: false, error: '实时接口地址格式不正确' };
  if (url.username || url.password) return { ok: false, error: '实时接口地址不能包含账号或密码' };
  if (url.search || url.hash) return { ok: false, error: '实时接口地址不能包含查询参数或片段；模型请使用单独配置字段' };
  if (url.protocol !== 'wss:') return { ok: false, error: '厂商实时接口必须使用 WSS 加密连接' };

  const official = isOfficialProviderEndpointHost(provider, url.hostname);
  if (official || advancedConfirmed) return { ok: true, value: url.href, official, advancedConfirmed: !official };
  return {
    ok: false,
    error: '自定义实时接口不在厂商官方域名白名单内；必须在高级设置中明确确认后才能使用',
    requiresAdvancedConfirmation: true,
  };
}

// The providers' non-secret connection settings: their defaults, their normal form, and the addresses they lead to.
import { isProviderIdentifier, isWorkspaceId } from '../identifiers.ts';
import { plainString } from '../text.ts';
import { asRecord, deepFreeze, type PlainRecord } from '../values.ts';
import { ENDPOINT_KEYS, validateRealtimeWsUrl } from './provider-endpoints.ts';
import { PROVIDER_HOSTS } from './provider-hosts.ts';
import type { EndpointPurpose, ProviderConfigs, ProviderId, QwenConfig, VolcengineConfig } from './provider-types.ts';
import { QWEN38_MODEL } from './realtime-events.ts';

/**
 * The translation address and the separate TTS address of Qwen share this path; they differ in
 * host and in the model that is put into the query.
 */
export const QWEN_REALTIME_PATH = '/api-ws/v1/realtime';

/**
 * The `name` becomes a label of the workspace host, while `ttsHost` is the region's shared host,
 * which needs no workspace. The pattern in `workspaceIdOf` spells out the same two names, so a new
 * region has to be added there as well.
 */
const QWEN_REGIONS = {
  beijing: { name: 'cn-beijing', ttsHost: PROVIDER_HOSTS.dashscopeMainland },
  singapore: { name: 'ap-southeast-1', ttsHost: PROVIDER_HOSTS.dashscopeInternational },
};

/**
 * Qwen's two addresses are empty here because they depend on region and workspace, and are worked
 * out when a connection address is built. Volcengine's are fixed, so they stand here in full.
 */
export const DEFAULT_PROVIDER_CONFIGS: ProviderConfigs = deepFreeze({
  qwen: {
    region: 'beijing',
    workspaceId: '',
    realtimeModel: QWEN38_MODEL,
    realtimeWsUrl: '',
    advancedRealtimeWsConfirmed: false,
    ttsModel: 'qwen3-tts-flash-realtime',
    ttsWsUrl: '',
    advancedTtsWsConfirmed: false,
    voice: 'Cherry',
  },
  volcengine: {
    realtimeWsUrl: `wss://${PROVIDER_HOSTS.volcengineSpeech}/api/v4/ast/v2/translate`,
    advancedRealtimeWsConfirmed: false,
    resourceId: 'volc.service_type.10053',
    ttsWsUrl: `wss://${PROVIDER_HOSTS.volcengineSpeech}/api/v3/tts/bidirection`,
    advancedTtsWsConfirmed: false,
    ttsResourceId: 'seed-tts-2.0',
    ttsVoice: 'en_female_dacey_uranus_bigtts',
  },
});

/**
 * The fallback is taken as it is, without passing the identifier check itself.
 */
function safeIdentifier(value: unknown, fallback: string): string {
  const text = plainString(value, 160);
  return isProviderIdentifier(text) ? text : fallback;
}

/** The provider shows the id at the head of an address, the "API Host", of which sellers copy more than the id. */
export function workspaceIdOf(value: unknown): string {
  const text = plainString(value, 128);
  const id = /^(?:\w+:\/\/)?([^/]*?)\.(?:cn-beijing|ap-southeast-1)\b/i.exec(text)?.[1] ?? text;
  return isWorkspaceId(id) ? id : '';
}

/**
 * A rejected address is emptied but keeps its rejected flag, so that keys are never sent to the default address
 * instead.
 */
function sanitizeEndpoint(block: PlainRecord, provider: ProviderId, purpose: EndpointPurpose) {
  // The keys differ by purpose only, so one routine serves both addresses of both providers.
  const { urlKey, confirmedKey, rejectedKey } = ENDPOINT_KEYS[purpose];
  const verdict = validateRealtimeWsUrl(block[urlKey], { provider, advancedConfirmed: block[confirmedKey] === true });
  // A usable address clears an earlier rejected flag. The confirmation is kept only for a host
  // that is not official; a stored `true` beside an official address becomes `false`.
  if (verdict.ok && verdict.value) return { url: verdict.value, confirmed: !verdict.official, rejected: false };
  // An empty address is accepted too, so only the stored flag tells an emptied address from one
  // that was never set. Without it, a second pass over a sanitized block would turn the rejected
  // address into the default.
  const rejected = !verdict.ok || block[rejectedKey] === true;
  return { url: rejected ? '' : DEFAULT_PROVIDER_CONFIGS[provider][urlKey], confirmed: false, rejected };
}

function sanitizeQwen(input: unknown): QwenConfig {
  const block = asRecord(input);
  const defaults = DEFAULT_PROVIDER_CONFIGS.qwen;
  const translation = sanitizeEndpoint(block, 'qwen', 'translation');
  const tts = sanitizeEndpoint(block, 'qwen', 'tts');
  // Any region other than "singapore" counts as Beijing. The voice need not be an identifier: any
  // text that `plainString` leaves non-empty is kept.
  return {
    region: block.region === 'singapore' ? 'singapore' : 'beijing',
    workspaceId: workspaceIdOf(block.workspaceId),
    realtimeModel: safeIdentifier(block.realtimeModel, defaults.realtimeModel),
    realtimeWsUrl: translation.url,
    advancedRealtimeWsConfirmed: translation.confirmed,
    realtimeWsRejected: translation.rejected,
    ttsModel: safeIdentifier(block.ttsModel, defaults.ttsModel),
    ttsWsUrl: tts.url,
    advancedTtsWsConfirmed: tts.confirmed,
    ttsWsRejected: tts.rejected,
    voice: plainString(block.voice, 120) || defaults.voice,
  };
}

function sanitizeVolcengine(input: unknown): VolcengineConfig {
  const block = asRecord(input);
  const defaults = DEFAULT_PROVIDER_CONFIGS.volcengine;
  const translation = sanitizeEndpoint(block, 'volcengine', 'translation');
  const tts = sanitizeEndpoint(block, 'volcengine', 'tts');
  return {
    realtimeWsUrl: translation.url,
    advancedRealtimeWsConfirmed: translation.confirmed,
    realtimeWsRejected: translation.rejected,
    resourceId: safeIdentifier(block.resourceId, defaults.resourceId),
    ttsWsUrl: tts.url,
    advancedTtsWsConfirmed: tts.confirmed,
    ttsWsRejected: tts.rejected,
    ttsResourceId: safeIdentifier(block.ttsResourceId, defaults.ttsResourceId),
    ttsVoice: safeIdentifier(block.ttsVoice, defaults.ttsVoice),
  };
}

/** Never fails: a bad field becomes its default, and unknown fields are dropped. */
export function sanitizeProviderConfigs(input: unknown): ProviderConfigs {
  const { qwen, volcengine } = asRecord(input);
  return { qwen: sanitizeQwen(qwen), volcengine: sanitizeVolcengine(volcengine) };
}

/**
 * Changes the given URL in place. Accepted addresses carry no query, so the model ends up as the
 * only parameter, escaped where needed.
 */
function withModel(url: URL, model: string): string {
  url.searchParams.set('model', model);
  return url.href;
}

type QwenPlace = Pick<QwenConfig, 'workspaceId' | 'region'>;

/**
 * The suffix brings its own leading dot. Workspace "ws-1" in Beijing gives "ws-1.cn-beijing" plus
 * the suffix; an empty workspace gives "cn-beijing" plus the suffix, without a stray dot in front.
 */
function qwenWorkspaceHost({ workspaceId, region }: QwenPlace): string {
  // A platform session names no workspace, and the address must still be that of an official host.
  return [workspaceId, QWEN_REGIONS[region].name].filter(Boolean).join('.') + PROVIDER_HOSTS.dashscopeWorkspaceSuffix;
}

/** Where the text models of this workspace, or of its region, are served. */
export function qwenTextHost(place: QwenPlace): string {
  return place.workspaceId ? qwenWorkspaceHost(place) : QWEN_REGIONS[place.region].ttsHost;
}

/**
 * Also gives an address when the workspace is empty; `buildQwenRealtimeUrl` therefore checks for
 * the id before it calls this.
 */
export function defaultQwenRealtimeAddress(place: QwenPlace): string {
  return `wss://${qwenWorkspaceHost(place)}${QWEN_REALTIME_PATH}`;
}

/**
 * Depends on the region alone: the separate TTS goes to the shared host even when a workspace is
 * set.
 */
export function defaultQwenTtsAddress({ region }: Pick<QwenConfig, 'region'>): string {
  return `wss://${QWEN_REGIONS[region].ttsHost}${QWEN_REALTIME_PATH}`;
}

/**
 * Sanitizes the block first, so a raw one will do. A custom address wins over the one derived from
 * workspace and region.
 */
export function buildQwenRealtimeUrl(block: unknown): string {
  const { realtimeWsRejected, realtimeWsUrl, workspaceId, region, realtimeModel } = sanitizeQwen(block);
  // Has to come before the fallback below: a rejected address is empty by now and would otherwise
  // be replaced by the workspace's own host.
  if (realtimeWsRejected) throw new Error('千问自定义实时接口尚未完成高级地址确认');
  // With neither address nor workspace this parses an empty string, for which `URL.parse` returns
  // null instead of throwing, and the next line reports what to fill in.
  const url = URL.parse(realtimeWsUrl || (workspaceId && defaultQwenRealtimeAddress({ workspaceId, region })));
  if (!url) throw new Error('千问本机直连需要填写业务空间 ID，或填写完整自定义 WSS 地址');
  return withModel(url, realtimeModel);
}

export function buildQwenTtsUrl(block: unknown): string {
  const { ttsWsRejected, ttsWsUrl, region, ttsModel } = sanitizeQwen(block);
  if (ttsWsRejected) throw new Error('千问自定义 TTS 接口尚未完成高级地址确认');
  // Unlike the realtime address, this one always has a default, so no workspace is required.
  return withModel(new URL(ttsWsUrl || defaultQwenTtsAddress({ region })), ttsModel);
}

export function buildVolcengineRealtimeUrl(block: unknown): string {
  const { realtimeWsRejected, realtimeWsUrl } = sanitizeVolcengine(block);
  if (realtimeWsRejected) throw new Error('火山引擎自定义实时接口尚未完成高级地址确认');
  // Never empty at this point: sanitizing has put in the default unless the address was rejected.
  // No model is added, as Volcengine's settings name a resource id instead.
  return realtimeWsUrl;
}

export function buildVolcengineTtsUrl(block: unknown): string {
  const { ttsWsRejected, ttsWsUrl } = sanitizeVolcengine(block);
  if (ttsWsRejected) throw new Error('火山引擎自定义 Seed TTS 2.0 接口尚未完成高级地址确认');
  return ttsWsUrl;
}

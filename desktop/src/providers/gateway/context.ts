// The settings and credentials that one socket, status or probe works with, and whether they are enough to dial.
import {
  buildQwenRealtimeUrl,
  buildQwenTtsUrl,
  buildVolcengineRealtimeUrl,
  buildVolcengineTtsUrl,
  sanitizeProviderConfigs,
} from '../../shared/providers/provider-configs.ts';
import type {
  Credentials,
  DirectStatus,
  EndpointPurpose,
  ProviderConfigs,
  ProviderId,
} from '../../shared/providers/provider-types.ts';
import { configuredCredentials } from '../access/credentials.ts';
import {
  isSupportedTarget,
  PROVIDER_CATALOG,
  supportsQwenIndependentTts,
  supportsVolcengineIndependentTts,
} from '../catalog/provider-catalog.ts';
import { buildVolcengineTtsHeaders } from '../volcengine/volcengine-tts-options.ts';
import type { GatewaySettings, ProviderGatewayOptions } from './options.ts';
import { safeError } from './safe-error.ts';

/**
 * When resolveProviderContext builds it, configs and settings.providerConfigs are the same
 * sanitized object, so the status and the dialled address rest on the same values.
 */
export interface ProviderContext {
  readonly provider: ProviderId;
  /** Empty for the provider's own settings. */
  readonly connectionId: string;
  readonly settings: GatewaySettings;
  readonly credentials: Credentials;
  readonly configs: ProviderConfigs;
}

/** A saved connection never falls back on the provider's own credentials. */
export async function resolveProviderContext(
  options: ProviderGatewayOptions,
  provider: ProviderId,
  connectionId = '',
): Promise<ProviderContext> {
  const connection = connectionId ? options.getApiConnection?.(connectionId) : undefined;
  // A connection that was not found has an undefined provider and so fails the same comparison as
  // one that belongs to the other provider.
  if (connectionId && connection?.provider !== provider) throw new Error('所选 API 连接不存在或协议不匹配');
  const settings = options.getSettings();
  // The connection's block is spread last and replaces the provider's whole block, not single
  // fields; the other provider keeps its saved settings.
  const configs = sanitizeProviderConfigs({
    ...settings.providerConfigs,
    ...(connection && { [provider]: connection.config }),
  });
  // If the connection's getter is absent or finds nothing, the credentials end up as an empty
  // object, which leaves the status unconfigured.
  const credentials = await (connection
    ? options.getConnectionCredentials?.(connectionId, connection.protocolKind)
    : options.getCredentials(provider));
  return {
    provider,
    connectionId,
    settings: { ...settings, providerConfigs: configs },
    credentials: credentials ?? {},
    configs,
  };
}

const urlBuilders = {
  qwen: { translation: buildQwenRealtimeUrl, tts: buildQwenTtsUrl },
  volcengine: { translation: buildVolcengineRealtimeUrl, tts: buildVolcengineTtsUrl },
};

/**
 * Throws when the settings do not yield an address, for example for an unconfirmed custom one.
 * directStatus turns that error into text.
 */
export function endpointUrl(configs: ProviderConfigs, provider: ProviderId, purpose: EndpointPurpose): string {
  return urlBuilders[provider][purpose](configs[provider]);
}

/**
 * The two purposes can differ for one language: Qwen translates into 'yue', but its separate voice
 * does not speak it.
 */
export function servesTarget(provider: ProviderId, purpose: EndpointPurpose, target: string): boolean {
  if (purpose === 'translation') return isSupportedTarget(provider, target);
  return provider === 'qwen' ? supportsQwenIndependentTts(target) : supportsVolcengineIndependentTts(target);
}

/** Returns the error message of `build`, or the empty string if it succeeds. */
function errorMessageOf(build: () => unknown): string {
  try {
    build();
    return '';
  } catch (error) {
    return safeError(error, '接口参数不完整');
  }
}

/**
 * Finds out what is missing by trying to build the addresses, without any connection. Qwen with a
 * key but no workspace or custom address has credentialReady true and connectionReady false, and
 * the detail is the builder's message. The separate voice counts as configured only if translation
 * is too.
 */
export function directStatus(
  provider: ProviderId,
  settings: Pick<GatewaySettings, 'providerConfigs'>,
  credentials: Credentials = {},
): DirectStatus {
  const configs = sanitizeProviderConfigs(settings.providerConfigs);
  const obstacle = errorMessageOf(() => endpointUrl(configs, provider, 'translation'));
  const voiceObstacle = errorMessageOf(() => {
    endpointUrl(configs, provider, 'tts');
    // The headers are thrown away; they are built only so that an error in the credentials or
    // resource id becomes the obstacle.
    if (provider === 'volcengine')
      buildVolcengineTtsHeaders(credentials, { resourceId: configs.volcengine.ttsResourceId });
  });
  const credentialReady = configuredCredentials(provider, credentials);
  // An empty obstacle means that the address could be built.
  const configured = credentialReady && !obstacle;
  return {
    configured,
    label: configured ? '本机密钥已配置' : '本机配置未完成',
    detail: credentialReady ? obstacle || '接口参数与密钥已就绪，可执行真实鉴权检查' : '等待加密保存接口密钥',
    audioSampleRate: PROVIDER_CATALOG[provider].outputSampleRate,
    splitTtsConfigured: configured && !voiceObstacle,
    splitTtsVoice: provider === 'qwen' ? configs.qwen.voice : configs.volcengine.ttsVoice,
    connectionReady: !obstacle,
    credentialReady,
  };
}

export const statusOf = ({ provider, settings, credentials }: ProviderContext) =>
  directStatus(provider, settings, credentials);

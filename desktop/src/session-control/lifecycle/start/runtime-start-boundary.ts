// Whether a session of the requested kind can work at all: memory, proxy, provider keys and target language. It only
// reads.
import { codedError } from '../../../shared/errors.ts';
import {
  OUTPUT_MODES,
  type ConnectionMode,
  type OutputMode,
  type ProxyValidation,
} from '../../../shared/host/settings.ts';
import { PROVIDERS, type EndpointPurpose, type ProviderId } from '../../../shared/providers/provider-types.ts';
import { isOneOf } from '../../../shared/values.ts';
import type { MemoryRecovery } from '../../ports.ts';
import type { StartRequest } from './start-request.ts';

/**
 * Settles the output mode, connection mode and proxy of a requested start, or throws at the first
 * obstacle. The facts come from a host object, so the own-key and platform roads run the same
 * checks with different answers. Memory recovery is checked first, then the proxy address, then
 * the proxy policy, and the providers last, because only they may need a wait.
 */
const SUBTITLES_ONLY = '该目标语言只支持真实字幕输出，不能启动译音';

export interface ProviderReadiness {
  readonly configured: boolean;
  /**
   * Only an explicit false blocks a separate voice; undefined passes.
   */
  readonly splitTtsConfigured?: boolean;
  readonly detail?: string;
}

export interface ProxyUse {
  readonly connectionMode: ConnectionMode;
  readonly proxyValue: string;
  readonly outputMode: OutputMode;
}

export interface StartBoundaryDependencies {
  readonly defaultOutputMode: OutputMode;
  readonly memoryRecovery?: MemoryRecovery;
  validateProxyBaseUrl(address: unknown): ProxyValidation;
  enforceEnterpriseProxySpeechBoundary(use: ProxyUse): void;
  providerStatus(provider: ProviderId, purpose: EndpointPurpose): Promise<ProviderReadiness>;
  supportsAudioOutput(provider: ProviderId, language: unknown): boolean;
  supportsQwenIndependentTts(language: unknown): boolean;
  /** Only for a platform start: the confirmed quote asks for the model's own speech. */
  readonly nativeQwenAudio?: boolean;
}

export interface StartBoundary {
  readonly requestedOutputMode: OutputMode;
  readonly proxy: Extract<ProxyValidation, { ok: true }>;
  readonly connectionMode: ConnectionMode;
}

/** Through a proxy, only sessions without translation may start. */
export function enforceEnterpriseProxySpeechBoundary({ connectionMode, proxyValue, outputMode }: ProxyUse): void {
  if (outputMode === 'original' || connectionMode !== 'proxy') return;
  // Both remaining cases refuse: an empty address and a filled one differ only in the error code
  // and message.
  if (!proxyValue) throw codedError('ENTERPRISE_PROXY_REQUIRED', '外部代理模式必须先填写安全代理地址');
  throw codedError(
    'ENTERPRISE_PROXY_SPEECH_UNSUPPORTED',
    '当前版本尚未为企业代理实现豆包到千问的逐厂商顺序探测，已阻止语音会话启动',
  );
}

async function requireSeparateVoice(provider: ProviderId, language: unknown, host: StartBoundaryDependencies) {
  // Asked with the purpose 'tts', so the connection selected for speech is judged here, apart from
  // the translation check that has already passed.
  const status = await host.providerStatus(provider, 'tts');
  if (!status.configured) throw new Error(status.detail || '当前发声接口配置不完整');
  if (status.splitTtsConfigured === false) throw new Error('当前独立发声接口配置不完整，请在设置中检查发声连接');
  if (!host.supportsAudioOutput(provider, language)) throw new Error(SUBTITLES_ONLY);
  if (provider === 'qwen' && !host.supportsQwenIndependentTts(language))
    throw new Error('千问备用当前没有该目标语言的独立同句发声链路，不能启动译音');
}

async function requireProviders(request: StartRequest, outputMode: OutputMode, host: StartBoundaryDependencies) {
  const { voiceProvider, targetLanguage } = request;
  // Anything but 'volcengine' is checked as qwen, including a missing provider.
  const provider = request.provider === 'volcengine' ? 'volcengine' : 'qwen';
  const status = await host.providerStatus(provider, 'translation');
  if (!status.configured) throw new Error(status.detail);
  if (outputMode !== 'voice') return;

  // Own-key qwen speaks by itself, platform qwen only when nativeQwenAudio is true, and volcengine
  // never does. Where a separate voice is needed and the request names no known voice provider,
  // the translation provider is checked for speech too.
  const speaksItself = provider === 'qwen' && (request.apiSource !== 'platform' || host.nativeQwenAudio === true);
  if (!speaksItself)
    await requireSeparateVoice(isOneOf(voiceProvider, PROVIDERS) ? voiceProvider : provider, targetLanguage, host);
  else if (!host.supportsAudioOutput(provider, targetLanguage)) throw new Error(SUBTITLES_ONLY);
}

export async function orchestrateRuntimeStartBoundary(
  request: StartRequest,
  host: StartBoundaryDependencies,
): Promise<StartBoundary> {
  const { memoryRecovery } = host;
  // The page's value is not relied on: an unknown or missing mode becomes the default, and the
  // later checks use this settled mode instead of the request's.
  const outputMode = isOneOf(request.outputMode, OUTPUT_MODES) ? request.outputMode : host.defaultOutputMode;
  // Only voice output waits for the acknowledgement; subtitles and original sound may start
  // without it.
  if (outputMode === 'voice' && memoryRecovery?.requiresAcknowledgement && !memoryRecovery.acknowledged)
    throw new Error('记忆库刚刚因损坏而重建。请先确认后再启动译音');

  // Checked in direct mode as well, so a malformed address stops a start that would not use it. A
  // missing address is validated as an empty string.
  const proxy = host.validateProxyBaseUrl(request.proxyBaseUrl ?? '');
  if (!proxy.ok) throw codedError('PROXY_URL_INVALID', proxy.error);
  const connectionMode = request.connectionMode === 'proxy' ? 'proxy' : 'direct';
  // Original output skips both the proxy policy and the provider checks, so it can start without a
  // configured provider.
  if (outputMode !== 'original') {
    host.enforceEnterpriseProxySpeechBoundary({ connectionMode, proxyValue: proxy.value, outputMode });
    if (connectionMode === 'direct') await requireProviders(request, outputMode, host);
  }
  return { requestedOutputMode: outputMode, proxy, connectionMode };
}

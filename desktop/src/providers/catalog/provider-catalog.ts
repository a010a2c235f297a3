// What the host knows of the two speech providers: their languages and voices, their hosts, their configurations.
import { DEFAULT_PROVIDER_CONFIGS } from '../../shared/providers/provider-configs.ts';
import {
  QWEN_LANGUAGES,
  QWEN_TTS_LANGUAGE_TYPES,
  VOLCENGINE_LANGUAGES,
  VOLCENGINE_TTS_VOICES,
} from '../../shared/providers/provider-languages.ts';
import {
  PROVIDERS,
  type CredentialField,
  type ProviderId,
  type ProviderLanguage,
  type PublicProvider,
  type PublicProviderCatalog,
} from '../../shared/providers/provider-types.ts';
import { plainString } from '../../shared/text.ts';
import { deepFreeze, isOneOf, recordOf } from '../../shared/values.ts';

/**
 * The extra field names the keys that the host asks for; publicProviderCatalog removes it before
 * the pages see the entry.
 */
interface Provider extends PublicProvider {
  readonly credentialFields: readonly CredentialField[];
}

/**
 * Shared by all lookups below, hence frozen. Each key must equal the id inside its entry. The
 * output sample rate is also what directStatus reports as the rate of the audio.
 */
export const PROVIDER_CATALOG: Readonly<Record<ProviderId, Provider>> = deepFreeze({
  qwen: {
    id: 'qwen',
    label: '千问',
    protocol: 'qwen-livetranslate-realtime',
    inputSampleRate: 16000,
    outputSampleRate: 24000,
    documentationBasis: 'qwen3.8-livetranslate-flash-realtime / 2026-09-25; legacy 3.5 remains supported',
    languages: QWEN_LANGUAGES,
    credentialFields: ['apiKey'],
  },
  volcengine: {
    id: 'volcengine',
    label: '火山引擎',
    protocol: 'seed-liveinterpret-2.0-ast-v4',
    inputSampleRate: 16000,
    outputSampleRate: 16000,
    documentationBasis:
      'Seed LiveInterpret 2.0 AST: 8 S2S / 20 S2T languages; Chinese source; Seed TTS 2.0 voices 2026-08-31',
    languages: VOLCENGINE_LANGUAGES,
    credentialFields: ['apiKey', 'appId', 'appKey', 'accessKey'],
  },
});

/**
 * Keyed by unknown so that an unchecked value can be looked up without a cast. Two providers with
 * the same protocol would collide, and the later one would win.
 */
export const PROTOCOL_TO_PROVIDER: ReadonlyMap<unknown, ProviderId> = new Map(
  PROVIDERS.map((id) => [PROVIDER_CATALOG[id].protocol, id]),
);

export function providerOfProtocol(protocolKind: unknown): ProviderId {
  const provider = PROTOCOL_TO_PROVIDER.get(protocolKind);
  if (!provider) throw new Error('当前软件不支持这套实时接口协议');
  return provider;
}

/**
 * The rest pattern drops the host's field, and the clone gives callers an unfrozen object of their
 * own on each call.
 */
export function publicProviderCatalog(): PublicProviderCatalog {
  return recordOf(PROVIDERS, (id) => {
    const { credentialFields: _hostOnly, ...provider } = PROVIDER_CATALOG[id];
    return structuredClone(provider);
  });
}

/**
 * An unknown provider yields an empty list, so the two predicates below answer false instead of
 * throwing.
 */
export function getProviderLanguages(provider: unknown): readonly ProviderLanguage[] {
  return isOneOf(provider, PROVIDERS) ? PROVIDER_CATALOG[provider].languages : [];
}

export function isSupportedTarget(provider: unknown, code: unknown): boolean {
  return getProviderLanguages(provider).some((language) => language.code === code);
}

/**
 * Stricter than isSupportedTarget: for Qwen, 'yue' passes there and fails here.
 */
export function supportsAudioOutput(provider: unknown, code: unknown): boolean {
  return getProviderLanguages(provider).some((language) => language.code === code && language.audioOutput);
}

/** Empty for a language that the separate Qwen voice does not speak. */
export function qwenTtsLanguageType(code: unknown): string {
  return QWEN_TTS_LANGUAGE_TYPES.get(plainString(code, 20)) ?? '';
}

export function supportsQwenIndependentTts(code: unknown): boolean {
  return qwenTtsLanguageType(code) !== '';
}

/**
 * English is tested apart from the table because its voice comes from the configuration. This
 * condition has to agree with volcengineTtsVoice, which would otherwise throw for a language
 * reported as supported.
 */
export function supportsVolcengineIndependentTts(code: unknown): boolean {
  return code === 'en' || VOLCENGINE_TTS_VOICES.has(plainString(code, 20));
}

/**
 * Without arguments this gives the default English voice. With ('ja', 'mine') it gives the table's
 * Japanese voice, since the configured one applies to English alone.
 */
export function volcengineTtsVoice(
  code = 'en',
  configuredVoice = DEFAULT_PROVIDER_CONFIGS.volcengine.ttsVoice,
): string {
  if (code === 'en') return configuredVoice;
  const voice = VOLCENGINE_TTS_VOICES.get(plainString(code, 20));
  if (!voice) throw new Error('豆包当前不支持该语言的译音，请选择仅字幕');
  return voice;
}

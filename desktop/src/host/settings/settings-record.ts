// The settings of a fresh installation, and how any value becomes a complete and valid settings record.
import { isSupportedTarget, supportsAudioOutput } from '../../providers/catalog/provider-catalog.ts';
import { QWEN38_DEFAULT_VOICE, QWEN38_VOICE_IDS } from '../../providers/catalog/qwen38-voices.ts';
import { DEFAULT_PUBLIC_CHAT_SETTINGS, sanitizePublicChatSettings } from '../../public-chat/public-chat-settings.ts';
import {
  BUSINESS_MARKETS,
  CONNECTION_MODES,
  OUTPUT_MODES,
  RATE_MAX,
  RATE_MIN,
  SCOPE_KEYS,
  SUBTITLE_DISPLAY_MODES,
  SUBTITLE_POSITIONS,
  type Settings,
} from '../../shared/host/settings.ts';
import { DEFAULT_PROVIDER_CONFIGS, sanitizeProviderConfigs } from '../../shared/providers/provider-configs.ts';
import { PROVIDERS } from '../../shared/providers/provider-types.ts';
import { isSha256Hex } from '../../shared/sha256.ts';
import { plainString } from '../../shared/text.ts';
import { asRecord, deepFreeze, finiteBetween, isCount, isOneOf, recordOf } from '../../shared/values.ts';
import { validateProxyBaseUrl } from './proxy-address.ts';
import { QWEN_LATENCY_PROFILE as latency } from './qwen-latency-profile.ts';

/**
 * Frozen all the way down, so this one object can serve as the fallback for every caller without
 * one of them altering it. The latency values are read from the profile rather than repeated here,
 * which keeps a fresh record in step with it. The keys matter as well: the settings service
 * accepts a stored file only if it has at least one of them.
 */
export const DEFAULT_SETTINGS: Settings = deepFreeze({
  apiSource: 'platform',
  connectionMode: 'direct',
  proxyBaseUrl: '',
  provider: 'volcengine',
  sourceLanguage: 'zh',
  targetLanguage: 'en',
  providerConfigs: DEFAULT_PROVIDER_CONFIGS,
  microphoneId: '',
  outputDeviceId: '',
  liveMixEnabled: false,
  liveCommercePhrases: true,
  outputMode: 'voice',
  voice: latency.tts.voice,
  nativeVoice: QWEN38_DEFAULT_VOICE,
  speechRate: latency.tts.apiFixedRate,
  sourceVolume: 0.2,
  translatedVolume: 1,
  subtitleFontSize: 34,
  subtitlePosition: 'bottom',
  subtitleDisplayMode: 'target-only',
  overlayClickThrough: false,
  latencyStrategyProfile: latency.id,
  prewarmConnection: latency.prewarmRequired,
  prewarmTtsFixedRate: latency.prewarmTtsFixedRateRequired,
  queueProtectionEnabled: true,
  localTimeStretchEnabled: false,
  localCatchupQueuedAudioMs: latency.localTimeStretch.catchupQueuedAudioMs,
  localCatchupOldestPendingAgeMs: latency.localTimeStretch.catchupOldestPendingAgeMs,
  localStrongCatchupQueuedAudioMs: latency.localTimeStretch.strongCatchupQueuedAudioMs,
  localStrongCatchupOldestPendingAgeMs: latency.localTimeStretch.strongCatchupOldestPendingAgeMs,
  subtitleOnlyQueuedAudioMs: latency.queue.subtitlesOnlyQueuedAudioMs,
  oldestPendingSevereMs: latency.queue.subtitlesOnlyOldestPendingAgeMs,
  localCatchupRate: latency.localTimeStretch.catchupRate,
  localStrongCatchupRate: latency.localTimeStretch.strongCatchupRate,
  firstClauseHoldMs: latency.firstClause.holdMs,
  sameSentenceBinding: true,
  presenterStyle: 'natural',
  customStyle: '',
  businessMarket: 'neutral',
  memoryScope: { shop: '', product: '', presenter: '', activity: '' },
  publicChat: DEFAULT_PUBLIC_CHAT_SETTINGS,
  publicChatSuspended: false,
  contextMemoryEnabled: false,
  contextMemoryOwnerHash: '',
  updateLastCheckedAt: 0,
});

/**
 * Maps each key to itself when its value is a number and to `never` otherwise; indexing by all
 * keys then leaves the union of the numeric ones. A call such as `number('voice', 0, 1)` therefore
 * does not compile.
 */
type NumberKey = { [Key in keyof Settings]: Settings[Key] extends number ? Key : never }[keyof Settings];

/**
 * Never fails. What is missing mostly takes its default, but a record older than the platform route uses the seller's
 * own keys.
 */
export function sanitizeSettings(input: unknown): Settings {
  const given = asRecord(input);
  // Keeps a value only if it is one of the choices exactly. An unknown provider, for example,
  // becomes 'volcengine', the default under the same key.
  const choice = <Key extends keyof Settings>(key: Key, choices: readonly Settings[Key][]) => {
    const value = given[key];
    return isOneOf(value, choices) ? value : DEFAULT_SETTINGS[key];
  };
  const number = (key: NumberKey, minimum: number, maximum: number) =>
    finiteBetween(given[key], minimum, maximum, DEFAULT_SETTINGS[key]);
  // Rounds after the range has been applied. The callers' limits are whole numbers, so rounding
  // cannot leave the range: a font size of 71.6 between 18 and 72 becomes 72.
  const whole = (key: NumberKey, minimum: number, maximum: number) => Math.round(number(key, minimum, maximum));

  // Only the exact word selects the platform, and the default is deliberately not consulted:
  // saving `{}` yields 'byok'. A fresh installation stays on the platform because its default
  // record names it explicitly.
  const apiSource = given.apiSource === 'platform' ? 'platform' : 'byok';
  const provider = choice('provider', PROVIDERS);
  // On the platform route the language checks below follow Qwen, whatever provider is stored. The
  // defaults show this: their provider is 'volcengine', yet their target is checked against
  // 'qwen'. The stored provider itself is kept.
  const languageProvider = apiSource === 'platform' ? 'qwen' : provider;
  const wantedTarget = plainString(given.targetLanguage, 20);
  const targetLanguage = isSupportedTarget(languageProvider, wantedTarget) ? wantedTarget : 'en';
  const wantedMode = choice('outputMode', OUTPUT_MODES);
  // Tested with the settled target, not the wanted one, because an unsupported target has already
  // become 'en'. Only 'voice' gives way to subtitles here; other modes pass unchanged.
  const voiceUnavailable = wantedMode === 'voice' && !supportsAudioOutput(languageProvider, targetLanguage);
  // Settled before the record is built, since an empty `voice` falls back to the Qwen voice in it.
  const providerConfigs = sanitizeProviderConfigs(given.providerConfigs);
  // A refused address becomes empty here instead of raising an error. A save has to check the
  // address itself beforehand if the user is to see why it was refused.
  const proxy = validateProxyBaseUrl(given.proxyBaseUrl);
  const scope = asRecord(given.memoryScope);
  // Needed first because a chat that is enabled cannot also be suspended: with both set to true,
  // `publicChatSuspended` comes out false.
  const publicChat = sanitizePublicChatSettings(given.publicChat);

  // Built field by field, so keys that are not listed here are dropped. `sourceLanguage` is
  // derived, never read: a 'zh' target gives 'en', every other target gives 'zh'.
  // `sameSentenceBinding` is true whatever was given. The switches differ in how they read odd
  // values: `=== true` stays off for anything but true, `!== false` stays on for anything but
  // false, and `Boolean` accepts any truthy value, even the text 'false'.
  return {
    apiSource,
    connectionMode: choice('connectionMode', CONNECTION_MODES),
    proxyBaseUrl: proxy.ok ? proxy.value : '',
    provider,
    sourceLanguage: targetLanguage === 'zh' ? 'en' : 'zh',
    targetLanguage,
    providerConfigs,
    microphoneId: plainString(given.microphoneId, 512),
    outputDeviceId: plainString(given.outputDeviceId, 512),
    liveMixEnabled: given.liveMixEnabled === true,
    liveCommercePhrases: given.liveCommercePhrases !== false,
    outputMode: voiceUnavailable ? 'subtitles' : wantedMode,
    voice: plainString(given.voice, 120) || providerConfigs.qwen.voice,
    nativeVoice: choice('nativeVoice', QWEN38_VOICE_IDS),
    speechRate: number('speechRate', RATE_MIN, RATE_MAX),
    sourceVolume: number('sourceVolume', 0, 1),
    translatedVolume: number('translatedVolume', 0, 1),
    subtitleFontSize: whole('subtitleFontSize', 18, 72),
    subtitlePosition: choice('subtitlePosition', SUBTITLE_POSITIONS),
    subtitleDisplayMode: choice('subtitleDisplayMode', SUBTITLE_DISPLAY_MODES),
    overlayClickThrough: Boolean(given.overlayClickThrough),
    latencyStrategyProfile: plainString(given.latencyStrategyProfile, 80) || DEFAULT_SETTINGS.latencyStrategyProfile,
    prewarmConnection: Boolean(given.prewarmConnection),
    prewarmTtsFixedRate: Boolean(given.prewarmTtsFixedRate),
    queueProtectionEnabled: given.queueProtectionEnabled !== false,
    localTimeStretchEnabled: given.localTimeStretchEnabled === true,
    localCatchupQueuedAudioMs: whole('localCatchupQueuedAudioMs', 0, 20_000),
    localCatchupOldestPendingAgeMs: whole('localCatchupOldestPendingAgeMs', 0, 30_000),
    localStrongCatchupQueuedAudioMs: whole('localStrongCatchupQueuedAudioMs', 0, 20_000),
    localStrongCatchupOldestPendingAgeMs: whole('localStrongCatchupOldestPendingAgeMs', 0, 30_000),
    subtitleOnlyQueuedAudioMs: whole('subtitleOnlyQueuedAudioMs', 0, 30_000),
    oldestPendingSevereMs: whole('oldestPendingSevereMs', 0, 30_000),
    localCatchupRate: number('localCatchupRate', 1, 1.25),
    localStrongCatchupRate: number('localStrongCatchupRate', 1, 1.25),
    firstClauseHoldMs: whole('firstClauseHoldMs', 0, 1000),
    sameSentenceBinding: true,
    presenterStyle: plainString(given.presenterStyle, 40),
    customStyle: plainString(given.customStyle, 300),
    businessMarket: choice('businessMarket', BUSINESS_MARKETS),
    memoryScope: recordOf(SCOPE_KEYS, (label) => plainString(scope[label], 80)),
    publicChat,
    publicChatSuspended: given.publicChatSuspended === true && !publicChat.enabled,
    contextMemoryEnabled: given.contextMemoryEnabled === true,
    contextMemoryOwnerHash: isSha256Hex(given.contextMemoryOwnerHash) ? given.contextMemoryOwnerHash : '',
    updateLastCheckedAt: isCount(given.updateLastCheckedAt) ? given.updateLastCheckedAt : 0,
  };
}

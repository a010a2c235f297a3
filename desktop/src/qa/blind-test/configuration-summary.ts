// The settings as a freeze shows them. Of a device, an address or a seller's own text it says only whether there is one.
import { SCOPE_KEYS, type Settings } from '../../shared/host/settings.ts';
import type { EndpointConfig } from '../../shared/providers/provider-types.ts';
import { publicChatAnswerCount } from '../../shared/public-chat/public-chat-settings.ts';

/**
 * Reduces complete settings to the members that a freeze may show. Raw settings and derived facts
 * are spread into one object, and pick then copies the listed names, so a name missing from these
 * lists stays out of the evidence. The inspection requires exactly the same names, so changing a
 * list also changes which stored files it accepts.
 */
export const SUMMARY_FIELDS = [
  'connectionMode',
  'proxyConfigured',
  'provider',
  'sourceLanguage',
  'targetLanguage',
  'outputMode',
  'microphoneSelected',
  'outputDeviceSelected',
  'liveMixEnabled',
  'voice',
  'speechRate',
  'sourceVolume',
  'translatedVolume',
  'subtitleFontSize',
  'subtitlePosition',
  'subtitleDisplayMode',
  'overlayClickThrough',
  'latencyStrategyProfile',
  'prewarmConnection',
  'prewarmTtsFixedRate',
  'queueProtectionEnabled',
  'localTimeStretchEnabled',
  'localCatchupQueuedAudioMs',
  'localCatchupOldestPendingAgeMs',
  'localStrongCatchupQueuedAudioMs',
  'localStrongCatchupOldestPendingAgeMs',
  'subtitleOnlyQueuedAudioMs',
  'oldestPendingSevereMs',
  'localCatchupRate',
  'localStrongCatchupRate',
  'firstClauseHoldMs',
  'sameSentenceBinding',
  'presenterStyle',
  'customStyleConfigured',
  'businessMarket',
  'memoryScopeFieldsSet',
  'publicChat',
  'providerConfigs',
] as const;
/**
 * The channel appears as a flag and the answers as a count, because channel and the answers
 * themselves are not listed.
 */
export const PUBLIC_CHAT_FIELDS = [
  'enabled',
  'autoReplyEnabled',
  'provider',
  'channelConfigured',
  'cooldownSeconds',
  'viewerCooldownSeconds',
  'perMinuteLimit',
  'incomingTranslationRequestsPerMinute',
  'sessionTranslationRequestLimit',
  'sessionTranslationBudgetUnits',
  'configuredAnswerCount',
] as const;
/**
 * workspaceId is left out and workspaceConfigured stands for it. The models and the voice are
 * shown as they are set.
 */
export const QWEN_FIELDS = [
  'region',
  'workspaceConfigured',
  'realtimeModel',
  'realtimeEndpointConfigured',
  'advancedRealtimeWsConfirmed',
  'realtimeWsRejected',
  'ttsModel',
  'ttsEndpointConfigured',
  'advancedTtsWsConfirmed',
  'ttsWsRejected',
  'voice',
] as const;
export const VOLCENGINE_FIELDS = [
  'realtimeEndpointConfigured',
  'advancedRealtimeWsConfirmed',
  'realtimeWsRejected',
  'resourceId',
  'ttsEndpointConfigured',
  'advancedTtsWsConfirmed',
  'ttsWsRejected',
  'ttsResourceId',
  'ttsVoice',
] as const;

/**
 * Members follow the order of keys, whatever the order in source. The key type refuses a name that
 * source lacks at compile time.
 */
function pick<Source, Key extends keyof Source>(keys: readonly Key[], source: Source): Pick<Source, Key> {
  return Object.fromEntries(keys.map((key) => [key, source[key]])) as Pick<Source, Key>;
}

/**
 * Two of these names also exist on the config itself. The callers spread these facts after the
 * config, so the booleans replace the raw values there.
 */
const endpointFacts = (config: EndpointConfig) => ({
  realtimeEndpointConfigured: Boolean(config.realtimeWsUrl),
  realtimeWsRejected: Boolean(config.realtimeWsRejected),
  ttsEndpointConfigured: Boolean(config.ttsWsUrl),
  ttsWsRejected: Boolean(config.ttsWsRejected),
});

export function buildConfigurationSummary(settings: Settings) {
  const { publicChat, providerConfigs } = settings;
  const { qwen, volcengine } = providerConfigs;
  // The derived members have to follow the spread, or the raw publicChat and providerConfigs would
  // win over their reduced forms. A set microphoneId, for example, passes into the merged object
  // but comes out only as microphoneSelected: true. memoryScopeFieldsSet lists the names of the
  // filled scope keys without their values.
  return pick(SUMMARY_FIELDS, {
    ...settings,
    proxyConfigured: Boolean(settings.proxyBaseUrl),
    microphoneSelected: Boolean(settings.microphoneId),
    outputDeviceSelected: Boolean(settings.outputDeviceId),
    customStyleConfigured: Boolean(settings.customStyle),
    memoryScopeFieldsSet: SCOPE_KEYS.filter((field) => settings.memoryScope[field]),
    publicChat: pick(PUBLIC_CHAT_FIELDS, {
      ...publicChat,
      channelConfigured: Boolean(publicChat.channel),
      configuredAnswerCount: publicChatAnswerCount(publicChat),
    }),
    providerConfigs: {
      qwen: pick(QWEN_FIELDS, { ...qwen, ...endpointFacts(qwen), workspaceConfigured: Boolean(qwen.workspaceId) }),
      volcengine: pick(VOLCENGINE_FIELDS, { ...volcengine, ...endpointFacts(volcengine) }),
    },
  });
}

// What a start asks of the host, and what it demands of the answers. A refusal is an error with the seller's text.
import type { Settings } from '../../../src/shared/host/settings.ts';
import type {
  HostedQuoteRequest,
  PlatformConnectionView,
  PlatformQuote,
  RoutePrice,
} from '../../../src/shared/membership/membership-platform-types.ts';
import type { ProviderId } from '../../../src/shared/providers/provider-types.ts';
import type { RuntimeStartMetadata } from '../../../src/shared/session-control/start-and-stop.ts';
import type { ConnectionPlan } from '../../state/records/live-record.ts';
import type { HostedSessionView } from '../session-ports.ts';

export function hostedQuoteRequest(
  route: RoutePrice,
  choice: { voice: string; voiceClone: boolean; providerVoice: boolean },
): HostedQuoteRequest {
  // The opening speech is requested only when the provider's voice is chosen and the route has a
  // tts component. A route with translation alone sends false whatever the choice was.
  return {
    routeId: route.route_id,
    voice: choice.voice,
    voiceClone: choice.voiceClone,
    nativeAudioWithOpeningTts: choice.providerVoice && route.components.some(({ purpose }) => purpose === 'tts'),
    rehearsal: false,
  };
}

/** The session must run with exactly what the seller agreed to pay for. */
export function settingsForQuote(settings: Settings, { price, configuration }: PlatformQuote): Settings {
  const translation = price.components.find(({ purpose }) => purpose === 'translation');
  const tts = price.components.find(({ purpose }) => purpose === 'tts');
  const sameLanguages =
    configuration.target_language === settings.targetLanguage &&
    configuration.source_language === settings.sourceLanguage;
  // The translation component and both languages are required, the tts component is not.
  // runStartSteps comes through here before it asks the host for a session, so a quote for another
  // language pair fails without one.
  if (!translation || !sameLanguages) throw new Error('平台报价与本场配置不一致');
  const { qwen } = settings.providerConfigs;
  // This is a new object, and the checked settings stay as they were. The quote wins for voice,
  // speech rate, region and models. An empty quoted voice falls back to the saved one, while the
  // quoted speech rate is taken even when it is 0.
  return {
    ...settings,
    voice: configuration.voice || settings.voice,
    speechRate: configuration.speech_rate,
    providerConfigs: {
      ...settings.providerConfigs,
      qwen: {
        ...qwen,
        region: translation.region as typeof qwen.region,
        realtimeModel: translation.model,
        ttsModel: tts?.model ?? qwen.ttsModel,
      },
    },
  };
}

export function checkedHostedView(
  view: PlatformConnectionView | undefined,
  { configuration }: PlatformQuote,
  { outputMode }: Settings,
): PlatformConnectionView {
  const urls: HostedSessionView['urls'] | undefined = view?.urls;
  const audioRoute = configuration.translation_output_mode === 'audio';
  // A text route needs a tts address for all its speech, an audio route only for the opening.
  const needsVoiceAddress = !audioRoute || configuration.native_audio_with_opening_tts;
  // An undefined view already fails the first comparison, so the later ones can read it directly.
  // In voice mode the tts address must be present exactly when it is needed: an audio route
  // without opening speech that still brings one is refused. In other output modes its presence is
  // not compared.
  const asQuoted =
    view?.translationOutputMode === (audioRoute ? 'audio' : 'text') &&
    view.voiceClone === configuration.voice_clone &&
    (outputMode !== 'voice' || Boolean(urls?.tts) === needsVoiceAddress);
  if (!asQuoted || !urls?.translation) throw new Error('平台模型连接未准备完成');
  return view;
}

export interface StartFacts {
  readonly quote: PlatformQuote | null;
  readonly connections: ConnectionPlan;
  /** A probe that really called the provider still counts for these settings. */
  readonly providerCallObserved: boolean;
}

/**
 * The pair is provider, then connection id. Outside voice mode the empty array leaves both
 * undefined in runtimeStartMetadata.
 */
function voiceOf({ outputMode, provider, apiSource }: Settings, { voice }: ConnectionPlan): [ProviderId?, string?] {
  if (outputMode !== 'voice') return [];
  // Off the platform Qwen makes the speech itself, so a resolved voice connection is passed over.
  // Otherwise that connection names the provider: volcengine without a voice connection gives
  // volcengine and no id.
  return provider === 'qwen' && apiSource !== 'platform' ? ['qwen'] : [voice?.provider ?? provider, voice?.id];
}

export function runtimeStartMetadata(settings: Settings, facts: StartFacts): RuntimeStartMetadata {
  const [voiceProvider, voiceApiConnectionId] = voiceOf(settings, facts.connections);
  return {
    apiSource: settings.apiSource,
    hostedQuoteId: facts.quote?.id,
    rehearsal: false,
    connectionMode: settings.connectionMode,
    provider: settings.provider,
    voiceProvider,
    apiConnectionId: facts.connections.translation?.id,
    voiceApiConnectionId,
    fallbackUsed: false,
    failoverReasonCode: null,
    preflightProviderCallObserved: facts.providerCallObserved,
    priorSegmentBlindSampleMayHaveBeenObserved: false,
    sourceLanguage: settings.sourceLanguage,
    targetLanguage: settings.targetLanguage,
    outputMode: settings.outputMode,
    proxyBaseUrl: settings.proxyBaseUrl,
    presenterStyle: settings.presenterStyle,
    memoryScope: settings.memoryScope,
  };
}

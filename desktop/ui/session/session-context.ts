// What is fixed for the life of a session object: its settings, the road that its output takes, and its ports.
import type { Settings } from '../../src/shared/host/settings.ts';
import type { TranslationTuning } from '../../src/shared/membership/membership-types.ts';
import type { ApiConnectionView, ProviderId } from '../../src/shared/providers/provider-types.ts';
import type { DevelopmentTranscript } from './events/event-row.ts';
import { SessionEvents } from './events/session-events.ts';
import type { SocketTargets } from './routes/session-addresses.ts';
import { ttsLanguageName } from './routes/voice-choice.ts';
import { DEFAULT_TUNING } from './session-policy.ts';
import type { SessionMemory, SessionPorts, WindowFacts } from './session-ports.ts';

export const START_CANCELLED = 'session-start-cancelled';

type PlannedConnection = Pick<ApiConnectionView, 'id' | 'provider' | 'config' | 'directStatus'> | null;

export interface SessionPlan {
  readonly settings: Settings;
  readonly memoryContext: SessionMemory;
  /** The host's id of the live session. It stays the same across a pause. */
  readonly memorySessionId: string;
  /** The translation worked before a pause, so only the line can keep it from working again. */
  readonly connectedBefore?: boolean;
  readonly apiConnectionPlan: { readonly translation: PlannedConnection; readonly voice: PlannedConnection };
  readonly translationTuning?: TranslationTuning | null;
  readonly aiOpeningText?: string | null;
}

function outputRoute({ settings, apiConnectionPlan }: SessionPlan, { hostedSession, directStatuses }: WindowFacts) {
  const { provider, outputMode } = settings;
  const onPlatform = settings.apiSource === 'platform';
  const direct = settings.connectionMode === 'direct';
  const voiceConnection = direct ? apiConnectionPlan.voice : null;
  const voiceProvider: ProviderId = voiceConnection?.provider ?? provider;
  const hostedNativeAudio =
    hostedSession?.translationOutputMode === 'audio' &&
    Boolean(hostedSession.urls.translation) &&
    (!hostedSession.urls.tts || hostedSession.nativeAudioWithOpeningTts);
  const qwenOwnVoice = outputMode === 'voice' && provider === 'qwen' && (!onPlatform || hostedNativeAudio);
  const voiceServiceExists = onPlatform
    ? Boolean(hostedSession?.urls.tts)
    : (apiConnectionPlan.voice?.directStatus ?? directStatuses[voiceProvider]).splitTtsConfigured;
  const splitTtsEnabled =
    outputMode === 'voice' &&
    !qwenOwnVoice &&
    voiceServiceExists &&
    ttsLanguageName(voiceProvider, settings.targetLanguage) !== '' &&
    (voiceProvider === 'qwen' || direct);
  return { voiceConnection, voiceProvider, qwenOwnVoice, splitTtsEnabled };
}

export type SessionContext = Readonly<ReturnType<typeof createSessionContext>>;

export function createSessionContext(plan: SessionPlan, ports: SessionPorts) {
  const { provider, outputMode } = plan.settings;
  const facts = ports.window.facts();
  const route = outputRoute(plan, facts);
  const events = new SessionEvents(ports.host, provider);
  return {
    ...ports,
    ...plan,
    ...route,
    events,
    provider,
    providerLabel: provider === 'qwen' ? '千问' : '火山引擎',
    translates: outputMode !== 'original',
    /** The voice comes with the translation, on the same socket. */
    usesProviderVoice: outputMode === 'voice' && !route.splitTtsEnabled,
    requestedSilenceMs: (plan.translationTuning ?? DEFAULT_TUNING).qwenSilenceDurationMs,
    /** Begins this object's history keys, so that they never collide with those from before a pause. */
    translationHistoryNamespace: crypto.randomUUID(),
    liveStartedAtMs: facts.sessionStartedAtMs || ports.now(),

    socketTargets(): SocketTargets {
      return { gateway: facts.bootstrapReply.directGateway, hostedSession: ports.window.facts().hostedSession };
    },

    recordTranscript<Transcript extends DevelopmentTranscript>(transcript: Transcript): void {
      if (facts.bootstrapReply.packaged) return;
      const stamped = { provider, ...transcript, observedAtMs: ports.now() };
      events.record('local_analysis.transcript', stamped);
    },
  };
}

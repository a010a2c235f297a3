// What kind of session a request asks for, once every check that needs no lease has passed.
import type { RequestSender } from '../../../shared/bridge/bridge-sides.ts';
import type { OutputMode } from '../../../shared/host/settings.ts';
import type { ConfirmedQuote } from '../../../shared/membership/membership-platform-types.ts';
import { textOf } from '../../../shared/values.ts';
import type { BlindTestPort, SessionControlPorts } from '../../ports.ts';
import type { Takeover } from '../takeover.ts';
import type { Consents } from './admission.ts';
import { aiOpeningForSession } from './ai-opening.ts';
import { selectedProviderStatus, validateSelectedApiRuntimePlan, type ApiRuntimePlan } from './api-runtime-plan.ts';
import { requireFittingQuote } from './platform-start.ts';
import {
  enforceEnterpriseProxySpeechBoundary,
  orchestrateRuntimeStartBoundary,
  type StartBoundary,
  type StartBoundaryDependencies,
} from './runtime-start-boundary.ts';
import { isPlatformStart, type StartRequest } from './start-request.ts';

/**
 * Turns an admitted request into a plan that the rest of the start can follow without choosing
 * again. planStart compares the service source with the settings, then takes the platform or the
 * own-key road; both yield the same shape, and later steps tell them apart by the confirmed quote.
 * The takeover and blind test checks come after the road because they need the output mode it
 * settled. Using up the takeover confirmation comes last.
 */
interface Road {
  readonly boundary: StartBoundary;
  /** Null on the own-key road. */
  readonly confirmedQuote: ConfirmedQuote | null;
  readonly connections: ApiRuntimePlan | null;
  /**
   * Null on the platform road, for qwen, for any output but voice, and when the account has
   * switched the label off.
   */
  readonly aiOpeningText: string | null;
}

export interface StartPlan extends Road {
  readonly request: StartRequest;
  /** The stopped primary session that this one takes over from; null for an ordinary start. */
  readonly takesOverFrom: string | null;
}

export interface AdmittedStart extends Consents {
  readonly request: StartRequest;
  readonly sender: RequestSender;
}

/**
 * The default output mode and the recovery status are read at the call, so build this anew for
 * each start. The port functions are handed over without their object and must not depend on being
 * called as its methods.
 */
export function runtimeStartBoundaryDependencies(ports: SessionControlPorts): StartBoundaryDependencies {
  const { settings, memory, providers } = ports;
  return {
    defaultOutputMode: settings.current().outputMode,
    memoryRecovery: memory.getRecoveryStatus(),
    validateProxyBaseUrl: settings.validateProxyBaseUrl,
    enforceEnterpriseProxySpeechBoundary,
    providerStatus: (provider, purpose) => selectedProviderStatus(providers, provider, purpose),
    supportsAudioOutput: providers.supportsAudioOutput,
    supportsQwenIndependentTts: providers.supportsQwenIndependentTts,
  };
}

async function planPlatformRoad(ports: SessionControlPorts, { request }: AdmittedStart): Promise<Road> {
  const confirmedQuote = requireFittingQuote(ports, request);
  const nativeQwenAudio = ports.platformRoute.hostedTranslationOutputMode(confirmedQuote.quote) === 'audio';
  // The platform brings its own key and never goes through the seller's proxy.
  const boundary = await orchestrateRuntimeStartBoundary(
    { ...request, connectionMode: 'direct', proxyBaseUrl: '' },
    {
      ...runtimeStartBoundaryDependencies(ports),
      nativeQwenAudio,
      // Reports the platform's key as configured, so the seller's own connections are not
      // consulted. With native audio splitTtsConfigured is false, but the boundary then sees a
      // model that speaks by itself and does not read the flag.
      providerStatus: async () => ({ configured: true, splitTtsConfigured: !nativeQwenAudio }),
    },
  );
  return { boundary, confirmedQuote, connections: null, aiOpeningText: null };
}

function aiOpeningOf({ request, aiOpeningSwitchedOff }: AdmittedStart): string | null {
  // Qwen speaks with the model's own voice, which cannot be given a text.
  if (request.provider === 'qwen') return null;
  // With splitTtsAvailable fixed to true, only a language without a sentence can throw here:
  // 'pt-BR' is cut to 'pt' and found, while 'zh-CN' becomes 'zh' and is refused.
  return aiOpeningForSession({
    language: textOf(request.targetLanguage),
    voiceOutput: request.outputMode === 'voice',
    disabledByConsent: aiOpeningSwitchedOff,
    splitTtsAvailable: true,
  });
}

async function planOwnKeyRoad(ports: SessionControlPorts, start: AdmittedStart): Promise<Road> {
  // Comes before the boundary, so a language without an opening fails before any provider status
  // is requested.
  const aiOpeningText = aiOpeningOf(start);
  const boundary = await orchestrateRuntimeStartBoundary(start.request, runtimeStartBoundaryDependencies(ports));
  const { requestedOutputMode, connectionMode } = boundary;
  const saved = ports.providers.savedConnections();
  // Takes the modes settled by the boundary; a request with an unknown output mode is therefore
  // planned by the default one.
  const connections = validateSelectedApiRuntimePlan(start.request, requestedOutputMode, connectionMode, saved);
  return { boundary, confirmedQuote: null, connections, aiOpeningText };
}

function checkBlindTest(blindTest: BlindTestPort, request: StartRequest, outputMode: OutputMode, isTakeover: boolean) {
  const { preflightProviderCallObserved, priorSegmentBlindSampleMayHaveBeenObserved: priorSegment } = request;
  if (outputMode === 'original') throw new Error('H1 随机盲测必须启用真实翻译，不能使用仅原声模式');
  // A missing answer is refused, not read as false, since the page must state both facts.
  if (typeof preflightProviderCallObserved !== 'boolean' || typeof priorSegment !== 'boolean')
    throw new Error('H1 随机盲测缺少开麦前真实调用与分段边界');
  // A takeover must declare true and an ordinary start false. For example, true without a
  // predecessor session throws.
  if (priorSegment !== isTakeover) throw new Error('H1 随机盲测的新段边界与备用切换状态不一致');
  blindTest.requireStartupIdentity();
}

/** Changes nothing, except that a takeover uses up its confirmation. */
export async function planStart(
  ports: SessionControlPorts,
  takeover: Takeover,
  start: AdmittedStart,
): Promise<StartPlan> {
  const { request, sender } = start;
  // Compares only whether each side means the platform: platform against anything else throws,
  // while two other values pass even if they differ.
  if ((request.apiSource === 'platform') !== (ports.settings.current().apiSource === 'platform'))
    throw new Error('服务来源已变化，请重新开始');
  const road = await (isPlatformStart(request) ? planPlatformRoad(ports, start) : planOwnKeyRoad(ports, start));
  const outputMode = road.boundary.requestedOutputMode;
  // Needs the settled output mode, and its result also tells the blind test check whether this is
  // a takeover.
  const takesOverFrom = takeover.predecessorOf(request, outputMode);
  if (ports.blindTest) checkBlindTest(ports.blindTest, request, outputMode, takesOverFrom !== null);
  // Keep this after every check: a start refused earlier then never reaches the call, and the
  // confirmation is not spent on it.
  if (takesOverFrom) takeover.useConfirmation(sender, takesOverFrom, request.failoverConfirmationToken);
  return { ...road, request, takesOverFrom };
}

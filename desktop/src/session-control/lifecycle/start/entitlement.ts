// The membership service's permission for a session: a lease for the seller's own keys, or a platform session.
import type { PlatformConnectionView } from '../../../shared/membership/membership-platform-types.ts';
import type { TranslationTuning } from '../../../shared/membership/membership-types.ts';
import { textOf } from '../../../shared/values.ts';
import type { SessionControlPorts } from '../../ports.ts';
import { selectedConnection } from './api-runtime-plan.ts';
import { openPlatformSession } from './platform-start.ts';
import type { StartPlan } from './start-plan.ts';

/**
 * Obtains permission for a session and returns it in one shape, whichever road the plan took. A
 * confirmed quote leads to a platform session; without one, a lease is requested for the model and
 * the target language. Either way the caller receives an abandon function, which it must call if
 * the start fails before a session is open.
 */
const VOLCENGINE_MODEL = 'seed-liveinterpret-2.0';

export interface Entitlement {
  readonly translationTuning: TranslationTuning | null;
  readonly hosted?: PlatformConnectionView;
  /** Undoes only what this start obtained: a doubled start leaves the running session's lease alone. Never fails. */
  abandon(reason: string): Promise<unknown>;
}

function modelOf({ settings, providers }: SessionControlPorts, { request, connections }: StartPlan): string {
  if (request.provider !== 'qwen') return VOLCENGINE_MODEL;
  // A saved connection is consulted only if the plan uses one, and its config only if it has a
  // realtimeModel field; otherwise the qwen settings name the model.
  const saved = connections && selectedConnection(providers.savedConnections(), 'translation')?.config;
  return (saved && 'realtimeModel' in saved ? saved : settings.current().providerConfigs.qwen).realtimeModel;
}

export async function acquireEntitlement(
  ports: SessionControlPorts,
  plan: StartPlan,
  platformGeneration: number,
): Promise<Entitlement> {
  const { request, boundary, confirmedQuote } = plan;
  if (confirmedQuote) {
    const hosted = await openPlatformSession(ports, confirmedQuote, platformGeneration);
    return { translationTuning: null, hosted, abandon: ports.platformRoute.stopPlatformSession };
  }
  const model = modelOf(ports, plan);
  const lease = await ports.membership.startTranslation({ model, target_language: textOf(request.targetLanguage) });
  // Volcengine sessions and original output drop the lease's tuning, so a null here also means
  // that openRecord has no tuning to refuse in a blind test.
  const isTuned = request.provider === 'qwen' && boundary.requestedOutputMode !== 'original';
  return { translationTuning: isTuned ? lease.translationTuning : null, abandon: lease.abandon };
}

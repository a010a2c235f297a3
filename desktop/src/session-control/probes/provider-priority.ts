// The priority check: Volcengine first, Qwen only if that fails. It never fails; every failure becomes a reason code.
import { errorCode } from '../../shared/errors.ts';
import type { OutputMode } from '../../shared/host/settings.ts';
import type { ProviderProbeResult } from '../../shared/providers/provider-probe.ts';
import type { ProviderId } from '../../shared/providers/provider-types.ts';
import { probeSubjectOf, type ProbeSubject } from './connection-probe.ts';

/**
 * Translates the code of a thrown error into the reason shown to callers. A code that is not
 * listed becomes "provider_rejected".
 */
const REASON_OF_FAILURE = new Map([
  ['authentication', 'probe_auth_rejected'],
  ['quota-or-rate-limit', 'quota_unavailable'],
  ['entitlement-or-resource', 'service_not_enabled'],
  ['timeout', 'probe_timeout'],
  ['network', 'probe_connection_failed'],
]);

/**
 * The outcome for one provider, whether it was skipped, refused, failed or passed. The optional
 * figures are present only after a probe has returned a result.
 */
export interface ProviderCheck {
  /** Null until the provider's key has been looked up. */
  readonly configured: boolean | null;
  /**
   * True once a probe was attempted, even if it threw.
   */
  readonly probed: boolean;
  readonly ok: boolean;
  readonly actualProviderCall: boolean;
  readonly reasonCode: string;
  readonly latencyMs?: number | null;
  readonly translationLatencyMs?: number | null;
  readonly ttsLatencyMs?: number | null;
  readonly splitTtsReady?: boolean;
  readonly skipped?: boolean;
}

/**
 * The subject fields are unknown because `probeSubjectOf` settles them. If either function is
 * missing, no provider is contacted and both checks end as rejected.
 */
export interface PriorityProbeOptions {
  readonly targetLanguage?: unknown;
  readonly outputMode?: unknown;
  getCredentialStatus?(provider: ProviderId): Promise<{ readonly configured: boolean }>;
  probeProvider?(provider: ProviderId, language: string, outputMode: OutputMode): Promise<ProviderProbeResult>;
}

/**
 * The starting point for other outcomes, which spread it and replace what differs. On its own it
 * stands for a provider that was not asked, so its reason is "none" and not a failure.
 */
export const UNCHECKED: ProviderCheck = {
  configured: null,
  probed: false,
  ok: false,
  actualProviderCall: false,
  reasonCode: 'none',
};
const REJECTED = { ...UNCHECKED, reasonCode: 'provider_rejected' };

/**
 * Keeps zero, but turns NaN, infinite, negative and non-number values into null.
 */
const latencyOf = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : null;

function checkOf(result: ProviderProbeResult, outputMode: OutputMode): ProviderCheck {
  // A returned result is not enough: it must come from a real call, and voice mode also needs a
  // separate voice. With voice mode and `splitTtsReady` false, the check fails as
  // "provider_rejected" and Qwen gets its turn.
  const ok = result.ok && result.actualProviderCall && (outputMode !== 'voice' || result.splitTtsReady);
  return {
    configured: true,
    probed: true,
    ok,
    actualProviderCall: ok,
    reasonCode: ok ? 'none' : 'provider_rejected',
    latencyMs: latencyOf(result.latencyMs),
    translationLatencyMs: latencyOf(result.translationLatencyMs),
    ttsLatencyMs: latencyOf(result.ttsLatencyMs),
    splitTtsReady: ok && result.splitTtsReady,
    skipped: result.skipped === true,
  };
}

async function checkProvider(
  provider: ProviderId,
  { targetLanguage, outputMode }: ProbeSubject,
  { getCredentialStatus, probeProvider }: PriorityProbeOptions,
): Promise<ProviderCheck> {
  if (!getCredentialStatus || !probeProvider) return REJECTED;
  // A lookup that fails is not the same as a missing key: it leaves `configured` null and gives
  // "provider_rejected", while a missing key gives false and "credentials_missing".
  const key = await getCredentialStatus(provider).catch(() => null);
  if (!key) return REJECTED;
  if (!key.configured) return { ...UNCHECKED, configured: false, reasonCode: 'credentials_missing' };
  try {
    return checkOf(await probeProvider(provider, targetLanguage, outputMode), outputMode);
  } catch (error) {
    // The key was found and the probe was tried, so both flags are true. For example, an error
    // coded "timeout" gives "probe_timeout".
    const reasonCode = REASON_OF_FAILURE.get(errorCode(error)) ?? 'provider_rejected';
    return { ...UNCHECKED, configured: true, probed: true, reasonCode };
  }
}

/**
 * Builds the one result shape that the full check, the skipped check and the proxy refusal share.
 * It makes no calls and judges only the two checks it is given.
 */
export function priorityResultOf(subject: ProbeSubject, primary: ProviderCheck, standby: ProviderCheck) {
  const providerResults = { volcengine: primary, qwen: standby };
  // The order of this list is the order of preference, so Volcengine wins if both are ok.
  const activeProvider = (['volcengine', 'qwen'] as const).find((provider) => providerResults[provider].ok) ?? null;
  // With no provider chosen, the figures come from the unchecked one, so the latencies below
  // become 0 and the voice latency null.
  const chosen = activeProvider ? providerResults[activeProvider] : UNCHECKED;
  const fallbackUsed = activeProvider === 'qwen';
  // The overall reason is the primary's whenever some provider was chosen. If Volcengine timed out
  // and Qwen passed, it is "probe_timeout" and so explains the fallback; if Volcengine passed, it
  // is "none".
  return {
    ok: activeProvider !== null,
    primaryProvider: 'volcengine',
    standbyProvider: 'qwen',
    activeProvider,
    fallbackUsed,
    automaticCrossProviderFailover: fallbackUsed,
    selectionPhase: 'preflight',
    reasonCode: activeProvider ? primary.reasonCode : 'all_providers_unavailable',
    primaryReasonCode: primary.reasonCode,
    standbyReasonCode: standby.reasonCode,
    reasonCodes: [primary.reasonCode, standby.reasonCode],
    outputMode: subject.outputMode,
    targetLanguage: subject.targetLanguage,
    actualProviderCall: chosen.actualProviderCall,
    latencyMs: chosen.latencyMs ?? 0,
    translationLatencyMs: chosen.translationLatencyMs ?? 0,
    ttsLatencyMs: chosen.ttsLatencyMs ?? null,
    splitTtsReady: chosen.splitTtsReady ?? false,
    skipped: chosen.skipped ?? false,
    providerResults,
  };
}

export async function probeProviderPriority(options: PriorityProbeOptions) {
  // The default language applies only to a direct caller that gives no string. The host's request
  // has settled its subject already, and that passes through unchanged.
  const subject = probeSubjectOf(options, 'en');
  // This mode counts as passed without looking up a key or calling a provider. The result is
  // marked as skipped and reports no actual call.
  if (subject.outputMode === 'original')
    return priorityResultOf(subject, { ...UNCHECKED, ok: true, skipped: true }, UNCHECKED);
  const primary = await checkProvider('volcengine', subject, options);
  // The standby is asked only after the primary has finished and failed, so a passing primary
  // costs one probe. The two are not run side by side.
  const standby = primary.ok ? UNCHECKED : await checkProvider('qwen', subject, options);
  return priorityResultOf(subject, primary, standby);
}

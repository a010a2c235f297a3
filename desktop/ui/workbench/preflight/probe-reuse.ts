// Which settings a passed probe speaks for, and for how long.
import type { Settings } from '../../../src/shared/host/settings.ts';
import type { ConnectionPlan } from '../../state/records/live-record.ts';
import type { RendererState } from '../../state/renderer-state.ts';

const PROBE_REUSE_WINDOW_MS = 60_000;

/** Settings with the same fingerprint are the same to a probe. */
export function fingerprintOf(settings: Settings, { translation, voice }: ConnectionPlan): string {
  const { connectionMode, proxyBaseUrl, provider, targetLanguage, outputMode, providerConfigs } = settings;
  return JSON.stringify({
    connectionMode,
    proxyBaseUrl,
    provider,
    targetLanguage,
    outputMode,
    providerConfigs,
    apiConnectionId: translation?.id ?? null,
    voiceApiConnectionId: outputMode === 'voice' ? (voice?.id ?? null) : null,
  });
}

/** Null unless the last probe passed for this fingerprint, and recently enough to be reused. */
export function probeAgeMs(probe: RendererState['probe'], fingerprint: string, nowEpochMs: number): number | null {
  const remembered = probe.directStatuses && probe.checkedProvider && probe.lastProbeResult && probe.lastProbePassedAt;
  if (!remembered || probe.lastProbeFingerprint !== fingerprint) return null;
  const ageMs = nowEpochMs - probe.lastProbePassedAt;
  return ageMs >= 0 && ageMs <= PROBE_REUSE_WINDOW_MS ? ageMs : null;
}

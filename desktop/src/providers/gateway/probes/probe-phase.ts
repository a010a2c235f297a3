// One phase of a probe, translation or voice: what it reports, and when that counts as proof of a real provider.
import type { Log } from '../../../base/log.ts';
import type { ProbeEvidenceClass } from '../../../shared/providers/provider-probe.ts';
import type {
  Credentials,
  EndpointPurpose,
  ProviderConfig,
  ProviderId,
  QwenConfig,
  VolcengineConfig,
} from '../../../shared/providers/provider-types.ts';
import { classifyProviderProbeFailure, wasObserved } from './probe-failures.ts';

/**
 * What a phase hands back. runProbePhase corrects actualProviderCall and evidenceClass before a
 * caller sees them, so the values set by an operation are claims and not yet evidence.
 */
export interface PhaseResult {
  readonly ok: boolean;
  readonly latencyMs: number;
  readonly actualProviderCall: boolean;
  readonly providerResponseObserved: boolean;
  /**
   * When a phase leaves this out, runProbePhase fills in "real-provider-probe", or
   * "injected-test-double" for a substitute.
   */
  readonly evidenceClass?: ProbeEvidenceClass;
  readonly integratedAudioSessionReady?: boolean;
  readonly audioVerified?: boolean;
}

type Substitute<Config, More extends unknown[] = []> = (
  config: Config,
  credentials: Credentials,
  targetLanguage: string,
  ...more: More
) => Promise<PhaseResult>;

/** Run in place of the real phases. Whatever they return, they never count as a call to a provider. */
export interface ProbeSubstitutes {
  readonly probeTranslation?: Substitute<ProviderConfig, [qwenOutputMode?: 'voice' | 'subtitles']>;
  readonly probeQwenTts?: Substitute<QwenConfig>;
  readonly probeVolcengineTts?: Substitute<VolcengineConfig>;
}

/**
 * Runs one phase and settles what may be said about it. A result comes back with its evidence
 * corrected; a thrown error is classified, logged and thrown again as the classified failure, so
 * callers see only that one.
 */
export async function runProbePhase(
  provider: ProviderId,
  phase: EndpointPurpose,
  operation: () => Promise<PhaseResult>,
  { injected, logger }: { readonly injected: boolean; readonly logger: Log },
): Promise<PhaseResult> {
  try {
    const result = await operation();
    // The spread has to come first, so that the corrected fields overwrite the claims. A phase
    // that claims a call but observed no response ends up with actualProviderCall false.
    return {
      ...result,
      actualProviderCall: !injected && result.actualProviderCall && result.providerResponseObserved,
      evidenceClass: injected ? 'injected-test-double' : (result.evidenceClass ?? 'real-provider-probe'),
    };
  } catch (error) {
    const failure = classifyProviderProbeFailure(error, { provider, phase });
    // A failure counts as a provider call only if the error was marked as observed and no
    // substitute ran.
    const observed = !injected && wasObserved(error);
    logger(`direct.${provider}.probe_failed`, {
      ...failure.logDetail,
      actualProviderCall: observed,
      providerResponseObserved: observed,
      rawProviderErrorPersisted: false,
    });
    throw failure;
  }
}

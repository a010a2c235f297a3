// What "check my connection" returns: the result of a probe, or the kind of its failure.

export type ProbeFailureCode =
  | 'authentication'
  | 'quota-or-rate-limit'
  | 'entitlement-or-resource'
  | 'voice'
  | 'timeout'
  | 'network'
  | 'empty-audio'
  | 'protocol'
  | 'configuration'
  | 'unknown';

export type ProbeEvidenceClass =
  | 'real-provider-probe'
  | 'real-provider-minimal-synthesis'
  | 'injected-test-double'
  | 'injected-test-client';

export interface ProviderProbeResult {
  /** Every phase that ran was answered by the real provider. */
  readonly ok: boolean;
  readonly actualProviderCall: boolean;
  /** This field and the next two describe the translation phase. */
  readonly latencyMs: number;
  readonly providerResponseObserved?: boolean;
  readonly evidenceClass?: ProbeEvidenceClass;
  readonly splitTtsReady: boolean;
  /** Nothing is translated, so nothing was dialled. */
  readonly skipped?: true;
  readonly translationLatencyMs?: number;
  readonly ttsLatencyMs?: number | null;
  readonly translationEvidenceClass?: ProbeEvidenceClass;
  readonly ttsEvidenceClass?: ProbeEvidenceClass;
  /** Only for Qwen's own voice, which is asked for but never heard. */
  readonly integratedAudioSessionReady?: boolean;
  readonly audioVerified?: boolean;
}

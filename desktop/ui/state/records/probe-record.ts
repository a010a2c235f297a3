// What the last passed probe proved, and for which settings. The preflight reuses it instead of dialling again.
import type { DirectStatuses, ProviderId } from '../../../src/shared/providers/provider-types.ts';

interface ProbeResult {
  readonly actualProviderCall: boolean;
}

export interface PassedProbe {
  readonly result: ProbeResult;
  readonly directStatuses: DirectStatuses | null;
  /** Null for the output mode "original". */
  readonly provider: ProviderId | null;
  /** Null when the probed connection is not the one that a session would use. */
  readonly proves: { readonly fingerprint: string; readonly passedAt: number } | null;
}

export class ProbeRecord {
  directStatuses: DirectStatuses | null = null;
  lastProbeFingerprint = '';
  /** Wall clock; 0 when no probe counts. */
  lastProbePassedAt = 0;
  lastProbeResult: ProbeResult | null = null;
  /** The provider of the last probe, of the checked configuration, or of the running session. */
  checkedProvider: ProviderId | null = null;
  preflightRunning = false;

  keepDirectStatuses(statuses: DirectStatuses): void {
    this.directStatuses = statuses;
  }

  notePassed({ result, directStatuses, provider, proves }: PassedProbe): void {
    this.directStatuses = directStatuses;
    this.lastProbeResult = result;
    this.checkedProvider = provider;
    this.lastProbeFingerprint = proves?.fingerprint ?? '';
    this.lastProbePassedAt = proves?.passedAt ?? 0;
  }

  /** A sign-in and a sign-out keep the statuses, because they have just brought them. */
  forget({ keepDirectStatuses = false } = {}): void {
    if (!keepDirectStatuses) this.directStatuses = null;
    this.lastProbeResult = null;
    this.checkedProvider = null;
    this.lastProbeFingerprint = '';
    this.lastProbePassedAt = 0;
  }

  /** The preflight found settings that need no provider. */
  noteOriginalOnly(fingerprint: string): void {
    this.forget();
    this.lastProbeFingerprint = fingerprint;
  }

  noteProviderChecked(provider: ProviderId | null): void {
    this.checkedProvider = provider;
  }

  setPreflightRunning(running: boolean): void {
    this.preflightRunning = running;
  }
}

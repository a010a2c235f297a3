// Decides whether a translation event continues the sentence that is open, or begins the next one.
import type { NormalizedProviderEvent } from './provider-event.ts';

export interface OpenUnit {
  readonly provider: string;
  /** Empty while the unit has none. */
  readonly providerUnitId: string;
  readonly unitClosed: boolean;
}

export interface UnitContinuity {
  readonly startsNewUnit: boolean;
  readonly sameProviderUnit: boolean;
  readonly adoptsProviderUnit: boolean;
  readonly providerUnitId?: string;
}

export function resolveProviderUnitContinuity(
  { provider, providerUnitId }: Pick<NormalizedProviderEvent, 'provider' | 'providerUnitId'>,
  current: OpenUnit,
): UnitContinuity {
  if (!providerUnitId) return { startsNewUnit: current.unitClosed, sameProviderUnit: false, adoptsProviderUnit: false };
  const sameProviderUnit = current.provider === provider && current.providerUnitId === providerUnitId;
  const adoptsProviderUnit = !current.providerUnitId && !current.unitClosed;
  return {
    startsNewUnit: !sameProviderUnit && !adoptsProviderUnit,
    sameProviderUnit,
    adoptsProviderUnit,
    providerUnitId,
  };
}

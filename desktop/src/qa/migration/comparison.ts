// For whoever runs an upgrade and a rollback: what must be the same before and after. The application calls none of it.
import { numberOf } from '../../shared/values.ts';
import { isSameFile, type FileIdentity } from './file-identity.ts';
import { credentialsHidden, type MigrationStateSummary } from './state-summary.ts';

export const MIGRATION_GATE_EVIDENCE_CLASS = 'desktop-backup-restore-rollback-gate-v1';

/**
 * These four observations share the same marker, fingerprint and count fields, so one loop can
 * compare them.
 */
const COLLECTIONS = ['memory', 'product', 'market', 'acceptance'] as const;

/** Null counts as 0. */
const notRegressed = (before: unknown, after: unknown) => numberOf(after) >= numberOf(before);

/**
 * Gives one named boolean for each rule and does not throw on a difference, so a caller can report
 * every rule that failed. Fingerprints and counts must be equal, while schema versions and
 * revisions may also grow.
 */
export function compareMigrationStateSummaries(
  { observations: was }: MigrationStateSummary,
  { observations: is }: MigrationStateSummary,
  includeCredentialStatus = true,
): Record<string, boolean> {
  const checks: Record<string, boolean> = {
    settingsFingerprintPreserved: was.settings.fingerprint === is.settings.fingerprint,
  };
  for (const key of COLLECTIONS) {
    checks[`${key}MarkerFingerprintPreserved`] = was[key].markerFingerprint === is[key].markerFingerprint;
    checks[`${key}SemanticFingerprintPreserved`] = was[key].semanticFingerprint === is[key].semanticFingerprint;
    checks[`${key}TotalCountPreserved`] = was[key].totalCount === is[key].totalCount;
    // Equal counts are not enough here: 0 and 0, or 2 and 2, fail, because the marker must be
    // there exactly once on both sides.
    checks[`${key}SingleMarkerPreserved`] = was[key].markerCount === 1 && is[key].markerCount === 1;
  }
  for (const key of ['memory', 'product', 'acceptance'] as const)
    checks[`${key}SchemaReadableAndNotRegressed`] = notRegressed(was[key].schemaVersion, is[key].schemaVersion);
  for (const key of ['product', 'market'] as const)
    checks[`${key}RevisionNotRegressed`] = notRegressed(was[key].revision, is[key].revision);
  // Looks at the later state only; what the earlier one recovered from plays no part.
  checks.marketRecoveryCurrent = is.market.recoveryKind === 'current';
  // When it is left out, the key is absent and not false, so a caller that asks whether all values
  // are true is not held back by it.
  if (includeCredentialStatus)
    checks.credentialStatusFingerprintPreserved =
      was.credentialStatuses.fingerprint === is.credentialStatuses.fingerprint;
  return checks;
}

/** An audit's evidence. Its failure form has neither checks nor observations. */
type Audit = { readonly outcome: string } & Partial<Pick<MigrationStateSummary, 'checks' | 'observations'>>;

/** The audit's credential observation, provided that the audit passed. */
function passedCredentials({ outcome, checks, observations }: Audit) {
  // A failed audit may lack checks and observations, hence the optional access; the answer is then
  // undefined.
  return outcome === 'passed' && checks?.credentialStatusBoundaryLoaded ? observations?.credentialStatuses : undefined;
}

export function compareLegacyCredentialIsolation(
  baseline: Audit,
  candidate: Audit,
  beforeVault: FileIdentity,
  afterVault: FileIdentity,
) {
  // Undefined is tested apart from hidden values below, so that a candidate audit that failed
  // cannot count as having hidden the old credentials.
  const seenByCandidate = passedCredentials(candidate);
  return {
    oldValuesReadThroughRealIpc: passedCredentials(baseline)?.expectedConfigured === true,
    candidateLegacyValuesHidden: seenByCandidate !== undefined && credentialsHidden(seenByCandidate),
    encryptedVaultPreserved: isSameFile(beforeVault, afterVault),
    candidateReadSameVault: isSameFile(candidate.observations?.credentialStatuses.vaultIdentity, afterVault),
  };
}

/** Major, minor and patch; null for another form. A suffix is ignored. */
export const versionParts = (version: string) =>
  /^(\d+)\.(\d+)\.(\d+)(?:[-+][0-9A-Za-z.-]+)?$/.exec(version)?.slice(1).map(Number) ?? null;

/**
 * Compares numbers from the left and lets the first difference decide: 0.9.0 against 0.8.14 gives
 * 0, 1, -14, and the 1 makes it newer. As text, "14" would sort before "4". Equal parts give
 * false, so 0.8.14 is not newer than 0.8.14-rc.1, and neither is a version that cannot be read.
 */
export function isNewerMigrationVersion(candidate: string, baseline: string): boolean {
  const [newer, older] = [versionParts(candidate), versionParts(baseline)];
  if (!newer || !older) return false;
  const firstDifference = newer.map((part, index) => part - older[index]!).find(Boolean) ?? 0;
  return firstDifference > 0;
}

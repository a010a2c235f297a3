// The migration audit: this version reads what an older one stored, and hides that version's credentials while nobody
// is signed in. It changes no state.
import { resolve } from 'node:path';
import { isSamePath } from '../modes/packaged-smoke-user-data.ts';
import type { FailureRecording, RunPorts, RunResult, TestRun } from '../modes/test-run.ts';
import { isPathInside, type MigrationAuditConfig } from './arguments.ts';
import { assertMigrationEvidenceSafe, redactMigrationError } from './evidence-safety.ts';
import { readMigrationVaultIdentity } from './file-identity.ts';
import { buildMigrationFixture } from './fixture.ts';
import {
  buildMigrationStateSummary,
  HIDDEN_CREDENTIAL_POLICY,
  outcomeOf,
  type MigrationStateInput,
} from './state-summary.ts';

export const MIGRATION_AUDIT_EVIDENCE_CLASS = 'desktop-cross-version-state-audit-v1';

const PRIVACY = {
  credentialValuesIncluded: false,
  stateTextIncluded: false,
  originalAudioIncluded: false,
  transcriptIncluded: false,
};

const evidenceHead = (runId: string, version: string) => ({
  evidenceClass: MIGRATION_AUDIT_EVIDENCE_CLASS,
  actualExecutableLaunch: true,
  actualProviderCall: false,
  auditMode: 'read-only-cross-version-state',
  runId,
  version,
});

/**
 * The one claim that varies is whether the state was read. It is true even when checks fail, since
 * the snapshots were gathered by then, and false in the failure form.
 */
const evidenceBoundary = ({ stateWasRead }: { readonly stateWasRead: boolean }) => ({
  seedWritesPerformedByThisAudit: false,
  externalProviderCallsPerformedByThisAudit: false,
  osLevelExternalNetworkBlockEnforced: false,
  provesCandidateReadPersistedState: stateWasRead,
  provesRealProviderBehavior: false,
});

export interface MigrationAuditInput extends MigrationStateInput {
  readonly rootPath: string;
  readonly userDataPath: string;
  /**
   * When it is left out, the actual path stands in for it, and the check for the exact path
   * compares that path with itself.
   */
  readonly expectedUserDataPath?: string;
  readonly version: string;
}

export interface MigrationAuditPorts extends RunPorts {
  /**
   * The template type spells out memorySnapshot, productSnapshot, marketSnapshot and
   * acceptanceSnapshot, so a renamed field in the state input shows up here as a type error.
   */
  storeSnapshots(): Pick<MigrationStateInput, 'settings' | `${'memory' | 'product' | 'market' | 'acceptance'}Snapshot`>;
  readonly credentialVault: { readonly filePath: string; statuses(): Promise<unknown> };
  readonly membership: { accountScope(): string; snapshot(): { readonly authenticated: boolean } };
}

export type MigrationAuditEvidence = ReturnType<typeof buildMigrationAuditEvidence>;

/**
 * Adds the two path checks to those of the summary and builds the record that is written out. It
 * throws on an ill-formed run id or an unknown credential policy, and the caller turns that into
 * the failure form.
 */
export function buildMigrationAuditEvidence(input: MigrationAuditInput) {
  const { runId, rootPath, userDataPath, expectedUserDataPath = userDataPath } = input;
  const summary = buildMigrationStateSummary(input);
  const { credentialMarkerHashes, sensitiveMarkers } = buildMigrationFixture(runId);
  // The outcome is worked out again over all of these, and that of the summary is not used: with
  // six good summary checks but a folder outside the root, the summary says 'passed' and the
  // evidence 'failed'.
  const checks = {
    controlledUserDataPath: isPathInside(rootPath, userDataPath),
    exactRequestedUserDataPath: isSamePath(userDataPath, expectedUserDataPath),
    ...summary.checks,
  };
  const evidence = {
    ...evidenceHead(runId, input.version),
    userDataPath: resolve(userDataPath),
    checks,
    observations: summary.observations,
    credentialMarkerHashes,
    privacy: PRIVACY,
    evidenceBoundary: evidenceBoundary({ stateWasRead: true }),
    outcome: outcomeOf(checks),
  };
  // Runs on the complete record, before anyone else gets hold of it. A field added to the evidence
  // later belongs above this line, or it goes out unchecked.
  assertMigrationEvidenceSafe(evidence, sensitiveMarkers);
  return evidence;
}

/**
 * Has no checks or observations, as there may be none to show. The message of an error can quote
 * stored text, so it goes through the redaction with the markers of this run.
 */
function migrationAuditFailureEvidence(runId: string, version: string, error: unknown) {
  return {
    ...evidenceHead(runId, version),
    outcome: 'failed',
    error: redactMigrationError(error, buildMigrationFixture(runId).sensitiveMarkers),
    privacy: PRIVACY,
    evidenceBoundary: evidenceBoundary({ stateWasRead: false }),
  };
}

/**
 * Being async, it turns a synchronous throw, say from a store snapshot or the vault file, into a
 * rejection that the catch in runMigrationAudit sees. The vault is identified last, after the
 * statuses have been awaited.
 */
async function gatherInput(config: MigrationAuditConfig, ports: MigrationAuditPorts): Promise<MigrationAuditInput> {
  const { lifecycle, credentialVault, membership } = ports;
  return {
    runId: config.runId,
    rootPath: config.rootPath,
    userDataPath: lifecycle.userData(),
    expectedUserDataPath: config.userDataPath,
    version: lifecycle.version,
    ...ports.storeSnapshots(),
    credentialStatuses: await credentialVault.statuses(),
    credentialPolicy: HIDDEN_CREDENTIAL_POLICY,
    memberScopePresent: membership.accountScope() !== '',
    memberAuthenticated: membership.snapshot().authenticated,
    vaultIdentity: readMigrationVaultIdentity(credentialVault.filePath),
  };
}

/**
 * Does not reject for a failed gathering or a failed build: both end in the failure form. A failed
 * check is no error and keeps the full evidence, so a reader can see which one it was. Either way
 * the exit code is 1.
 */
async function runMigrationAudit(config: MigrationAuditConfig, ports: MigrationAuditPorts): Promise<RunResult> {
  const { version } = ports.lifecycle;
  const evidence = await gatherInput(config, ports)
    .then(buildMigrationAuditEvidence)
    .catch((error: unknown) => migrationAuditFailureEvidence(config.runId, version, error));
  const { outcome } = evidence;
  return {
    evidence,
    completed: ['migration.audit_completed', { outcome, version }],
    exitCode: outcome === 'passed' ? 0 : 1,
  };
}

/**
 * Binds the configuration to the two ways a run can end.
 */
export function migrationAuditRun(config: MigrationAuditConfig): TestRun<MigrationAuditPorts> & FailureRecording {
  return {
    evidencePath: config.outputPath,
    run: (ports) => runMigrationAudit(config, ports),
    // For failures outside run, such as a start-up that breaks off. No ports exist for it, so the
    // version comes in as an argument.
    failureRecord: (error, { version }) => migrationAuditFailureEvidence(config.runId, version, error),
  };
}

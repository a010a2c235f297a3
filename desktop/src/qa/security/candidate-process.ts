// For whoever launches a packaged build: when its folder may be removed, and whether its files stayed the same.
import { asRecord, isPlainRecord } from '../../shared/values.ts';

export interface ProcessState {
  readonly launched: boolean;
  readonly processExitConfirmed: boolean;
}

export const candidateLaunchObserved = ({ launched }: ProcessState) => launched;

/** A process that may still run may still write to its folder. */
export const mayCleanupSecurityProfile = ({ launched, processExitConfirmed }: ProcessState) =>
  !launched || processExitConfirmed;

export function settleCandidateProcessEvidence(processState: ProcessState) {
  const cleanupAllowed = mayCleanupSecurityProfile(processState);
  return Object.freeze({
    actualExecutableLaunch: candidateLaunchObserved(processState),
    cleanupAllowed,
    retainedBecauseProcessExitUnconfirmed: !cleanupAllowed,
  });
}

/** A snapshot maps names to `{ path, sha256 }`. Two empty ones prove nothing, and so are not equal. */
export function securityArtifactSnapshotsEqual(before: unknown, after: unknown): boolean {
  if (!isPlainRecord(before) || !isPlainRecord(after)) return false;
  const names = Object.keys(before);
  function isUnchanged(name: string): boolean {
    const [was, is] = [asRecord(before)[name], asRecord(after)[name]];
    return isPlainRecord(was) && isPlainRecord(is) && was.path === is.path && was.sha256 === is.sha256;
  }
  return names.length > 0 && names.length === Object.keys(after).length && names.every(isUnchanged);
}

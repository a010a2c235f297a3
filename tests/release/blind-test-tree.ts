// A source tree for a blind test, and the variables that commit a run to it.
import { execFileSync } from 'node:child_process';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { BlindTestFreezeEvidence } from '../../desktop/src/qa/blind-test/blind-test-freeze.ts';
import { BLIND_TEST_ENVIRONMENT_KEYS as KEYS } from '../../desktop/src/qa/blind-test/commitments.ts';

/** What the window declares at an ordinary start. */
export const FIRST_SEGMENT = { preflightProviderCallObserved: true, priorSegmentBlindSampleMayHaveBeenObserved: false };

/** Makes the folder a git repository with a clean worktree. */
export function commitEverything(cwd: string): void {
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=Test', '-c', 'user.email=test@example.com', ...args], { cwd, stdio: 'pipe' });
  git('init');
  git('add', '--all');
  git('commit', '--no-gpg-sign', '--no-verify', '--message=Everything');
}

export const blindTestVariables = (sourceDigest: string, runtimeDigest: string) => ({
  [KEYS.runId]: 'c'.repeat(48),
  [KEYS.sourceInventorySha256]: sourceDigest,
  [KEYS.runtimeArtifactSha256]: runtimeDigest,
});

/** In the order of their segments. */
export function freezesIn(root: string) {
  return globSync('desktop/test-results/*', { cwd: root })
    .sort()
    .map((path) => join(root, path))
    .map((directory) => ({
      directory,
      evidence: JSON.parse(readFileSync(join(directory, 'freeze.json'), 'utf8')) as BlindTestFreezeEvidence,
    }));
}

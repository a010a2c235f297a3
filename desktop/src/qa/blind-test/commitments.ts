// What a blind test is started with: its run, and the digests that the sources and the running code must have.
import { sha256Digest } from '../../base/digest.ts';
import { isHex } from './field-checks.ts';

/**
 * Reads the commitments of a blind test from environment variables and later compares a collected
 * identity with them. Parsing gives either a disabled marker or a complete run, so the comparison
 * never meets a run that lacks a digest.
 */
export const BLIND_TEST_ENVIRONMENT_KEYS = Object.freeze({
  runId: 'MORVIK_H1_BLIND_TEST_RUN_ID',
  sourceInventorySha256: 'MORVIK_H1_EXPECTED_SOURCE_INVENTORY_SHA256',
  runtimeArtifactSha256: 'MORVIK_H1_EXPECTED_RUNTIME_ARTIFACT_SHA256',
});

export interface BlindTestRun {
  readonly enabled: true;
  /** Stands for the run id, which is stored nowhere. */
  readonly runKey: string;
  readonly sourceInventorySha256: string;
  readonly runtimeArtifactSha256: string;
}

export type BlindTestCommitments = BlindTestRun | { readonly enabled: false };

export function parseBlindTestEnvironment(environment: NodeJS.ProcessEnv): BlindTestCommitments {
  function read(key: keyof typeof BLIND_TEST_ENVIRONMENT_KEYS): string {
    const value: unknown = environment[BLIND_TEST_ENVIRONMENT_KEYS[key]];
    return typeof value === 'string' ? value.trim() : '';
  }
  const runId = read('runId');
  const digests = {
    sourceInventorySha256: read('sourceInventorySha256'),
    runtimeArtifactSha256: read('runtimeArtifactSha256'),
  };
  // Digests without a run id are refused rather than read as disabled, so a half-configured start
  // does not quietly run without the test.
  if (!runId && Object.values(digests).some(Boolean)) throw new Error('H1 盲测启动承诺不完整');
  if (!runId) return Object.freeze({ enabled: false });
  // The run id must be 48 lowercase hex digits and both digests 64; a missing digest fails on its
  // length.
  if (!isHex(runId, 48) || !Object.values(digests).every((digest) => isHex(digest, 64)))
    throw new Error('H1 盲测启动承诺无效');
  // Takes the first 24 characters of the run id's digest. This key goes into segment ids and
  // directory names in place of the id.
  return Object.freeze({ enabled: true, runKey: sha256Digest(runId).slice(0, 24), ...digests });
}

export function assertBlindTestIdentityMatches(
  commitments: BlindTestCommitments,
  sourceInventory: { readonly inventorySha256: string },
  runtimeArtifactBinding: { readonly runtimeArtifactSha256: string },
): true {
  // Narrows the union as well: the digests below exist only on an enabled run.
  if (!commitments.enabled) throw new Error('H1 盲测未启用');
  if (sourceInventory.inventorySha256 !== commitments.sourceInventorySha256)
    throw new Error('H1 盲测源码身份与启动承诺不一致');
  if (runtimeArtifactBinding.runtimeArtifactSha256 !== commitments.runtimeArtifactSha256)
    throw new Error('H1 盲测运行产物身份与启动承诺不一致');
  return true;
}

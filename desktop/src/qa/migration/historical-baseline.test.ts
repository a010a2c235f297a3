// Made-up documents of the older release: one sound set, and in each row one difference.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sha256Digest } from '../../base/digest.ts';
import { recordOf } from '../../shared/values.ts';
import { validateHistoricalMigrationBaseline } from './historical-baseline.ts';

const version = '0.8.14';
const gitHead = 'c'.repeat(40);
/**
 * Takes a single digit, since the leading zero is already written.
 */
const at = (hour: number) => `2026-08-27T0${hour}:00:00.000Z`;
/**
 * Splits on any white space, so a list of names may run over several lines.
 */
const allTrue = (names: string) => recordOf(names.split(/\s+/), () => true);
const stages = (length: number) => Array.from({ length }, (_, index) => ({ id: `stage-${index}`, status: 'PASS' }));
const bytesOf = (value: unknown) => Buffer.from(JSON.stringify(value));
/**
 * Derives everything from the kind: unpackedAsar gives unpackedAsar.bin, 12 bytes and the digest
 * of the word itself. A test can thus name the expected identity without a real file.
 */
const identityOf = (kind: string) => ({ fileName: `${kind}.bin`, sizeBytes: kind.length, sha256: sha256Digest(kind) });
const KINDS = ['unpackedExecutable', 'unpackedAsar', 'portableExecutable', 'installerExecutable'];
const [product, market] = [sha256Digest('product'), sha256Digest('market')];
/**
 * Written out by hand instead of calling sourceInventoryDigest, so that the form of the hashed
 * text is tested as well: path, digest and size of each file in stored order, joined by NUL
 * characters. A deleted file has the word "deleted" in place of a digest. The sizes 7 and 6 are
 * the lengths of "product" and "market".
 */
const inventory = sha256Digest(
  [
    ...['desktop/src/product-knowledge.cjs', product, '7'],
    ...['desktop/src/market-compliance-rules.js', market, '6'],
    ...['gone.txt', 'deleted', '0'],
  ].join('\0'),
);

/**
 * Builds new objects on each call, because the tests below change them in place. The times run
 * from the freeze at 1 through the build from 2 to 3 to the gate at 4. The receipt and the
 * artifacts share the hour at which the build ended, which shows that equal times count as in
 * order.
 */
function soundRelease() {
  // The receipt calls the size bytes, whereas an identity calls it sizeBytes.
  const artifacts = KINDS.map((kind) => {
    const { fileName, sizeBytes, sha256 } = identityOf(kind);
    return { kind, exists: true, bytes: sizeBytes, sha256, path: `C:\\dist\\${fileName}`, modifiedAt: at(3) };
  });
  const candidate: Record<string, string> = {};
  for (const { kind, path, sha256 } of artifacts) {
    // The gate names the archive asar and not unpackedAsar, and its digest asarSha256; the other
    // kinds keep their names.
    const field = kind === 'unpackedAsar' ? 'asar' : kind;
    Object.assign(candidate, { [field]: path, [`${field}Sha256`]: sha256 });
  }
  // The inner spreads only group related fields on one line; the documents themselves are flat.
  return {
    receipt: {
      ...{
        version,
        evidenceClass: 'desktop-local-release-build-receipt',
        outcome: 'passed',
        artifactSetOutcome: 'passed',
      },
      ...{ actualPackageBuild: true, actualProviderCall: false, artifacts },
      ...{ buildExitCode: 0, postBuildCandidateTestsExitCode: 0, artifactAuditExitCode: 0 },
      ...{ buildStartedAt: at(2), buildEndedAt: at(3), generatedAt: at(3) },
      ...{ sourceInventorySha256: inventory, sourceAfterBuildSha256: inventory },
      checks: allTrue(`buildCommandSucceeded artifactSetPassed artifactAuditGenerated artifactAuditMatchesBuildArtifacts
        postBuildCandidateTestsSucceeded sourceUnchangedDuringBuild allArtifactsCreatedDuringBuildWindow`),
      artifactSetChecks: allTrue(`sourceVersionMatchesApprovedCandidate sourceManifestMatchesRequestedVersion
        expectedArtifactNames unpackedAsarAdjacentToExecutable unpackedAsarVersionMatchesSource
        portableEmbedsExactUnpackedAsar installerEmbedsExactUnpackedAsar packagedSourceAndRendererMatchWorkspace`),
      artifactsCreatedDuringBuildWindow: recordOf(KINDS, () => true),
    },
    gate: {
      ...{ currentVersion: version, approvedCandidateVersion: version, generatedAt: at(4), candidate },
      ...{ evidenceClass: 'desktop-layered-candidate-release-gate', outcome: 'ENGINEERING_PASSED' },
      ...{ engineeringCandidateReady: true, actualProviderCall: false },
      ...{ sourceStages: stages(10), packagedStages: stages(9), repositoryEvidence: { gitHead, available: true } },
    },
    freeze: {
      ...{ version, approvedCandidateVersion: version, gitHead, generatedAt: at(1), sourceInventorySha256: inventory },
      ...{ evidenceClass: 'desktop-complete-source-freeze-manifest', outcome: 'passed', fileCount: 3 },
      ...{ actualSourceArchiveCreated: false, actualPackageBuild: false, actualProviderCall: false },
      files: [
        { path: 'desktop/src/product-knowledge.cjs', sha256: product, bytes: 7, symbolicLink: false },
        { path: 'desktop/src/market-compliance-rules.js', sha256: market, bytes: 6 },
        { path: 'gone.txt', deleted: true, bytes: 0 },
      ],
    },
    input: {
      expectedOldVersion: version,
      installerIdentity: identityOf('installerExecutable'),
      asarIdentity: identityOf('unpackedAsar'),
      packagedManifestBytes: bytesOf({ version }),
      productSource: Buffer.from('product'),
      marketSource: Buffer.from('market'),
    },
  };
}

type Release = ReturnType<typeof soundRelease>;

/**
 * Turns the documents into bytes at the time of the call, so a change made to the objects
 * beforehand is seen. The input is spread last, which lets a row replace the bytes of a whole
 * document.
 */
const validate = ({ receipt, gate, freeze, input }: Release) =>
  validateHistoricalMigrationBaseline({
    buildReceiptBytes: bytesOf(receipt),
    candidateGateBytes: bytesOf(gate),
    sourceFreezeBytes: bytesOf(freeze),
    ...input,
  });

test('a sound release gives the identities of its artifacts and sources', () => {
  const release = soundRelease();
  const { expectedArtifacts, sourceHashes } = validate(release);
  // The artifacts' paths are Windows paths, so equal file names show that the folder is split off
  // on any platform.
  assert.deepEqual(expectedArtifacts, recordOf(KINDS, identityOf));
  assert.partialDeepStrictEqual(sourceHashes, {
    candidateGate: sha256Digest(bytesOf(release.gate)),
    sourceInventory: inventory,
    productSchemaModule: product,
    marketSchemaModule: market,
  });
});

/**
 * Each row picks a part of the sound release, gives the fields to overwrite and names the expected
 * reason. The rows follow the order of the validator's checks, and each fault must pass all the
 * checks before its own. Several are near misses: the text '0' for the number 0, 1 for true, an
 * artifact one millisecond after the build ended, and "Market", which has the right length but
 * another digest. A second unpackedAsar keeps the count at four while unpackedExecutable goes
 * missing.
 */
const faults: [(release: Release) => object, changes: object, reason: string][] = [
  [({ input }) => input, { candidateGateBytes: '{}' }, 'candidateGate 必须提供原始文件字节'],
  [({ input }) => input, { expectedOldVersion: '0.8.15' }, '只接受已核对的 0.8.14 版本'],
  [({ gate }) => gate, { approvedCandidateVersion: '0.8.13' }, '只接受已核对的 0.8.14 版本'],
  [({ receipt }) => receipt, { artifactAuditExitCode: '0' }, '构建回执未通过'],
  [({ gate }) => gate, { actualProviderCall: true }, '必须有完整工程候选 PASS'],
  [({ gate }) => gate.sourceStages[1]!, { id: 'stage-0' }, 'sourceStages 缺失、重复或未通过'],
  [({ gate }) => gate.packagedStages[8]!, { status: 'SKIP' }, 'packagedStages 缺失、重复或未通过'],
  [({ receipt }) => receipt.checks, { sourceUnchangedDuringBuild: 1 }, '构建检查缺失或未通过'],
  [({ receipt }) => receipt, { artifactSetChecks: null }, '成品与原源码绑定检查未通过'],
  [({ freeze }) => freeze, { actualSourceArchiveCreated: true }, '源码指纹记录不符合历史合同'],
  [({ freeze }) => freeze, { gitHead: 'd'.repeat(40) }, '工程候选与源码记录的 Git 身份不一致'],
  [({ gate }) => gate, { generatedAt: at(2) }, '证据时间顺序错误'],
  [({ freeze }) => freeze, { generatedAt: 'yesterday' }, '证据时间顺序错误'],
  [({ freeze }) => freeze, { fileCount: 4 }, '源码指纹条目缺失或重复'],
  [({ freeze }) => freeze.files[2]!, { bytes: 1 }, '源码指纹摘要不一致'],
  [({ receipt }) => receipt.artifacts[0]!, { kind: 'unpackedAsar' }, '四项成品身份缺失或重复'],
  [({ gate }) => gate.candidate, { asarSha256: product }, '成品身份不一致：unpackedAsar'],
  [
    ({ receipt }) => receipt.artifacts[2]!,
    { modifiedAt: '2026-08-27T03:00:00.001Z' },
    '成品生成时间不匹配：portableExecutable',
  ],
  [({ input }) => input.installerIdentity, { fileName: 'other.exe' }, '实际文件与回执不符：installerExecutable'],
  [({ input }) => input, { packagedManifestBytes: bytesOf({ version: '0.8.13' }) }, 'ASAR 包内版本不符'],
  [({ freeze }) => freeze.files[0]!, { symbolicLink: true }, '原模块字节不匹配：src/product-knowledge.cjs'],
  [({ input }) => input, { marketSource: Buffer.from('Market') }, '原模块字节不匹配：src/market-compliance-rules.js'],
];
// The title lists the changed fields as well as the reason, since several rows share a reason.
for (const [partOf, changes, reason] of faults)
  test(`refuses another ${Object.keys(changes).join()}: ${reason}`, () => {
    const release = soundRelease();
    // The picked part must be the object inside the release and not a copy, or the change would
    // never reach the validator.
    Object.assign(partOf(release), changes);
    // The prefix is the one that demand puts before each reason, and the whole message has to
    // match.
    assert.throws(() => validate(release), { message: `历史迁移基线拒绝：${reason}` });
  });

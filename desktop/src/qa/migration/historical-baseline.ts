// Whether an installer of the release 0.8.14 is the one that its three documents describe: the build's receipt, the
// candidate gate and the source freeze.
import { win32 } from 'node:path';
import { sha256Digest } from '../../base/digest.ts';
import { asRecord, recordOf, textOf, type PlainRecord } from '../../shared/values.ts';
import { sourceInventoryDigest, type SourceInventoryEntry } from '../source-inventory-digest.ts';
import { isValidIdentity, type FileIdentity } from './file-identity.ts';

/**
 * The one version that is accepted; the stage counts and check names below belong to its
 * documents.
 */
const BASELINE_VERSION = '0.8.14';
/**
 * These names also form the input's fields, by adding Bytes, and the keys of the digests in the
 * result.
 */
const DOCUMENTS = ['buildReceipt', 'candidateGate', 'sourceFreeze'] as const;
/**
 * Exact numbers, so a gate with an additional stage is refused like one that lacks a stage.
 */
const STAGE_COUNTS = { sourceStages: 10, packagedStages: 9 };
/**
 * A module may be recorded under any of these endings, but under one only; see checkModule.
 */
const MODULE_EXTENSIONS = ['.js', '.cjs', '.mjs', '.ts'];

/**
 * Each name must be present and exactly true. Further checks in the receipt are not looked at.
 */
const BUILD_CHECKS = [
  'buildCommandSucceeded',
  'artifactSetPassed',
  'artifactAuditGenerated',
  'artifactAuditMatchesBuildArtifacts',
  'postBuildCandidateTestsSucceeded',
  'sourceUnchangedDuringBuild',
  'allArtifactsCreatedDuringBuildWindow',
];
const ARTIFACT_SET_CHECKS = [
  'sourceVersionMatchesApprovedCandidate',
  'sourceManifestMatchesRequestedVersion',
  'expectedArtifactNames',
  'unpackedAsarAdjacentToExecutable',
  'unpackedAsarVersionMatchesSource',
  'portableEmbedsExactUnpackedAsar',
  'installerEmbedsExactUnpackedAsar',
  'packagedSourceAndRendererMatchWorkspace',
];

/**
 * Compared field by field with strict equality, here and in the two records below, so an absent
 * field or an exit code stored as text is refused.
 */
const PASSED_RECEIPT = {
  evidenceClass: 'desktop-local-release-build-receipt',
  outcome: 'passed',
  actualPackageBuild: true,
  actualProviderCall: false,
  buildExitCode: 0,
  postBuildCandidateTestsExitCode: 0,
  artifactAuditExitCode: 0,
  artifactSetOutcome: 'passed',
};
const PASSED_GATE = {
  evidenceClass: 'desktop-layered-candidate-release-gate',
  outcome: 'ENGINEERING_PASSED',
  engineeringCandidateReady: true,
  actualProviderCall: false,
};
const PASSED_FREEZE = {
  evidenceClass: 'desktop-complete-source-freeze-manifest',
  outcome: 'passed',
  actualSourceArchiveCreated: false,
  actualPackageBuild: false,
  actualProviderCall: false,
};

/** Each kind of artifact, and the field of the gate's `candidate` that holds its path. */
const GATE_FIELDS = {
  unpackedExecutable: 'unpackedExecutable',
  unpackedAsar: 'asar',
  portableExecutable: 'portableExecutable',
  installerExecutable: 'installerExecutable',
};
type ArtifactKind = keyof typeof GATE_FIELDS;
/**
 * Taken from the keys of GATE_FIELDS, so a kind added there is also counted, looked up and
 * checked.
 */
const ARTIFACT_KINDS = Object.keys(GATE_FIELDS) as ArtifactKind[];

export interface ArtifactIdentity extends FileIdentity {
  readonly fileName: string;
}

/**
 * The bytes are optional in the type so that an absent document meets a refusal with its name.
 * They are asked for raw, since the result carries digests of the very bytes that were read.
 */
export interface HistoricalBaselineInput extends Partial<
  Record<`${(typeof DOCUMENTS)[number] | 'packagedManifest'}Bytes`, Uint8Array>
> {
  readonly expectedOldVersion: string;
  /** As measured on the files at hand. */
  readonly installerIdentity: ArtifactIdentity;
  readonly asarIdentity: ArtifactIdentity;
  /** Two modules out of the older version's archive. */
  readonly productSource?: Uint8Array;
  readonly marketSource?: Uint8Array;
}

type Documents = Readonly<Record<(typeof DOCUMENTS)[number], PlainRecord>>;

/**
 * The assertion in the signature narrows the type for the code that follows, as with source and
 * entry in checkModule.
 */
function demand(holds: unknown, reason: string): asserts holds {
  if (!holds) throw new Error(`历史迁移基线拒绝：${reason}`);
}

/**
 * Text that is not JSON throws the parser's own error, without the prefix that demand adds.
 */
const parse = (bytes: Uint8Array) => asRecord(JSON.parse(new TextDecoder().decode(bytes)));
/**
 * Anything but a list becomes an empty one, so a malformed document fails a count instead of
 * breaking the loop.
 */
const recordsIn = (list: unknown) => (Array.isArray(list) ? list.map(asRecord) : []);
/**
 * NaN makes every comparison false, which is how inOrder refuses a time that is not text or cannot
 * be parsed.
 */
const instantOf = (value: unknown) => (typeof value === 'string' ? Date.parse(value) : Number.NaN);

/**
 * Fields that are not asked for are ignored. Values are compared by identity, so this suits texts,
 * numbers and booleans, not nested records.
 */
const has = (record: unknown, fields: PlainRecord) =>
  Object.entries(fields).every(([field, value]) => asRecord(record)[field] === value);

const allTrue = (record: unknown, names: readonly string[]) => names.every((name) => asRecord(record)[name] === true);

/** False when a time cannot be read. */
const inOrder = (...times: unknown[]) => times.slice(1).every((time, at) => instantOf(times[at]) <= instantOf(time));

/** Exactly `count` records, each with a text of its own in that field. */
function areDistinct(records: readonly PlainRecord[], field: string, count: unknown): boolean {
  const names = new Set(records.map((record) => record[field]).filter((name) => typeof name === 'string' && name));
  // Both tests are needed: ten stages of which two are called stage-0 have the right length but
  // only nine names. An absent count equals no length and is refused.
  return records.length === count && names.size === count;
}

/**
 * Covers only what the documents say about themselves; how they fit each other and the files is
 * left to the functions below.
 */
function checkVerdicts({ buildReceipt: receipt, candidateGate: gate, sourceFreeze: freeze }: Documents): void {
  demand(has(receipt, PASSED_RECEIPT), '构建回执未通过');
  demand(has(gate, PASSED_GATE), '必须有完整工程候选 PASS');
  for (const [field, count] of Object.entries(STAGE_COUNTS)) {
    const stages = recordsIn(gate[field]);
    const passed = areDistinct(stages, 'id', count) && stages.every(({ status }) => status === 'PASS');
    demand(passed, `${field} 缺失、重复或未通过`);
  }
  demand(allTrue(receipt.checks, BUILD_CHECKS), '构建检查缺失或未通过');
  demand(allTrue(receipt.artifactSetChecks, ARTIFACT_SET_CHECKS), '成品与原源码绑定检查未通过');
  demand(has(freeze, PASSED_FREEZE), '源码指纹记录不符合历史合同');
}

/** Returns the digest of the source inventory. */
function checkSources({ buildReceipt: receipt, candidateGate: gate, sourceFreeze: freeze }: Documents): string {
  const gitHead = textOf(freeze.gitHead);
  // The full form is demanded first, so that a head missing from both documents cannot count as
  // agreement.
  const sameHead = /^[0-9a-f]{40}$/.test(gitHead) && has(gate.repositoryEvidence, { gitHead, available: true });
  demand(sameHead, '工程候选与源码记录的 Git 身份不一致');
  // Source freeze, build start, build end, receipt, gate. Neighbours may share an instant.
  demand(
    inOrder(freeze.generatedAt, receipt.buildStartedAt, receipt.buildEndedAt, receipt.generatedAt, gate.generatedAt),
    '证据时间顺序错误',
  );
  const files = recordsIn(freeze.files);
  // The list is tested again because recordsIn turns anything else into an empty list, which a
  // fileCount of 0 would match.
  demand(Array.isArray(freeze.files) && areDistinct(files, 'path', freeze.fileCount), '源码指纹条目缺失或重复');
  // An entry of another form gives another digest, which is refused below.
  const digest = sourceInventoryDigest(freeze.files as SourceInventoryEntry[]);
  // The freeze's own value and the receipt's two, the second taken after the build. All must equal
  // the digest computed from the entries, which ties the build to this source.
  const recorded = [freeze.sourceInventorySha256, receipt.sourceInventorySha256, receipt.sourceAfterBuildSha256];
  demand(
    recorded.every((other) => other === digest),
    '源码指纹摘要不一致',
  );
  return digest;
}

function expectedArtifactsOf({ buildReceipt: receipt, candidateGate: gate }: Documents) {
  const artifacts = recordsIn(receipt.artifacts);
  const artifactOf = (kind: ArtifactKind) => artifacts.find((artifact) => artifact.kind === kind);
  // Four records among which each of the four kinds is found leave no room for a duplicate.
  demand(artifacts.length === ARTIFACT_KINDS.length && ARTIFACT_KINDS.every(artifactOf), '四项成品身份缺失或重复');

  return recordOf(ARTIFACT_KINDS, (kind): ArtifactIdentity => {
    const { exists, bytes, sha256, path, modifiedAt } = artifactOf(kind)!;
    // Renames the receipt's field so that isValidIdentity can test it and narrow both values for
    // the return below.
    const identity = { sizeBytes: bytes, sha256 };
    const field = GATE_FIELDS[kind];
    // The receipt and the gate must agree on path and digest. For unpackedAsar the gate's fields
    // are asar and asarSha256.
    demand(
      exists === true &&
        isValidIdentity(identity) &&
        typeof path === 'string' &&
        path !== '' &&
        has(gate.candidate, { [field]: path, [`${field}Sha256`]: sha256 }) &&
        allTrue(receipt.artifactsCreatedDuringBuildWindow, [kind]),
      `成品身份不一致：${kind}`,
    );
    // Both ends of the build count as inside it.
    demand(inOrder(receipt.buildStartedAt, modifiedAt, receipt.buildEndedAt), `成品生成时间不匹配：${kind}`);
    // The recorded paths are Windows paths, so win32 is named outright; the basename of another
    // platform would not split at backslashes.
    return { fileName: win32.basename(path), sizeBytes: identity.sizeBytes, sha256: identity.sha256 };
  });
}

/** Returns the module's digest. */
function checkModule(freeze: PlainRecord, modulePath: string, source: Uint8Array | undefined): string {
  const paths = MODULE_EXTENSIONS.map((extension) => `desktop/${modulePath}${extension}`);
  // Collects every match, not just the first, so that a module recorded as both .js and .cjs is
  // refused as ambiguous.
  const [entry, ...others] = recordsIn(freeze.files).filter(({ path }) => paths.includes(textOf(path)));
  // Names the recorded path without desktop/, such as src/product-knowledge.cjs, or the bare
  // module path when there is no entry.
  const refusal = `原模块字节不匹配：${entry ? textOf(entry.path).slice('desktop/'.length) : modulePath}`;
  // A deleted entry or a link does not stand for file content that could be compared with the
  // module's bytes.
  demand(source && entry && others.length === 0 && !entry.deleted && !entry.symbolicLink, refusal);
  const sha256 = sha256Digest(source);
  demand(has(entry, { bytes: source.length, sha256 }), refusal);
  return sha256;
}

/**
 * Ties the files at hand to the three documents and throws at the first thing that does not fit.
 * The order matters for the message: version, verdicts, sources, artifacts, then the measured
 * files, the packaged manifest and the two modules.
 */
export function validateHistoricalMigrationBaseline(input: HistoricalBaselineInput) {
  const bytes = recordOf(DOCUMENTS, (name) => {
    const given = input[`${name}Bytes`];
    demand(given instanceof Uint8Array, `${name} 必须提供原始文件字节`);
    return given;
  });
  const documents = recordOf(DOCUMENTS, (name) => parse(bytes[name]));
  const { buildReceipt: receipt, candidateGate: gate, sourceFreeze: freeze } = documents;
  const version = BASELINE_VERSION;
  // The version has to agree in the request and in all three documents, so documents of another
  // release cannot be mixed in.
  demand(
    input.expectedOldVersion === version &&
      has(receipt, { version }) &&
      has(freeze, { version, approvedCandidateVersion: version }) &&
      has(gate, { currentVersion: version, approvedCandidateVersion: version }),
    '只接受已核对的 0.8.14 版本',
  );
  checkVerdicts(documents);
  const sourceInventory = checkSources(documents);

  const expectedArtifacts = expectedArtifactsOf(documents);
  // Only these two are compared with measured files; the identities of the other two kinds rest on
  // the receipt and the gate.
  const measured = [
    ['installerExecutable', input.installerIdentity],
    ['unpackedAsar', input.asarIdentity],
  ] as const;
  // Name, size and digest must all be equal. The spread turns the typed identity into the plain
  // record that has expects.
  for (const [kind, identity] of measured)
    demand(has(identity, { ...expectedArtifacts[kind] }), `实际文件与回执不符：${kind}`);
  const manifest = input.packagedManifestBytes;
  demand(manifest && has(parse(manifest), { version }), 'ASAR 包内版本不符');

  // The literal values under binding hold because every demand has passed by the time this object
  // is returned; the two modules are checked while it is being built and can still throw. The last
  // one is false in line with PASSED_FREEZE, which requires that no source archive was created.
  return {
    version,
    expectedArtifacts,
    sourceHashes: {
      ...recordOf(DOCUMENTS, (name) => sha256Digest(bytes[name])),
      sourceInventory,
      packagedPackageJson: sha256Digest(manifest),
      productSchemaModule: checkModule(freeze, 'src/product-knowledge', input.productSource),
      marketSchemaModule: checkModule(freeze, 'src/market-compliance-rules', input.marketSource),
    },
    binding: {
      oldInstallerMatchesHistoricalBuild: true,
      historicalCandidateEngineeringPassed: true,
      frozenSourceModulesMatchBoundAsar: true,
      completeFrozenSourceArchiveAvailable: false,
    },
  };
}

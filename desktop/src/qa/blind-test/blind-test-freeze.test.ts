/*
 * Tests the freeze evidence of a blind test from environment variables to files on disk. One valid
 * input is built into evidence once, and most refusal cases are copies of the input or the
 * evidence with a single value replaced, so a refusal can be traced to that value. The file tests
 * each get a temporary root of their own, write the shared evidence there and read it back.
 * Between them they cover what the evidence reveals, what its digest binds, which limits the build
 * keeps, and how writing and reading treat locks, links and altered files.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { sha256Digest } from '../../base/digest.ts';
import { holdFile } from '../../base/testing/held-file.ts';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { sanitizeSettings } from '../../host/settings/settings-record.ts';
import type { PlainRecord } from '../../shared/values.ts';
import { buildBlindTestFreezeEvidence } from './blind-test-freeze.ts';
import { BLIND_TEST_ENVIRONMENT_KEYS as KEYS, parseBlindTestEnvironment } from './commitments.ts';
import { aggregateDigest, inspectBlindTestFreezeEvidence } from './freeze-evidence.ts';
import { verifyBlindTestFreezeEvidence, writeBlindTestFreezeEvidence } from './freeze-files.ts';
import { prepareBlindTestSafeRoot } from './safe-root.ts';

/**
 * Repeated pairs give 64 hexadecimal digits, the length of a SHA-256 digest. The run id has 48,
 * and the tests below depend on both lengths.
 */
const DIGEST = 'ab'.repeat(32);
const RUN_ID = 'c'.repeat(48);
const noKey = { configured: false, authMode: 'none' };

/**
 * Private values contain the word "private", so a single pattern can look for leaks. The saved and
 * primary provider is volcengine while the effective one is qwen, which lets a test tell which of
 * them the summary shows. The product entry has no prototype, so building this input also shows
 * that such objects are accepted as plain.
 */
const input = {
  generatedAt: '2026-06-01T00:00:00.000Z',
  runtimeMetadata: {
    sessionId: 'desktop-1-1',
    segmentIndex: 0,
    segmentId: 'run-segment-000',
    effectiveProvider: 'qwen',
    primary: 'volcengine',
    standby: 'qwen',
    fallback: true,
    reason: 'preflight_fallback',
    preflightProviderCallObserved: true,
    priorSegmentBlindSampleMayHaveBeenObserved: false,
    publicChatStartDispatchedBeforeFreeze: false,
  },
  credentialStatuses: { qwen: { configured: true, authMode: 'api-key' }, volcengine: noKey, vodivezi: noKey },
  rawSavedSettings: {
    provider: 'volcengine',
    microphoneId: 'private-microphone',
    proxyBaseUrl: 'https://private.example',
    customStyle: 'private style',
    memoryScope: { activity: 'private sale', shop: 'private shop' },
    publicChat: { channel: 'private.channel', answers: { price: 'private answer' } },
    providerConfigs: { qwen: { workspaceId: 'private-workspace' } },
  },
  sessionMemory: { phrases: { 青云杯: 'private cup' } },
  productSnapshot: { entries: [Object.assign(Object.create(null), { name: 'private product' })] },
  marketSnapshot: {},
  publicChatSnapshot: {},
  sourceFreezeSummary: {
    gitHead: 'd'.repeat(40),
    fileCount: 1,
    sourceInventorySha256: DIGEST,
    gitWorktreeClean: false,
  },
  runtimeArtifactBinding: {
    schemaVersion: 'runtime-artifact-binding-v2',
    dependencyFileCount: 1,
    dependencyIdentitySha256: DIGEST,
    electronExecutableBytes: 1,
    electronExecutableSha256: DIGEST,
    electronVersionSpec: '24',
    mainEntry: 'main.ts',
    packageManager: 'npm',
    preloadEntry: 'bridge.js',
    rendererFileCount: 1,
    rendererRoot: 'pages',
    runtimeArtifactSha256: DIGEST,
    runtimeBytesSha256: DIGEST,
    runtimeFileCount: 1,
    totalBytes: 1,
  },
};

/** A copy with one value replaced at a dotted path. */
function changed<Original>(original: Original, path: string, value: unknown): Original {
  // Works down the path one key at a time and copies the objects along it, so the shared original
  // stays as it was. A missing step becomes a new object. The new value is put in as it is,
  // without being spread, which keeps a getter or a cycle intact for the build to meet.
  const [key, ...rest] = path.split('.') as [string, ...string[]];
  const inner = rest.length > 0 ? changed((original as PlainRecord)[key], rest.join('.'), value) : value;
  return { ...original, [key]: inner };
}

/**
 * The default argument makes build() the valid case, and the settings sanitiser is handed in by
 * the caller.
 */
const build = (given = input) => buildBlindTestFreezeEvidence(given, sanitizeSettings);
const evidence = build();

test('the three variables turn the test on together, and the run id is kept only as a key', () => {
  const all = {
    [KEYS.runId]: ` ${RUN_ID} `,
    [KEYS.sourceInventorySha256]: DIGEST,
    [KEYS.runtimeArtifactSha256]: DIGEST,
  };
  // A blank run id or one that is not a string counts as not set, and with nothing else set the
  // test is simply off.
  for (const none of [' ', 5])
    assert.deepEqual(parseBlindTestEnvironment({ [KEYS.runId]: none as string }), { enabled: false });
  // The spaces around the run id are trimmed before hashing, so the key equals the one made from
  // the bare id.
  assert.deepEqual(parseBlindTestEnvironment(all), {
    enabled: true,
    runKey: sha256Digest(RUN_ID).slice(0, 24),
    sourceInventorySha256: DIGEST,
    runtimeArtifactSha256: DIGEST,
  });
  // One variable missing beside two that are set is an error, not a switched-off test.
  assert.throws(() => parseBlindTestEnvironment({ ...all, [KEYS.runId]: undefined }), /启动承诺不完整/);
  // The ids have 47 and 49 characters, then 48 in upper case, so both the exact length and the
  // lower case are required.
  for (const runId of [RUN_ID.slice(1), `${RUN_ID}c`, RUN_ID.toUpperCase()])
    assert.throws(() => parseBlindTestEnvironment({ ...all, [KEYS.runId]: runId }), /启动承诺无效/);
  assert.throws(() => parseBlindTestEnvironment({ ...all, [KEYS.runtimeArtifactSha256]: '' }), /启动承诺无效/);
});

test('the evidence shows the effective provider and what is set, and nothing private', () => {
  // The pattern also looks for the phrase used as a key in the session memory, since keys can give
  // away as much as values.
  assert.doesNotMatch(JSON.stringify(evidence), /private|青云杯|desktop-1-1/);
  // The comparison covers just the fields listed here. The session digest is taken over the JSON
  // text, quotation marks included. The memory scope fields come out with shop first although the
  // input names activity first, so their order is not taken from the input.
  assert.partialDeepStrictEqual(evidence, {
    session: { sessionIdSha256: sha256Digest('"desktop-1-1"') },
    gitWorktreeClean: false,
    configurationSummary: {
      provider: 'qwen',
      proxyConfigured: true,
      microphoneSelected: true,
      outputDeviceSelected: false,
      memoryScopeFieldsSet: ['shop', 'activity'],
      publicChat: { channelConfigured: true, configuredAnswerCount: 1 },
      providerConfigs: { qwen: { workspaceConfigured: true } },
    },
  });
  const later = build(changed(input, 'runtimeMetadata.priorSegmentBlindSampleMayHaveBeenObserved', true));
  assert.match(evidence.boundary, /^该文件只证明当前初始段/);
  assert.match(later.boundary, /^旧段可能已经观察/);
});

test('every private value is bound by the aggregate digest', () => {
  const paths = ['rawSavedSettings.microphoneId', 'sessionMemory.x', 'productSnapshot.x', 'marketSnapshot.x'];
  // The path is passed as the assertion message, so a failure names the value that was not bound.
  for (const path of [...paths, 'publicChatSnapshot.x'])
    assert.notEqual(build(changed(input, path, 'other')).aggregateSha256, evidence.aggregateSha256, path);
});

/**
 * The depth counts the arrays around the number: nested(2) is [[0]].
 */
const nested = (depth: number): unknown => (depth === 0 ? 0 : [nested(depth - 1)]);
const cycle: unknown[] = [];
cycle.push(cycle);

/**
 * The limits are tested from just outside: 33 levels and 100,000 entries here, against 32 and
 * 99,999 in the test that must succeed. The long string has 1,400,000 characters of 3 bytes in
 * UTF-8, which makes 4,200,000 bytes against the 4,194,304 of 4 MiB, so the limit has to be
 * measured in bytes and not in characters.
 */
const refusedInputs: [path: string, value: unknown, refusal: RegExp][] = [
  ['sample', 1, /blindTestFreezeInput 字段必须精确为：credentialStatuses, generatedAt, /],
  ['generatedAt', 'soon', /generatedAt 必须是有效时间/],
  ['runtimeMetadata.sessionId', ' ', /runtimeMetadata.sessionId 长度无效/],
  ['runtimeMetadata.primary', 'none', /runtimeMetadata.primary 不是受支持的语音翻译服务/],
  ['runtimeMetadata.segmentIndex', -1, /必须是非负安全整数/],
  ['credentialStatuses.qwen.authMode', 'none', /qwen 已配置时 authMode 不能为 none/],
  ['credentialStatuses.qwen.configured', false, /qwen 未配置时 authMode 必须为 none/],
  ['rawSavedSettings.publicChat.SourceText', '', /publicChat.SourceText 是禁止进入冻结输入的样本字段/],
  ['sessionMemory.phrases.Cookie 罐', 'jar', /sessionMemory 包含禁止的凭据字段/],
  ['sessionMemory.x', undefined, /sessionMemory.x 只允许 JSON 值/],
  ['marketSnapshot', [Infinity], /marketSnapshot.0 包含非有限数字/],
  ['marketSnapshot', new Map(), /只允许普通对象或数组/],
  ['marketSnapshot', Object.defineProperty({}, 'x', { enumerable: true, get: () => 1 }), /x 不允许访问器属性/],
  ['marketSnapshot', cycle, /不允许循环引用/],
  ['marketSnapshot', nested(33), /嵌套过深/],
  ['marketSnapshot', Array(100_000).fill([]), /过大/],
  ['marketSnapshot', '汀'.repeat(1_400_000), /超过 4 MiB/],
  ['sourceFreezeSummary.gitHead', 'main', /gitHead 格式无效/],
  ['runtimeArtifactBinding.schemaVersion', 'v1', /必须为 runtime-artifact-binding-v2/],
];
for (const [path, value, refusal] of refusedInputs)
  test(`the build refuses: ${refusal.source}`, () => assert.throws(() => build(changed(input, path, value)), refusal));

test('the build takes the deepest and the widest tree, and a term whose field is named like a sample', () => {
  // A field named sourceText is accepted in the session memory, where names can be ordinary terms,
  // although the table above has SourceText refused inside the saved settings.
  for (const tree of [nested(32), Array(99_999).fill([]), { sourceText: '' }])
    assert.doesNotThrow(() => build(changed(input, 'sessionMemory', tree)));
});

const forgeries: [path: string, value: unknown, refusal: RegExp][] = [
  ['evidenceClass', 'other', /evidenceClass 无效/],
  ['currentSegmentBlindSampleObserved', true, /不得已观察样本/],
  ['formalSourceOnlyOutcome', 'PASS', /不得声称已执行正式源码门/],
  ['releaseEvidenceUsable', true, /不得作为发布证据/],
  ['session.sessionIdSha256', 'desktop-1-1', /脱敏标识格式无效/],
  ['providerSelection.effectiveProvider', 'volcengine', /未绑定有效服务选择/],
  ['configurationSummary.publicChat.channel', 'shop', /configurationSummary.publicChat 字段必须精确为/],
  ['privacy.blindSamplePersisted', true, /必须全部为 false/],
  ['gitWorktreeClean', true, /与源码冻结摘要不一致/],
];
for (const [path, value, refusal] of forgeries)
  test(`a forged ${path} is refused even with a fitting digest`, () => {
    // The digest is computed again over the forged content. Otherwise a mismatch could refuse the
    // evidence first, and the rule for the field itself would go untested.
    const forged = changed(evidence, path, value);
    assert.throws(
      () => inspectBlindTestFreezeEvidence({ ...forged, aggregateSha256: aggregateDigest(forged) }),
      refusal,
    );
  });

function place(t: TestContext) {
  // The real path is needed because a temporary folder may itself be reached through a link, and
  // prepareBlindTestSafeRoot refuses a root given by an alias.
  const root = fs.realpathSync(temporaryFolder(t));
  fs.mkdirSync(join(root, 'desktop'));
  const safeRoot = prepareBlindTestSafeRoot(root);
  // The output directory is named but not created, since a write refuses one that already exists.
  // The object serves as the request for both writing and verifying.
  return { root, safeRoot, outputDirectory: join(safeRoot, 'one'), evidence };
}

test('a freeze is written once, and reads back as it was', (t) => {
  const request = place(t);
  const { sha256 } = writeBlindTestFreezeEvidence(request);
  assert.throws(() => writeBlindTestFreezeEvidence(request), /已存在，拒绝覆盖/);
  assert.partialDeepStrictEqual(verifyBlindTestFreezeEvidence(request), { ok: true, evidence, sha256 });
  // Finding the output directory alone shows that neither the finished write nor the refused one
  // left a lock or a temporary entry behind.
  assert.deepEqual(fs.readdirSync(request.safeRoot), ['one']);
});

test("a failed write leaves nothing but another writer's lock", (t) => {
  const request = place(t);
  holdFile(t, request.outputDirectory);
  assert.throws(() => writeBlindTestFreezeEvidence(request), { code: 'EBUSY' });
  // The wx flag fails if the file exists, so this line also proves that the failed write above
  // removed its own lock. From here on the lock belongs to somebody else: the next write must stop
  // at it and leave it in place.
  fs.writeFileSync(join(request.safeRoot, '.one.blind-freeze.lock'), '', { flag: 'wx' });
  assert.throws(() => writeBlindTestFreezeEvidence(request), { code: 'EEXIST' });
  assert.deepEqual(fs.readdirSync(request.safeRoot), ['.one.blind-freeze.lock']);
});

test('no path and no link leads out of the safe root', (t) => {
  const { root, safeRoot } = place(t);
  const writeTo = (path: string) => () =>
    writeBlindTestFreezeEvidence({ safeRoot, outputDirectory: join(safeRoot, path), evidence });
  // The link lies inside the permitted folder but points back to the root above it, so comparing
  // path text alone would not notice the way out. The junction type matters on Windows, where it
  // needs no special rights, and is ignored on other systems.
  const link = join(safeRoot, 'link');
  fs.symlinkSync(root, link, 'junction');
  assert.throws(writeTo('.'), /逃逸 safeRoot/);
  assert.throws(writeTo('../one'), /逃逸 safeRoot/);
  assert.throws(writeTo('missing/one'), /父目录必须预先存在/);
  assert.throws(writeTo('link/one'), /祖先不允许链接/);
  assert.throws(
    () => verifyBlindTestFreezeEvidence({ safeRoot, outputDirectory: link }),
    /冻结输出目录 必须是非链接目录/,
  );
  assert.throws(() => prepareBlindTestSafeRoot(join(link, 'desktop')), /repositoryRoot 不允许链接或路径别名/);
});

/**
 * Writes the digest file to match the new text, so that verification gets past that comparison and
 * reaches the later checks.
 */
function rewrite(directory: string, text: string): void {
  fs.writeFileSync(join(directory, 'freeze.json'), text);
  fs.writeFileSync(join(directory, 'freeze.sha256'), `${sha256Digest(text)}  freeze.json\n`);
}

/**
 * The last two cases both store compact JSON with a fitting file digest. The one with unchanged
 * values is refused for its form, the one with a changed contextSha256 for its aggregate digest,
 * so the aggregate must be checked before the form.
 */
const tamperings: [tamper: (directory: string) => void, refusal: RegExp][] = [
  [(directory) => fs.appendFileSync(join(directory, 'freeze.json'), ' '), /freeze.sha256 与 freeze.json 不匹配/],
  [(directory) => fs.writeFileSync(join(directory, 'notes'), ''), /必须且只能包含/],
  [(directory) => rewrite(directory, JSON.stringify(evidence)), /不是规范化冻结文件/],
  [(directory) => rewrite(directory, JSON.stringify({ ...evidence, contextSha256: DIGEST })), /aggregateSha256 不匹配/],
];
for (const [tamper, refusal] of tamperings)
  test(`reading back notices: ${refusal.source}`, (t) => {
    const request = place(t);
    // A valid freeze is written first and then altered, so the refusal comes from the tampering
    // and not from the way the files were made.
    tamper(writeBlindTestFreezeEvidence(request).outputDirectory);
    assert.throws(() => verifyBlindTestFreezeEvidence(request), refusal);
  });

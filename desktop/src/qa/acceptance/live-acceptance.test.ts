/*
 * Exercises the checklist store against real files in temporary folders, with a fixed clock so
 * that whole states can be compared. Valid updates are followed through to the summary and the
 * public export, while refused ones must leave the file's text as it was. A table of stored files
 * then checks how each kind of damage or old format is reported on loading, and that reading alone
 * never rewrites the file. The last tests make the disk itself fail: a held file, a rename that
 * goes wrong and a folder in the file's place.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { dirname, join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { sha256Digest } from '../../base/digest.ts';
import { holdFile } from '../../base/testing/held-file.ts';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { CHECKPOINT_IDS } from './checkpoints.ts';
import { createLiveAcceptanceStore } from './live-acceptance.ts';
import { buildPublicLiveAcceptanceExport } from './public-export.ts';

/**
 * Already in the normalized UTC form with milliseconds, so it comes back unchanged as `updatedAt`
 * and can be compared exactly.
 */
const NOW = '2026-06-01T00:00:00.000Z';
const LOCAL = 'local_audio_route';
const WITH_ACCOUNT = { tiktokAccountAvailable: true };
/**
 * A pass without file size, hash or attestation. Its values are deliberately not in stored form:
 * mixed slashes, a +08:00 offset and spaces around the tester. The export test expects `live.mp4`,
 * 08:00+08:00 as 00:00Z, and the trimmed name.
 */
const observed = {
  status: 'passed',
  evidenceClass: 'real-observation',
  evidencePath: 'C:\\Users\\小王\\录屏/live.mp4',
  observedAt: '2026-05-01T08:00:00+08:00',
  tester: ' 小王 ',
};
/**
 * Adds the fingerprint, again in forms that need normalizing: the text '12' is exported as the
 * number 12, and the upper-case hash in lower case.
 */
const passed = {
  ...observed,
  evidenceSizeBytes: '12',
  evidenceSha256: 'AB'.repeat(32),
  evidenceModifiedAt: '2026-05-01T00:00:00.123456789Z',
  evidenceAttestation: 'operator-confirmed-real-observation',
};

/**
 * With no content the file stays missing. A string is written as it is, which allows broken JSON,
 * and anything else is serialized first.
 */
function storeWith(t: TestContext, content?: unknown) {
  const filePath = join(temporaryFolder(t), 'live-acceptance-v1.json');
  if (content !== undefined)
    fs.writeFileSync(filePath, typeof content === 'string' ? content : JSON.stringify(content));
  const text = () => fs.readFileSync(filePath, 'utf8');
  // The store's methods use closures and not `this`, so they still work after being spread here or
  // destructured by a test.
  return { ...createLiveAcceptanceStore({ filePath, now: NOW }), filePath, text };
}

test('a new installation has nothing passed, and reading creates no file', (t) => {
  const store = storeWith(t);
  const { recovery, summary } = store.summarize();
  assert.deepEqual(recovery, { kind: 'missing', performed: false, warnings: [] });
  // Without an account, the five checkpoints that need one count as blocked and not as untested;
  // the next call with an account shows all 7 as untested.
  assert.deepEqual(summary.counts, { untested: 2, passed: 0, failed: 0, blocked: 5 });
  assert.deepEqual(summary.blockedCheckpointIds, CHECKPOINT_IDS.slice(2));
  assert.equal(store.summarize(WITH_ACCOUNT).summary.counts.untested, 7);
  assert.equal(fs.existsSync(store.filePath), false);
});

test('all seven count as passed only while the account is available', (t) => {
  const store = storeWith(t);
  for (const id of CHECKPOINT_IDS) store.updateCheckpoint(id, passed, WITH_ACCOUNT);
  assert.partialDeepStrictEqual(store.summarize(WITH_ACCOUNT), {
    recovery: { kind: 'current' },
    summary: { allPassed: true, localReady: true, tiktokReady: true },
  });
  // Losing the account changes how the record is judged, not the record: `recordedStatus` stays
  // 'passed' while `status` becomes 'blocked', so the five account checkpoints are pending again.
  const { summary } = store.summarize();
  assert.partialDeepStrictEqual(summary, { allPassed: false, localReady: true, tiktokReady: false });
  assert.partialDeepStrictEqual(summary.checkpoints[2], { recordedStatus: 'passed', status: 'blocked' });
  assert.deepEqual(summary.pendingCheckpointIds, CHECKPOINT_IDS.slice(2));
});

test('the export names the evidence without its folder, and a later failure clears it', (t) => {
  const store = storeWith(t);
  const exported = () => buildPublicLiveAcceptanceExport(store.summarize()).state.checkpoints[LOCAL];
  store.updateCheckpoint(LOCAL, passed);
  const sha256 = 'ab'.repeat(32);
  // The evidence id is the first 24 characters of a digest over checkpoint id and file hash, so
  // the same recording gets a different id under another checkpoint. The folder, which contains a
  // user name, must not appear.
  assert.deepEqual(exported(), {
    status: 'passed',
    observedAt: '2026-05-01T00:00:00.000Z',
    tester: '小王',
    evidence: {
      evidenceId: sha256Digest(`${LOCAL}:${sha256}`).slice(0, 24),
      fileName: 'live.mp4',
      sizeBytes: 12,
      sha256,
    },
    updatedAt: NOW,
  });
  // A pass without a fingerprint is still accepted by the store, but it has no evidence to export.
  store.updateCheckpoint(LOCAL, observed);
  assert.equal(exported().evidence, null);
  // The update names only a status, yet the earlier time and tester must go too, or a failure
  // would carry the proof of an old pass.
  store.updateCheckpoint(LOCAL, { status: 'failed' });
  assert.deepEqual(exported(), { status: 'failed', observedAt: '', tester: '', evidence: null, updatedAt: NOW });
});

/**
 * Each difference is spread over `passed`, so a row breaks one rule of an otherwise valid update;
 * an `undefined` value overrides the good one. The id 'constructor' guards against a lookup that
 * finds members inherited from `Object.prototype`.
 */
const refusedUpdates: [difference: object, refusal: RegExp, id?: string][] = [
  [{}, /未知验收检查点：constructor/, 'constructor'],
  [{}, /TikTok 账号尚未明确可用/, 'tiktok_true_push'],
  [{ note: 'x' }, /的更新内容包含不允许保存的字段：note$/],
  [{ note: [{ 'Session-Id': 1 }], 原始公屏: 1 }, /原始转写字段：\$\.note\.0\.Session-Id、\$\.原始公屏$/],
  [{ status: undefined }, /必须明确填写 status/],
  [{ status: 'done' }, /状态只允许/],
  [{ status: 'untested' }, /不能携带验收证据/],
  [{ evidenceClass: 'mock' }, /evidenceClass 必须是 real-observation/],
  [{ tester: ' ' }, /检查点 local_audio_route的 tester不能为空/],
  [{ tester: '小\u200b王' }, /tester不能包含控制字符/],
  [{ observedAt: '2026-05-01T08:00:00' }, /必须是带时区的 ISO 时间/],
  [{ observedAt: '2026-02-30T08:00:00Z' }, /observedAt不是有效时间/],
  [{ evidenceSizeBytes: 0 }, /必须是正整数/],
  [{ evidenceSha256: 'ab' }, /64 位 SHA-256/],
  [{ evidenceAttestation: undefined }, /真实观察声明/],
];
for (const [difference, refusal, id = LOCAL] of refusedUpdates)
  test(`refuses an update with ${refusal.source}`, (t) => {
    // '{}' is a file that loads in need of migration, so any save would replace its text. Finding
    // it unchanged proves that the refusal came before the write.
    const store = storeWith(t, '{}');
    assert.throws(() => store.updateCheckpoint(id, { ...passed, ...difference }), refusal);
    assert.equal(store.text(), '{}');
  });

test('a save refuses unknown fields, unknown checkpoints and a cycle', (t) => {
  const { save } = storeWith(t);
  const cycle: Record<string, unknown> = {};
  // The object is its own `checkpoints`, so a walk without a record of visited objects would never
  // end.
  cycle.checkpoints = cycle;
  assert.throws(() => save({ extra: 1 }), /验收状态 包含不允许保存的字段：extra/);
  assert.throws(() => save({ checkpoints: { other: {} } }), /未知检查点：other/);
  assert.throws(() => save({ checkpoints: { [LOCAL]: { status: 'failed', sessionId: 1 } } }), /禁止保存密钥/);
  assert.throws(() => save(cycle), /循环引用/);
});

const holding = (checkpoint: unknown, more = {}) => ({
  schemaVersion: 1,
  checkpoints: { [LOCAL]: checkpoint },
  ...more,
});
const failed = { status: 'failed' };
/**
 * Builds the text directly, since the depth is the point. For example, `nested('[', ']', 2)` puts
 * `[[0]]` under `x`.
 */
const nested = (opening: string, closing: string, depth: number) =>
  `{"schemaVersion":1,"checkpoints":{},"x":${opening.repeat(depth)}0${closing.repeat(depth)}}`;

/**
 * The expected warnings are matched after joining them with '|', so `/^$/` means none and `[^|]*$`
 * means exactly one. Padding adds spaces, which JSON allows, to reach 262,144 bytes or one more.
 * 9999-12-31T23:00-10:00 is 09:00 UTC on 1 January 10000, a year the stored time format cannot
 * hold. Both nested files stay under the size limit, so it is the depth that is tested: 30,000
 * levels of 8 characters make about 240,000.
 */
const storedFiles: [what: string, content: unknown, kind: string, status: string, warnings: RegExp][] = [
  ['of the largest size', JSON.stringify(holding(failed)).padEnd(262_144), 'current', 'failed', /^$/],
  ['one byte larger', JSON.stringify(holding(failed)).padEnd(262_145), 'oversized', 'untested', /超过 262144 字节/],
  ['with a byte-order mark', '\uFEFF{}', 'corrupt', 'untested', /已损坏/],
  ['that holds a list', [], 'corrupt', 'untested', /顶层格式无效/],
  ['passed by nobody', holding({ ...passed, tester: '' }), 'repaired', 'untested', /缺少真实观察证据/],
  ['with mock evidence', holding({ status: 'blocked', evidenceClass: 'mock' }), 'repaired', 'blocked', /保留 blocked/],
  ['with an unknown status', holding({ status: 'ok' }), 'repaired', 'untested', /状态无效/],
  ['with a checkpoint that is null', holding(null), 'repaired', 'untested', /格式无效/],
  ['dated after 9999', holding(failed, { updatedAt: '9999-12-31T23:00:00-10:00' }), 'repaired', 'failed', /时间无效/],
  ['in the old list form', { items: [{ checkpointId: LOCAL, ...failed }] }, 'migrated', 'failed', /^已将旧版[^|]*$/],
  ['without checkpoints', {}, 'migrated', 'untested', /^已将旧版.*\|未找到可识别/],
  ['with a secret', holding({ ...failed, sessionId: 'x' }), 'migrated', 'failed', /local_audio_route\.sessionId$/],
  ['of deeply nested lists', nested('[', ']', 100_000), 'current', 'untested', /^$/],
  ['of deeply nested secrets', nested('{"pwd":', '}', 30_000), 'migrated', 'untested', /字段：\$\.x\.pwd、/],
];
for (const [what, content, kind, status, warnings] of storedFiles)
  test(`a file ${what} loads as ${kind}, and only an update replaces it`, (t) => {
    const store = storeWith(t, content);
    const before = store.text();
    const { state, recovery } = store.summarize();
    assert.equal(recovery.kind, kind);
    assert.equal(recovery.performed, kind !== 'current');
    assert.match(recovery.warnings.join('|'), warnings);
    assert.equal(state.checkpoints[LOCAL].status, status);
    assert.equal(store.text(), before);

    // Updates a different checkpoint, so the status of `LOCAL` after the reload shows that the
    // repaired state was carried into the new file.
    store.updateCheckpoint('public_chat_send', failed);
    assert.partialDeepStrictEqual(store.load(), {
      recovery: { kind: 'current' },
      state: { checkpoints: { [LOCAL]: { status } } },
    });
  });

/**
 * The first lock blocks reading as well; the second allows reading, so the update gets as far as
 * replacing the file and fails there.
 */
const locks = [
  [false, /验收状态文件无法读取：EBUSY/],
  [true, /验收状态无法原子保存：EBUSY/],
] as const;
for (const [readable, refusal] of locks)
  test(`a file that another program holds keeps its checkpoints: ${refusal.source}`, (t) => {
    const store = storeWith(t, holding(passed));
    const release = holdFile(t, store.filePath, { readable });
    // Showing an unreadable file falls back to defaults marked 'corrupt'. The update on the next
    // line must throw instead, because saving those defaults would erase the recorded pass.
    assert.equal(store.load().recovery.kind, readable ? 'current' : 'corrupt');
    assert.throws(() => store.updateCheckpoint('public_chat_send', failed), refusal);
    release();
    assert.equal(store.updateCheckpoint('public_chat_send', failed).checkpoints[LOCAL].status, 'passed');
    // The failed attempt must not leave its temporary file behind.
    assert.deepEqual(fs.readdirSync(dirname(store.filePath)), ['live-acceptance-v1.json']);
  });

test('a store needs a path', () => {
  for (const filePath of [' ', undefined])
    assert.throws(() => createLiveAcceptanceStore({ filePath: filePath as string }), /文件路径不能为空/);
});

test('a write that does not read back is reported', (t) => {
  const store = storeWith(t);
  // Puts a different state in place instead of moving the temporary file, so the write seems to
  // succeed and only the comparison after it can notice.
  t.mock.method(fs, 'renameSync', () => fs.writeFileSync(store.filePath, JSON.stringify(holding(failed))));
  assert.throws(() => store.updateCheckpoint(LOCAL, passed), /读回校验失败/);
});

test('a folder in place of the file is shown as damage, and never written to', (t) => {
  const store = storeWith(t);
  // `stat` succeeds on a folder, so this reaches the check for a regular file and not the one for
  // a missing entry.
  fs.mkdirSync(store.filePath);
  assert.equal(store.summarize().recovery.kind, 'corrupt');
  assert.throws(() => store.updateCheckpoint('public_chat_send', failed), /不是普通文件/);
});

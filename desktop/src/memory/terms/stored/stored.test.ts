/*
 * Drives the stored memory through the public store, on a real database file for each test.
 * Requests go in as a page or an import file would send them, and the checks read back answers,
 * snapshots and histories. Where the store's own answer would prove too little, a test reads the
 * file's bytes or opens the database beside the store. The clock stands still unless a test moves
 * it, so times can be compared exactly.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import { execIn, fileOf, manyTerms, openedStore, rowsIn, term } from '../testing/opened-store.ts';

test('a request that breaks a rule is refused in its own words and changes nothing', (t) => {
  const { store } = openedStore(t);
  store.upsert(term('杯', 'cup'));
  const { entry, snapshot } = store.upsert(term('壶', 'pot'));
  // Each case changes an otherwise valid term. The last two have ids of the right form: the first
  // belongs to no entry, the second to 壶 while the text is already that of 杯.
  for (const [difference, message] of [
    [{ scope: { refresh_token: '' } }, '记忆库不能保存 API Key、Token、密码或其他密钥字段'],
    [{ sourceText: 7 }, '中文原词不能为空'],
    [{ sourceText: 'a'.repeat(121), targetLanguage: 'zh' }, '原词不能超过 120 个字符'],
    [{ targetText: 'x'.repeat(301) }, '固定译法不能超过 300 个字符'],
    [{ targetLanguage: 'english' }, '目标语言格式不正确'],
    [{ scope: { shop: '店'.repeat(81) } }, '内容不能超过 80 个字符'],
    [{ validFrom: '明天' }, '生效时间格式不正确'],
    [{ validFrom: '2025-01-01', validUntil: '2025-01-01' }, '失效时间必须晚于生效时间'],
    [{ priority: 100.5 }, '记忆优先级必须在 0 到 100 之间'],
    [{ id: `mem_${'0'.repeat(32)}` }, '要修改的记忆不存在，请刷新后重试'],
    [{ id: entry.id, sourceText: '杯' }, '同一范围已经有相同原词，请直接修改已有记忆'],
  ] as const)
    assert.throws(() => store.upsert(term('碗', 'bowl', difference)), { message });
  // The snapshot from before the eleven refusals must still hold in full, not just the two
  // entries.
  assert.deepEqual(store.getSnapshot(), snapshot);
});

test('a deleted term leaves none of its words in the files', (t) => {
  const { store, filePath } = openedStore(t);
  const { entry } = store.upsert(term('麦饭石炒锅', 'maifan skillet'));
  store.upsert(term('云朵保温杯', 'cloud thermos'));
  store.createCandidate(term('云朵保温杯套装', 'thermos bundle'));
  // Searches the raw bytes of the database and of its write-ahead log, where deleted rows could
  // linger unseen by a query.
  const found = () =>
    ['', '-wal'].flatMap((suffix) => {
      const bytes = readFileSync(filePath + suffix);
      return ['麦饭石', 'maifan', 'skillet', '云朵', 'thermos', 'bundle'].filter((word) => bytes.includes(word));
    });
  store.remove(entry.id);
  // The words of the other terms must still be found, which shows that the search works. A set,
  // because a word may stand in both files.
  assert.deepEqual(new Set(found()), new Set(['云朵', 'thermos', 'bundle']));
  store.clear();
  assert.deepEqual(found(), []);
});

test('the same term and scope replaces its entry, also in a full memory', (t) => {
  const { store } = openedStore(t);
  // The full-width letter and the outer spaces must not make this a different term from the plain
  // logo below.
  const { id } = store.upsert(term(' Ｌogo ', 'a token', { category: 'correction' })).entry;
  // With the entry above this makes 500, the limit. These are disabled, so only one entry counts
  // as active below.
  store.importData(fileOf(manyTerms(499, { enabled: false })));
  // Priority 85.5 rounds to 86, the approval is forced, and the category falls back to term
  // because this request names none. Revision 3 stands for two saves and one import.
  assert.partialDeepStrictEqual(store.upsert(term('logo', 'mark', { priority: '85.5', approved: false })), {
    entry: { id, sourceText: 'logo', version: 2, priority: 86, approved: true, category: 'term' },
    replacedExisting: true,
    snapshot: { revision: 3, summary: { total: 500, active: 1 } },
  });
  // Another scope makes it another entry, which would be number 501.
  assert.throws(() => store.upsert(term('logo', 'mark', { scope: { shop: 'A' } })), /已达到 500 条上限/);
});

test('a term replaces its entry in the spelling of an earlier version, which made ™ and accents plain', (t) => {
  const { store } = openedStore(t);
  // These are the compatibility forms of the two spellings below: ™ becomes TM, and the
  // free-standing accent becomes a space with a combining accent, whose double space shrinks to
  // one.
  store.importData(fileOf([term('Gore-TexTM', 'old'), term('Rock \u0301n Roll', 'old')]));
  for (const typed of ['Gore-Tex™', 'Rock ´n Roll'])
    assert.equal(store.upsert(term(typed, 'new')).replacedExisting, true);
});

test('a rollback is a new version, unless the old one is damaged or its term is taken', (t) => {
  const { store, filePath } = openedStore(t);
  const { id } = store.upsert(term('杯', 'cup')).entry;
  // The id makes this an edit of the same entry although the term changes, so it becomes version
  // 2.
  store.upsert(term('杯子', 'mug', { id }));
  store.setEntryEnabled(id, false);
  assert.partialDeepStrictEqual(store.rollback(id, 1).entry, { targetText: 'cup', enabled: true, version: 4 });
  const kinds = store.getVersions(id).map(({ changeKind }) => changeKind);
  assert.deepEqual(kinds, ['rollback-from-1', 'disabled', 'manual-edit', 'manual-create']);
  // The rollback gave 杯子 free, and a second entry takes it now. Version 2 of the first entry can
  // therefore no longer return.
  store.upsert(term('杯子', 'glass'));
  // Only the first entry has a version 3, so the damage hits a single row.
  execIn(filePath, "UPDATE memory_versions SET snapshot_json = '{' WHERE version_number = 3");
  assert.throws(() => store.rollback(id, 2), /词条冲突/);
  assert.throws(() => store.rollback(id, 3), /历史版本内容损坏/);
  assert.throws(() => store.rollback(id, 9), /历史版本不存在/);
  // The newest version comes first, so index 1 is the damaged version 3. It is listed with an
  // empty term instead of throwing.
  assert.equal(store.getVersions(id)[1]!.sourceText, '');
});

test('suggestions merge, a risky one needs a second confirmation, and its evidence follows the entry', (t) => {
  const { store, filePath } = openedStore(t);
  const { id } = store.createCandidate(term('包邮', 'free post')).candidate;
  // The same term joins the waiting candidate: its id stays, the newer translation wins, and the
  // risk is added.
  const merged = store.createCandidate(term('包邮', 'free shipping', { highRisk: true }));
  assert.partialDeepStrictEqual(merged, {
    candidate: { id, evidenceKind: 'operator-suggestion' },
    replacedExisting: true,
  });
  // A candidate has no effect on a session before it is approved.
  assert.equal(store.getSessionContext({ targetLanguage: 'en' }).appliedCount, 0);
  assert.throws(() => store.resolveCandidate(id, 'approve'), /必须再次人工确认/);
  // The refused approval must leave the candidate pending, or the next one could not succeed.
  assert.throws(() => store.resolveCandidate(id, 'approve', { confirmedHighRisk: true, targetText: '' }), /不能为空/);

  // The approval may set the priority, but its highRisk of false does not lower the risk of the
  // candidate.
  const { memory } = store.resolveCandidate(id, 'approve', { confirmedHighRisk: true, priority: 5, highRisk: false });
  assert.partialDeepStrictEqual(memory, { targetText: 'free shipping', priority: 5, highRisk: true, effective: true });
  const evidence = () => rowsIn(filePath, 'SELECT memory_id FROM memory_evidence').map((row) => row.memory_id);
  // Both suggestions left evidence, and both pieces now point to the one entry.
  assert.deepEqual(evidence(), [memory!.id, memory!.id]);
  assert.throws(() => store.resolveCandidate(id, 'reject'), /不存在或已经处理/);

  store.remove(memory!.id);
  assert.deepEqual(evidence(), []);
  // The decision outlives the entry; only its link is emptied.
  assert.partialDeepStrictEqual(store.listCandidates(), [{ status: 'approved', memoryId: null }]);
  const again = store.createCandidate(term('包邮', 'free')).candidate;
  assert.partialDeepStrictEqual(store.resolveCandidate(again.id, 'reject'), {
    candidate: { status: 'rejected' },
    memory: null,
  });
});

test('an export comes back whole after a clear, and an import is all or nothing', (t) => {
  const { store } = openedStore(t);
  // Of the 600 candidates an import keeps 500, which fills the list for the refusal below.
  store.importData(
    fileOf([term('杯', 'cup', { approved: false })], { candidates: manyTerms(600, { status: 'pending' }) }),
  );
  assert.throws(() => store.createCandidate(term('壶', 'pot')), /待确认记忆已达到 500 条上限/);
  const file = store.exportData();
  // Names the exact fields and their order, so a derived one such as effective cannot slip into a
  // backup.
  assert.equal(
    Object.keys(file.entries[0]!).join(' '),
    'id category sourceText targetText targetLanguage enabled approved priority scope validFrom validUntil highRisk version createdAt updatedAt',
  );
  store.clear();
  const { snapshot, ...counts } = store.importData(file);
  assert.deepEqual(counts, { imported: 1, candidates: 500, replaced: 0 });
  // Even the times agree: the clock has not moved, and the first entry of a file gets the time of
  // the import itself.
  assert.deepEqual(store.exportData().entries, file.entries);

  // In the last case 壶 could be saved before 杯 is refused. The snapshot compared below shows that
  // it did not stay.
  for (const [refused, message] of [
    [[], /导入文件格式不正确/],
    [fileOf([], { candidates: [{ accessKey: 1 }] }), /包含密钥字段/],
    [fileOf([], { schemaVersion: 3 }), /不是受支持的/],
    [fileOf(manyTerms(501)), /单次导入不能超过 500 条/],
    [fileOf([term('壶', 'pot'), term('杯', 'mug', { id: `mem_${'1'.repeat(32)}` })]), /已经有相同原词.*：“杯”。/],
  ] as const)
    assert.throws(() => store.importData(refused), message);
  // Candidates are read only from a file of version 2, so this one holds nothing to save and the
  // memory stays as it was.
  assert.deepEqual(store.importData(fileOf([], { schemaVersion: 1, candidates: file.candidates })).snapshot, snapshot);
});

test('a session takes the same terms along after they were moved to another computer', (t) => {
  const office = openedStore(t);
  const studio = openedStore(t);
  for (const typed of manyTerms(200)) {
    office.store.upsert(typed);
    // One second between the terms gives each its own time, so it is certain which are the latest.
    office.clock.tick(1000);
  }
  studio.store.importData(office.store.exportData());
  const [prepared, taken] = [office, studio].map(({ store }) => store.getSessionContext({ targetLanguage: 'en' }));
  assert.equal(prepared!.entries[0]!.sourceText, '第199号商品');
  // Compares lists of pairs, so the order of the phrases counts as well as their content.
  assert.deepEqual(Object.entries(taken!.phrases), Object.entries(prepared!.phrases));
});

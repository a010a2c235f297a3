/*
 * Opens the term store over databases that are damaged, locked, old or too new, and checks what
 * survives on disk and what the seller is told. The tests prepare a file through a first store or
 * with raw SQL, then open a store on the same path and compare its snapshot, recovery status,
 * events and neighbouring files. A store is closed before its file is changed from outside, and
 * opening the path again shows what lasts from one start to the next.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import fs from 'node:fs';
import { dirname } from 'node:path';
import { test } from 'node:test';
import { forbidWriting, holdFile } from '../../../base/testing/held-file.ts';
import { codedError } from '../../../shared/errors.ts';
import { databasePath, execIn, fileOf, manyTerms, openedStore, rowsIn, term } from '../testing/opened-store.ts';

/**
 * The suffix comes from the time `now` gives when the damage is found, so this constant must match
 * the clock of the test store.
 */
const ASIDE = 'memory-v1.sqlite.corrupt-20250301T081530123Z';

/**
 * Finds the page of the candidates table that lies furthest back in the file. In dbstat an index
 * goes by its own name, so no index page is picked.
 */
const LAST_PAGE = "SELECT max(pgoffset) AS offset FROM dbstat WHERE name = 'memory_candidates'";

/**
 * The number is how many of the 50 imported entries the rebuilt store must still have. Noise and a
 * cut at 10,000 bytes, inside the third page of 4096, leave none; the other two damages spare the
 * entries.
 */
const damages: Record<string, [damage: (path: string) => void, terms: number]> = {
  'is noise': [(path) => fs.writeFileSync(path, randomBytes(20_000)), 0],
  'is cut off': [(path) => fs.truncateSync(path, 10_000), 0],
  'lacks its settings': [(path) => execIn(path, 'DROP TABLE memory_settings'), 50],
  'has one bad page among its candidates': [
    (path) => {
      const offset = Number(rowsIn(path, LAST_PAGE)[0]!.offset);
      // Overwrites exactly one page and keeps the file's length: an offset of 40,960 changes bytes
      // 40,960 to 45,055. The entries stay readable, but lost candidates alone are enough for a
      // warning.
      fs.writeFileSync(path, fs.readFileSync(path).fill(0xa5, offset, offset + 4096));
    },
    50,
  ],
};
for (const [what, [damage, terms]] of Object.entries(damages))
  test(`a database that ${what} is set aside but for ${terms} terms, and every start warns until the seller acknowledges it`, (t) => {
    const { store: old, filePath } = openedStore(t);
    old.importData(fileOf(manyTerms(50), { candidates: manyTerms(50, { status: 'pending' }) }));
    // When its last connection closes, SQLite folds the write-ahead log into the main file. The
    // damage then meets the rows themselves and not an outdated copy.
    old.close();
    damage(filePath);

    const { store: rebuilt } = openedStore(t, { filePath });
    const recovery = { kind: 'corrupt-rebuilt', acknowledged: false, recoveredFilename: ASIDE };
    const { summary, recovery: status } = rebuilt.getSnapshot();
    assert.equal(summary.total, terms);
    assert.partialDeepStrictEqual(status, recovery);
    assert.ok(fs.readdirSync(dirname(filePath)).includes(ASIDE));
    rebuilt.close();

    // The database is sound again by now, so this start can know of the loss only from the marker
    // file.
    const { store, events } = openedStore(t, { filePath });
    // This is the text of `readRecoveryMarker`; the start that rebuilds returns a different one
    // from `writeRecoveryMarker`.
    const warning = '上次记忆库损坏重建尚未由主播确认；确认前禁止启动译音';
    assert.partialDeepStrictEqual(store.getRecoveryStatus(), { ...recovery, warning });
    assert.throws(() => store.acknowledgeRecovery({ confirmed: 'true' }), /必须由主播明确确认/);
    store.acknowledgeRecovery({ confirmed: true });
    // A repeated acknowledgement succeeds but must not be reported again, hence the single event
    // below.
    assert.equal(store.acknowledgeRecovery({ confirmed: true }).recovery.acknowledged, true);
    assert.equal(events.filter(({ type }) => type.endsWith('_acknowledged')).length, 1);
    store.close();
    assert.equal(openedStore(t, { filePath }).store.getRecoveryStatus().kind, 'none');
  });

test('a database that has lost only its records of use is rebuilt without a warning', (t) => {
  const { store: old, filePath } = openedStore(t);
  old.importData(fileOf(manyTerms(50)));
  const { entries, revision } = old.getSnapshot();
  old.close();
  // The loss shows when `createUsageTable` compiles its statements, which sends `openDatabase`
  // into the rebuild. Lost usage rows alone do not count as lost terms.
  execIn(filePath, 'DROP TABLE memory_usage_events');
  // A virus scanner looks at the new marker while it is removed.
  t.mock.method(fs, 'rmSync', () => assert.fail(codedError('EBUSY')), { times: 2 });
  const { store } = openedStore(t, { filePath });
  assert.partialDeepStrictEqual(store.getSnapshot(), { entries, revision, recovery: { kind: 'none' } });
});

test('a marker that can be neither read nor removed keeps the voice off', (t) => {
  const filePath = databasePath(t);
  // A directory passes `existsSync` but cannot be read as JSON, so the marker counts as invalid.
  // `rmSync` without `recursive` refuses it too, so the acknowledgement fails and the status must
  // stay unacknowledged.
  fs.mkdirSync(`${filePath}.recovery.json`);
  const { store } = openedStore(t, { filePath });
  assert.throws(() => store.acknowledgeRecovery({ confirmed: true }), /无法保存记忆库恢复确认/);
  assert.partialDeepStrictEqual(store.getRecoveryStatus(), { kind: 'recovery-marker-invalid', acknowledged: false });
});

test('a newer database stays where it is, and an empty memory keeps the voice off', (t) => {
  const filePath = databasePath(t);
  execIn(filePath, 'PRAGMA user_version = 3');
  const { store, events } = openedStore(t, { filePath });
  assert.partialDeepStrictEqual(store.getRecoveryStatus(), { kind: 'unavailable', acknowledged: false });
  const reason = '记忆库版本 3 高于当前程序支持的 2，已拒绝降级写入';
  assert.partialDeepStrictEqual(events, [{ type: 'memory.database_unavailable', detail: { reason } }]);
  // The change goes to the in-memory database. The directory must then still hold the one file,
  // with no set-aside copy and no marker.
  store.upsert(term('杯', 'cup'));
  assert.deepEqual(fs.readdirSync(dirname(filePath)), ['memory-v1.sqlite']);
});

test('a database that a backup holds for a moment takes every change, and one that nobody may write to is told of', (t) => {
  const filePath = databasePath(t);
  openedStore(t, { filePath }).store.close();
  // Given a count, the hold ends while the opening is still being retried, so the term reaches the
  // file. The later call has no count, and that start falls back to memory.
  forbidWriting(t, filePath, 2);
  const { store } = openedStore(t, { filePath });
  store.upsert(term('杯', 'cup'));
  store.close();
  forbidWriting(t, filePath);
  const { summary, recovery } = openedStore(t, { filePath }).store.getSnapshot();
  // The one term was copied from the file into memory, so it can be used although the status is
  // unavailable.
  assert.deepEqual([summary.total, recovery.kind], [1, 'unavailable']);
});

const ID = `mem_${'a'.repeat(32)}`;
/**
 * Revision 7 differs from the 0 of a new database, so finding it later proves that the old
 * settings row was kept.
 */
const version1 = (category: string) => `
  CREATE TABLE memory_settings (singleton PRIMARY KEY, enabled, revision, updated_at);
  INSERT INTO memory_settings VALUES (1, 1, 7, '2024-01-02T00:00:00.000Z');
  CREATE TABLE memory_entries (id, category, source_text, source_key, target_text, target_language, enabled, approved,
    created_at, updated_at);
  INSERT INTO memory_entries VALUES ('${ID}', '${category}', '保温杯', '保温杯', 'flask', 'en', 1, 1,
    '2024-01-01T00:00:00.000Z', '2024-01-02T00:00:00.000Z');
  PRAGMA user_version = 1`;

test('a version-1 database is copied, migrated and indexed', (t) => {
  const filePath = databasePath(t);
  execIn(filePath, version1('product'));
  holdFile(t, `${filePath}.pre-v2.bak`, { attempts: 3 });
  const { store } = openedStore(t, { filePath });
  assert.partialDeepStrictEqual(store.getSnapshot(), { revision: 7, entries: [{ id: ID, priority: 80, version: 1 }] });
  assert.partialDeepStrictEqual(store.getVersions(ID), [{ changeKind: 'migrated-v1', targetText: 'flask' }]);
  assert.deepEqual(rowsIn(`${filePath}.pre-v2.bak`, 'SELECT id FROM memory_entries'), [{ id: ID }]);
  // Changes the migrated term instead of adding one. The index must lose 'flask', which the update
  // trigger sees to.
  store.upsert(term('保温杯', 'tumbler'));
  assert.deepEqual(rowsIn(filePath, 'SELECT target_text FROM memory_items_fts'), [{ target_text: 'tumbler' }]);
});

/**
 * The values fill category, source_text, source_key and target_text. The first row fails the
 * category check, the second is filtered out for its NULL key, and the third meets the unique key
 * already taken by 'flask', whose later `updated_at` is inserted first.
 */
const oddRows = {
  'breaks a rule': "'slogan', '锅', '锅', 'pan'",
  'lacks a text': "'term', '锅', NULL, 'pan'",
  'is an older translation of the same term': "'term', '保温杯', '保温杯', 'bottle'",
};
for (const [what, texts] of Object.entries(oddRows))
  test(`a version-1 row that ${what} stays in the copy, the others come over, and the seller is told once`, (t) => {
    const filePath = databasePath(t);
    execIn(filePath, version1('product'));
    execIn(filePath, `INSERT INTO memory_entries VALUES ('odd', ${texts}, 'en', 1, 1, '2023', '2023')`);
    const { store } = openedStore(t, { filePath });
    const recovery = { requiresAcknowledgement: true, recoveredFilename: 'memory-v1.sqlite.pre-v2.bak' };
    assert.partialDeepStrictEqual(store.getSnapshot(), { entries: [{ id: ID, targetText: 'flask' }], recovery });
    // The partial comparison above would let a further entry pass, so the length is checked
    // separately.
    assert.equal(store.getSnapshot().entries.length, 1);
    assert.equal(rowsIn(`${filePath}.pre-v2.bak`, 'SELECT id FROM memory_entries').length, 2);
    store.acknowledgeRecovery({ confirmed: true });
    store.close();
    assert.equal(openedStore(t, { filePath }).store.getRecoveryStatus().kind, 'none');
  });

test('a closed store refuses, and its recall falls back', (t) => {
  const { store } = openedStore(t);
  store.close();
  // Passed without a wrapper, so `getSnapshot` has to work without `this`.
  assert.throws(store.getSnapshot, /记忆库已经关闭/);
  assert.throws(() => store.beginSession({ sessionId: 's' }), /记忆库已经关闭/);
  const fallback = { fallback: true, revision: 0, fallbackReason: '记忆库已经关闭' };
  assert.partialDeepStrictEqual(store.safeRecallForSentence(term('杯', '')), fallback);
});

/*
 * Exercises the transcript store through its public calls, on real temporary folders and with a
 * codec made for tests. `recording` opens a session named `live` and hands out what a test needs
 * to disturb it: the codec to make encryption fail or to count its calls, the account to sign out
 * or switch in mid-call, and the metadata path to damage files on disk. Results are then mostly
 * read back with `get` and `list`, which go to the disk and not to the open record. Pages hold 128
 * entries, and many of the numbers below are chosen around that size.
 */
import assert from 'node:assert/strict';
import { existsSync, globSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { dirname, join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { createMemoryProtectedStrings } from '../../platform/testing/memory-platform.ts';
import { codedError } from '../../shared/errors.ts';
import { createHistoryHandlers } from './history-handlers.ts';
import { createTranslationHistoryStore } from './translation-history-store.ts';

/**
 * `difference` is spread last, so it wins over the defaults. The time equals the id, which shows
 * at once whether an entry kept its first time.
 */
const line = (id: number, difference = {}) => ({
  id: `${id}`,
  kind: 'source',
  text: `第${id}句`,
  final: true,
  atMs: id,
  ...difference,
});

/**
 * The store asks `getScope` on every call, so a test changes the account by assigning
 * `account.scope`; an empty one means signed out.
 */
async function recording(t: TestContext) {
  const directory = temporaryFolder(t);
  const codec = createMemoryProtectedStrings();
  const account = { scope: 'first' };
  const unreadable = t.mock.fn();
  const store = createTranslationHistoryStore({
    directory,
    codec,
    getScope: () => account.scope,
    onUnreadableRecords: unreadable,
  });
  const id = await store.begin('live');
  // The pattern matches account folder, record folder and file. Only one record exists yet, so the
  // first match is its metadata.
  const metadataFile = join(directory, globSync('*/*/metadata.vault', { cwd: directory })[0]!);
  return { store, id, codec, account, metadataFile, unreadable };
}

test('a final text replaces partial ones, keeps their time, and is never replaced by a partial one', async (t) => {
  const { store, id } = await recording(t);
  // The second entry is blank once trimmed, so it is dropped and takes no position.
  await store.append('live', [line(1, { text: '第', final: false }), line(2, { text: ' ' })]);
  await store.append('live', [
    line(1, { atMs: 9 }),
    line(1, { text: '迟', final: false }),
    line(1, { kind: 'translation', text: ' One ' }),
  ]);
  const { entries, preview } = await store.get(id);
  // Time 9 gave way to the 1 that came with the partial text. The source and the translation share
  // an id but not a kind, so they are two entries.
  assert.deepEqual(entries, [line(1), line(1, { kind: 'translation', text: 'One' })]);
  assert.equal(preview, 'One');
});

test('a long transcript is exported whole, and none when the member signs out meanwhile', async (t) => {
  const { store, id, account } = await recording(t);
  // 256 is the most that one append accepts. The entry sent after these opens a third page, so the
  // export has to join pages.
  const lines = Array.from({ length: 256 }, (_, index) => line(index));
  await store.append('live', lines);
  await store.append('live', [line(256)]);
  await store.end('live');
  const file = join(temporaryFolder(t), '记录.txt');
  // Runs while the save dialog is open, between the export's first `get` and its reading of the
  // pages.
  let choosing = () => void (account.scope = '');
  const { exportTranslationHistory } = createHistoryHandlers({
    store,
    dialogs: { chooseFileToOpen: async () => undefined, chooseFileToSave: async () => (choosing(), file) },
    log() {},
  });
  await assert.rejects(exportTranslationHistory(id), /请先登录账号/);
  assert.equal(existsSync(file), false);

  account.scope = 'first';
  choosing = () => {};
  await exportTranslationHistory(id);
  assert.deepEqual(
    readFileSync(file, 'utf8').match(/第\d+句/g),
    [...lines, line(256)].map(({ text }) => text),
  );
});

test('an append writes only the pages that it changed, and those that an earlier one failed to write', async (t) => {
  const { store, id, codec } = await recording(t);
  await store.append(
    'live',
    Array.from({ length: 256 }, (_, index) => line(index)),
  );
  const encrypt = t.mock.method(codec, 'encrypt');
  encrypt.mock.mockImplementationOnce(() => Promise.reject(new Error('disk full')));
  // Entry 5 lies on page 0, which has left the memory and is read back first. Its write fails
  // before the metadata's turn, so this append encrypts only once.
  await assert.rejects(store.append('live', [line(5, { text: '改过' })]), /disk full/);
  await store.append('live', [line(256)]);
  assert.equal(encrypt.mock.callCount(), 4, 'the failure, pages 0 and 2, and the metadata');
  assert.equal((await store.get(id)).entries[5]?.text, '改过');
  assert.deepEqual((await store.get(id, 2)).entries, [line(256)]);
  // A page past the end is no error: it comes without entries, but with the metadata.
  assert.partialDeepStrictEqual(await store.get(id, 3), { pageCount: 3, entryCount: 257 });
});

/** Three full pages, of which the first has left the memory. Its entry 1 is a partial translation. */
async function longRecording(t: TestContext) {
  const rig = await recording(t);
  const lines = Array.from({ length: 384 }, (_, index) => line(index));
  lines[1] = line(1, { kind: 'translation', text: 'O', final: false });
  // Two appends, as one takes at most 256 entries. At 384 entries `pageOf` gives 3, so the pages
  // below 2 are dropped from memory.
  await rig.store.append('live', lines.slice(0, 256));
  await rig.store.append('live', lines.slice(256));
  return { ...rig, lines };
}

test('a record that begins on a full disk is saved whole once the disk has been cleaned', async (t) => {
  const { store, codec } = await recording(t);
  const encrypt = t.mock.method(codec, 'encrypt', () => Promise.reject(new Error('disk full')));
  // The record stays open under `next` although its first save failed; the two appends below rely
  // on that.
  await assert.rejects(store.begin('next'), /disk full/);
  // Entry 1 is taken into memory before the save fails, so the next append that succeeds writes it
  // along with entry 2.
  await assert.rejects(store.append('next', [line(1)]), /disk full/);
  encrypt.mock.restore();
  await store.append('next', [line(2)]);
  await store.end('next');
  const [record] = await store.list();
  assert.deepEqual((await store.get(record!.id)).entries, [line(1), line(2)]);
});

test('an entry of a page that was saved long ago is updated by the same rules', async (t) => {
  const { store, id, lines } = await longRecording(t);
  const finished = line(1, { kind: 'translation', text: 'One' });
  await store.append('live', [{ ...finished, atMs: 9 }, line(2, { text: '迟', final: false })]);
  const { entries, ...metadata } = await store.get(id);
  assert.deepEqual(entries, lines.slice(0, 128).with(1, finished));
  // The translation was known already, so the counts stay as they were, but the preview follows
  // its text from `O` to `One`.
  assert.partialDeepStrictEqual(metadata, { entryCount: 384, sourceCount: 383, translationCount: 1, preview: 'One' });
});

test('an old page that cannot be read fails its update, but keeps no new entry from being saved', async (t) => {
  const { store, id, metadataFile } = await longRecording(t);
  writeFileSync(join(metadataFile, '../page-0.vault'), 'noise');
  // Entry 2 needs the damaged page 0, entry 384 opens page 3. The failure is thrown only after the
  // other entry has been saved.
  await assert.rejects(store.append('live', [line(2, { text: '改过' }), line(384)]), /翻译记录无法读取/);
  assert.deepEqual((await store.get(id, 3)).entries, [line(384)]);
});

test('malformed requests are refused whole', async (t) => {
  const { store, id } = await recording(t);
  const tooMany = Array.from({ length: 257 }, (_, index) => line(index));
  // An id one character over the limit, an unknown kind and a negative time. Each follows a valid
  // entry, so the count of 0 at the end shows that nothing of a refused list was kept.
  const flaws = [{ id: 'x'.repeat(513) }, { kind: 'note' }, { atMs: -1 }];
  for (const entries of [tooMany, ...flaws.map((flaw) => [line(1), line(2, flaw)])])
    await assert.rejects(store.append('live', entries), {
      code: 'TRANSLATION_HISTORY_UNAVAILABLE',
      message: '翻译记录片段格式无效。',
    });
  for (const page of [-1, 1.5]) await assert.rejects(store.get(id, page), /页码无效/);
  await assert.rejects(store.remove('..'), /请选择有效的翻译记录/);
  assert.equal((await store.get(id)).entryCount, 0);
});

test('a record is listed and can be deleted only once it has ended', async (t) => {
  const { store, id } = await recording(t);
  assert.deepEqual(await store.list(), []);
  await assert.rejects(store.remove(id), /请结束本场后再删除记录/);
  // Any reason but `user` ends the record as interrupted.
  await store.end('live', 'provider_error');
  await assert.rejects(store.append('live', []), /本场已结束/);
  assert.partialDeepStrictEqual(await store.list(), [{ id, status: 'interrupted' }]);
  await store.remove(id);
  assert.deepEqual(await store.list(), []);
});

test('many records are read side by side, though not all at once, and no further when the member signs out', async (t) => {
  const { store, codec, account } = await recording(t);
  await store.end('live');
  for (let number = 1; number < 50; number++) {
    await store.begin('live');
    await store.end('live');
  }
  let [started, running, most] = [0, 0, 0];
  const { decrypt } = codec;
  // Waiting a turn lets the reads overlap, so that `most` records how many ran side by side.
  t.mock.method(codec, 'decrypt', async (bytes: Buffer) => {
    started++;
    most = Math.max(most, ++running);
    await nextTurn();
    running--;
    return decrypt(bytes);
  });
  assert.equal((await store.list()).length, 50);
  assert.ok(most > 1 && most < 25, `${most} at once`);
  started = 0;
  const overtaken = store.list();
  // Signs out only when a read is under way. The check after the first 16 records then stops the
  // listing, well below the 25 allowed.
  while (started === 0) await nextTurn();
  account.scope = '';
  await assert.rejects(overtaken, /登录账号已变化/);
  assert.ok(started < 25, `${started} were read`);
});

test('a record with a page that could not be deleted stays in the list, where it can be deleted again', async (t) => {
  const { store, id, metadataFile } = await recording(t);
  await store.append('live', [line(1)]);
  await store.end('live');
  const folder = dirname(metadataFile);
  const page = join(folder, 'page-0.vault');
  const { rm } = fs;
  // As on Windows, all that is not held goes.
  const deletion = t.mock.method(fs, 'rm', async (path: string, options: object) => {
    if (path === folder) await rm(metadataFile, options);
    if (path === folder || path === page) throw codedError('EBUSY');
    await rm(path, options);
  });
  function release(): void {
    deletion.mock.restore();
    syncBuiltinESMExports();
  }
  t.after(release);
  // The store imports `rm` by name, and such an import sees a change to the `fs` object only after
  // this call. `release` needs it for the same reason.
  syncBuiltinESMExports();
  await assert.rejects(store.remove(id), { code: 'EBUSY' });
  release();
  assert.partialDeepStrictEqual(await store.list(), [{ id }]);
  await store.remove(id);
  assert.deepEqual(readdirSync(dirname(folder)), []);
});

test('another account sees nothing and writes nothing, and the record still ends in its own folder', async (t) => {
  const { store, id, account } = await recording(t);
  // The account is fixed at the call, so the switch on the next line makes the append fail, and
  // its entry is not recorded.
  const overtaken = store.append('live', [line(1)]);
  account.scope = 'second';
  await assert.rejects(overtaken, /登录账号已变化/);
  await assert.rejects(store.append('live', [line(1)]), /本场已结束/);
  await store.end('live');
  assert.deepEqual(await store.list(), []);
  await assert.rejects(store.get(id), { code: 'ENOENT' });
  account.scope = 'first';
  assert.partialDeepStrictEqual(await store.list(), [{ status: 'ended', entryCount: 0 }]);
});

test('an unreadable record is told of and can be deleted, one without metadata is skipped, and nothing is saved unencrypted', async (t) => {
  const { store, id, codec, metadataFile, unreadable } = await recording(t);
  await store.end('live');
  const other = await store.begin('other');
  await store.end('other');
  const listed = async () => (await store.list()).map((record) => [record.id, record.status]);
  const whole = [other, 'ended'];
  writeFileSync(metadataFile, 'noise');
  // Compared as sets, because an unreadable record is dated by its folder's modification time,
  // which leaves the order open.
  assert.deepEqual(new Set(await listed()), new Set([whole, [id, 'unreadable']]));
  assert.deepEqual(unreadable.mock.calls[0]?.arguments, [[id]]);
  await store.remove(id);
  // An empty folder with a valid id, as a crash inside `begin` leaves it. It is skipped without
  // being reported, so the callback count stays at 1.
  mkdirSync(dirname(metadataFile));
  assert.deepEqual(await listed(), [whole]);
  assert.equal(unreadable.mock.callCount(), 1);
  codec.enabled = false;
  // Refused as a whole; otherwise each record would be listed as unreadable.
  await assert.rejects(store.list(), /本机加密暂不可用/);
  await assert.rejects(store.begin('next'), /本机加密暂不可用/);
});

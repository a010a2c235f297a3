/*
 * Checks durable JSON writing and reading on real files, in a temporary folder for each test.
 * `folderWith` lays out a main file `f` and, where needed, its backup `f.bak`; the tests then
 * compare what the folder holds afterwards with what it held before. Tables drive the ordinary
 * writes, the failed writes, the reads and the reads of a held file. Failures of the drive or the
 * disk are mocked on the `fs` module object.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import promises from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { codedError } from '../shared/errors.ts';
import { isPlainRecord, type PlainRecord } from '../shared/values.ts';
import { readJson, readJsonWithBackup, repairPending, writeJsonAtomic } from './durable-json.ts';
import { replaceFile } from './replace-file.ts';
import { readFiles, writeFiles } from './testing/folder-files.ts';
import { holdFile } from './testing/held-file.ts';
import { temporaryFolder } from './testing/temporary-folder.ts';

const [OLDER, OLD, NEW, FALLBACK] = [{ n: 0 }, { n: 1 }, { n: 2 }, { fallback: true }];
/**
 * Both options keep a backup and accept only a plain record as previous content. With other
 * content, `lenient` writes and leaves the older backup, while `strict` refuses the write.
 */
const lenient = { backup: true, validatePrevious: isPlainRecord };
const strict = { ...lenient, requireValidPrevious: true };

function folderWith(t: TestContext, files: PlainRecord) {
  const folder = temporaryFolder(t);
  writeFiles(folder, files);
  const path = join(folder, 'f');
  return {
    path,
    files: () => readFiles(folder),
    read: () => readJsonWithBackup(path, FALLBACK, { validate: isPlainRecord }),
  };
}

test('writes indented JSON into a new folder, for its owner only', (t) => {
  const path = writeJsonAtomic(join(temporaryFolder(t), 'a/b/f'), NEW);
  assert.equal(fs.readFileSync(path, 'utf8'), '{\n  "n": 2\n}\n');
  // The mask removes the file type bits from the mode. Windows does not keep these permissions.
  if (process.platform !== 'win32') assert.equal(fs.statSync(path).mode & 0o777, 0o600);
});

test('a file is saved at the top of a drive, a folder that Windows refuses to create', async (t) => {
  const folder = temporaryFolder(t);
  t.after(() => {
    t.mock.restoreAll();
    // Runs after the mocks are restored, so that the named imports of other modules get the real
    // functions back.
    syncBuiltinESMExports();
  });
  // `writeJsonAtomic` passes only because it looks for the folder first and does not try to create
  // one that exists.
  t.mock.method(fs, 'mkdirSync', () => {
    throw codedError('EPERM');
  });
  t.mock.method(promises, 'mkdir', () => Promise.reject(codedError('EPERM')));
  syncBuiltinESMExports();
  writeJsonAtomic(join(folder, 'report.json'), NEW);
  await replaceFile(join(folder, 'history.txt'), '{}');
  assert.deepEqual(fs.readdirSync(folder).sort(), ['history.txt', 'report.json']);
});

test('the backup is the previous text byte for byte', (t) => {
  // The tab and the spacing differ from what `jsonText` writes, so a backup that was parsed and
  // written anew would show.
  const { path } = folderWith(t, { f: '{ "n":\t1 }' });
  writeJsonAtomic(path, NEW, strict);
  assert.equal(fs.readFileSync(`${path}.bak`, 'utf8'), '{ "n":\t1 }');
});

const writes = [
  ['a first write makes no backup', {}, strict, { f: NEW }],
  ['no backup unless asked for', { f: OLD }, {}, { f: NEW }],
  ['the backup is replaced', { f: OLD, 'f.bak': OLDER }, strict, { f: NEW, 'f.bak': OLD }],
  ['damage never becomes the backup', { f: '{', 'f.bak': OLDER }, lenient, { f: NEW, 'f.bak': OLDER }],
] as const;
for (const [what, before, options, after] of writes)
  test(what, (t) => {
    const { path, files } = folderWith(t, before);
    writeJsonAtomic(path, NEW, options);
    assert.deepEqual(files(), after);
  });

/**
 * The first two fail in `keepBackup`, after the temporary file is written but before the rename.
 * `undefined` fails in `jsonText`, before the disk is touched.
 */
const failedWrites = [
  ['a previous content that is cut off', '{', NEW, SyntaxError],
  ['a previous content of another type', [], NEW, /JSON 内容未通过校验/],
  ['a value that JSON cannot hold', OLD, undefined, TypeError],
] as const;
for (const [what, previous, value, error] of failedWrites)
  test(`${what} fails the write and leaves everything as it was`, (t) => {
    const before = { f: previous, 'f.bak': OLDER };
    const { path, files } = folderWith(t, before);
    assert.throws(() => writeJsonAtomic(path, value, strict), error);
    assert.deepEqual(files(), before);
  });

test('a disk that fills up in mid-write costs neither the file nor its backup', (t) => {
  const before = { f: OLD, 'f.bak': OLDER };
  const { path, files } = folderWith(t, before);
  // Keeps the real function for the mock to call; through `fs` it would call itself.
  const { writeFileSync } = fs;
  t.mock.method(fs, 'writeFileSync', (file: string, text: string) => {
    // Leaves a cut-off temporary file before failing, as a full disk does. The backup is made only
    // after this write succeeds, so it is not touched either.
    writeFileSync(file, text.slice(0, 3));
    throw codedError('ENOSPC');
  });
  assert.throws(() => writeJsonAtomic(path, NEW, strict), { code: 'ENOSPC' });
  assert.deepEqual(files(), before);
});

test('a write outlasts three refusals by another program, and gives up at the fourth', (t) => {
  const { path, files } = folderWith(t, { f: OLDER });
  // The fourth attempt is the last: three refusals still let the write through, and four use up
  // every attempt.
  holdFile(t, path, { readable: true, attempts: 3 });
  writeJsonAtomic(path, OLD);
  holdFile(t, path, { readable: true, attempts: 4 });
  assert.throws(() => writeJsonAtomic(path, NEW), { code: 'EBUSY' });
  assert.deepEqual(files(), { f: OLD });
});

const restored = {
  kind: 'backup-restored',
  performed: true,
  source: 'f.bak',
  warning: '设置主文件损坏，已从上一版备份恢复',
};
const defaulted = {
  kind: 'defaulted-after-corruption',
  performed: true,
  source: 'default',
  warning: '设置主文件和备份均无法读取，已恢复安全默认值',
};
/**
 * Nothing was lost and nothing is written, so `performed` is false here without a repair being
 * due.
 */
const missing = { kind: 'missing', performed: false, source: 'default', warning: '' };

const reads = [
  ['a good file', { f: NEW, 'f.bak': OLD }, NEW, { kind: 'none', performed: false, source: 'primary', warning: '' }],
  ['no file', {}, FALLBACK, missing],
  ['only a damaged backup', { 'f.bak': '{' }, FALLBACK, missing],
  ['only a good backup', { 'f.bak': OLD }, OLD, restored],
  ['an empty file', { f: '', 'f.bak': OLD }, OLD, restored],
  ['a file of another type', { f: [], 'f.bak': OLD }, OLD, restored],
  ['two damaged files', { f: '{', 'f.bak': '[' }, FALLBACK, defaulted],
] as const;
for (const [what, before, value, recovery] of reads)
  test(`reading ${what} ends as "${recovery.kind}"`, (t) => {
    const { read, files } = folderWith(t, before);
    const reading = read();
    assert.deepEqual(reading, { value, recovery });
    assert.equal(repairPending(reading.recovery), false);
    // A repair writes the returned value to the main file only; a damaged backup stays as it was.
    assert.deepEqual(files(), recovery.performed ? { ...before, f: value } : before);
  });

/**
 * The columns are the name, the files, the suffix of the held file, whether it can be read while
 * held, the value read meanwhile and the value read after the release. A good but held file gives
 * OLD from its backup at first, then its own NEW.
 */
const heldReads = [
  ['a damaged file that cannot be replaced', { f: '{', 'f.bak': OLD }, '', true, OLD, OLD],
  ['a good file', { f: NEW, 'f.bak': OLD }, '', false, OLD, NEW],
  ['a good file without a backup', { f: NEW }, '', false, FALLBACK, NEW],
  ['the backup of a damaged file', { f: '{', 'f.bak': OLD }, '.bak', false, FALLBACK, OLD],
  ['the backup of a missing file', { 'f.bak': OLD }, '.bak', false, FALLBACK, OLD],
] as const;
for (const [what, before, suffix, readable, meanwhile, afterwards] of heldReads)
  test(`nothing is written while another program holds ${what}`, (t) => {
    const { path, read, files } = folderWith(t, before);
    const release = holdFile(t, path + suffix, { readable });
    const { value, recovery } = read();
    release();
    // The value is usable at once, but a repair is due, because a held file may hold newer content
    // than the one returned.
    assert.deepEqual([value, repairPending(recovery), files()], [meanwhile, true, before]);
    assert.deepEqual(read().value, afterwards);
    // The second read repairs the main file where needed, so the disk must agree with the value.
    assert.deepEqual(files().f, afterwards);
  });

test('a folder in the place of the file does not fail the read', (t) => {
  const { path, read } = folderWith(t, {});
  // Reading a folder fails with an error code, so it counts as held and not as damaged, and
  // nothing is written over it.
  fs.mkdirSync(path);
  assert.equal(repairPending(read().recovery), true);
});

test('a plain read consults no backup', (t) => {
  // The same fallback object comes back, although the backup is good.
  assert.equal(readJson(folderWith(t, { f: '{', 'f.bak': OLD }).path, FALLBACK), FALLBACK);
});

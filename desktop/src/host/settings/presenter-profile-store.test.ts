/*
 * Runs the profile store against a real file in a temporary folder, and then the page requests on
 * top of that store. A manual clock makes the timestamps predictable, and the revision number
 * shows whether a write took place. Tables of refused saves and of unreadable files pair an input
 * with the exact message it must fail with, and the file or its revision must be unchanged
 * afterwards. The last test joins the store to stored settings to follow a profile from saving to
 * removal.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { readFiles, writeFiles } from '../../base/testing/folder-files.ts';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { ManualClock } from '../../shared/testing/manual-clock.ts';
import { openStoredSettings } from '../testing/stored-settings.ts';
import { createPresenterProfileRequests } from './presenter-profile-requests.ts';
import { createPresenterProfileStore } from './presenter-profile-store.ts';
import { sanitizeSettings } from './settings-record.ts';

/**
 * Decimal digits are hexadecimal digits too, so idOf(3), which is 31 zeros and a 3 after the
 * prefix, passes the store's id pattern.
 */
const idOf = (number: number) => `profile_${String(number).padStart(32, '0')}`;
/**
 * A valid profile as it lies in the file. The second argument replaces single fields, which lets a
 * case break exactly one rule.
 */
const stored = (number: number, change = {}) => ({
  id: idOf(number),
  name: `方案 ${number}`,
  createdAt: '2026-01-01',
  updatedAt: '2026-01-01',
  settings: {},
  ...change,
});
/**
 * The version is text on purpose: the loader converts it to a number before comparing. Starting at
 * revision 7 tells an untouched file (7) from one that was written once (8).
 */
const fileOf = (...profiles: unknown[]) => ({ schemaVersion: '1', revision: 7, profiles });
const many = (length: number) => Array.from({ length }, (_, number) => stored(number));

function setUp(t: TestContext, file?: unknown) {
  const folder = temporaryFolder(t);
  if (file) writeFiles(folder, { file });
  const clock = new ManualClock();
  return { folder, clock, store: createPresenterProfileStore({ filePath: join(folder, 'file'), now: clock.now }) };
}

test('a profile is saved, overwritten in its place and removed, each time under a new revision', async (t) => {
  const { store, clock } = setUp(t);
  // The name is stored with its outer blanks removed and the inner run of blanks and tab reduced
  // to one space, as "Morning show".
  const { id } = store.save({ name: ' Morning \t show ', settings: {} }).profile;
  store.save({ name: 'x'.repeat(80), settings: {} });
  await clock.advance(1000);
  // The new name equals the old one but for its case, which is allowed because a profile does not
  // collide with itself. The key gatewayToken does not match the forbidden pattern, so it is not
  // refused but dropped when the settings are sanitized.
  const { profile, snapshot } = store.save({
    id,
    name: 'MORNING SHOW',
    settings: { voice: 'Ethan', gatewayToken: 't' },
  });
  assert.deepEqual(profile, {
    id,
    name: 'MORNING SHOW',
    createdAt: '1970-01-01T00:00:00.000Z',
    updatedAt: '1970-01-01T00:00:01.000Z',
    settings: sanitizeSettings({ voice: 'Ethan' }),
  });
  assert.deepEqual([snapshot, snapshot.profiles[0]?.id, store.get(id)], [store.snapshot(), id, profile]);

  // Revision 4 counts the writes so far: two profiles added, one overwritten, one removed.
  const { removed, snapshot: rest } = store.remove(id);
  assert.deepEqual([removed, rest.revision, rest.profiles.length], [{ id, name: 'MORNING SHOW' }, 4, 1]);
  assert.throws(() => store.remove(id), { message: '主播配置方案不存在' });
  assert.throws(() => store.remove('other'), { message: '主播配置方案编号无效' });
});

/**
 * The store in these cases holds one profile, "Morning show" with number 1. Number 9 is therefore
 * well formed but unknown, and "morning   SHOW" collides once its blanks are reduced and its case
 * is ignored.
 */
const refusedSaves = [
  [null, '主播配置方案不能为空'],
  [
    { name: 'a', settings: { list: [{ privateKey: 'k' }] } },
    '主播配置方案.settings.list.0.privateKey 是禁止保存的凭证字段',
  ],
  [{ id: idOf(9), name: 'a' }, '要更新的主播配置方案不存在'],
  [{ name: ' ' }, '方案名称不能为空'],
  [{ name: 'x'.repeat(81) }, '方案名称不能超过 80 个字符'],
  [{ name: 'morning   SHOW' }, '已经存在同名主播配置方案'],
] as const;
for (const [request, message] of refusedSaves)
  test(`refuses a save with ${message}`, (t) => {
    const { store } = setUp(t, fileOf(stored(1, { name: 'Morning show' })));
    assert.throws(() => store.save(request), { message });
    assert.equal(store.snapshot().revision, 7);
  });

// The numbers run from 0 to 19, so number 3 exists and overwriting it keeps the count at twenty.
test('with twenty profiles one can be overwritten, but none added', (t) => {
  const { store } = setUp(t, fileOf(...many(20)));
  assert.throws(() => store.save({ name: 'new' }), { message: '最多保存 20 个主播配置方案' });
  assert.equal(store.save({ id: idOf(3), name: 'new' }).snapshot.revision, 8);
});

/**
 * Each entry breaks the loading at a different check. The time "never" fails with the message of
 * the language's own RangeError, and the path of apiKey lacks "settings" because the loader starts
 * its search inside the settings.
 */
const badFiles = [
  ['{', '主播配置方案文件损坏，请先备份后再处理'],
  [{ schemaVersion: 2, profiles: [] }, '主播配置方案文件版本不受支持'],
  [fileOf(...many(21)), '主播配置方案数量超过安全上限'],
  [fileOf(null), '主播配置方案格式无效'],
  [fileOf(stored(1, { id: 'one' })), '主播配置方案编号无效'],
  [fileOf(stored(1, { createdAt: 'never' })), 'Invalid time value'],
  [fileOf(stored(1, { settings: { apiKey: 'k' } })), '主播配置方案.apiKey 是禁止保存的凭证字段'],
  [fileOf(stored(1), stored(1)), '主播配置方案编号重复'],
] as const;
for (const [file, message] of badFiles)
  test(`never writes over a file that fails with ${message}`, (t) => {
    const { store, folder } = setUp(t, file);
    // The request itself is valid, so the message can come only from loading the file.
    assert.throws(() => store.save({ name: 'new' }), { message });
    assert.deepEqual(readFiles(folder), { file });
  });

test('a page applies and removes a profile only with a confirmation, and never gains a consent by it', (t) => {
  const { store, folder } = setUp(t);
  const { settings, log, seen } = openStoredSettings(folder);
  const requests = createPresenterProfileRequests({ store, saveSettings: settings.saveSettings, log });
  const { id } = requests.savePresenterProfile({
    name: '日语场',
    settings: { targetLanguage: 'ja', contextMemoryEnabled: true },
  }).profile;
  // The value 1 is truthy but not true, and must not pass as a confirmation.
  assert.throws(() => requests.applyPresenterProfile({ id, confirmed: 1 }), {
    message: '必须明确确认后才能切换主播方案',
  });
  assert.throws(() => requests.removePresenterProfile({ id }), { message: '必须明确确认后才能删除主播方案' });

  assert.equal(requests.applyPresenterProfile({ id, confirmed: true }).settings, settings.current());
  // The profile asked for the context memory to be on. After applying it is still off, while the
  // target language did change.
  assert.partialDeepStrictEqual(settings.current(), {
    targetLanguage: 'ja',
    presenterStyle: 'natural',
    contextMemoryEnabled: false,
  });
  requests.removePresenterProfile({ id, confirmed: true });
  assert.deepEqual(requests.getPresenterProfiles().profiles, []);
  for (const step of ['saved', 'applied', 'removed'])
    assert.partialDeepStrictEqual(seen.logged.get(`presenter_profile.${step}`), {
      profileId: id,
      profileName: '日语场',
    });
});

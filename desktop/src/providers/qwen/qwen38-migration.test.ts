/*
 * Runs the migration on temporary data folders and compares what it returns, or throws, with what
 * then lies on disk. The cases cover which settings are converted, which copies are kept, how the
 * marker prevents a second run, and when the migration must refuse. Comparing whole folders also
 * catches a file that was written but should not have been.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { readFiles, writeFiles } from '../../base/testing/folder-files.ts';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import type { PlainRecord } from '../../shared/values.ts';
import { MARKER, migrateQwen38Configs, MODEL } from './qwen38-migration.ts';

const OLD = 'qwen3.5-livetranslate-flash-realtime';
/**
 * The marker as a completed run leaves it.
 */
const DONE = { [MARKER]: { model: MODEL, completed: true } };

/**
 * `qwen` adds fields beside the model, `rest` adds them at the top level beside `providerConfigs`.
 */
const settings = (realtimeModel: string, qwen = {}, rest = {}) => ({
  providerConfigs: { qwen: { realtimeModel, ...qwen } },
  ...rest,
});

function folderWith(t: TestContext, files: PlainRecord): string {
  const folder = temporaryFolder(t);
  writeFiles(folder, files);
  return folder;
}

/**
 * The last value is the expected count of upgrades. The old model is replaced only where it is
 * reached directly at the official endpoint: the right host with another path is left alone, and
 * so is any use of a proxy.
 */
const records = [
  ['the dated model', settings(`${OLD}-2026-05-19`), 1],
  ['the official endpoint', settings(OLD, { realtimeWsUrl: 'wss://dashscope.aliyuncs.com/api-ws/v1/realtime' }), 1],
  ['another model', settings('qwen3-livetranslate'), 0],
  ['another path', settings(OLD, { realtimeWsUrl: 'wss://dashscope.aliyuncs.com/other' }), 0],
  ['a custom endpoint', settings(OLD, { realtimeWsUrl: 'wss://gateway.test/api-ws/v1/realtime' }), 0],
  ['a rejected endpoint', settings(OLD, { realtimeWsRejected: true }), 0],
  ['the proxy mode', settings(OLD, {}, { connectionMode: 'proxy' }), 0],
  ['a proxy address', settings(OLD, {}, { proxyBaseUrl: 'https://proxy.test' }), 0],
] as const;
for (const [what, record, upgraded] of records)
  test(`${upgraded ? 'upgrades' : 'leaves'} settings with ${what}`, (t) => {
    const folder = folderWith(t, { 'settings.json': record });
    // A run that finds nothing to upgrade is complete as well.
    assert.deepEqual(migrateQwen38Configs(folder), { completed: true, alreadyApplied: false, upgraded });
    assert.equal(readFileSync(join(folder, 'settings.json'), 'utf8').includes(MODEL), upgraded === 1);
  });

test('an old data folder is converted with copies kept, and only once', (t) => {
  // Only Anna's connection may change. Ben's names the same old model but belongs to another
  // provider, so `connections(MODEL)` still expects the old name there.
  const connections = (realtimeModel: string) => ({
    version: 1,
    scopes: {
      anna: {
        connections: [{ provider: 'qwen', protocolKind: 'qwen-livetranslate-realtime', config: { realtimeModel } }],
      },
      ben: { connections: [{ provider: 'volcengine', config: { realtimeModel: OLD } }] },
    },
  });
  const profiles = (model: string) => ({ schemaVersion: 1, profiles: [{ settings: settings(model) }] });
  // The settings are cut off but their backup is readable, so the backup has to supply the
  // content. The profiles have no backup yet.
  const folder = folderWith(t, {
    'settings.json': '{"cut',
    'settings.json.bak': settings(OLD),
    'api-connections.json': connections(OLD),
    'api-connections.json.bak': { version: 1, scopes: {} },
    'presenter-profiles-v1.json': profiles(OLD),
  });

  // The settings, Anna's connection and the one profile. Converting the settings' backup as well
  // does not raise the count.
  assert.equal(migrateQwen38Configs(folder).upgraded, 3);
  // Each file that was changed leaves its former content in a `.pre-qwen38.bak`, even the cut one.
  // The connections' backup had nothing to convert, so it gets no copy. The profiles gain a backup
  // that is already converted.
  assert.deepEqual(readFiles(folder), {
    ...DONE,
    'settings.json': settings(MODEL),
    'settings.json.pre-qwen38.bak': '{"cut',
    'settings.json.bak': settings(MODEL),
    'settings.json.bak.pre-qwen38.bak': settings(OLD),
    'api-connections.json': connections(MODEL),
    'api-connections.json.pre-qwen38.bak': connections(OLD),
    'api-connections.json.bak': { version: 1, scopes: {} },
    'presenter-profiles-v1.json': profiles(MODEL),
    'presenter-profiles-v1.json.pre-qwen38.bak': profiles(OLD),
    'presenter-profiles-v1.json.bak': profiles(MODEL),
  });

  // Someone picks the old model again after the upgrade. The marker makes the next run respect
  // that choice.
  writeFiles(folder, { 'settings.json': settings(OLD) });
  const chosenAgain = readFiles(folder);
  assert.deepEqual(migrateQwen38Configs(folder), { completed: true, alreadyApplied: true, upgraded: 0 });
  assert.deepEqual(readFiles(folder), chosenAgain);
});

test("an interrupted run's copy is used again, even of a file cut inside a character", (t) => {
  const folder = folderWith(t, { 'settings.json.bak': settings(OLD) });
  // The last character takes three bytes in UTF-8, so dropping one leaves bytes that are not valid
  // text. The earlier copy equals the current file byte for byte and must be accepted; one that
  // differs stops the migration, as a case in `stops` shows.
  const cut = Buffer.from('{"voice":"汀').subarray(0, -1);
  for (const name of ['settings.json', 'settings.json.pre-qwen38.bak']) writeFileSync(join(folder, name), cut);
  assert.equal(migrateQwen38Configs(folder).upgraded, 1);
});

// A marker that cannot be parsed still blocks the upgrade quietly. One that parses but holds the
// wrong model or an unfinished state is an error instead, see `stops`.
for (const marker of ['', '{"model": "qwen3', '\0\0\0'])
  test(`the marker ${JSON.stringify(marker)}, which is not JSON, counts as applied`, (t) => {
    const before = { [MARKER]: marker, 'settings.json': settings(OLD) };
    const folder = folderWith(t, before);
    assert.deepEqual(migrateQwen38Configs(folder), { completed: true, alreadyApplied: true, upgraded: 0 });
    assert.deepEqual(readFiles(folder), before);
  });

/**
 * Files laid over a folder with convertible settings, and the message expected. A damaged backup
 * stops the run even when the main file is fine.
 */
const stops = [
  [{ [MARKER]: { model: 'another', completed: true } }, '千问模型升级记录无效，请保留数据并联系支持'],
  [{ [MARKER]: { model: MODEL, completed: false } }, '千问模型升级记录无效，请保留数据并联系支持'],
  [{ 'settings.json': '{' }, '千问模型升级已停止：settings.json 及备份无法读取，原文件已保留'],
  [{ 'settings.json.bak': { a: { apiKey: 'k' } } }, '千问模型升级已停止：settings.json 格式无效，原文件已保留'],
  [{ 'settings.json.pre-qwen38.bak': {} }, '千问模型升级已停止：原始备份与当前文件不一致，请联系支持'],
  [{ 'api-connections.json': { version: 2, scopes: {} } }, '千问模型升级已停止：连接文件版本无效'],
  [{ 'api-connections.json': { version: 1, scopes: { a: {} } } }, '千问模型升级已停止：账号连接格式无效'],
  [{ 'api-connections.json': { version: 1, scopes: { a: { connections: [7] } } } }, '千问模型升级已停止：连接格式无效'],
  [{ 'presenter-profiles-v1.json': { schemaVersion: 1 } }, '千问模型升级已停止：主播方案版本无效'],
  [{ 'presenter-profiles-v1.json': { schemaVersion: 1, profiles: [{}] } }, '千问模型升级已停止：主播方案格式无效'],
] as const;
for (const [files, message] of stops)
  test(`changes nothing when it stops with ${message}`, (t) => {
    // The entry's files come last, so its `settings.json` replaces the good one.
    const before = { 'settings.json': settings(OLD), ...files };
    const folder = folderWith(t, before);
    assert.throws(() => migrateQwen38Configs(folder), { message });
    // In several cases the settings alone could be converted and the fault lies in a later file.
    // Nothing may be written before all files have been checked, and neither a copy nor a marker
    // may remain.
    assert.deepEqual(readFiles(folder), before);
  });

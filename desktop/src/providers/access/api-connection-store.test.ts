/*
 * These tests run the connection store against a real file in a temporary folder, with a clock
 * that moves only when told and an account that a test can switch. Most of them go through the
 * public operations and compare the returned snapshots. Where the stored form matters, they write
 * the file themselves or read it back raw, because a snapshot hides what this version cannot use.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { readFiles, writeFiles } from '../../base/testing/folder-files.ts';
import { holdFile } from '../../base/testing/held-file.ts';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { sanitizeProviderConfigs } from '../../shared/providers/provider-configs.ts';
import { sha256Hex } from '../../shared/sha256.ts';
import { ManualClock } from '../../shared/testing/manual-clock.ts';
import { createApiConnectionStore } from './api-connection-store.ts';

const protocolKind = 'qwen-livetranslate-realtime';

function setUp(t: TestContext) {
  const folder = temporaryFolder(t);
  // The store asks for the account on each operation, so assigning to this object signs another
  // member in or out without building a new store.
  const member = { account: 'anna' };
  const clock = new ManualClock();
  const store = createApiConnectionStore({
    filePath: join(folder, 'file'),
    getScope: () => member.account,
    now: clock.now,
  });
  // A new connection is appended, so the last one in the returned snapshot is the one just saved.
  const add = (name: string) => store.save({ name, protocolKind }).connections.at(-1)!.id;
  const names = () => store.snapshot().connections.map(({ name }) => name);
  return { folder, member, clock, store, add, names };
}

test('a connection saved again keeps its id, its place and its time of creation', async (t) => {
  const { store, clock, add, names } = setUp(t);
  const id = add('first');
  add('second');
  // Without this second the two timestamps below would be equal, and a save that reset createdAt
  // would go unnoticed.
  await clock.advance(1000);
  store.save({ id, name: ' first ', protocolKind, config: { workspaceId: 'w1' }, rechargeUrl: 'HTTPS://Pay.test' });
  assert.deepEqual(names(), ['first', 'second']);
  assert.deepEqual(store.get(` ${id} `), {
    id,
    name: 'first',
    protocolKind,
    provider: 'qwen',
    config: sanitizeProviderConfigs({ qwen: { workspaceId: 'w1' } }).qwen,
    rechargeUrl: 'https://pay.test/',
    createdAt: '1970-01-01T00:00:00.000Z',
    updatedAt: '1970-01-01T00:00:01.000Z',
  });
});

test('the selection follows the connections as they come and go', (t) => {
  const { store, add } = setUp(t);
  const roads = (translationConnectionId: string | null, voiceConnectionId: string | null) => ({
    translationConnectionId,
    voiceConnectionId,
  });
  assert.deepEqual(store.snapshot().resolved, roads(null, null));
  const [a, b, c] = [add('a'), add('b'), add('c')];
  // Nothing was ever selected, so the first connection became the unified one and both uses fall
  // back to it.
  assert.deepEqual(store.snapshot().resolved, roads(a, a));
  // Translation has its own choice, c. Voice has none and follows the unified b.
  assert.deepEqual(store.select({ unifiedConnectionId: b, translationConnectionId: c }).resolved, roads(c, b));
  // With the unified b gone, a is the first one left and takes over. The separate choice of c for
  // translation survives.
  assert.deepEqual(store.remove(b).resolved, roads(c, a));
  assert.deepEqual(store.remove(c).selection, { unifiedConnectionId: a, ...roads(null, null) });
  // The first selection lacks a unified connection. The second names b, which has been removed.
  for (const selection of [{ voiceConnectionId: a }, { unifiedConnectionId: a, voiceConnectionId: b }])
    assert.throws(() => store.select(selection), { message: '所选 API 连接不存在' });
  assert.throws(() => store.remove(b), { message: '要删除的 API 连接不存在' });
});

const NOT_PLAIN_HTTPS = '充值网址必须使用 HTTPS，且不能包含账号、密码、查询参数或片段';
const refused = [
  [{ name: '', config: { token: 't' } }, 'API 连接资料无效，普通设置中不能包含密钥'],
  [{ id: crypto.randomUUID() }, '要修改的 API 连接不存在'],
  [{ name: ' ' }, '请填写 API 连接名称'],
  [{ name: 'taken' }, 'API 连接名称不能重复'],
  [{ protocolKind: 'constructor' }, '当前软件不支持这套实时接口协议'],
  [{ rechargeUrl: 'pay.test' }, '充值网址格式不正确'],
  [{ rechargeUrl: 'file:///c:/run.exe' }, NOT_PLAIN_HTTPS],
  [{ rechargeUrl: 'https://pay.test/?key=1' }, NOT_PLAIN_HTTPS],
] as const;
// Each change is laid over input that would otherwise be accepted, so the message comes from the
// one rule under test. The name 'constructor' is there because every plain object inherits a
// property of that name, which a careless lookup would find.
for (const [change, message] of refused)
  test(`refuses ${JSON.stringify(change)}`, (t) => {
    const { store, add, names } = setUp(t);
    add('taken');
    assert.throws(() => store.save({ name: 'new', protocolKind, ...change }), { message });
    assert.deepEqual(names(), ['taken']);
  });

test('names and ids count within one account, and nobody is served while signed out', (t) => {
  const { store, member, add } = setUp(t);
  const annas = add('main');
  member.account = 'ben';
  add('main');
  // Ben could use the name 'main' again, yet Anna's id finds nothing under his account.
  assert.equal(store.get(annas), null);
  member.account = '';
  assert.throws(store.snapshot, { message: '请先登录会员账号，再管理本机 API 连接' });
});

test('a damaged file gives way to its backup, and a malformed entry counts as empty', (t) => {
  const { folder, add, names } = setUp(t);
  add('a');
  add('b');
  // The backup is the file as it was before the last save, so it knows a but not b.
  writeFiles(folder, { file: '{' });
  assert.deepEqual(names(), ['a']);
  for (const entry of [null, { connections: 5 }, { connections: [null] }]) {
    // The file as a whole is valid here, so no backup steps in. Only the account's own entry is
    // malformed.
    writeFiles(folder, { file: { version: 1, scopes: { [sha256Hex('anna')]: entry } } });
    assert.deepEqual(names(), []);
  }
});

test('what only a later version can use is left out, and is still there after a change', (t) => {
  const { folder, store, add, names } = setUp(t);
  const id = add('a');
  const later = { id: crypto.randomUUID(), name: 'later', protocolKind, provider: 'later' };
  const [a] = store.snapshot().connections;
  const rechargeUrl = 'https://pay.test/?shop=1';
  const entry = { connections: [later, { ...a, rechargeUrl }], selection: { unifiedConnectionId: later.id } };
  writeFiles(folder, { file: { version: 1, scopes: { [sha256Hex('anna')]: entry } } });
  // The selected connection is unusable here, so a takes its place. The address has a query, which
  // this version refuses, so it reads as empty.
  assert.deepEqual([store.snapshot().selection.unifiedConnectionId, store.get(id)?.rechargeUrl], [id, '']);
  add('b');
  assert.deepEqual(names(), ['a', 'b']);
  // Looks at the raw file, since the snapshot shows neither the unknown connection nor the refused
  // address.
  const kept = JSON.stringify(readFiles(folder).file);
  for (const text of [later.id, rechargeUrl]) assert.ok(kept.includes(text), text);
});

test('nothing is built on the backup while another program holds the newer file', (t) => {
  const { folder, store, add, names } = setUp(t);
  add('a');
  add('b');
  const before = readFiles(folder);
  const release = holdFile(t, store.filePath, { attempts: 4 });
  // The backup holds only a. A save built on it would write a and c, and b would be lost.
  assert.throws(() => add('c'), { message: /其他程序占用/ });
  release();
  // Neither the file nor its backup may have changed.
  assert.deepEqual(readFiles(folder), before);
  add('c');
  assert.deepEqual(names(), ['a', 'b', 'c']);
});

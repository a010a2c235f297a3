/*
 * These tests run the credential vault against a real file in a temporary folder, with an
 * in-memory codec in place of the Windows encryption. They cover which fields each provider
 * accepts, who may see a key, and what happens when the file or a single record cannot be read.
 * The last ones replace the rename and the wait between its attempts, so that a busy file or a
 * change of account strikes at an exact moment of a save.
 */
import assert from 'node:assert/strict';
import { mkdir, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { userMessage } from '../../../ui/messages/user-message.ts';
import { readFiles, writeFiles } from '../../base/testing/folder-files.ts';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { normalizeLiveContextTextConfig } from '../../memory/live-context/live-context-text-config.ts';
import { createMemoryProtectedStrings } from '../../platform/testing/memory-platform.ts';
import { validateVodIveziCredentials } from '../../public-chat/relay/vodivezi-credentials.ts';
import { codedError } from '../../shared/errors.ts';
import { CONTEXT_TEXT_MODEL } from '../../shared/memory/context-memory.ts';
import { sha256Hex } from '../../shared/sha256.ts';
import { asRecord } from '../../shared/values.ts';
import { createCredentialVault, type CredentialVaultOptions } from './credential-vault.ts';

const SAVED_AT = '2026-10-08T00:00:00.000Z';
/**
 * The status of a key that is not saved, and also of one that cannot be read.
 */
const NONE = { configured: false, authMode: 'none', presentFields: [], updatedAt: '' };
const CHAT = { apiKey: 'k', sessionCookie: 'sessionid=1; tt-target-idc=2' };
const CONTEXT = {
  apiKey: 'k',
  endpoint: 'https://dashscope.aliyuncs.com/compatible-mode/v1/chat/completions',
  model: CONTEXT_TEXT_MODEL,
};
/**
 * A connection's key is addressed by its UUID together with its protocol. The pair is spread into
 * the calls below.
 */
const CONNECTION = [crypto.randomUUID(), 'seed-liveinterpret-2.0-ast-v4'] as const;

/**
 * The options are spread last, so a test can replace the rename, the wait or a callback. The
 * account sits in an object because the vault asks for it through getScope, and a test switches it
 * by assigning.
 */
function setUp(t: TestContext, options: Partial<CredentialVaultOptions> = {}) {
  const folder = temporaryFolder(t);
  const member = { account: 'anna' };
  const codec = createMemoryProtectedStrings();
  const vault = createCredentialVault({
    filePath: join(folder, 'vault'),
    codec,
    getScope: () => member.account,
    now: () => Date.parse(SAVED_AT),
    validateVodIveziCredentials,
    normalizeLiveContextTextConfig,
    ...options,
  });
  return { folder, member, codec, vault };
}

/**
 * Each row holds the provider, the input, what is stored and the resulting authMode. Unknown
 * fields are dropped, as is a key that is not text, such as the number 7. Spaces around a qwen key
 * and a leading 'Cookie: ' are removed.
 */
const accepted = [
  ['qwen', { apiKey: ' k ', appId: 'dropped' }, { apiKey: 'k' }, 'api-key'],
  ['volcengine', { accessKey: 'a', appKey: 'b', apiKey: 7 }, { appKey: 'b', accessKey: 'a' }, 'legacy'],
  ['volcengine', { appId: 'i', apiKey: 'k' }, { apiKey: 'k', appId: 'i' }, 'api-key'],
  ['vodivezi', { ...CHAT, sessionCookie: `Cookie: ${CHAT.sessionCookie}` }, CHAT, 'api-key'],
  ['context-text', { ...CONTEXT, model: ` ${CONTEXT.model} ` }, CONTEXT, 'api-key'],
] as const;
for (const [provider, input, stored, authMode] of accepted)
  test(`keeps ${Object.keys(stored).join(', ')} for ${provider} until they are removed`, async (t) => {
    const { vault } = setUp(t);
    // presentFields is compared as an array, so the order of the keys in the stored column counts.
    // The volcengine row gives accessKey first and still expects appKey first.
    const expected = { configured: true, authMode, presentFields: Object.keys(stored), updatedAt: SAVED_AT };
    assert.deepEqual(await vault.save(provider, input), expected);
    assert.deepEqual(await vault.get(provider), stored);
    assert.deepEqual((await vault.statuses())[provider], expected);
    assert.deepEqual(await vault.remove(provider), NONE);
    assert.deepEqual([await vault.get(provider), await vault.status(provider)], [null, NONE]);
  });

/**
 * The live-context record is stricter than the others. An extra field is refused rather than
 * dropped, and a key with a space before it is refused, while for qwen it is trimmed.
 */
const refused = [
  ['constructor', { apiKey: 'k' }, '不支持的接口服务'],
  ['qwen', null, '请填写千问 API Key'],
  ['qwen', { apiKey: '密钥sk-1' }, '密钥里混进了别的字，请只复制密钥本身'],
  ['volcengine', { accessKey: 'a' }, '请填写火山引擎 API Key，或填写完整的旧版 App ID/App Key 与 Access Key'],
  ['vodivezi', { apiKey: 'k' }, '请填写一行有效的 TikTok 登录 Cookie'],
  ['context-text', { ...CONTEXT, extra: '' }, '本场记忆接口必须完整填写 API Key、接口地址和模型'],
  ['context-text', { ...CONTEXT, apiKey: ' k' }, '本场记忆 API Key 必须为 1～4096 个无空白 ASCII 字符'],
  ['context-text', { ...CONTEXT, endpoint: 'https://evil.test/' }, 'LIVE_CONTEXT_TEXT_CONFIG_INVALID'],
] as const;
for (const [provider, input, message] of refused)
  test(`refuses for ${provider}: ${message}`, async (t) => {
    const { vault, folder } = setUp(t);
    await assert.rejects(vault.save(provider, input), { message });
    // The refusal must come before any write, so not even an empty vault file is left behind.
    assert.deepEqual(readFiles(folder), {});
  });

test('the seller can read why a pasted key was not saved', async (t) => {
  const { vault, codec } = setUp(t);
  // Turns either outcome into text. A save that wrongly succeeds gives 'saved' and fails the
  // comparison instead of passing unnoticed.
  const reasonShown = (apiKey: string) => vault.save('qwen', { apiKey }).then(() => 'saved', userMessage);
  assert.equal(await reasonShown('密钥sk-1'), '密钥里混进了别的字，请只复制密钥本身');
  codec.enabled = false;
  assert.equal(await reasonShown('sk-1'), 'Windows 账户加密暂不可用，程序拒绝以明文保存接口密钥');
});

test("a connection's key is its own, and follows the rules of its protocol", async (t) => {
  const { vault } = setUp(t);
  await vault.saveConnection(...CONNECTION, { appId: 'i', accessKey: 'a' });
  // An accessKey marks the older form of sign-in, here together with an appId.
  assert.equal((await vault.connectionStatus(...CONNECTION)).authMode, 'legacy');
  // The connection belongs to volcengine by its protocol, yet its key does not appear as that
  // provider's general key.
  assert.equal(await vault.get('volcengine'), null);
  await assert.rejects(vault.getConnection('qwen', CONNECTION[1]), { message: 'API 连接编号无效' });
  // 'qwen' is the name of a provider, not of a protocol, and is refused as such.
  await assert.rejects(vault.getConnection(CONNECTION[0], 'qwen'), { message: '当前软件不支持这套实时接口协议' });
  await vault.removeConnection(...CONNECTION);
  assert.equal(await vault.getConnection(...CONNECTION), null);
});

test('while signed out it shows nothing and takes nothing', async (t) => {
  const { vault, member } = setUp(t);
  await vault.save('qwen', { apiKey: 'k' });
  // An account of spaces counts as signed out. Reading the statuses then answers as if nothing
  // were saved, while a change is refused with a message.
  member.account = ' ';
  assert.deepEqual(await vault.statuses(), { qwen: NONE, volcengine: NONE, vodivezi: NONE, 'context-text': NONE });
  await assert.rejects(vault.remove('qwen'), { message: '请先登录会员账号，再管理本机接口密钥' });
});

test('without encryption nothing is stored or read, but a key can still be removed', async (t) => {
  const { vault, codec } = setUp(t);
  await vault.save('qwen', { apiKey: 'k' });
  codec.enabled = false;
  const message = 'Windows 账户加密暂不可用，程序拒绝以明文保存接口密钥';
  await assert.rejects(vault.save('qwen', { apiKey: 'other' }), { message });
  // The key saved before is still in the file, but without the codec it reads as absent. Removing
  // it needs no decryption and therefore still works.
  assert.equal(await vault.get('qwen'), null);
  assert.deepEqual(await vault.remove('qwen'), NONE);
});

test('records from before there were accounts are carried along, and shown to nobody', async (t) => {
  const { vault, folder, codec } = setUp(t);
  // The first form of the file kept its records at the top level, without saying whose they were.
  const records = {
    qwen: { ciphertext: (await codec.encrypt('{"apiKey":"old"}')).toString('base64'), updatedAt: SAVED_AT },
  };
  writeFiles(folder, { vault: { version: 1, records } });
  assert.equal(await vault.get('qwen'), null);
  await vault.save('qwen', { apiKey: 'old' });
  // The save raises the version to 2 and leaves the old records where they were. Anna's own key
  // goes under the hash of her account. Both sides can be compared with the same records because
  // the test codec gives the same ciphertext for the same text.
  assert.deepEqual(readFiles(folder).vault, { version: 2, records, scopes: { [sha256Hex('anna')]: { records } } });
});

// One file is cut off, the other has a version above 2. Writing over either would destroy keys
// that might still be recovered.
for (const content of ['{', { version: 3, records: {}, scopes: {} }])
  test(`a file that holds ${JSON.stringify(content)} is never written over`, async (t) => {
    const { vault, folder } = setUp(t);
    writeFiles(folder, { vault: content });
    // The dot at the end of the pattern requires a reason after the colon.
    await assert.rejects(vault.save('qwen', { apiKey: 'k' }), { message: /^接口密钥仓库无法读取：./ });
    assert.deepEqual(readFiles(folder), { vault: content });
  });

test('while the file cannot be read, the keys count as not saved, that is told, and none can be saved', async (t) => {
  const onHeldFile = t.mock.fn();
  const { vault, folder } = setUp(t, { onHeldFile });
  // A folder in its place cannot be read either.
  await mkdir(join(folder, 'vault'));
  assert.deepEqual((await vault.statuses()).qwen, NONE);
  // One call for the statuses covers four providers, but the held file is reported once.
  assert.equal(onHeldFile.mock.callCount(), 1);
  await assert.rejects(vault.save('qwen', { apiKey: 'k' }), { message: /^接口密钥仓库无法读取：./ });
});

test("another Windows user's key is told of, counts as not saved, and can be replaced", async (t) => {
  const onUnreadableKey = t.mock.fn();
  const { vault, folder } = setUp(t, { onUnreadableKey });
  // Writes a record for Anna whose ciphertext the codec cannot decrypt. It replaces the whole
  // file, so the second call also wipes out the qwen key saved in between.
  const plant = (key: string) =>
    writeFiles(folder, {
      vault: {
        version: 2,
        records: {},
        scopes: { [sha256Hex('anna')]: { records: { [key]: { ciphertext: 'AAAA' } } } },
      },
    });
  plant('qwen');
  assert.deepEqual((await vault.statuses()).qwen, NONE);
  // Only the planted record is reported; providers without a record are not.
  assert.equal(onUnreadableKey.mock.callCount(), 1);
  await vault.save('qwen', { apiKey: 'new' });
  assert.equal((await vault.get('qwen'))?.apiKey, 'new');
  plant('context-text');
  assert.deepEqual((await vault.statuses())['context-text'], NONE);
  // The overview must not fail because of one record, so statuses shows it as not saved. Asking
  // for the live-context record alone gives the error with its code.
  await assert.rejects(vault.status('context-text'), { code: 'CONTEXT_TEXT_DECRYPT_FAILED' });
});

test('simultaneous saves all arrive, also behind one that fails', async (t) => {
  // Enough refused renames to make the first save give up. The two saves behind it must neither
  // fail with it nor lose each other's key.
  let refusals = 11;
  const { vault, folder } = setUp(t, {
    // Lets the attempts follow one another without real waiting.
    renameWait: async () => {},
    rename: (source, destination) =>
      refusals-- > 0 ? Promise.reject(codedError('EBUSY')) : rename(source, destination),
  });
  await Promise.all([
    assert.rejects(vault.save('volcengine', { apiKey: 'k' }), { code: 'EBUSY' }),
    vault.save('qwen', { apiKey: 'k' }),
    vault.save('vodivezi', CHAT),
  ]);
  // The order is qwen, volcengine, vodivezi, context-text. Only the failed volcengine save and the
  // untouched live-context record are missing.
  assert.deepEqual(
    Object.values(await vault.statuses()).map(({ configured }) => configured),
    [true, false, true, false],
  );
  // The failed save must not leave a temporary file beside the vault.
  assert.deepEqual(Object.keys(readFiles(folder)), ['vault']);
});

const cancelled = { message: '会员账号已变化，本场记忆接口操作已取消' };

test('a change of account cancels what has begun on the live-context record', async (t) => {
  const { vault, member, folder } = setUp(t);
  // The calls are started but not awaited, so the account changes while all three are still under
  // way. The statuses are among them because they include the live-context record.
  const calls = [vault.save('context-text', CONTEXT), vault.get('context-text'), vault.statuses()];
  member.account = 'ben';
  await Promise.all(calls.map((call) => assert.rejects(call, cancelled)));
  assert.deepEqual(readFiles(folder), {});
});

test('a change of account between two attempts to rename cancels the save', async (t) => {
  const { vault, member, folder } = setUp(t, {
    rename: () => Promise.reject(codedError('EBUSY')),
    // The wait runs between two attempts, so the account changes exactly there. Since every rename
    // is refused, a save that did not look at the account again would end with EBUSY instead of
    // the cancellation.
    renameWait: async () => void (member.account = 'ben'),
  });
  await assert.rejects(vault.save('context-text', CONTEXT), cancelled);
  assert.deepEqual(readFiles(folder), {});
});

test('a change of account during the rename is reported as committed under the first account', async (t) => {
  const { vault, member, folder } = setUp(t, {
    // The real rename finishes first and only then does the account change. The record is already
    // in place, so it is too late to cancel.
    rename: (source, destination) => rename(source, destination).then(() => void (member.account = 'ben')),
  });
  // The save still rejects, but committed tells the caller that the key was written, which the
  // plain cancellation above does not.
  await assert.rejects(vault.save('context-text', CONTEXT), {
    code: 'CONTEXT_TEXT_SCOPE_CHANGED_AFTER_COMMIT',
    committed: true,
  });
  // The key belongs to the account that began the save; nothing may appear under Ben.
  assert.deepEqual(Object.keys(asRecord(asRecord(readFiles(folder).vault).scopes)), [sha256Hex('anna')]);
});

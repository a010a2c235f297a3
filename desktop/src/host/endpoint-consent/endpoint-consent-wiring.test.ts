/*
 * Checks which custom endpoints count as granted, using settings stored in a temporary folder, a
 * dialog that records its questions and an account that tests can switch. A grant goes from a
 * request through a question to the consent file, and `isEndpointConsentGranted` then answers for
 * one purpose, address, account and connection. Where a test opens the settings twice on one
 * folder, the second opening sees only what reached the disk.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { writeFiles } from '../../base/testing/folder-files.ts';
import { holdFile } from '../../base/testing/held-file.ts';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { DEFAULT_PROVIDER_CONFIGS } from '../../shared/providers/provider-configs.ts';
import { openStoredSettings } from '../testing/stored-settings.ts';

const FILE = 'provider-endpoint-consents.json';
const CUSTOM = { provider: 'qwen', purpose: 'translation', url: 'wss://gateway.test/live' } as const;
/**
 * The same address for another purpose, which needs a consent of its own.
 */
const CUSTOM_VOICE = { ...CUSTOM, purpose: 'tts' } as const;
const protocolKind = 'qwen-livetranslate-realtime';

test('a confirmed endpoint is granted to this account and the settings alone, until an official one replaces it', async (t) => {
  const { consents, dialogs, member, seen } = openStoredSettings(temporaryFolder(t));
  const { endpointFingerprint } = await consents.requestAdvancedEndpointConsent(CUSTOM);
  // The question shows port 443, which the address leaves out because it is the default for `wss`.
  assert.match(dialogs.questions[0]?.detail ?? '', /^接口：gateway\.test:443\/live\n\n继续后/);
  assert.partialDeepStrictEqual(seen.logged.get('security.advanced_endpoint_consent_granted'), { endpointFingerprint });

  const grantedTo = (account: string, connectionId: string) => {
    member.account = account;
    // The query was not part of the confirmed address; it must not stand in the way of a match.
    return consents.isEndpointConsentGranted({ ...CUSTOM, url: `${CUSTOM.url}?model=m`, connectionId });
  };
  // Another account, no account and another connection all fail; only the last call has the
  // account and the empty connection id of the grant.
  assert.deepEqual(
    [grantedTo('ben', ''), grantedTo('', ''), grantedTo('anna', 'other'), grantedTo('anna', '')],
    [false, false, false, true],
  );

  const reply = await consents.requestAdvancedEndpointConsent({ ...CUSTOM, url: 'wss://dashscope.aliyuncs.com/a' });
  assert.deepEqual(reply, { granted: true, official: true, endpointFingerprint: '' });
  // The official address raised no second question, and it withdrew the consent to the custom one.
  assert.deepEqual([grantedTo('anna', ''), dialogs.questions.length], [false, 1]);
});

test('the default answer grants nothing', async (t) => {
  const { consents, dialogs } = openStoredSettings(temporaryFolder(t));
  // Answers with whichever button the dialog itself marks as the default, so the test holds if the
  // buttons change places.
  dialogs.answer = () => dialogs.questions[0]!.defaultButton;
  assert.deepEqual(await consents.requestAdvancedEndpointConsent(CUSTOM), {
    granted: false,
    official: false,
    endpointFingerprint: '',
  });
  assert.equal(consents.isEndpointConsentGranted(CUSTOM), false);
});

/**
 * Account, change to an otherwise valid request, and message. An address of blanks counts as
 * empty, and the last row fails for want of an account although its request is complete.
 */
const refused = [
  ['anna', { purpose: 'chat' }, '高级接口授权请求不完整'],
  ['anna', { url: ' ' }, '高级接口地址不能为空'],
  ['anna', { url: 'ws://gateway.test' }, '厂商实时接口必须使用 WSS 加密连接'],
  ['', {}, '高级接口授权范围无效'],
] as const;
for (const [account, change, message] of refused)
  test(`asks nobody when it refuses with ${message}`, async (t) => {
    const { consents, dialogs, member } = openStoredSettings(temporaryFolder(t));
    member.account = account;
    await assert.rejects(consents.requestAdvancedEndpointConsent({ ...CUSTOM, ...change }), { message });
    assert.deepEqual(dialogs.questions, []);
  });

test("a connection's official endpoints need no question, and a page's claim of a confirmation is dropped", async (t) => {
  const { consents, dialogs } = openStoredSettings(temporaryFolder(t));
  const { volcengine } = DEFAULT_PROVIDER_CONFIGS;
  const { input } = await consents.prepareApiConnectionForSave({
    protocolKind: 'seed-liveinterpret-2.0-ast-v4',
    config: { ...volcengine, advancedRealtimeWsConfirmed: true, ttsWsUrl: '', advancedTtsWsConfirmed: true },
  });
  // Both confirmation flags are gone and the other values are untouched. The empty voice address
  // stays empty and raises no question.
  assert.deepEqual([input.config, dialogs.questions], [{ ...volcengine, ttsWsUrl: '' }, []]);
});

test('refusing the second question stops the save of a connection', async (t) => {
  const { consents, dialogs } = openStoredSettings(temporaryFolder(t));
  // A question is recorded before it is answered, so the first one gets button 1, which agrees,
  // and the second gets button 0, which refuses.
  dialogs.answer = () => (dialogs.questions.length === 1 ? 1 : 0);
  // One address in two fields still leads to two questions, because consent is given for each
  // purpose.
  const request = { protocolKind, config: { realtimeWsUrl: CUSTOM.url, ttsWsUrl: CUSTOM.url } };
  await assert.rejects(consents.prepareApiConnectionForSave(request), { message: '已取消保存：自定义接口尚未授权' });
});

test('a connection has exactly the consents of its last save', async (t) => {
  const { consents } = openStoredSettings(temporaryFolder(t));
  const grantedAfterSaving = async (config: object) => {
    const { endpointDecisions } = await consents.prepareApiConnectionForSave({ protocolKind, config });
    // Preparing only collects the decisions; this call puts them in place of all that the
    // connection had before.
    consents.replaceApiConnectionConsents({ id: 'mine' }, endpointDecisions);
    return [CUSTOM, CUSTOM_VOICE].map((endpoint) =>
      consents.isEndpointConsentGranted({ ...endpoint, connectionId: 'mine' }),
    );
  };
  assert.deepEqual(await grantedAfterSaving({ realtimeWsUrl: CUSTOM.url }), [true, false]);
  // The second save no longer names the translation address, so that consent goes while the one
  // for the voice comes.
  assert.deepEqual(await grantedAfterSaving({ ttsWsUrl: CUSTOM.url }), [false, true]);
  assert.deepEqual(await grantedAfterSaving({}), [false, false]);
});

test('a damaged file without a backup closes every custom endpoint, and says so', async (t) => {
  const folder = temporaryFolder(t);
  await openStoredSettings(folder).consents.requestAdvancedEndpointConsent(CUSTOM);
  // An opening brace alone is not valid JSON, and a single grant has left no backup to return to.
  writeFiles(folder, { [FILE]: '{' });
  const { consents, seen } = openStoredSettings(folder);
  assert.equal(consents.isEndpointConsentGranted(CUSTOM), false);
  assert.partialDeepStrictEqual(seen.logged.get('security.provider_endpoint_consent_recovered'), { failClosed: true });
});

test('consents that another program held at the start are not lost to the next grant', async (t) => {
  const folder = temporaryFolder(t);
  await openStoredSettings(folder).consents.requestAdvancedEndpointConsent(CUSTOM);
  // Held before the settings are opened, so their first read of the consents already fails.
  const release = holdFile(t, join(folder, FILE));
  const { consents } = openStoredSettings(folder);
  // Refused, because a write now would start from an empty list and lose the first consent.
  await assert.rejects(consents.requestAdvancedEndpointConsent(CUSTOM_VOICE), /其他程序占用/);
  release();
  // The file is read again at this use, so the new consent joins the stored one.
  await consents.requestAdvancedEndpointConsent(CUSTOM_VOICE);
  // A fresh opening proves that both are on disk. The method is passed without its object, so it
  // must not depend on `this`.
  assert.deepEqual([CUSTOM, CUSTOM_VOICE].map(openStoredSettings(folder).consents.isEndpointConsentGranted), [
    true,
    true,
  ]);
});

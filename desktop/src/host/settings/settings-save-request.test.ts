/*
 * Checks when a save must obtain the consent for the public chat, and what a change during that
 * wait does. Each test saves through the request handler into a temporary folder, with the account
 * and the live state held in a plain object. The callback given to `setUp` runs in place of the
 * consent check, so it can count, fail or alter that object.
 */
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { openStoredSettings } from '../testing/stored-settings.ts';
import { createSettingsSaveRequest } from './settings-save-request.ts';

function setUp(t: TestContext, duringConsentCheck: (host: { account: string; live: boolean }) => void) {
  const { settings } = openStoredSettings(temporaryFolder(t));
  const host = { account: 'anna', live: false };
  const save = createSettingsSaveRequest({
    settings,
    getScope: () => host.account,
    isLive: () => host.live,
    requireChatConsent: async () => duringConsentCheck(host),
  });
  return { settings, saveChat: (enabled: unknown) => save({ publicChat: { enabled } }) };
}

test('only switching the chat on asks for the consent', async (t) => {
  let checks = 0;
  const { saveChat } = setUp(t, () => checks++);
  // Only the first `true` finds the chat off and asks; the second finds it already on, and `false`
  // never asks.
  for (const enabled of [false, true, true, false]) assert.equal((await saveChat(enabled)).publicChat.enabled, enabled);
  assert.equal(checks, 1);
});

test('without the consent no value switches the chat on', async (t) => {
  const { saveChat, settings } = setUp(t, () => assert.fail('no consent'));
  for (const enabled of [true, 1, 'yes']) await assert.rejects(saveChat(enabled), /no consent/);
  assert.equal(settings.current().publicChat.enabled, false);
});

// Both cases alter the host while the save awaits the consent, so the test made before the wait no
// longer holds.
for (const meanwhile of [{ account: 'ben' }, { live: true }])
  test(`${JSON.stringify(meanwhile)} during the check refuses the save`, async (t) => {
    const { saveChat } = setUp(t, (host) => Object.assign(host, meanwhile));
    await assert.rejects(saveChat(true), { message: '账号或同传状态已变化，请重新操作。' });
  });

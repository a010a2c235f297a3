/*
 * Checks that a look at a service without the chosen language or its voice does not cost the
 * seller that choice. A road is one way to leave a service and return to it; the loop takes all
 * the languages along each road and compares the page and the stored settings after both steps.
 * The later tests take the exceptions: a choice made on the other service, a save that fails, and
 * a service that changes without the seller.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { addConnection, useOwnKeys } from '../../account/testing/settings-page.ts';
import { mountedShellTests } from '../testing/mounted-shell.ts';

const openWindow = mountedShellTests();

/** Doubao has subtitles but no voice for the first two, and lacks the third. */
const LANGUAGES = { th: 'th subtitles', ar: 'ar subtitles', he: 'en voice', de: 'de voice' };

type Opened = Awaited<ReturnType<typeof openWindow>>;
type Host = Opened['real'];

/** Leaves a service that speaks every language, and comes back to it. */
interface Road {
  prepareHost?(real: Host): Promise<unknown>;
  leave(window: Opened): Promise<unknown>;
  comeBack(window: Opened): Promise<unknown>;
}

const saveKeys = ({ ask }: Host) =>
  Promise.all(
    (['qwen', 'volcengine'] as const).map((provider) => ask('saveCredentials', provider, { apiKey: 'stand-in-key' })),
  );
/**
 * The host gives out the ids, so they are looked up when a step needs them.
 */
const idOf = async ({ real }: Opened, provider: string) =>
  (await real.ask('getApiConnections')).connections.find((one) => one.provider === provider)!.id;

const roads: Record<string, Road> = {
  'the platform and an own key': {
    leave: ({ call }) => call('setServiceSource', 'byok'),
    comeBack: ({ call }) => call('setServiceSource', 'platform'),
  },
  'two connections': {
    async prepareHost(real) {
      await addConnection(real, 'qwen', { workspaceId: 'ws-1' });
      await addConnection(real, 'volcengine');
      await useOwnKeys(real, { provider: 'qwen' });
    },
    leave: async (window) => window.call('setService', await idOf(window, 'volcengine')),
    comeBack: async (window) => window.call('setService', await idOf(window, 'qwen')),
  },
  'two keys without connections': {
    // Keys are saved but no connection is added, which is the case that `selectProvider` serves.
    async prepareHost(real) {
      await saveKeys(real);
      await useOwnKeys(real, { provider: 'qwen' });
    },
    // Such an id works only while the list of connections is empty; with one in it,
    // `selectConnection` would get the id instead.
    leave: ({ call }) => call('setService', 'legacy:volcengine'),
    comeBack: ({ call }) => call('setService', 'legacy:qwen'),
  },
};

const used = async ({ snapshot }: Opened) => {
  const { language, outputMode } = await snapshot();
  return `${language} ${outputMode}`;
};
/**
 * Same form as `used`, but from the settings that were saved: the page could show a choice that
 * never got there.
 */
const stored = async ({ storedSettings }: Opened) => {
  const { targetLanguage, outputMode } = await storedSettings();
  return `${targetLanguage} ${outputMode}`;
};

for (const [name, { prepareHost, leave, comeBack }] of Object.entries(roads))
  test(`a language and its voice come back after a look at another service: ${name}`, async (t) => {
    const window = await openWindow(t, { prepareHost });
    // One window serves all the languages, so each also begins with what the former left behind.
    // Hebrew, for example, becomes `en voice` on the other service and `he voice` after the
    // return.
    for (const [language, withoutIt] of Object.entries(LANGUAGES)) {
      await window.call('setLanguage', language);
      await leave(window);
      assert.deepEqual([await used(window), await stored(window)], [withoutIt, withoutIt]);
      await comeBack(window);
      assert.deepEqual([await used(window), await stored(window)], [`${language} voice`, `${language} voice`]);
    }
  });

test('what the seller changes on the other service wins', async (t) => {
  const window = await openWindow(t);
  const { call } = window;
  await call('setLanguage', 'th');
  await call('setServiceSource', 'byok');
  // A choice made here ends the memory of Thai: the way back must keep French and not restore what
  // was left.
  await call('setLanguage', 'fr');
  assert.equal(await stored(window), 'fr voice');
  assert.equal((await window.snapshot()).notice, '');
  await call('setServiceSource', 'platform');
  assert.equal(await stored(window), 'fr voice');

  await call('setLanguage', 'th');
  await call('setServiceSource', 'byok');
  // The switch has already put the subtitles in the voice's place. Choosing them now changes no
  // value, yet makes them the seller's own choice, so the return leaves them on.
  await call('continueWithSubtitles');
  await call('setServiceSource', 'platform');
  assert.equal(await stored(window), 'th subtitles');
  await call('enableVoiceOutput');
  assert.equal(await stored(window), 'th voice');
});

test('a change of service that was not saved leaves no word of what it would have changed', async (t) => {
  const window = await openWindow(t);
  await window.call('setLanguage', 'th');
  window.host.answer({ saveSettings: () => Promise.reject(new Error('磁盘已满')) });
  await assert.rejects(window.call('setServiceSource', 'byok'), /磁盘已满/);
  // The page goes on with the voice that is still stored, and no notice speaks of subtitles that
  // nobody will get.
  assert.deepEqual([await used(window), (await window.snapshot()).notice], ['th voice', '']);
});

test('home tells what the next start will use when the service went away by itself, and the start uses it', async (t) => {
  const { prepareHost } = roads['two connections']!;
  const window = await openWindow(t, { prepareHost });
  const { page, real, parts, call, has } = window;
  await call('setLanguage', 'th');
  await call('setOnboarding', 3, true);
  await call('showOverlay');
  await has('.tf-home');
  const silence = page.locator('.tf-home-warnings', { hasText: '豆包不能说泰语，观众只看得到字幕，听不到译音。' });
  const applyConnections = async () =>
    parts.evaluate(
      ({ account }, snapshot) => account.applyApiConnections(snapshot),
      await real.ask('getApiConnections'),
    );

  // The connection is removed at the host alone, and the page learns of it through
  // `applyConnections`. No setting is saved by that: the warning tells what the next save will
  // bring, and the save of the form then does it.
  await real.ask('removeApiConnection', await idOf(window, 'qwen'));
  await applyConnections();
  await silence.waitFor();
  assert.match((await window.snapshot()).notice, /^当前翻译服务不能说泰语，观众只看得到字幕/);
  await parts.evaluate(({ account }) => account.saveSettingsFromForm(false));
  assert.equal(await stored(window), 'th subtitles');

  // The new connection has another id but the same provider, which is enough to bring the voice
  // back.
  await real.ask('selectApiConnections', {
    unifiedConnectionId: await addConnection(real, 'qwen', { workspaceId: 'ws-2' }),
  });
  await applyConnections();
  await silence.waitFor({ state: 'hidden' });
  assert.match((await window.snapshot()).notice, /^译音已恢复/);
  await parts.evaluate(({ account }) => account.saveSettingsFromForm(false));
  assert.equal(await stored(window), 'th voice');
});

test('a platform that no longer speaks the language is noticed with its next catalog', async (t) => {
  const window = await openWindow(t);
  const { host, real, parts, call } = window;
  const catalog = await real.ask('getHostedCatalog');
  const { translation, tts } = catalog.capabilities.qwen;
  // The catalog stays as it was except for one provider, whose speech is cut down to English. Thai
  // thereby loses its voice but keeps its subtitles.
  const capabilities = {
    ...catalog.capabilities,
    qwen: {
      translation: { ...translation, audio_target_languages: ['en'] },
      tts: { ...tts, target_languages: ['en'] },
    },
  };
  await call('setLanguage', 'th');
  // The full catalog comes second, to show that the voice returns without any choice by the
  // seller.
  for (const [offered, expected] of [
    [{ ...catalog, capabilities }, 'th subtitles'],
    [catalog, 'th voice'],
  ] as const) {
    host.answer({ getHostedCatalog: () => offered });
    await parts.evaluate(({ account }) => account.refreshHostedCatalog());
    assert.equal(await used(window), expected);
  }
});

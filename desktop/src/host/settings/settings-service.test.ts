/*
 * Exercises the settings service on real files in temporary folders. Most tests fill a folder
 * through one opened service and then open another on the same folder, which plays the part of the
 * next start. `change` saves on top of the current record, `stored` reads the file afresh, and
 * `seen` gathers what the service logged, announced and cancelled. The later tests damage or lock
 * the file between these steps, so the order of opening, holding and releasing is what they are
 * about.
 */
import assert from 'node:assert/strict';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { readFiles, writeFiles } from '../../base/testing/folder-files.ts';
import { holdFile } from '../../base/testing/held-file.ts';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { MARKER } from '../../providers/qwen/qwen38-migration.ts';
import { asRecord } from '../../shared/values.ts';
import { openStoredSettings } from '../testing/stored-settings.ts';

const CUSTOM = { provider: 'qwen', purpose: 'translation', url: 'wss://gateway.test/live' } as const;
const withEndpoint = (realtimeWsUrl: string) => ({
  providerConfigs: { qwen: { realtimeWsUrl, advancedRealtimeWsConfirmed: true } },
});

/** A folder in which the microphones have been saved one after another. */
function usedFolder(t: TestContext, ...microphones: string[]) {
  // Each save keeps the file before it as the backup. After 'older' and 'old' the file holds 'old'
  // and the backup 'older', which tells the tests where a record came from. With no microphone
  // given, no settings file exists yet.
  const folder = temporaryFolder(t);
  const { change } = openStoredSettings(folder);
  for (const microphoneId of microphones) change({ microphoneId });
  return { folder, file: join(folder, 'settings.json'), stored: () => asRecord(readFiles(folder)['settings.json']) };
}

test('a first start is on the platform and writes no settings', (t) => {
  const folder = temporaryFolder(t);
  const { settings, seen } = openStoredSettings(folder);
  assert.deepEqual([settings.current().apiSource, settings.recovery().kind], ['platform', 'missing']);
  // The marker comes from the Qwen migration; the defaults stay in memory. The marker also
  // explains why the second start below logs nothing.
  assert.deepEqual(Object.keys(readFiles(folder)), [MARKER]);
  assert.deepEqual([...seen.logged.keys()], ['qwen.model-upgraded']);
  assert.equal(openStoredSettings(folder).seen.logged.size, 0);
});

test('a save is settled, stored, logged without its values, and announced', (t) => {
  const { folder, stored } = usedFolder(t);
  const { change, seen } = openStoredSettings(folder);
  const saved = change({
    provider: 'qwen',
    presenterStyle: 'brisk',
    microphoneId: 'usb',
    proxyBaseUrl: 'http://localhost:1/',
    publicChat: { enabled: true },
  });
  // 'brisk' with the 'qwen' provider needs the model that takes instructions, so the save settles
  // this field although the request did not name it.
  assert.equal(saved.providerConfigs.qwen.ttsModel, 'qwen3-tts-instruct-flash-realtime');
  // The returned record, the file, the single announcement and the next start must all agree.
  assert.deepEqual([stored(), seen.changes, openStoredSettings(folder).settings.current()], [saved, [saved], saved]);
  const detail = seen.logged.get('settings.saved');
  assert.partialDeepStrictEqual(detail, {
    proxyKind: 'local',
    hasMicrophone: true,
    publicChatConfigurationErrorCount: 1,
  });
  assert.doesNotMatch(JSON.stringify(detail), /usb|localhost/);
});

const refused = [
  [{ memoryScope: { apiKey: 'k' } }, '设置中不能保存 API Key、Token、密码或其他长期密钥'],
  [{ proxyBaseUrl: 'http://proxy.test' }, '正式代理必须使用 HTTPS；本机开发只允许 localhost 或 127.0.0.1'],
  [withEndpoint('ws://gateway.test'), '厂商实时接口必须使用 WSS 加密连接'],
  [withEndpoint(CUSTOM.url), '高级自定义接口尚未在主程序安全确认框中授权，已拒绝保存和发送厂商凭据'],
] as const;
for (const [changes, message] of refused)
  test(`changes nothing when it refuses with ${message}`, (t) => {
    // The new microphone is sent along with each refused change, so a save that took over even
    // part of the request would show up in memory or in the file.
    const { folder, stored } = usedFolder(t, 'old');
    const { change, settings, seen } = openStoredSettings(folder);
    assert.throws(() => change({ ...changes, microphoneId: 'new' }), { message });
    assert.deepEqual([settings.current().microphoneId, stored().microphoneId, seen.changes], ['old', 'old', []]);
  });

test("the context memory's consent and the time of the update check move only through their owners", (t) => {
  const { folder, stored } = usedFolder(t);
  const { change, settings, seen } = openStoredSettings(folder);
  settings.setLastCheckedAt(5000);
  assert.deepEqual([stored().updateLastCheckedAt, seen.changes], [5000, []]);
  const consent = { contextMemoryEnabled: true, contextMemoryOwnerHash: 'a'.repeat(64) };
  // Without the second argument of `saveSettings`, the consent fields of the current record
  // replace those in the request.
  assert.equal(change(consent).contextMemoryEnabled, false);
  // Permission to change the consent does not extend to the time: the 1 is ignored and 5000 stays.
  // The empty request that follows replaces the whole record, hence 'byok', yet still carries
  // these three fields over.
  settings.saveSettings({ ...settings.current(), ...consent, updateLastCheckedAt: 1 }, true);
  assert.partialDeepStrictEqual(settings.saveSettings({}), {
    ...consent,
    updateLastCheckedAt: 5000,
    apiSource: 'byok',
  });
});

/**
 * Only the target language, the public chat and the Qwen configuration feed the preflight. The
 * last case changes a font size and a Volcengine voice, which leave its result valid.
 */
const preflights = [
  [{ targetLanguage: 'ja' }, 1],
  [{ publicChat: { channel: 'shop' } }, 1],
  [{ providerConfigs: { qwen: { region: 'singapore' } } }, 1],
  [{ subtitleFontSize: 40, providerConfigs: { volcengine: { ttsVoice: 'other' } } }, 0],
] as const;
for (const [changes, cancelled] of preflights)
  test(`${JSON.stringify(changes)} ${cancelled ? 'cancels' : 'leaves'} the chat's preflight`, (t) => {
    const { change, seen } = openStoredSettings(temporaryFolder(t));
    change(changes);
    assert.equal(seen.cancelledPreflights, cancelled);
  });

test("the environment's proxy fills an empty address, in memory only", (t) => {
  const { folder, stored } = usedFolder(t, 'usb');
  const proxyWith = (named: string) => openStoredSettings(folder, named).settings.current().proxyBaseUrl;
  // The first address loses its trailing slash, the second is refused for lacking HTTPS and leaves
  // the setting empty, and the file stays empty through both starts.
  assert.deepEqual(
    [proxyWith('https://env.test/'), proxyWith('http://env.test'), stored().proxyBaseUrl],
    ['https://env.test', '', ''],
  );
  openStoredSettings(folder).change({ proxyBaseUrl: 'https://mine.test' });
  assert.equal(proxyWith('https://env.test'), 'https://mine.test');
});

test('a confirmed endpoint is saved, but not trusted at a start, when nobody is signed in yet', async (t) => {
  const { folder } = usedFolder(t);
  const { change, consents } = openStoredSettings(folder);
  await consents.requestAdvancedEndpointConsent(CUSTOM);
  assert.equal(change(withEndpoint(CUSTOM.url)).providerConfigs.qwen.realtimeWsUrl, CUSTOM.url);
  // A start applies the consents without `strict`, so an endpoint that lacks one is cleared and
  // marked as rejected, where a save would throw.
  assert.partialDeepStrictEqual(openStoredSettings(folder).settings.current().providerConfigs.qwen, {
    realtimeWsUrl: '',
    advancedRealtimeWsConfirmed: false,
    realtimeWsRejected: true,
  });
});

test('giving an endpoint up revokes its consent even when the write fails; a refused save revokes nothing', async (t) => {
  const { folder } = usedFolder(t);
  const { change, consents } = openStoredSettings(folder);
  await consents.requestAdvancedEndpointConsent(CUSTOM);
  // The refusal comes from the first pass over the consents, before the pass that revokes unused
  // ones, so the earlier consent survives.
  assert.throws(() => change({ providerConfigs: { volcengine: { ttsWsUrl: 'wss://other.test' } } }), /尚未/);
  assert.equal(consents.isEndpointConsentGranted(CUSTOM), true);
  // A folder in the file's place makes the save fail with EISDIR. The consent is gone all the
  // same, because revoking precedes writing.
  mkdirSync(join(folder, 'settings.json'));
  assert.throws(() => change(withEndpoint('')), { code: 'EISDIR' });
  assert.equal(consents.isEndpointConsentGranted(CUSTOM), false);
});

/**
 * Each content is readable JSON but fails the check for a settings record: one holds a secret
 * field, the others have no settings key. The planted microphone would reveal a file that was
 * accepted nevertheless.
 */
const noSettings = {
  'with a key in it': { microphoneId: 'planted', providerConfigs: { qwen: { apiKey: 'k' } } },
  'that holds a list': [],
  'that holds an empty record': {},
  "that holds another file's record": { version: 1, connections: [] },
};
for (const [what, content] of Object.entries(noSettings))
  test(`a file ${what} gives way to its backup`, (t) => {
    const { folder } = usedFolder(t, 'older', 'old');
    writeFiles(folder, { 'settings.json': content });
    const { settings, seen } = openStoredSettings(folder);
    assert.equal(settings.current().microphoneId, 'older');
    assert.partialDeepStrictEqual(seen.logged.get('settings.recovered'), { kind: 'backup-restored' });
  });

test('a repair that another program prevented at the start is made before the next save', (t) => {
  const { folder, file, stored } = usedFolder(t, 'older', 'old');
  writeFiles(folder, { 'settings.json': '{' });
  // The file can be read but not replaced, so the start takes 'older' from the backup and the
  // repair stays pending. After the release, the repaired content equals what was loaded, so the
  // save proceeds without asking for a reload.
  const release = holdFile(t, file, { readable: true });
  const { change } = openStoredSettings(folder);
  assert.throws(() => change({ voice: 'Ethan' }), /其他程序占用；请稍后重试/);
  release();
  change({ voice: 'Ethan' });
  assert.partialDeepStrictEqual(stored(), { microphoneId: 'older', voice: 'Ethan' });
});

test('a file that another program damages during the run takes the next save', (t) => {
  const { folder, stored } = usedFolder(t, 'older', 'old');
  const { change } = openStoredSettings(folder);
  writeFiles(folder, { 'settings.json': '{' });
  change({ voice: 'Ethan' });
  // 'old' rather than 'older': the record in memory is what gets saved. The backup only repairs
  // the damaged file so that the write accepts it as a predecessor.
  assert.partialDeepStrictEqual(stored(), { microphoneId: 'old', voice: 'Ethan' });
});

/** A start that got the defaults, because the good file could not be read. */
function startedWhileHeld(t: TestContext) {
  // A single save leaves no backup, so a start that cannot read the file has only the defaults.
  // The hold ends before returning, which lets the next call reach the real record.
  const { folder, file, stored } = usedFolder(t, 'real');
  const release = holdFile(t, file);
  const opened = openStoredSettings(folder);
  release();
  assert.equal(opened.settings.current().microphoneId, '');
  return { ...opened, stored };
}

test('a file that cannot be written refuses only a save that changes something', (t) => {
  const { folder, file } = usedFolder(t);
  // As an older version has left it.
  writeFiles(folder, { 'settings.json': { microphoneId: 'usb', retired: true } });
  const { change } = openStoredSettings(folder);
  holdFile(t, file, { readable: true });
  // The write fails here too, but the file already says the same once settled, so the error is
  // dropped. Settling also removes `retired`, which would otherwise count as a difference.
  assert.equal(change({}).microphoneId, 'usb');
  assert.throws(() => change({ microphoneId: 'headset' }), { code: 'EBUSY' });
});

test('the update check never writes the defaults over a file that was only held', (t) => {
  const { settings, seen, stored } = startedWhileHeld(t);
  settings.setLastCheckedAt(5000);
  // The reload comes first, and the time is then added to the real record. Its announcement is the
  // one seen below, since storing the time announces nothing.
  assert.partialDeepStrictEqual(stored(), { microphoneId: 'real', updateLastCheckedAt: 5000 });
  assert.equal(seen.changes[0]?.microphoneId, 'real');
});

test('a page that was shown the defaults gets the real settings before it may save', (t) => {
  const { change, seen, stored } = startedWhileHeld(t);
  // The request was built from the defaults, so saving it would erase 'real'. The refused call has
  // already loaded and announced the real record, which is why the same change succeeds next.
  assert.throws(() => change({ voice: 'Ethan' }), /已重新载入/);
  assert.equal(seen.changes[0]?.microphoneId, 'real');
  change({ voice: 'Ethan' });
  assert.partialDeepStrictEqual(stored(), { microphoneId: 'real', voice: 'Ethan' });
});

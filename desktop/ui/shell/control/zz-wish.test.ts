/*
 * Plays sequences of language, service and subtitle calls on a mounted shell and prints one row
 * after each step. A row sets side by side the snapshot that the window uses, the settings that
 * the host has stored and the values in the form, so that a difference between the three can be
 * seen. The steps build on each other, since a test keeps one window to its end. Nothing is
 * compared: a test fails when a call rejects and nothing catches it.
 */
import { test } from 'node:test';
import { addConnection, useOwnKeys } from '../../account/testing/settings-page.ts';
import { mountedShellTests } from '../testing/mounted-shell.ts';
const openWindow = mountedShellTests();
/**
 * The label is padded to 34 characters so that the columns line up. A form element that is missing
 * leaves a gap between the commas, because `join` writes undefined as nothing.
 */
const show = async (w: any, label: string) => {
  const s = await w.snapshot();
  const st = await w.storedSettings();
  const form = await w.page.evaluate(() => [(document.getElementById('target-language') as any)?.value, (document.querySelector('#language') as any)?.value]);
  console.log(label.padEnd(34), '| used', s.language, s.outputMode, '| stored', st.sourceLanguage, st.targetLanguage, st.outputMode, st.apiSource, st.provider, '| form', form.join(), '| notice', s.notice);
};
test('zh direction', async (t) => {
  const w = await openWindow(t);
  await w.call('setLanguage', 'zh'); await show(w, 'zh on platform');
  await w.call('setServiceSource', 'byok'); await show(w, 'byok');
  await w.call('setServiceSource', 'platform'); await show(w, 'back');
});
test('failed save', async (t) => {
  const w = await openWindow(t);
  await w.call('setLanguage', 'th'); await show(w, 'th on platform');
  const real = w.real;
  // The host's answer reads this flag at each save, so failures can be switched on and off without
  // replacing the answer again.
  let fail = true;
  w.host.answer({ saveSettings: (s: any) => { if (fail) throw new Error('磁盘已满'); return real.ask('saveSettings', s); } } as any);
  // The rejection is caught here so that the row after it can show what a failed switch leaves
  // behind.
  await w.call('setServiceSource', 'byok').catch((e: any) => console.log('failed:', String(e.message).split('\n')[0])); await show(w, 'after failed switch');
  fail = false;
  await w.parts.evaluate(({ account }: any) => account.saveSettingsFromForm(false)); await show(w, 'form saved');
  await w.call('setServiceSource', 'byok'); await show(w, 'byok');
  fail = true;
  await w.call('setServiceSource', 'platform').catch((e: any) => console.log('failed:', String(e.message).split('\n')[0])); await show(w, 'failed back');
  await w.call('setLanguage', 'fr').catch((e: any) => console.log('failed:', String(e.message).split('\n')[0])); await show(w, 'failed fr');
  fail = false;
  await w.call('setSubtitleStyle', { fontSize: 40 }); await show(w, 'font');
  await w.call('setServiceSource', 'platform'); await show(w, 'back');
});
test('profile and two places', async (t) => {
  const w = await openWindow(t);
  await w.call('setLanguage', 'th');
  // Saved before the switch to byok, so the profile carries the settings of the earlier source.
  const profile = await w.real.ask('savePresenterProfile', { name: 'A', settings: await w.storedSettings() } as any);
  await w.call('setServiceSource', 'byok'); await show(w, 'byok');
  const r: any = await w.real.ask('applyPresenterProfile', { id: (profile as any).profile.id, confirmed: true } as any);
  console.log('profile gives', r.settings.apiSource, r.settings.targetLanguage, r.settings.outputMode);
  // `applySettings` runs when `followSettings` is missing, but also when it returns null or
  // undefined.
  await w.parts.evaluate(({ account }: any, s: any) => account.followSettings?.(s) ?? account.applySettings(s), r.settings);
  await show(w, 'profile');
  await w.call('setServiceSource', 'byok'); await show(w, 'byok');
  // None of the three waits for another, and one rejection fails the test.
  await Promise.all([w.call('setSubtitleStyle', { fontSize: 41 }), w.call('setLanguage', 'de'), w.call('setServiceSource', 'platform')]); await show(w, 'three at once');
  await w.call('setLanguage', 'th');
  // Unlike `Promise.all`, this waits for all three and lets the row be printed even if one
  // rejects.
  await Promise.allSettled([w.call('setServiceSource', 'byok'), w.parts.evaluate(({ account }: any) => account.saveSettingsFromForm(false)), w.call('setSubtitleStyle', { fontSize: 42 })]); await show(w, 'form save at the same time');
  await w.call('setServiceSource', 'platform'); await show(w, 'back');
});
test('own keys: continue with original, then subtitles', async (t) => {
  const w = await openWindow(t, { async prepareHost(real: any) { await addConnection(real, 'qwen', { workspaceId: 'ws-1' }); await addConnection(real, 'volcengine'); await useOwnKeys(real, { provider: 'qwen' }); } });
  // Connections are looked up by provider, because their ids come from the host.
  const id = async (p: string) => (await w.real.ask('getApiConnections')).connections.find((c: any) => c.provider === p)!.id;
  await w.call('setLanguage', 'he'); await show(w, 'he qwen');
  await w.call('setService', await id('volcengine')); await show(w, 'volc');
  await w.call('enableVoiceOutput').catch((e: any) => console.log('voice', e.message.split('\n')[0])); await show(w, 'voice on');
  await w.call('continueWithSubtitles'); await show(w, 'subtitles');
  await w.call('setService', await id('qwen')); await show(w, 'back qwen');
});

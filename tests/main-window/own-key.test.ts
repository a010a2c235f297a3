// A seller's own key, from the form to real sound on the virtual cable: real host, gateway, consent dialog and devices.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startMembershipService } from '../../stand-ins/membership/server.ts';
import { startSpeechStandIns } from '../../stand-ins/speech/stand-ins.ts';
import { soundingMs } from '../audio/voices/sound-measures.ts';
import { startDesktop } from '../harness/desktop.ts';
import { DEVICE_LABELS } from '../harness/virtual-audio.ts';
import { launchInSupportMode } from './support-mode.ts';

/**
 * The one key that the speech services are told to accept. The test types it into the form, so a
 * connection that succeeds has carried it all the way.
 */
const KEY = 'planted-key-51c0ffee';

test('an own key is saved and tested, its voice is heard on the cable, and the route is confirmed', async (t) => {
  const desktop = await startDesktop(t);
  const audio = await desktop.startAudio();
  // Makes the cable's monitor appear as an input named "CABLE Output", the name that the routing
  // dialog tells the seller to choose.
  const otherEnd = ['master=cable.monitor', `source_properties='device.description="CABLE Output"'`];
  // Runs with the desktop's environment so that the module is loaded into the sound server of this
  // desktop.
  execFileSync('pactl', ['load-module', 'module-remap-source', ...otherEnd], { env: desktop.environment });
  const service = await startMembershipService({ print() {} });
  const standIns = await startSpeechStandIns({ keys: [KEY], timeScale: 0 });
  t.after(() => Promise.all([service.close(), standIns.close()]));
  const trusted = join(desktop.folder, 'providers.pem');
  // Node reads NODE_EXTRA_CA_CERTS when a process starts, so the certificate has to be on disk
  // before the application is launched.
  writeFileSync(trusted, standIns.certificate.cert);
  const environment = { MORVIK_MEMBERSHIP_URL: service.url, NODE_EXTRA_CA_CERTS: trusted };
  const { ask, main, pressDialogButton, pressInMenu, takeProblems } = await launchInSupportMode(desktop, {
    environment,
  });
  // The message need only be in the page. It may belong to a view that is hidden at that moment.
  const message = (text: string) => main.waitForSelector(`#runtime-message:has-text("${text}")`, { state: 'attached' });

  async function openSection(section: string): Promise<void> {
    await main.click('[data-workspace-target=setup]');
    await main.click(`[data-settings-target=${section}]`);
  }

  await openSection('service');
  await main.selectOption('#api-source-select', 'byok');
  await main.selectOption('#service-setup-provider', { label: '千问' });
  await main.fill('#qwen-workspace-id', 'ws-demo');
  await main.fill('#qwen-api-key', KEY);
  // Sets the value directly, which needs no visible field and fires no input event. Saving
  // therefore has to read the address from the field itself.
  await main
    .locator('#qwen-ws-url')
    .evaluate((field: HTMLInputElement, url) => void (field.value = url), standIns.qwen.url);
  await main.click('#save-button');
  await pressDialogButton('我确认授权此接口');
  await message('设置已保存；接口密钥由本机加密保管。');
  // Once the key is stored, the page must not keep it in the form.
  assert.equal(await main.inputValue('#qwen-api-key'), '');
  assert.equal((await ask('getBootstrap')).settings.provider, 'qwen');
  await openSection('service');
  await main.click('#probe-button');
  await message('千问接口测试通过。');
  // Exactly one connection means that saving opened none and the probe opened one.
  assert.equal(standIns.qwen.connections.length, 1);

  await openSection('audio');
  await main.click('#device-button');
  await message('声音设备已读取。');
  await main.selectOption('#output-select', { label: DEVICE_LABELS.cable });
  // Recording begins before the preview is started, so that the beginning of the voice is not
  // lost.
  const recording = await audio.recordCable();
  await main.click('#voice-preview-button');
  await main.getByText('试听完成。').waitFor();
  const heardMs = soundingMs(await recording.stop());
  // Measures sound and not the length of the recording, so silence on the cable fails although the
  // page says that the preview is done.
  assert.ok(heardMs > 500, `The cable carried ${heardMs} ms of the voice`);

  await pressInMenu('接入直播软件');
  await main.getByText('只能选麦克风时，选「CABLE Output」').waitFor();
  await main.getByRole('button', { name: '播放测试音' }).click();
  await main.getByText('虚拟声卡已收到测试音').waitFor();
  // The test tone proves only that the cable works. Finishing stays barred until the seller
  // confirms having heard the voice in the live software.
  assert.equal(await main.getByRole('button', { name: '完成', exact: true }).isEnabled(), false);
  await main.getByLabel('我已通过直播软件的试听或录制听到汀帆同传的译音').check();
  await main.getByRole('button', { name: '完成', exact: true }).click();
  await main.getByText('已确认直播软件收到译音').waitFor();
  // The confirmation does not carry over to another output: after the change to the speakers, the
  // page asks for the routing again.
  await main.selectOption('#output-select', { label: DEVICE_LABELS.speakers });
  await main.getByText('观众要听到译音，需要把声音接进 LIVE Studio / OBS').waitFor();
  assert.deepEqual(takeProblems(), []);
});

// "检查开播准备" in the real application: each card that it can end in, and where the card's action leads.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { savePictures } from '../../desktop/ui/testing/page-tests.ts';
import { STAND_IN_KEY } from '../../stand-ins/network/routes.ts';
import { startTestStandIns } from '../../stand-ins/testing/test-stand-ins.ts';
import { startDesktop } from '../harness/desktop.ts';
import { launchInSupportMode } from './support-mode.ts';

test('without a microphone, without a key and with everything right, the check ends in three cards', async (t) => {
  const desktop = await startDesktop(t);
  await desktop.startAudio();
  const standIns = await startTestStandIns();
  t.after(standIns.close);
  const { main, pressInMenu, takeProblems } = await launchInSupportMode(desktop, { standIns });

  // Takes the rest of a selector, which is joined to the summary's id: ".ready" becomes
  // "#readiness-summary.ready". It goes to the workbench first, since the card before may have led
  // into the settings.
  async function check(card: string, picture: string): Promise<void> {
    await pressInMenu('直播工作台');
    await pressInMenu('检查开播准备');
    await main.waitForSelector(`#readiness-summary${card}`);
    await savePictures(main, `preflight-${picture}`);
  }

  // The sound server always offers the monitors of its outputs as inputs, so the page is told that there is none.
  await main.evaluate(() => void (navigator.mediaDevices.enumerateDevices = async () => []));
  // The :has part ties the error to its cause. An error card for some other reason would not
  // match.
  await check('.error:has(#readiness-audio-state.failed)', 'no-microphone');
  // The card's action has to lead to the sound settings, where the device button is.
  await main.getByRole('button', { name: '检查声音设备' }).click();
  await main.waitForSelector('#device-button');
  // The replacement lies on the mediaDevices object itself and hides the browser's method on the
  // prototype. Deleting it brings the real device list back.
  await main.evaluate(() => Reflect.deleteProperty(navigator.mediaDevices, 'enumerateDevices'));

  await main.click('[data-settings-target=service]');
  await main.selectOption('#api-source-select', 'byok');
  await main.waitForSelector('#service-setup-provider:enabled');
  // Saves the choice of an own key while none has been entered, which is what the next check has
  // to report.
  await main.click('#save-button');
  await check('.error:has(#readiness-local-state.failed)', 'no-key');
  await main.getByRole('button', { name: '检查接口配置' }).click();
  await main.selectOption('#service-setup-provider', { label: '豆包' });
  await main.fill('#volcengine-api-key', STAND_IN_KEY);
  await savePictures(main, 'own-key');
  await main.click('#save-button');
  await main.waitForSelector('#start-button');

  await check('.ready', 'ready');
  // With nothing left to put right, the card offers no action.
  assert.equal(await main.isVisible('#readiness-action'), false);
  assert.equal(await main.isEnabled('#start-button'), true);
  assert.deepEqual(takeProblems(), []);
});

// A sound device is unplugged in mid-sale, or is missing at the start.
import { test } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import { readLog } from '../../desktop/src/host/testing/started-host.ts';
import type { Sound } from '../../stand-ins/wav.ts';
import { soundingMs } from '../audio/voices/sound-measures.ts';
import type { ReadySeller } from '../harness/ready-seller.ts';
import { DEVICE_LABELS } from '../harness/virtual-audio.ts';
import { heard, SALE } from '../live/sale.ts';
import { beginEvening } from './evening.ts';

/** Windows announces a change of devices. Of our sound server's, the browser learns only when a page lists them. */
function deviceChangeNoticed({ main }: ReadySeller, label: string, listed: boolean) {
  return until(async () => {
    const labels = await main.evaluate(async () =>
      (await navigator.mediaDevices.enumerateDevices()).map((one) => one.label),
    );
    return labels.includes(label) === listed;
  });
}

const lastSecondOf = ({ samples, sampleRate }: Sound): Sound => ({ samples: samples.slice(-sampleRate), sampleRate });

test('the microphone is unplugged for a while: the seller is told, and the translation goes on by itself', async (t) => {
  const { seller, shell } = await beginEvening(t, 'qwen');
  await shell.start();
  await shell.sell(0);
  seller.audio.unplug('microphone');
  await shell.sees('麦克风不见了', 'microphone-unplugged');
  await until(() => JSON.stringify(readLog(seller.desktop.userData)).includes('"nextRetryDelayMs":null'));
  seller.audio.plugIn('microphone');
  await shell.noLongerSees('麦克风不见了');
  await shell.sell(1);
  await shell.stop();

  await shell.press('返回直播台');
  seller.audio.unplug('microphone');
  await shell.press('开始翻译');
  await shell.sees('没找到实体麦克风，请插好麦克风后重新检测。', 'microphone-missing');
  seller.audio.plugIn('microphone');
  await deviceChangeNoticed(seller, DEVICE_LABELS.microphone, true);
  await shell.noLongerSees(/^重新检测$/);
  await shell.start();
  await shell.sell(2);
});

test('the output device is gone: the subtitles go on, the voice returns with it, and home names the loss', async (t) => {
  const { seller, shell } = await beginEvening(t, 'qwen');
  await shell.start();
  const before = await seller.audio.recordCable();
  await shell.sell(0);
  // Known fault, cause unproven: a device that goes in mid-voice sometimes costs the next utterance. This walk avoids it.
  await heard(before, SALE[0]!);
  await until(() => soundingMs(lastSecondOf(before.sound())) === 0);
  await before.stop();
  seller.audio.unplug('cable');
  await deviceChangeNoticed(seller, DEVICE_LABELS.cable, false);
  await shell.sees('声音输出设备不见了');
  await shell.sell(1);
  await shell.sees('声音输出设备不见了', 'output-gone');

  seller.audio.plugIn('cable');
  await deviceChangeNoticed(seller, DEVICE_LABELS.cable, true);
  await shell.noLongerSees('声音输出设备不见了');
  const cable = await seller.audio.recordCable();
  await shell.sell(2);
  await heard(cable, SALE[2]!);
  await cable.stop();
  await shell.stop();

  await shell.press('返回直播台');
  seller.audio.unplug('cable');
  await deviceChangeNoticed(seller, DEVICE_LABELS.cable, false);
  await shell.sees('没找到上次使用的声音输出设备', 'output-gone-home');
  seller.audio.plugIn('cable');
  await deviceChangeNoticed(seller, DEVICE_LABELS.cable, true);
  await shell.noLongerSees('没找到上次使用的声音输出设备');
});

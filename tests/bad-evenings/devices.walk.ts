// A sound device is unplugged in mid-sale, or is missing at the start.
import { test } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import { readLog } from '../../desktop/src/host/testing/started-host.ts';
import { saleScript } from '../../stand-ins/speech/script.ts';
import { soundingMs } from '../audio/voices/sound-measures.ts';
import type { ReadySeller } from '../harness/ready-seller.ts';
import { DEVICE_LABELS } from '../harness/virtual-audio.ts';
import { heard, SALE } from '../live/sale.ts';
import { beginEvening } from './evening.ts';

/** Windows announces a change of devices. Of our sound server's, the browser learns only when a page lists them. */
function deviceChangeNoticed({ main }: ReadySeller, label: string, listed: boolean) {
  // Each try lists the devices, which both makes the browser notice the change and shows whether
  // it has. `listed` says whether to wait for the label to appear or to vanish.
  return until(async () => {
    const labels = await main.evaluate(async () =>
      (await navigator.mediaDevices.enumerateDevices()).map((one) => one.label),
    );
    return labels.includes(label) === listed;
  });
}

test('the microphone is unplugged for a while: the seller is told, and the translation goes on by itself', async (t) => {
  const { seller, shell } = await beginEvening(t, 'qwen');
  await shell.start();
  await shell.sell(0);
  seller.audio.unplug('microphone');
  await shell.sees('麦克风不见了', 'microphone-unplugged');
  // The microphone stays away until the log has an entry without a next retry delay, so the
  // recovery cannot be owed to a retry that was already due.
  await until(() => JSON.stringify(readLog(seller.desktop.userData)).includes('"nextRetryDelayMs":null'));
  seller.audio.plugIn('microphone');
  await shell.noLongerSees('麦克风不见了');
  await shell.sell(1);
  await shell.stop();

  await shell.press('返回直播台');
  seller.audio.unplug('microphone');
  // The same device is now missing before a sale, so the press must end in a message and not in a
  // running session.
  await shell.press('开始翻译');
  await shell.sees('没找到实体麦克风，请插好麦克风后重新检测。', 'microphone-missing');
  seller.audio.plugIn('microphone');
  await deviceChangeNoticed(seller, DEVICE_LABELS.microphone, true);
  // The anchors limit this to an element whose whole text is 重新检测. The message above contains the
  // same words within a sentence.
  await shell.noLongerSees(/^重新检测$/);
  await shell.start();
  await shell.sell(2);
});

test('the output device is gone: the subtitles go on, the voice returns with it, and no sale begins without it', async (t) => {
  const { seller, shell } = await beginEvening(t, 'qwen');
  await shell.start();
  await shell.sell(0);
  seller.audio.unplug('cable');
  await deviceChangeNoticed(seller, DEVICE_LABELS.cable, false);
  await shell.sees('声音输出设备不见了');
  await shell.sell(1);
  // The notice is checked again after a sentence, because subtitles that go on must not clear it
  // while the device is away.
  await shell.sees('声音输出设备不见了', 'output-gone');

  seller.audio.plugIn('cable');
  await deviceChangeNoticed(seller, DEVICE_LABELS.cable, true);
  await shell.noLongerSees('声音输出设备不见了');
  // The recorder starts only when the cable is back, and before the sentence is said, so what it
  // hears can only come from the returned device.
  const cable = await seller.audio.recordCable();
  await shell.sell(2);
  await heard(cable, SALE[2]!);
  await cable.stop();
  await shell.stop();

  await shell.press('返回直播台');
  seller.audio.unplug('cable');
  await deviceChangeNoticed(seller, DEVICE_LABELS.cable, false);
  await shell.sees('没找到上次使用的声音输出设备', 'output-gone-home');
  // This start must be refused, so the press is followed by the message that the seller is told.
  await shell.pressStart();
  await seller.told('或重新选择译音输出，再开始翻译');
  seller.audio.plugIn('cable');
  await deviceChangeNoticed(seller, DEVICE_LABELS.cable, true);
  await shell.noLongerSees('没找到上次使用的声音输出设备');
  await shell.start();
  const sameCable = await seller.audio.recordCable();
  await shell.sell(3);
  await heard(sameCable, SALE[3]!);
  await sameCable.stop();
});

const UNPLUGGED_TIMES = 20;

/** Three for each time: one that is cut, one that is said without the device, and one that must be heard again. */
const manySentences = Array.from({ length: 3 * UNPLUGGED_TIMES }, (_, index) => {
  // There are 60 sentences, so the sale's own are used in rotation. The number in front makes each
  // text unique, so a subtitle from an earlier round cannot pass for the awaited one. The sound is
  // reused as it is.
  const { source, translation, sound } = SALE[index % SALE.length]!;
  return { source: `${index}号，${source}`, translation: `Number ${index}. ${translation}`, sound };
});

test('the output device is unplugged in mid-voice 20 times: each time the session hears on, and speaks again', async (t) => {
  const script = { ...saleScript(), sentences: manySentences };
  const { seller, shell } = await beginEvening(t, 'qwen', { standIns: { speech: { script } } });
  await shell.start();
  for (let time = 0; time < UNPLUGGED_TIMES; time++) {
    // Round 2, for example, takes the sentences 6, 7 and 8.
    const [cut, unheard, whole] = manySentences.slice(3 * time);
    const before = await seller.audio.recordCable();
    await seller.say(0);
    // The cut comes 80 ms later into the voice each time: at the first sound in round 0, and after
    // 1520 ms in round 19.
    await until(() => soundingMs(before.sound()) > 80 * time);
    seller.audio.unplug('cable');
    await before.stop();
    // Windows tells the page of the change. That it learns of it late, or never, must do no harm either.
    const told = time % 2 === 0;
    // In odd rounds the page is not made to list its devices here, so the session may have to find
    // out by itself that the output is gone.
    if (told) await deviceChangeNoticed(seller, DEVICE_LABELS.cable, false);
    await seller.say(1);
    // The subtitle has to appear although its voice has no device to play on.
    await shell.sees(unheard!.translation);
    await shell.sees('声音输出设备不见了');

    seller.audio.plugIn('cable');
    await deviceChangeNoticed(seller, DEVICE_LABELS.cable, true);
    await shell.noLongerSees('声音输出设备不见了');
    // A fresh recording holds nothing of the cut sentence from before the unplugging, so the third
    // sentence must be heard in it after the return.
    const cable = await seller.audio.recordCable();
    await seller.say(2);
    await heard(cable, whole!);
    await cable.stop();
    t.diagnostic(`${time}: cut "${cut!.translation}", then heard "${whole!.translation}"`);
  }
  await shell.stop();
});

// The outside fails: the membership service is down, or a provider refuses the seller's key.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SALE } from '../live/sale.ts';
import { beginEvening, takeServiceDown } from './evening.ts';

for (const road of ['platform', 'qwen'] as const) {
  test(`the membership service is down at the start (${road})`, async (t) => {
    const { seller, launchAgain } = await beginEvening(t, road);
    // The application quits before the port closes, so the second launch, on the same folder,
    // finds the service away from the beginning.
    await seller.quit();
    const bringBack = await takeServiceDown(t, seller.standIns.membership);
    const { shell, main } = await launchAgain();
    await shell.sees('连接暂时不可用，请重新检测', `service-down-at-start-${road}`);
    await bringBack();
    await main.locator('.tf-home-warnings').getByRole('button', { name: '重新检测' }).click();
    await shell.noLongerSees('连接暂时不可用');
    await shell.noLongerSees('暂时无法连接服务');
    await shell.start();
    await shell.sell(0);
  });

  test(`the membership service is down in mid-sale (${road})`, async (t) => {
    const { seller, shell } = await beginEvening(t, road);
    await shell.start();
    const bringBack = await takeServiceDown(t, seller.standIns.membership);
    // `undefined` skips the picture so that a longer wait can be given. The picture is taken at
    // the second look, which shows that the notice is still there after a sentence was translated.
    await shell.sees('暂时连不上会员服务，翻译仍在继续', undefined, 90_000);
    await shell.sell(0);
    await shell.sees('暂时连不上会员服务，翻译仍在继续', `service-down-in-sale-${road}`);
    await shell.stop();
    await shell.picture(`service-down-summary-${road}`);
    await bringBack();
    // On the platform route it opens once the stop has been repeated.
    await shell.press('返回直播台');
    await shell.picture(`service-back-${road}`);
    await shell.openTranscript();
    await shell.sees(SALE[0]!.translation);
  });
}

/**
 * The third column is what the seller reads about the sale, and it also selects the path below.
 * With the first wording a session exists, is paused and has to be stopped; with the other there
 * is nothing to stop.
 */
const wrongKeys = [
  ['qwen', 'voice', '现在没有翻译'],
  ['volcengine', 'voice', '翻译没有开始'],
  ['volcengine', 'subtitles', '现在没有翻译'],
] as const;
for (const [provider, outputMode, outcome] of wrongKeys)
  test(`a wrong key for ${provider} with ${outputMode} is called that, and the platform is the way out`, async (t) => {
    const standIns = { speech: { keys: ['the right key'] } };
    const { seller, shell } = await beginEvening(t, provider, { standIns, settings: { outputMode } });
    const refusal = new RegExp(`密钥被翻译服务拒绝.*${outcome}`);
    // `shell.start` would not do here: it waits for the live notice, which a refused key never
    // brings.
    await shell.pressStart();
    await shell.sees(refusal);
    if (outcome === '现在没有翻译') {
      await seller.shows('#session-summary', '翻译暂时暂停');
      await shell.noLongerSees('正在恢复连接');
      // A paused session must not claim anywhere in the window that it has recovered or is
      // translating.
      assert.doesNotMatch(await seller.main.innerText('body'), /已恢复|同传翻译中|观众已跟上/);
    }
    await shell.sees(refusal, `wrong-key-${provider}-${outputMode}`);
    if (outcome === '现在没有翻译') await shell.stop();
    await shell.press('设置');
    await shell.press(/自备接口/);
    await shell.press(/平台服务/);
    await shell.sees('平台翻译服务');
  });

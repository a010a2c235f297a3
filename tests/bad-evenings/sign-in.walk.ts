// The seller, or somebody else who knows the password, signs in on another device in mid-sale.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DEMO_LOGIN } from '../../desktop/src/membership/testing/member.ts';
import { beginEvening } from './evening.ts';

/**
 * A login sent straight to the membership service takes the account away from the running
 * application. The walk then expects the sale to be stopped and this sentence to give the reason,
 * until the seller has signed in again in the same window.
 */
const REASON = '账号已在另一台设备登录，本机已退出。';

for (const road of ['platform', 'qwen'] as const)
  test(`the account is signed in on another device in mid-sale (${road})`, async (t) => {
    const { seller, shell } = await beginEvening(t, road);
    const { main, standIns } = seller;
    await shell.start();
    await shell.sell(0);
    // The credentials are the seller's own; the different install id is what makes this another
    // device.
    const reply = await fetch(`${standIns.membership.url}/api/v1/auth/login`, {
      method: 'POST',
      headers: { 'content-type': 'application/json', 'x-install-id': 'another-device' },
      body: JSON.stringify(DEMO_LOGIN),
    });
    assert.equal(reply.status, 200);
    await shell.sees('欢迎使用汀帆同传');
    await shell.sees(REASON);
    await seller.shows('#session-summary', '已安全停止');
    await shell.sees(REASON, `signed-in-elsewhere-${road}`);

    const signIn = main.locator('.tf-sign-in-form');
    await signIn.locator('[autocomplete=username]').fill(DEMO_LOGIN.identifier);
    await signIn.locator('[type=password]').fill(DEMO_LOGIN.password);
    await signIn.locator('[type=password]').press('Enter');
    // `and` asks for one element that matches both, so a start button that is visible but still
    // disabled does not end the wait.
    await shell.button('开始翻译').and(main.locator(':enabled')).waitFor();
    await shell.noLongerSees(REASON);
  });

// A seller with a paid account in the real application, whose page was built with the payments switched on.
import assert from 'node:assert/strict';
import { afterEach } from 'node:test';
import jsQR from 'jsqr';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { inRepository } from '../../desktop/scripts/repository.ts';
import { assertAccessible } from '../../desktop/ui/testing/accessibility.ts';
import { buildPageFiles } from '../../desktop/ui/testing/page-files.ts';
import { savePictures } from '../../desktop/ui/testing/page-tests.ts';
import { startReadySeller } from '../harness/ready-seller.ts';

const switchedOn = buildPageFiles(inRepository('desktop/ui'), {
  modules: ['./index.ts'],
  replace: { 'payment-flags.ts': 'state/testing/payment-flags-on.ts' },
});

/** Takes effect when the page is loaded again. */
export async function switchPaymentsOn(main: Page): Promise<void> {
  const body = (await switchedOn).get('/modules.js');
  await main.route('**/index.js', (route) => route.fulfill({ body, contentType: 'text/javascript; charset=utf-8' }));
}

/** What a seller does and sees in the main window. */
export function screenOf(main: Page) {
  const button = (name: string | RegExp) => main.getByRole('button', { name, exact: true }).filter({ visible: true });
  const picture = (name: string) => savePictures(main, `payments-${name}`);
  return {
    button,
    /** Of several buttons with that name, the one in the topmost dialog. */
    press: (name: string | RegExp) => button(name).last().click(),
    sees: (text: string | RegExp) => main.getByText(text).filter({ visible: true }).first().waitFor(),
    agree: () => main.getByRole('checkbox', { name: /我已/ }).filter({ visible: true }).last().check(),

    picture,

    /** A picture, and the check of accessibility, which takes a second or two. */
    async inspect(name: string): Promise<void> {
      await picture(name);
      await assertAccessible(main);
    },

    /** Reads a photograph of the window, with a library that has nothing in common with the one that drew the code. */
    async scanCode(): Promise<string | undefined> {
      await main.getByRole('img', { name: '付款二维码' }).evaluate((image: HTMLImageElement) => image.decode());
      const photograph = sharp(await main.screenshot({ animations: 'disabled' }));
      const { data, info } = await photograph.ensureAlpha().raw().toBuffer({ resolveWithObject: true });
      return jsQR.default(new Uint8ClampedArray(data), info.width, info.height)?.data;
    },
  };
}

/** The shop is open, the wallet is empty, and the first-day setup is done. The page is still the shipped one. */
export async function startPayingSeller(scope: Parameters<typeof startReadySeller>[0]) {
  const seller = await startReadySeller(scope);
  const { state } = seller.standIns.membership;
  const account = state.accounts[0]!;
  state.shop.open = true;
  Object.assign(state.platform, { fundingSource: 'WALLET', intervalSeconds: 5 });
  account.membership.service_policy.mode = 'PAID';
  await seller.ask('refreshMembership');
  await seller.main.evaluate(() => localStorage.setItem('tingfan.shell.preparation.v1', '{"step":3,"completed":true}'));
  await seller.prepare('platform');
  const screen = screenOf(seller.main);
  await screen.button('开始翻译').waitFor();
  afterEach(() => assert.deepEqual(seller.takeProblems(), []));
  return { seller, screen, state, account };
}

// A seller at the shell of the real application, for the walks in which something goes wrong.
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import type { Page } from 'playwright-core';
import type { Settings } from '../../desktop/src/shared/host/settings.ts';
import { startMembershipService } from '../../stand-ins/membership/server.ts';
import type { StandInsOptions } from '../../stand-ins/network/start-stand-ins.ts';
import type { LaunchOptions } from '../harness/application.ts';
import { startReadySeller, type ReadySeller, type Road } from '../harness/ready-seller.ts';
import { launchAccepted } from '../harness/started-application.ts';
import { SALE } from '../live/sale.ts';

type MembershipService = Awaited<ReturnType<typeof startMembershipService>>;
type Launched = Awaited<ReturnType<typeof launchAccepted>>;

export interface EveningOptions {
  readonly settings?: Partial<Settings>;
  readonly standIns?: StandInsOptions;
  readonly launch?: LaunchOptions;
  /** Runs in the main page before its own scripts. */
  readonly pageScript?: () => void;
}

export async function picture(page: Page, name: string): Promise<void> {
  const folder = process.env.TINGFAN_PICTURES;
  if (folder) await page.screenshot({ path: join(folder, `${name}.png`), animations: 'disabled' });
}

/** Closes the port. Returns the function that opens it again, with all that the service knew. */
export async function takeServiceDown(t: TestContext, service: MembershipService) {
  await service.close();
  return async (): Promise<MembershipService> => {
    const again = await startMembershipService({ port: Number(new URL(service.url).port), print() {} });
    Object.assign(again.state, service.state);
    t.after(again.close);
    return again;
  };
}

/** Only what is on the screen counts: the hidden workbench says much that the seller never sees. */
export function shellOf({ main, pressDialogButton }: Launched, { say }: Pick<ReadySeller, 'say'>, road: Road) {
  const button = (name: string | RegExp) => main.getByRole('button', { name, exact: true });
  const press = (name: string | RegExp) => button(name).click();
  const visible = (text: string | RegExp) => main.getByText(text).filter({ visible: true }).first();

  async function sees(text: string | RegExp, pictureName?: string, timeout = 30_000): Promise<void> {
    await visible(text)
      .waitFor({ timeout })
      .catch(async (cause: unknown) => {
        throw new Error(`Never saw ${text}. The window shows: ${await main.innerText('body')}`, { cause });
      });
    if (pictureName) await picture(main, pictureName);
  }

  /** The start waits until the microphone has been heard. */
  async function pressStart(): Promise<void> {
    const microphone = main.locator('.tf-ready-item', { hasText: '麦克风' });
    if ((await microphone.getAttribute('data-state')) !== 'ready') {
      await microphone.getByRole('button').click();
      while ((await microphone.getAttribute('data-state')) !== 'ready') await say(0);
    }
    await press('开始翻译');
  }

  return {
    button,
    press,
    sees,
    picture: (name: string) => picture(main, name),
    pressStart,
    noLongerSees: (text: string | RegExp) => visible(text).waitFor({ state: 'hidden' }),
    async start(): Promise<void> {
      await pressStart();
      if (road === 'platform') await pressDialogButton('开始同传');
      await sees('同传翻译中');
    },
    /** The stand-in answers in the order of `SALE`, whatever is said. */
    async sell(answer: number): Promise<void> {
      await say(0);
      await sees(SALE[answer]!.translation);
    },
    async stop(): Promise<void> {
      await press('结束翻译');
      await sees('这场辛苦了');
    },
    /** Opens the newest transcript. */
    async openTranscript(): Promise<void> {
      await press('翻译记录');
      await main.locator('[data-focus-key^="record-"]').first().click();
    },
  };
}

/** Signed in, past the set-up, and on the home screen. */
export async function beginEvening(
  scope: Parameters<typeof startReadySeller>[0],
  road: Road,
  options: EveningOptions = {},
) {
  const seller = await startReadySeller(scope, options.standIns, options.launch);
  await seller.main.evaluate(() => {
    localStorage.setItem('tingfan.shell.preparation.v1', JSON.stringify({ step: 3, completed: true }));
  });
  if (options.pageScript) await seller.main.addInitScript(options.pageScript);
  await seller.prepare(road, options.settings);
  return {
    seller,
    shell: shellOf(seller, seller, road),
    /** The next start, on the same desktop and folder. */
    async launchAgain() {
      const application = await launchAccepted(seller.desktop, { ...options.launch, standIns: seller.standIns });
      return { ...application, shell: shellOf(application, seller, road) };
    },
  };
}

// The real application as support meets it: a member is signed in, and the workbench is opened from the shell.
import { signIn } from '../../desktop/src/membership/testing/member.ts';
import type { LaunchOptions } from '../harness/application.ts';
import type { TestDesktop } from '../harness/desktop.ts';
import { launchAccepted } from '../harness/started-application.ts';

export async function launchInSupportMode(desktop: TestDesktop, options: LaunchOptions) {
  const application = await launchAccepted(desktop, { ...options, args: ['--support'] });
  const { ask, main } = application;
  await signIn(ask);
  // A page that saw the sign-in would still ask for the agreements.
  await main.reload();
  await main.locator('.tf-header-actions > button').last().click();
  await main.getByRole('button', { name: /^版本/ }).click({ clickCount: 5 });
  await main.waitForSelector('#legacy-workbench');

  async function pressInMenu(name: string): Promise<void> {
    await main.click('#header-more-menu summary');
    await main.getByRole('button', { name, exact: true }).click();
  }

  return { ...application, pressInMenu };
}

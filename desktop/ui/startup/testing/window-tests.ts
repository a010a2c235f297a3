// Opens the whole main window in a page: the real markup, a real host, and a session that the test drives.
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import type { Page } from 'playwright-core';
import { signedInHost } from '../../../src/host/testing/signed-in-host.ts';
import type { Settings } from '../../../src/shared/host/settings.ts';
import type { MembershipSnapshot } from '../../../src/shared/membership/membership-types.ts';
import { PROFILE_MARK } from '../../shell/control/profile-mark.ts';
import { pageTests } from '../../testing/page-tests.ts';
import { realAnswers } from '../../testing/real-answers.ts';
import type { Answers } from '../../testing/scripted-host.ts';
import type * as inPage from './window-in-page.ts';

export interface Preparations {
  /** Runs before the page reads the host's state. */
  readonly prepareHost?: (real: Awaited<ReturnType<typeof signedInHost>>) => Promise<unknown>;
  /** Runs before the window is created. */
  readonly preparePage?: (page: Page) => Promise<unknown>;
}

export function windowTests(testFile: ImportMeta) {
  const openPage = pageTests<typeof inPage>(testFile, { modules: [join(import.meta.dirname, 'window-in-page.ts')] });

  /** Its requests go to a real, signed-in host, unless the test scripts an answer. */
  return async function openWindow(
    t: TestContext,
    changes: Partial<Settings> = {},
    scripted: Answers = {},
    { prepareHost, preparePage }: Preparations = {},
  ) {
    const real = await signedInHost(t);
    await real.ask('saveSettings', { ...(await real.ask('getBootstrap')).settings, ...changes });
    await prepareHost?.(real);
    const opened = await openPage(t, { answers: { ...realAnswers(real), ...scripted } });
    /** The host tells the window of a saved record before it answers. */
    async function saveSettings(settings: Settings): Promise<Settings> {
      const stored = await real.ask('saveSettings', settings);
      await opened.host.push('onSettingsChanged', stored);
      return stored;
    }
    opened.host.answer({ saveSettings, ...scripted });
    // The host is signed in, so this is not the seller's first window.
    await opened.page.evaluate((mark) => localStorage.setItem(mark, ''), PROFILE_MARK);
    await preparePage?.(opened.page);
    const parts = await opened.ui.evaluateHandle((ui) => ui.startWindow(ui));
    const has = (selector: string, hasText?: string) =>
      opened.page.locator(selector, { hasText }).waitFor({ state: 'attached' });
    async function press(id: string): Promise<void> {
      await has(`#${id}:enabled`);
      await opened.page.dispatchEvent(`#${id}`, 'click');
    }
    if (!scripted.getBootstrap) await has('#tf-main, #onboarding-tour');
    const showWorkbench = () => parts.evaluate(({ shell }) => shell.shellControl.enterSupportMode());
    /** Only the page hears of it: the host stays signed in. */
    const changeAccount = (state: MembershipSnapshot) =>
      opened.host.push('onMembershipEvent', { kind: 'status-refreshed', state, at: '', detail: {} });
    return { ...opened, real, parts, has, press, showWorkbench, changeAccount };
  };
}

// The whole main window in a test's page. Its requests go to a real, signed-in host, unless the test scripts an answer.
import type { TestContext } from 'node:test';
import type { Page } from 'playwright-core';
import { signedInHost } from '../../../src/host/testing/signed-in-host.ts';
import { bridgeRequests } from '../../../src/shared/bridge/bridge-contract.ts';
import type { BridgeMember } from '../../../src/shared/bridge/bridge-sides.ts';
import type { MembershipSnapshot } from '../../../src/shared/membership/membership-types.ts';
import { recordOf } from '../../../src/shared/values.ts';
import type * as inPage from '../../startup/testing/window-in-page.ts';
import { pageTests } from '../../testing/page-tests.ts';
import type { Answers } from '../../testing/scripted-host.ts';
import type { ShellControl } from '../control/shell-control.ts';

interface WindowOptions {
  /** Runs before the page reads the host's state. */
  readonly prepareHost?: (real: Awaited<ReturnType<typeof signedInHost>>) => Promise<unknown>;
  /** Runs before the window is created. */
  readonly preparePage?: (page: Page) => Promise<unknown>;
  readonly answers?: Answers;
}

/** Call it once at the top of a test file. The result opens a window whose start-up has ended. */
export function mountedShellTests() {
  const openPage = pageTests<typeof inPage>(import.meta, { modules: ['../../startup/testing/window-in-page.ts'] });

  return async function openWindow(t: TestContext, options: WindowOptions = {}) {
    const real = await signedInHost(t);
    await options.prepareHost?.(real);
    const members = Object.keys(bridgeRequests) as BridgeMember[];
    const answers = recordOf(members, (member) => real.ask.bind(null, member)) as Answers;
    const opened = await openPage(t, { answers: { ...answers, ...options.answers } });
    const { page, host, ui } = opened;
    await options.preparePage?.(page);
    const parts = await ui.evaluateHandle((modules) => modules.startWindow(modules));
    await page.waitForFunction(
      ({ state }) => performance.getEntriesByType('mark').length > 0 && state.account.agreementState === 'accepted',
      parts,
    );

    /** Calls a method of the control in the page. */
    const call = <Name extends keyof ShellControl>(name: Name, ...values: Parameters<ShellControl[Name]>) =>
      parts.evaluate(
        ({ shell }, asked) => Reflect.apply(shell.shellControl[asked.name], null, asked.values) as unknown,
        { name: name as keyof ShellControl, values: values as unknown[] },
      ) as Promise<Awaited<ReturnType<ShellControl[Name]>>>;

    return {
      ...opened,
      real,
      parts,
      call,
      snapshot: () => call('getSnapshot'),
      storedSettings: async () => (await real.ask('getBootstrap')).settings,
      /** Only the page hears of it: the host stays signed in. */
      changeAccount: (state: MembershipSnapshot) =>
        host.push('onMembershipEvent', { kind: 'status-refreshed', state, at: '', detail: {} }),
    };
  };
}

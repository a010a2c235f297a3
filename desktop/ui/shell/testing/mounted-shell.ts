// The whole main window in a test's page, driven through the shell's control.
import type { TestContext } from 'node:test';
import { windowTests, type Preparations } from '../../startup/testing/window-tests.ts';
import type { Answers } from '../../testing/scripted-host.ts';
import type { ShellControl } from '../control/shell-control.ts';

/** Call it once at the top of a test file. The result opens a window whose seller may start. */
export function mountedShellTests() {
  const openWindow = windowTests(import.meta);

  return async function openShell(t: TestContext, options: Preparations & { readonly answers?: Answers } = {}) {
    const opened = await openWindow(t, {}, options.answers, options);
    const { page, real, parts } = opened;
    await page.waitForFunction(({ state }) => state.account.agreementState === 'accepted', parts);

    /** Calls a method of the control in the page. */
    const call = <Name extends keyof ShellControl>(name: Name, ...values: Parameters<ShellControl[Name]>) =>
      parts.evaluate(
        ({ shell }, asked) => Reflect.apply(shell.shellControl[asked.name], null, asked.values) as unknown,
        { name: name as keyof ShellControl, values: values as unknown[] },
      ) as Promise<Awaited<ReturnType<ShellControl[Name]>>>;

    return {
      ...opened,
      call,
      snapshot: () => call('getSnapshot'),
      storedSettings: async () => (await real.ask('getBootstrap')).settings,
    };
  };
}

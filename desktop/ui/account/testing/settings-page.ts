// A page with the settings panels. Its requests go to a real, signed-in host, unless the test scripts an answer.
import type { TestContext } from 'node:test';
import type { Page } from 'playwright-core';
import { signedInHost } from '../../../src/host/testing/signed-in-host.ts';
import { pageTests } from '../../testing/page-tests.ts';
import { realAnswers } from '../../testing/real-answers.ts';
import type * as inPage from './settings-in-page.ts';
import { settingsMarkup } from './settings-markup.ts';

type RealHost = Awaited<ReturnType<typeof signedInHost>>;

/** Call it once at the top of a test file. `prepare` runs before the page reads the host's state. */
export function settingsPageTests() {
  const openPage = pageTests<typeof inPage>(import.meta, {
    modules: ['./settings-in-page.ts'],
    body: settingsMarkup(),
  });

  return async function openSettings(t: TestContext, prepare?: (real: RealHost) => Promise<unknown>) {
    const real = await signedInHost(t);
    await prepare?.(real);
    // The browser takes a test's page for a public site, which may not dial the gateway without this permission.
    const reachGateway = (page: Page) => page.context().grantPermissions(['local-network-access', 'microphone']);
    const opened = await openPage(t, { answers: realAnswers(real), prepare: reachGateway });
    const rig = await opened.ui.evaluateHandle((ui) => ui.startSettingsPanels(ui));
    return {
      ...opened,
      real,
      rig,
      save: (showMessages = true) =>
        rig.evaluate(({ panels }, show) => panels.saveSettingsFromForm(show), showMessages),
      /** Also for the technical fields, which are never displayed. */
      type: (id: string, value: string) =>
        opened.page.locator(`#${id}`).evaluate((field: HTMLInputElement, text) => void (field.value = text), value),
      choose: (id: string, value: string) => opened.page.selectOption(`#${id}`, value, { force: true }),
      /** Presses a button, displayed or not, and answers its question. */
      async pressAndAnswer(id: string, name: '确定' | '取消'): Promise<void> {
        await opened.page.dispatchEvent(`#${id}:enabled`, 'click');
        await opened.page.getByRole('dialog').getByRole('button', { name }).click();
      },
    };
  };
}

export async function useOwnKeys({ ask }: RealHost, changes: object = {}): Promise<void> {
  await ask('saveSettings', { ...(await ask('getBootstrap')).settings, apiSource: 'byok', ...changes });
}

/** Returns the id of the new connection. Its key leads to the stand-ins. */
export async function addConnection({ ask }: RealHost, provider: 'qwen' | 'volcengine', config = {}): Promise<string> {
  const { protocolKind } = (await ask('getApiConnections')).protocolCatalog.find((one) => one.provider === provider)!;
  const { connections } = await ask('saveApiConnection', { name: provider, protocolKind, config });
  const connectionId = connections.at(-1)!.id;
  await ask('saveApiConnectionCredentials', { connectionId, credentials: { apiKey: 'stand-in-key' } });
  return connectionId;
}

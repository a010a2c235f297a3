// A signed-in seller in the real application, ready to start: a microphone, a virtual cable, and stand-ins for the rest.
//
//   const seller = await startReadySeller({ after });
//   await seller.prepare('qwen');
//   await seller.start();
//   await seller.say(0);
//   await seller.shows('#translation-history-list', saleScript().sentences[0].translation);
//   await seller.stop();
import type { Page } from 'playwright-core';
import { until } from '../../desktop/src/base/testing/until.ts';
import { signIn } from '../../desktop/src/membership/testing/member.ts';
import { PROVIDER_CATALOG } from '../../desktop/src/providers/catalog/provider-catalog.ts';
import type { Settings } from '../../desktop/src/shared/host/settings.ts';
import type { ApiConnectionSnapshot, ProviderId } from '../../desktop/src/shared/providers/provider-types.ts';
import { STAND_IN_KEY } from '../../stand-ins/network/routes.ts';
import type { StandInsOptions } from '../../stand-ins/network/start-stand-ins.ts';
import { startTestStandIns } from '../../stand-ins/testing/test-stand-ins.ts';
import { mandarinSentences } from '../fixtures/speech/mandarin.ts';
import type { LaunchOptions } from './application.ts';
import { startDesktop } from './desktop.ts';
import { launchAccepted } from './started-application.ts';
import { DEVICE_LABELS } from './virtual-audio.ts';

/** The platform route, or the seller's own key for a provider. */
export type Road = 'platform' | ProviderId;

type Scope = { after(cleanUp: () => Promise<void>): void };
type Launched = Awaited<ReturnType<typeof launchAccepted>>;

async function selectOwnKey({ ask }: Launched, provider: ProviderId, apiKey: string): Promise<void> {
  const config = provider === 'qwen' ? { workspaceId: 'ws-demo' } : {};
  const protocolKind = PROVIDER_CATALOG[provider].protocol;
  const idIn = ({ connections }: ApiConnectionSnapshot) => connections.find(({ name }) => name === provider)?.id;
  const connectionId =
    idIn(await ask('getApiConnections')) ??
    idIn(await ask('saveApiConnection', { name: provider, protocolKind, config }))!;
  await ask('saveApiConnectionCredentials', { connectionId, credentials: { apiKey } });
  await ask('selectApiConnections', { unifiedConnectionId: connectionId });
}

function cableId({ main }: Launched): Promise<string> {
  return main.evaluate(async (label) => {
    const devices = await navigator.mediaDevices.enumerateDevices();
    return devices.find((device) => device.kind === 'audiooutput' && device.label === label)!.deviceId;
  }, DEVICE_LABELS.cable);
}

/** Returns a reader of every text that the element shows from now on, so that a test misses none that passes quickly. */
export async function watchTexts(page: Page, selector: string): Promise<() => Promise<string[]>> {
  const texts = await page.locator(selector).evaluateHandle((element) => {
    const seen: string[] = [];
    const changes = { childList: true, characterData: true, subtree: true };
    new MutationObserver(() => seen.push(element.textContent)).observe(element, changes);
    return seen;
  });
  return () => texts.jsonValue();
}

/** The workbench's controls and texts by their ids. They work whether or not the shell covers them. */
function workbenchOf({ main }: Launched) {
  const textOf = async (selector: string) => (await main.locator(selector).first().textContent()) ?? '';

  async function shows(selector: string, text?: string): Promise<void> {
    try {
      await main.locator(selector, { hasText: text }).first().waitFor({ state: 'attached' });
    } catch (cause) {
      const seen = await Promise.all(['#header-runtime', '#session-summary', '#runtime-message'].map(textOf));
      throw new Error(`${selector} never showed ${text ?? 'up'}. The window says: ${seen.join(' | ')}`, { cause });
    }
  }

  return {
    textOf,
    shows,
    async press(id: string): Promise<void> {
      await shows(`#${id}:enabled`);
      await main.dispatchEvent(`#${id}`, 'click');
    },
    type: (id: string, text: string) =>
      main.locator(`#${id}`).evaluate((field: HTMLInputElement, value) => void (field.value = value), text),
  };
}

/** Takes a test's context, or `{ after }` of node:test to share one launch among a file's tests. */
export async function startReadySeller(scope: Scope, options?: StandInsOptions, launch?: LaunchOptions) {
  const desktop = await startDesktop(scope);
  const [audio, standIns] = await Promise.all([desktop.startAudio(), startTestStandIns(options)]);
  scope.after(standIns.close);
  const application = await launchAccepted(desktop, { ...launch, standIns });
  const { ask, main } = application;
  await signIn(ask);
  const { settings: defaults } = await ask('getBootstrap');
  const workbench = workbenchOf(application);
  const { press, shows } = workbench;
  let chosen = defaults;
  let messages = async (): Promise<string[]> => [];

  return {
    ...application,
    ...workbench,
    desktop,
    audio,
    standIns,

    /** Saves the default settings with these changes and the cable as the output, and loads the window afresh. */
    async prepare(road: Road, changes: Partial<Settings> = {}, apiKey = STAND_IN_KEY): Promise<void> {
      await ask('stopRuntime', 'user');
      if (road !== 'platform') await selectOwnKey(application, road, apiKey);
      const source: Partial<Settings> =
        road === 'platform' ? { apiSource: 'platform' } : { apiSource: 'byok', provider: road };
      const outputDeviceId = await cableId(application);
      chosen = await ask('saveSettings', { ...defaults, ...source, outputDeviceId, ...changes });
      await main.reload();
      await main.locator('#shell-root main').waitFor({ state: 'attached' });
      await until(async () => (await main.inputValue('#output-select')) === chosen.outputDeviceId);
      messages = await watchTexts(main, '#runtime-message');
    },

    /** Waits until the message line has said this at any time. On a busy machine, a warning soon takes its place. */
    told: (text: string) => until(async () => (await messages()).some((message) => message.includes(text))),

    /** Confirms the price, if there is one, and waits until the session runs. */
    async start(): Promise<void> {
      await press('start-button');
      const translates = chosen.outputMode !== 'original';
      if (translates && chosen.apiSource === 'platform') await application.pressDialogButton('开始同传');
      await shows('#session-summary', translates ? '真实会话运行中' : '仅原声安全状态');
    },

    /** Speaks one of `mandarinSentences` into the microphone, with the pause after it. */
    say: (sentence: number) => audio.speak(mandarinSentences[sentence]!.path),

    async stop(): Promise<void> {
      await press('stop-button');
      await main.getByRole('button', { name: '确定', exact: true }).click();
      await shows('#session-summary', '已安全停止');
    },
  };
}

export type ReadySeller = Awaited<ReturnType<typeof startReadySeller>>;

// A host with a network to the stand-ins reaches each speech service at its default, official address.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { test, type TestContext } from 'node:test';
import { signedInHost } from '../../desktop/src/host/testing/signed-in-host.ts';
import { startedHost } from '../../desktop/src/host/testing/started-host.ts';
import { sessionRequestOf } from '../../desktop/src/membership/platform-route/quote.ts';
import { DEMO_LOGIN } from '../../desktop/src/membership/testing/member.ts';
import { PROVIDER_CATALOG } from '../../desktop/src/providers/catalog/provider-catalog.ts';
import {
  appends,
  appendText,
  commit,
  finish,
  Page,
  ttsSession,
  update,
} from '../../desktop/src/providers/gateway/testing/page.ts';
import type { ProviderId } from '../../desktop/src/shared/providers/provider-types.ts';
import { STAND_IN_KEY } from '../../stand-ins/network/routes.ts';
import { atRate } from '../../stand-ins/speech/answering/sound.ts';
import { saleScript } from '../../stand-ins/speech/script.ts';
import { startTestStandIns } from '../../stand-ins/testing/test-stand-ins.ts';
import { pcmBytes } from '../../stand-ins/wav.ts';
import { mandarinSentences } from '../fixtures/speech/mandarin.ts';
import { startDesktop } from '../harness/desktop.ts';
import { launchAccepted } from '../harness/started-application.ts';
import { ROUTE, speak } from '../membership/platform-route.ts';

const notice = saleScript().notice!;
const speech = appends(mandarinSentences[0]!.sound);
const announcing = { speech: { firstAnswer: notice } };

type Ask = Awaited<ReturnType<typeof launchAccepted>>['ask'];

/** Saves a connection with the default addresses and the stand-in key. */
async function saveConnection(ask: Ask, provider: ProviderId) {
  const request = { name: provider, protocolKind: PROVIDER_CATALOG[provider].protocol, config: { workspaceId: 'any' } };
  // The answer lists the connections, and the new one is taken from its end, so the key and the
  // socket below belong to the connection just saved.
  const connectionId = (await ask('saveApiConnection', request)).connections.at(-1)!.id;
  await ask('saveApiConnectionCredentials', { connectionId, credentials: { apiKey: STAND_IN_KEY } });
  const { baseUrl, gatewayToken } = (await ask('getBootstrap')).directGateway;
  const query = `gateway_token=${gatewayToken}&connection_id=${connectionId}&connection_generation=1`;
  return { connectionId, open: (service: string) => openPage(`${baseUrl}/api/${service}/${provider}?${query}`) };
}

async function openPage(address: string): Promise<Page> {
  const page = new Page(address);
  // The page is handed back only when its socket is open, so a caller may send at once.
  await once(page.socket, 'open');
  return page;
}

async function hostWithKey(t: TestContext, provider: ProviderId) {
  const run = await signedInHost(t, { standIns: announcing });
  return { ...run, ...(await saveConnection(run.ask, provider)) };
}

const providers = [
  ['qwen', 'response.text.done', 'qwen', 'any.cn-beijing.maas.aliyuncs.com'],
  ['volcengine', 'translation.done', 'volcengineAst', 'openspeech.bytedance.com'],
] as const;
for (const [provider, translated, standIn, hostname] of providers) {
  test(`every ${provider} translation connection first answers with the notice`, async (t) => {
    const { open, standIns } = await hostWithKey(t, provider);
    for (const connection of [0, 1]) {
      const page = await open('realtime');
      page.send(update(), ...speech, finish);
      assert.equal((await page.hear(translated)).text, notice.translation);
      assert.equal(standIns[standIn].connections[connection]!.url.hostname, hostname);
    }
  });

  test(`the ${provider} voice speaks the notice`, async (t) => {
    const page = await (await hostWithKey(t, provider)).open('tts');
    await page.hear('session.created');
    page.send(update(ttsSession));
    // The text waits for this confirmation, so the voice settings are in force before anything is
    // spoken.
    await page.hear('session.updated');
    page.send(appendText(notice.translation), commit);
    await page.hear('response.done');
    // The notice's sound is brought to 24000 samples a second and compared byte for byte, so a
    // lost, repeated or misplaced piece of audio fails the test.
    assert.ok(page.audio().equals(pcmBytes(atRate(notice.sound, 24000).samples)));
  });

  test(`the ${provider} connection test passes, its voice included`, async (t) => {
    const { host, connectionId } = await hostWithKey(t, provider);
    const result = await host.services.providerGateway!.probe(provider, 'en', 'voice', connectionId);
    assert.partialDeepStrictEqual(result, { ok: true, splitTtsReady: true });
  });
}

test('a platform session reaches the Qwen stand-in, and the sale follows the notice', async (t) => {
  const { host, ask, platform } = await signedInHost(t, { standIns: announcing });
  const { membershipClient, platformSessions, directTransport, directGatewayConnection } = host.services;
  // Set before the quote is confirmed, so that a dialog shown during that step is answered with 1.
  platform.dialogs.answer = () => 1;
  await ask('confirmHostedQuote', ROUTE);
  // The session request is built from the confirmed quote, so the confirmation has to come first.
  // The grant is then bound to the gateway, which gives the page its address.
  const grant = await membershipClient!.startDirectSession(sessionRequestOf(platformSessions!.confirmedHostedQuote()!));
  const page = await openPage(directTransport!.bind(grant, directGatewayConnection!).urls.translation);
  page.send(update());
  await page.hear('session.updated');
  await speak(page);
  await speak(page);
  // Two utterances on one connection give the notice and then sentence 0 of the sale, so the
  // notice does not use up a sentence of the script.
  assert.equal(page.joined('response.text.done', 'text'), notice.translation + saleScript().sentences[0]!.translation);
});

/**
 * Each row gives the word for the title, the way to start the host and the number of records
 * expected: 1 for the signed-in host, 0 for the plain one.
 */
const hosts = [
  ['with', signedInHost, 1],
  ['without', startedHost, 0],
] as const;
for (const [given, startHost, records] of hosts)
  test(`a host ${given} a network of its own logs the replaced dial ${records} times`, async (t) => {
    const { quit, log } = await startHost(t);
    // The log is read after the host has quit, so records written during the shutdown are counted
    // as well.
    await quit();
    assert.equal(log().filter(({ type }) => type === 'app.provider_dial_replaced').length, records);
  });

test('the application in real windows reaches the stand-ins of the test', async (t) => {
  const desktop = await startDesktop(t);
  const standIns = await startTestStandIns();
  t.after(standIns.close);
  const { ask } = await launchAccepted(desktop, { standIns });
  await ask('loginMembership', DEMO_LOGIN);
  const page = await (await saveConnection(ask, 'qwen')).open('realtime');
  page.send(update(), ...speech, finish);
  assert.equal((await page.hear('response.text.done')).text, saleScript().sentences[0]!.translation);
});

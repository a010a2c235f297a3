// Speech from the real main page, past its content policy and the network filter, through the gateway to each provider.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { DEMO_LOGIN } from '../../desktop/src/membership/testing/member.ts';
import { PROVIDER_CATALOG } from '../../desktop/src/providers/catalog/provider-catalog.ts';
import { appends, finish, update } from '../../desktop/src/providers/gateway/testing/page.ts';
import type { PlainRecord } from '../../desktop/src/shared/values.ts';
import { startMembershipService } from '../../stand-ins/membership/server.ts';
import { saleScript } from '../../stand-ins/speech/script.ts';
import { startSpeechStandIns } from '../../stand-ins/speech/stand-ins.ts';
import { pcmBytes } from '../../stand-ins/wav.ts';
import { mandarinSentences } from '../fixtures/speech/mandarin.ts';
import { startDesktop } from '../harness/desktop.ts';
import { launchAccepted } from '../harness/started-application.ts';

/**
 * A distinctive text, so that a plain search through everything the page received can find it.
 */
const KEY = 'planted-key-7b52009b';
const speech = mandarinSentences[0]!.sound;

const desktop = await startDesktop({ after });
const service = await startMembershipService();
const standIns = await startSpeechStandIns({ keys: [KEY], timeScale: 0 });
after(() => Promise.all([service.close(), standIns.close()]));
const trusted = join(desktop.folder, 'providers.pem');
// The certificate must be on disk before the launch, since Node reads `NODE_EXTRA_CA_CERTS` only
// when a process starts.
writeFileSync(trusted, standIns.certificate.cert);

const environment = { MORVIK_MEMBERSHIP_URL: service.url, NODE_EXTRA_CA_CERTS: trusted };
const { ask, main, pressDialogButton } = await launchAccepted(desktop, { environment });
await ask('loginMembership', DEMO_LOGIN);
const { baseUrl, gatewayToken } = (await ask('getBootstrap')).directGateway;

/** Runs in the page: sends the messages, and gives all that came back until the socket closed. */
function converse({ address, messages }: { address: string; messages: object[] }) {
  // The function is sent to the page as text, so it can use only its argument and what the page
  // itself offers.
  const socket = new WebSocket(address);
  const events: PlainRecord[] = [];
  socket.onopen = () => messages.forEach((message) => socket.send(JSON.stringify(message)));
  socket.onmessage = ({ data }) => {
    events.push(JSON.parse(data));
    // The page closes with 1000 only after the session has finished. That code therefore stands
    // for a complete conversation.
    if (events.at(-1)?.type === 'session.finished') socket.close(1000);
  };
  return new Promise<{ code: number; events: PlainRecord[] }>(
    (done) => (socket.onclose = ({ code }) => done({ code, events })),
  );
}

const roads = [
  ['qwen', standIns.qwen, 'response.text.done'],
  ['volcengine', standIns.volcengineAst, 'translation.done'],
] as const;
for (const [provider, standIn, translated] of roads)
  test(`a saved ${provider} connection carries the page's speech and brings back the sentence, never the key`, async () => {
    const protocolKind = PROVIDER_CATALOG[provider].protocol;
    // Not awaited yet: the saving waits for the user's consent in the dialog, which the next line
    // gives.
    const saving = ask('saveApiConnection', { name: provider, protocolKind, config: { realtimeWsUrl: standIn.url } });
    await pressDialogButton('我确认授权此接口');
    const connectionId = (await saving).connections.at(-1)!.id;
    await ask('saveApiConnectionCredentials', { connectionId, credentials: { apiKey: KEY } });

    // Replacing `http` by `ws` turns `https` into `wss` as well.
    const road = `${baseUrl.replace('http', 'ws')}/api/realtime/${provider}?connection_id=${connectionId}&connection_generation=1`;
    const messages = [update(), ...appends(speech), finish];
    // The first try carries no gateway token. Browsers report 1006 when a connection ends without
    // a closing handshake, and no event may have arrived.
    assert.deepEqual(await main.evaluate(converse, { address: road, messages }), { code: 1006, events: [] });
    const { code, events } = await main.evaluate(converse, {
      address: `${road}&gateway_token=${gatewayToken}`,
      messages,
    });

    assert.equal(code, 1000);
    // One connection after two tries: the one without a token never reached the provider.
    assert.equal(standIn.connections.length, 1);
    // The provider must receive the page's sound byte for byte, with nothing lost, repeated or
    // converted.
    assert.ok(standIn.connections[0]!.audio().equals(pcmBytes(speech.samples)));
    assert.equal(events.find(({ type }) => type === translated)?.text, saleScript().sentences[0]!.translation);
    assert.equal(JSON.stringify(events).includes(KEY), false);
  });

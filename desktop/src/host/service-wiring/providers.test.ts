import assert from 'node:assert/strict';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { WebSocket } from 'ws';
import { signedInHost } from '../testing/signed-in-host.ts';
import { startedHost } from '../testing/started-host.ts';
import { logHostedEvent } from './providers.ts';

test("the gateway offers a page's socket to the platform's transports first", async (t) => {
  const { baseUrl, gatewayToken } = (await (await startedHost(t)).ask('getBootstrap')).directGateway;
  const refusals = [
    [`gateway_token=${gatewayToken}&direct_session=unknown`, /409/],
    [`gateway_token=${gatewayToken}&hosted_session=unknown`, /409/],
    ['gateway_token=wrong&direct_session=unknown', /403/],
  ] as const;
  for (const [query, status] of refusals)
    await assert.rejects(once(new WebSocket(`${baseUrl}/api/realtime/qwen?${query}`), 'open'), status);
});

test('of a transport event only a well-formed code and state are logged', () => {
  const details: unknown[] = [];
  const events = [
    { code: 'DIRECT_READY', state: 'ACTIVE', sessionId: 'private' },
    { code: 'token sk-1', state: 'A'.repeat(33) },
  ];
  for (const event of events) logHostedEvent((_type, detail) => details.push(detail), event);
  assert.deepEqual(details, [
    { code: 'DIRECT_READY', state: 'ACTIVE' },
    { code: null, state: null },
  ]);
});

test('a chat login that only another computer can decrypt is told of as that, and not as a key for the translation', async (t) => {
  const { ask, platform } = await signedInHost(t);
  const { text_version } = await ask('getSeparateConsents');
  await ask('setSeparateConsent', { consent_type: 'vodivezi_channel', granted: true, text_version });
  await ask('saveCredentials', 'vodivezi', { apiKey: 'any', sessionCookie: 'sessionid=a; tt-target-idc=b' });
  t.mock.method(platform.protectedStrings, 'decrypt', () => assert.fail('Encrypted elsewhere'));
  await ask('getBootstrap');
  const { operationalWarnings } = await ask('getBootstrap');
  assert.deepEqual(
    operationalWarnings.map(({ code }) => code),
    ['chat-login-unreadable'],
  );
});

for (const hasBackup of [false, true])
  test(`damaged connections ${hasBackup ? 'with' : 'without'} a backup raise one warning`, async (t) => {
    const { userData, ask, pushed } = await signedInHost(t);
    const file = join(userData, 'api-connections.json');
    writeFileSync(file, '{"version": 1, "sco');
    if (hasBackup) writeFileSync(`${file}.bak`, '{"version": 1, "scopes": {}}');

    assert.deepEqual((await ask('getBootstrap')).apiConnections.connections, []);
    const { operationalWarnings } = await ask('getBootstrap');
    assert.deepEqual(
      operationalWarnings.map(({ code }) => code),
      [hasBackup ? 'api-connections-restored' : 'api-connections-damaged'],
    );
    assert.deepEqual(pushed('onOperationalWarning'), operationalWarnings);
  });

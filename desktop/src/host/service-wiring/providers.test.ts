import assert from 'node:assert/strict';
import { once } from 'node:events';
import { test } from 'node:test';
import { WebSocket } from 'ws';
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

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { rendererNetworkRequestAllowed } from './renderer-network-policy.ts';

const gateway = 'http://127.0.0.1:5000';
const proxy = 'https://proxy.test/base';

const requests = [
  ['ws://127.0.0.1:5000/api/realtime/qwen?x=1', gateway, '', true],
  ['http://127.0.0.1:5000/', gateway, proxy, true],
  ['wss://127.0.0.1:5000/', gateway, '', false],
  ['ws://localhost:5000/', gateway, '', false],
  ['ws://127.0.0.1:5001/', gateway, '', false],
  ['http://127.0.0.1:5000@evil.test/', gateway, '', false],
  ['http://far.test:5000/', 'http://far.test:5000', '', false],
  ['wss://[::1]:5000/', 'https://[::1]:5000', '', true],
  ['wss://proxy.test:443/elsewhere', '', proxy, true],
  ['https://proxy.test:8443/', '', proxy, false],
  ['http://proxy.test/', '', proxy, false],
  ['https://proxy.test.evil.test/', '', proxy, false],
  ['https://proxy.test/', '', 'https://me@proxy.test', false],
  ['http://127.0.0.1:8080/', '', 'http://127.0.0.1:8080', false],
  ['https://example.test/', '', '', false],
  ['no address', gateway, proxy, false],
] as const;
for (const [address, directGatewayBaseUrl, proxyBaseUrl, allowed] of requests)
  test(`${allowed ? 'allows' : 'refuses'} ${address} with gateway "${directGatewayBaseUrl}", proxy "${proxyBaseUrl}"`, () =>
    assert.equal(rendererNetworkRequestAllowed(address, { directGatewayBaseUrl, proxyBaseUrl }), allowed));

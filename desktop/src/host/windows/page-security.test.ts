import assert from 'node:assert/strict';
import { hash } from 'node:crypto';
import { test, type TestContext } from 'node:test';
import { installPageSecurity } from './page-security.ts';
import { createDesk } from './testing/desk.ts';

function securedDesk(t: TestContext) {
  const desk = createDesk(t);
  const reachable = { directGatewayBaseUrl: '', proxyBaseUrl: '' };
  const { platform, main, log } = desk;
  installPageSecurity({
    profiles: platform.profiles,
    mainWindow: main.window,
    reachableAddresses: () => reachable,
    log,
  });
  return { ...desk, reachable, rules: platform.rules.get('')! };
}

test('the microphone is for the top frame of the main page alone', (t) => {
  const { main, overlay, rules } = securedDesk(t);
  const window = main.createMainWindow();
  const other = overlay.createOverlayWindow();
  const mainPage = { window, topFrame: true, address: window.address };
  assert.equal(rules.allowMicrophone(mainPage), true);
  for (const change of [
    { topFrame: false },
    { address: `${window.address}?x` },
    { window: other, address: other.address },
  ])
    assert.equal(rules.allowMicrophone({ ...mainPage, ...change }), false);
});

test('a refused request leaves only the digest of its host, and a new proxy counts at once', (t) => {
  const { host, reachable, rules } = securedDesk(t);
  assert.equal(rules.allowRequest('https://proxy.test:8443/secret?key=1'), false);
  assert.equal(rules.allowRequest('http://'), false);
  reachable.proxyBaseUrl = 'https://proxy.test:8443';
  assert.equal(rules.allowRequest('https://proxy.test:8443/secret?key=1'), true);
  assert.deepEqual(host.records, [
    ['renderer.network_request_blocked', { targetHostSha256: hash('sha256', 'proxy.test') }],
    ['renderer.network_request_blocked', { targetHostSha256: 'invalid' }],
  ]);
});

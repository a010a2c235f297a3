// The connection checks through the bridge: against the speech stand-ins, and against a proxy that misbehaves.
import assert from 'node:assert/strict';
import { createServer, type ServerResponse } from 'node:http';
import { test, type TestContext } from 'node:test';
import { listenLocally } from '../../desktop/src/base/listen-locally.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import { startedHost } from '../../desktop/src/host/testing/started-host.ts';
import { sessionHost } from './session-host.ts';

test('both providers pass the check, and original output dials nothing', async (t) => {
  const { ask, platform, records } = await sessionHost(t, 'byok');
  const cases = [
    [{ provider: 'qwen' }, { actualProviderCall: true, integratedAudioSessionReady: true, audioVerified: false }],
    [
      { provider: 'volcengine' },
      { actualProviderCall: true, splitTtsReady: true, status: { qwen: { configured: true } } },
    ],
    [{ outputMode: 'original' }, { ok: true, actualProviderCall: false, skipped: true, latencyMs: 0 }],
  ] as const;
  const { gatewayToken } = (await ask('getBootstrap')).directGateway;
  for (const [request, expected] of cases) {
    const result = await ask('probeConnection', request);
    assert.partialDeepStrictEqual(result, expected);
    assert.equal(JSON.stringify(result).includes(gatewayToken), false);
  }
  assert.equal((await records(/^connection\.probe_completed/)).length, 3);

  const priority = (request: object) => platform.window('main')!.request('probeProviderPriority', request);
  // Both providers have a key here. Once Volcengine passes, Qwen is not called and keeps the label
  // of an unchecked provider.
  const status = { volcengine: { label: '本次真实检查已通过' }, qwen: { label: '本次未检查或未配置' } };
  assert.partialDeepStrictEqual(await priority({}), { activeProvider: 'volcengine', status });
  assert.partialDeepStrictEqual(await priority({ connectionMode: 'proxy' }), {
    ok: false,
    reasonCodes: ['direct_priority_probe_required'],
  });
});

/**
 * Starts a local proxy that answers as told, and a host whose check is pointed at it. `result` is
 * a promise inside the returned object, so awaiting this function does not await the check, and
 * the caller can move the clock while it hangs.
 */
async function probeAgainst(t: TestContext, answer: (response: ServerResponse) => void) {
  const paths: unknown[] = [];
  const proxy = createServer((request, response) => {
    paths.push(request.url);
    answer(response);
  });
  const port = await listenLocally(proxy);
  // `close` alone waits for open connections to end, which one that is never answered may not do.
  t.after(() => proxy.close().closeAllConnections());
  const run = await startedHost(t);
  const proxyBaseUrl = `http://127.0.0.1:${port}/team`;
  return { ...run, paths, result: run.ask('probeConnection', { connectionMode: 'proxy', proxyBaseUrl }) };
}

test("a proxy's status is asked for at its root, and bounded", async (t) => {
  // Each field departs from the expected form: 300 characters are cut to 80, the number 1 becomes
  // `true`, a label that is no text becomes 未知, and `null` counts as not configured. The base
  // address ends in `/team`, yet the request must go to the root.
  const status = { build: 'b'.repeat(300), qwen: { configured: 1, label: 7 }, volcengine: null };
  const { result, paths } = await probeAgainst(t, (response) => response.end(JSON.stringify(status)));
  assert.partialDeepStrictEqual(await result, {
    proxyKind: 'local',
    actualProviderCall: false,
    status: { build: 'b'.repeat(80), qwen: { configured: true, label: '未知' }, volcengine: { configured: false } },
  });
  assert.deepEqual(paths, ['/api/providers/status']);
});

/**
 * Writes again whenever the last block has gone out, until the closed connection gives an error.
 * Spaces may stand before a JSON value, so it is the amount and not the content that must end the
 * check.
 */
function flood(response: ServerResponse): void {
  response.write(' '.repeat(65_536), (error) => error ?? flood(response));
}

const badProxies: [string, (response: ServerResponse) => void, string | RegExp][] = [
  ['fails', (response) => response.writeHead(502).end(), '代理状态接口返回 HTTP 502'],
  ['redirects', (response) => response.writeHead(302, { location: '/elsewhere' }).end(), '代理状态接口返回 HTTP 302'],
  ['sends no JSON', (response) => response.end('<html>'), /JSON/],
  ['never stops sending', flood, '安全代理连接失败'],
  ['never answers', () => {}, '安全代理连接超时'],
  ['stalls in its body', (response) => response.write('{'), '安全代理连接超时'],
];
for (const [what, answer, message] of badProxies)
  test(`a proxy that ${what} fails the check`, async (t) => {
    const { result, paths, clock, quit, log } = await probeAgainst(t, answer);
    // The handler is attached before the clock moves, so the rejection cannot go unhandled. The
    // clock in turn waits until the request has reached the proxy.
    const failed = assert.rejects(result, { message });
    await until(() => paths.length);
    if (message === '安全代理连接超时') await clock.advance(8000);
    await failed;
    await quit();
    // One path shows that the check neither tries again nor follows the redirect.
    assert.equal(paths.length, 1);
    assert.partialDeepStrictEqual(log(), [{ type: 'proxy.probe', detail: { outcome: 'failed' } }]);
  });

import assert from 'node:assert/strict';
import { once } from 'node:events';
import { connect } from 'node:net';
import { test } from 'node:test';
import type { OfferedUpgrade } from '../../base/offered-upgrade.ts';
import { until } from '../../base/testing/until.ts';
import { sanitizeProviderConfigs } from '../../shared/providers/provider-configs.ts';
import type { ApiConnection, Credentials } from '../../shared/providers/provider-types.ts';
import { sha256 } from '../../shared/sha256.ts';
import { directStatus } from './context.ts';
import { update } from './testing/page.ts';
import { APP, closeSeenBy, KEY, startRig, type Rig } from './testing/rig.ts';

/**
 * Compared with the whole answer, so an extra header or a body in a refusal would fail the table
 * below.
 */
const FORBIDDEN = 'HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n';
const BAD_REQUEST = 'HTTP/1.1 400 Bad Request\r\nConnection: close\r\n\r\n';
const ACCEPTED = 'HTTP/1.1 101';

/** Asks for an upgrade without a WebSocket client, which would not show the bytes of a refusal. */
function knock({ connection }: Rig, target: string, localAddress = '127.0.0.1') {
  // The local address can be chosen because the gateway passes the remote address of a request on
  // to its admission check.
  const socket = connect({ host: '127.0.0.1', port: Number(new URL(connection.baseUrl).port), localAddress });
  const headers = 'Host: gateway\r\nConnection: Upgrade\r\nUpgrade: websocket\r\nSec-WebSocket-Version: 13';
  // Only the word itself is replaced, so "TOKENx" becomes the right token with one character too
  // many.
  const path = target.replace('TOKEN', `gateway_token=${connection.gatewayToken}`);
  // The key must be the base64 form of exactly 16 bytes, or the WebSocket server refuses the
  // handshake for that reason and not for the one under test.
  socket.write(`GET ${path} HTTP/1.1\r\n${headers}\r\nSec-WebSocket-Key: ${btoa('sixteen bytes...')}\r\n\r\n`);
  return socket;
}

/**
 * Takes the first chunk only. An acceptance is cut down to its status, because the headers after
 * it vary; a refusal is returned whole. A socket that closes without a byte gives the empty
 * string, which is how a failure after admission looks. Returning from the loop also destroys the
 * socket, so accepted conversations don't pile up.
 */
async function answerTo(...request: Parameters<typeof knock>): Promise<string> {
  for await (const bytes of knock(...request)) return `${bytes}`.startsWith(ACCEPTED) ? ACCEPTED : `${bytes}`;
  return '';
}

/**
 * Each row changes one thing about a request that would otherwise pass. The token of 43 letters
 * has the right length but the wrong content, and a preview voice of 160 characters passes where
 * 161 do not. The unknown connection is admitted, but resolving it throws, so its socket closes
 * without an answer. The last two targets can't be parsed as URLs at all, and count as forbidden
 * even with the token.
 */
const admissions = [
  ['/api/realtime/qwen?TOKEN', ACCEPTED],
  ['/api/realtime/qwen', FORBIDDEN],
  ['/api/realtime/qwen?gateway_token=', FORBIDDEN],
  ['/api/realtime/qwen?TOKENx', FORBIDDEN],
  [`/api/realtime/qwen?gateway_token=${'A'.repeat(43)}`, FORBIDDEN],
  ['/api/realtime/qwen?gateway_token=wrong&TOKEN', FORBIDDEN],
  ['/api/realtime/qwen/?TOKEN', FORBIDDEN],
  ['/api/realtime/Qwen?TOKEN', FORBIDDEN],
  ['/api/tts/?TOKEN', FORBIDDEN],
  ['/api/realtime/qwen?TOKEN&direct_session=x', FORBIDDEN],
  ['/api/realtime/qwen?TOKEN&hosted_session=', FORBIDDEN],
  [`/api/tts/volcengine?TOKEN&preview_voice=${'v'.repeat(160)}`, ACCEPTED],
  [`/api/tts/volcengine?TOKEN&preview_voice=${'v'.repeat(161)}`, BAD_REQUEST],
  ['/api/tts/volcengine?TOKEN&preview_voice=a&preview_voice=a', BAD_REQUEST],
  ['/api/tts/volcengine?TOKEN&preview_voice=', BAD_REQUEST],
  ['/api/tts/qwen?TOKEN&preview_voice=a', BAD_REQUEST],
  ['/api/realtime/volcengine?TOKEN&connection_generation=7&target=', ACCEPTED],
  ['/api/realtime/volcengine?TOKEN', BAD_REQUEST],
  ['/api/realtime/volcengine?TOKEN&connection_generation=0', BAD_REQUEST],
  ['/api/realtime/volcengine?TOKEN&connection_generation=1.5', BAD_REQUEST],
  ['/api/realtime/volcengine?TOKEN&connection_generation=1&target=zh', BAD_REQUEST],
  ['/api/realtime/qwen?TOKEN&connection_generation=abc&target=ar', ACCEPTED],
  ['/api/tts/qwen?TOKEN&target=ar', BAD_REQUEST],
  ['/api/tts/volcengine?TOKEN&target=ru', BAD_REQUEST],
  ['/api/realtime/qwen?TOKEN&connection_id=unknown', ''],
  ['//', FORBIDDEN],
  ['//?TOKEN', FORBIDDEN],
] as const;

test('lets in only what it can serve, for those who have the token', async (t) => {
  const rig = await startRig(t);
  // One after another on one rig, so that the log below covers the whole table.
  for (const [target, answer] of admissions) assert.equal(await answerTo(rig, target), answer, target);
  assert.equal(await answerTo(rig, '/api/realtime/qwen?TOKEN', '127.0.0.2'), FORBIDDEN);
  // Only the unknown connection is logged. Refusals with 403 or 400 are ordinary answers and leave
  // no entry.
  assert.deepEqual(rig.logged('direct.gateway.upgrade_failed'), [{ message: '所选 API 连接不存在或协议不匹配' }]);
});

test('answers a plain request with 404', async (t) => {
  const { connection } = await startRig(t);
  const response = await fetch(`${connection.baseUrl}/api/realtime/qwen`, { method: 'POST' });
  assert.deepEqual([response.status, response.headers.get('cache-control')], [404, 'no-store']);
  assert.deepEqual(await response.json(), { error: 'Not found' });
});

test('offers a socket to the platform only once it has shown the token', async (t) => {
  const offered: string[] = [];
  // Returning true tells the gateway that the socket has a new owner. The plain text written here
  // stands where a handshake would be, so the answer shows who took the request.
  function hostedUpgrade({ socket, provider, component }: OfferedUpgrade) {
    offered.push(`${provider} ${component}`);
    socket.end('taken');
    return true;
  }
  const rig = await startRig(t, { gateway: { hostedUpgrade } });
  assert.equal(await answerTo(rig, '/api/realtime/qwen?direct_session=x'), FORBIDDEN);
  assert.equal(await answerTo(rig, '/api/realtime/qwen?TOKEN&direct_session=x'), 'taken');
  // One entry for two requests: the one without the token was refused before the hook was asked.
  assert.deepEqual(offered, ['qwen translation']);
});

test('sends no key to a custom address without consent', async (t) => {
  const asked: object[] = [];
  // "push" returns the new length, which is at least 1, so its negation both records the question
  // and answers it with no.
  const rig = await startRig(t, { gateway: { isEndpointConsentGranted: (endpoint) => !asked.push(endpoint) } });
  const page = await rig.openPage('/api/tts/volcengine');
  // Code 1006 means that the connection ended without a close frame: the gateway destroys the
  // socket, and the page gets no event that explains it.
  assert.deepEqual([await page.closed, page.events], [[1006, ''], []]);
  assert.deepEqual(asked, [{ provider: 'volcengine', purpose: 'tts', url: rig.seedTts.url, connectionId: '' }]);
  // The first entry tells that the gateway has started. The rejection names the host only by its
  // hash.
  assert.deepEqual(rig.log.slice(1), [
    {
      type: 'direct.advanced_endpoint.rejected',
      detail: {
        provider: 'volcengine',
        purpose: 'tts',
        endpointClass: 'advanced-custom',
        official: false,
        advancedConfirmed: false,
        endpointHostFingerprint: sha256('127.0.0.1'),
        mainProcessConsentVerified: false,
      },
    },
    {
      type: 'direct.gateway.upgrade_failed',
      detail: { message: '高级自定义接口没有与当前完整地址绑定的主程序授权，已拒绝发送厂商凭据' },
    },
  ]);
  // No connection at all, so the refusal came before the provider was dialled and not merely
  // before the key was sent.
  assert.equal(rig.seedTts.connections.length, 0);
});

test("a saved connection brings its own configuration and key, and never borrows the provider's", async (t) => {
  const saved = new Map<string, ApiConnection>();
  const rig = await startRig(t, {
    gateway: {
      getApiConnection: (id) => saved.get(id),
      // A null here stands for a saved connection without a key, though the provider itself has
      // one in this rig.
      getConnectionCredentials: async (id) => (id === 'with-key' ? { apiKey: 'planted-own-key' } : null),
    },
  });
  const qwen = { realtimeWsUrl: rig.qwen.url, advancedRealtimeWsConfirmed: true, workspaceId: 'own' };
  const { qwen: config } = sanitizeProviderConfigs({ qwen });
  const connection = { provider: 'qwen', protocolKind: 'qwen-livetranslate-realtime', config } as ApiConnection;
  // Both ids share one configuration, so a difference between them can only come from the key.
  saved.set('with-key', connection).set('without-key', connection);

  await (await rig.openPage('/api/realtime/qwen', { connection_id: 'with-key' })).hear('session.created');
  const { headers } = rig.qwen.connections[0]!;
  assert.deepEqual([headers.authorization, headers['x-dashscope-workspace']], ['Bearer planted-own-key', 'own']);
  // The connection exists, so this is answered as a bad request. The next line asks for another
  // provider than the connection's, which throws and closes the socket without an answer.
  assert.equal(await answerTo(rig, '/api/realtime/qwen?TOKEN&connection_id=without-key'), BAD_REQUEST);
  assert.equal(await answerTo(rig, '/api/tts/volcengine?TOKEN&connection_id=with-key'), '');
  assert.equal((await rig.gateway.connectionStatus('without-key')).credentialReady, false);
  // The provider's own key is there, which shows that the connection above was not ready for want
  // of its own key and did not fall back on this one.
  assert.equal((await rig.gateway.statuses()).qwen.credentialReady, true);
  await assert.rejects(rig.gateway.connectionStatus('other'), { message: '所选 API 连接不存在' });
  await assert.rejects(rig.gateway.status('other'), { message: '未知语音供应商' });
});

const READY = '接口参数与密钥已就绪，可执行真实鉴权检查';
/**
 * Each row gives the provider, its configuration, its credentials, and the expected translation
 * readiness, separate-voice readiness and text. A rejected TTS address turns off the separate
 * voice alone, and a missing workspace is reported although the key is there.
 */
const readiness = [
  ['qwen', { workspaceId: 'w' }, { apiKey: KEY }, [true, true, READY]],
  ['qwen', { workspaceId: 'w' }, APP, [false, false, '等待加密保存接口密钥']],
  ['qwen', {}, { apiKey: KEY }, [false, false, '千问本机直连需要填写业务空间 ID，或填写完整自定义 WSS 地址']],
  ['qwen', { workspaceId: 'w', ttsWsRejected: true }, { apiKey: KEY }, [true, false, READY]],
  ['volcengine', {}, { appKey: 'a', accessKey: 'b' }, [true, true, READY]],
  ['volcengine', {}, { accessKey: 'b' }, [false, false, '等待加密保存接口密钥']],
  ['volcengine', {}, { apiKey: ' ' }, [true, false, READY]],
] as const;
for (const [provider, config, credentials, expected] of readiness)
  test(`readiness of ${provider} ${JSON.stringify([config, Object.keys(credentials)])}`, () => {
    // Sanitized first, so that the status sees the same complete shape as in use and the rows can
    // name just the fields that matter.
    const providerConfigs = sanitizeProviderConfigs({ [provider]: config });
    const { configured, splitTtsConfigured, detail } = directStatus(provider, { providerConfigs }, credentials);
    assert.deepEqual([configured, splitTtsConfigured, detail], expected);
  });

test('a page that resets its connection, or a shutdown, while the vault is read starts no relay', async (t) => {
  const reads: PromiseWithResolvers<Credentials>[] = [];
  // Every read of the vault gets a promise of its own that stays open until the test resolves it.
  // "push" returns the new length, so one less is the index of the promise just added.
  const getCredentials = () => reads[reads.push(Promise.withResolvers()) - 1]!.promise;
  const rig = await startRig(t, { gateway: { getCredentials } });
  const impatient = knock(rig, '/api/realtime/qwen?TOKEN');
  const lateAnswer = answerTo(rig, '/api/realtime/qwen?TOKEN');
  // Both upgrades must be waiting for the vault before anything happens to them, or the test would
  // not reach the gap it is about.
  await until(() => reads.length === 2);
  // A reset, not an ordinary end, so the gateway's socket emits an error while no WebSocket exists
  // yet to handle it.
  await once(impatient.resetAndDestroy(), 'close');
  // Not awaited yet: the server's close waits for the second socket, which ends only after its
  // vault read below has been resolved.
  const closing = rig.gateway.close();
  for (const read of reads) read.resolve({ apiKey: KEY });
  await closing;
  // The WebSocket server answers 503 by itself to a handshake that comes after its close.
  assert.match(await lateAnswer, /^HTTP\/1.1 503/);
  assert.equal(rig.qwen.connections.length, 0);
});

test('a page message over 2 MiB ends that conversation only', async (t) => {
  const rig = await startRig(t);
  const page = await rig.openPage('/api/realtime/qwen');
  await page.hear('session.created');
  // One byte more than 2 MiB, the largest message the gateway's WebSocket server takes.
  page.send('x'.repeat(2 ** 21 + 1));
  assert.equal((await page.closed)[0], 1009);
  // The page is told the reason by code 1009, the provider only that the local side failed.
  assert.deepEqual(await closeSeenBy(rig.qwen), [1011, 'local client failed']);
});

test('listens once, and at shutdown closes both ends of every conversation', async (t) => {
  const rig = await startRig(t);
  // 32 random bytes make 43 characters of base64url without padding.
  assert.match(rig.connection.gatewayToken, /^[\w-]{43}$/);
  // A second start returns the address and token of the first and opens no other port.
  assert.deepEqual([await rig.gateway.start(), rig.gateway.publicConnection()], [rig.connection, rig.connection]);
  const page = await rig.openPage('/api/realtime/volcengine');
  page.send(update());
  await page.hear('session.started');
  await rig.gateway.close();
  assert.deepEqual(await page.closed, [1001, 'application shutdown']);
  assert.deepEqual(await closeSeenBy(rig.volcengineAst), [1001, 'local client closed']);
  // Once closed, the gateway no longer hands out an address where nobody listens.
  assert.equal(rig.gateway.publicConnection(), undefined);
});

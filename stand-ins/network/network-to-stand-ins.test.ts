import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:https';
import { text } from 'node:stream/consumers';
import { test, type TestContext } from 'node:test';
import { listenLocally } from '../../desktop/src/base/listen-locally.ts';
import type { Network } from '../../desktop/src/base/network.ts';
import { errorCode } from '../../desktop/src/shared/errors.ts';
import { recordOf } from '../../desktop/src/shared/values.ts';
import { createCertificate } from '../certificate.ts';
import { networkToStandIns } from './network-to-stand-ins.ts';
import { OFFICIAL_HOSTS, STAND_IN_KEY, STAND_IN_NAMES } from './routes.ts';

const ADDRESS = 'dashscope.aliyuncs.com/api-ws/v1/realtime';
const withKey = (key: string) => ({ headers: { Authorization: `Bearer ${key}` } });
const official = createCertificate(OFFICIAL_HOSTS);

/**
 * The error carries the arguments, so a test can compare them with what it passed in and so prove
 * that nothing was altered.
 */
function goOrdinaryWay(...call: unknown[]): never {
  throw Object.assign(new Error('the ordinary way'), { call });
}
const ordinary: Network = { dial: goOrdinaryWay, fetch: goOrdinaryWay };

/** In the place of every stand-in, a server that answers with the host and the body of the request. */
async function echoBehind(t: TestContext, certificate = official, trusted = certificate) {
  // Counted apart because a failed TLS handshake still makes a connection but never a request.
  const seen = { connections: 0, requests: 0 };
  const server = createServer(certificate, (request, response) => {
    seen.requests++;
    void text(request).then((body) => response.end(`${request.headers.host} ${body}`));
  }).on('connection', () => seen.connections++);
  const port = await listenLocally(server);
  // `close` only stops new connections; those still open are dropped too, so that none keeps the
  // process alive.
  t.after(() => server.close().closeAllConnections());
  // `trusted` can differ from the certificate that the server presents, which is how a test sets
  // up an impostor.
  return { seen, ...networkToStandIns({ ca: trusted.cert, ports: recordOf(STAND_IN_NAMES, () => port) }, ordinary) };
}

const requests = [
  ['a header', `https://${ADDRESS}`, withKey(STAND_IN_KEY)],
  ['the query', `https://${ADDRESS}?apiKey=${STAND_IN_KEY}`, {}],
] as const;
for (const [place, url, init] of requests)
  test(`a request with a stand-in key in ${place} is answered under the official name`, async (t) => {
    const { fetch } = await echoBehind(t);
    const reply = await fetch(url, { ...init, method: 'POST', body: '你好', signal: t.signal });
    // The reply keeps the official URL although the connection went to the loopback address.
    assert.equal(reply.url, url);
    assert.equal(await reply.text(), 'dashscope.aliyuncs.com 你好');
  });

test('a real key goes the ordinary way untouched, and no stand-in is even connected to', async (t) => {
  const { dial, fetch, seen } = await echoBehind(t);
  const options = withKey('sk-0123456789abcdef');
  // `dial` throws at once, whereas `fetch` is async and turns the same throw into a rejection,
  // hence the two kinds of assertion.
  assert.throws(() => dial(`wss://${ADDRESS}`, options), { call: [`wss://${ADDRESS}`, options] });
  await assert.rejects(fetch(`https://${ADDRESS}`, options), { call: [`https://${ADDRESS}`, options] });
  assert.equal(seen.connections, 0);
});

/**
 * In the first row `undefined` makes the server's own certificate the trusted one, so only the
 * host name is wrong. In the second the names are right, but the trusted certificate is a
 * different one.
 */
const impostors = [
  ['another host name', createCertificate(['example.test']), undefined, 'ERR_TLS_CERT_ALTNAME_INVALID'],
  ['another certificate', createCertificate(OFFICIAL_HOSTS), official, 'DEPTH_ZERO_SELF_SIGNED_CERT'],
] as const;
for (const [what, certificate, trusted, code] of impostors)
  test(`no header is sent to a server with ${what}`, async (t) => {
    const { dial, fetch, seen } = await echoBehind(t, certificate, trusted);
    // `once` rejects when the socket emits an error before it opens.
    await assert.rejects(once(dial(`wss://${ADDRESS}`, withKey(STAND_IN_KEY)), 'open'), { code });
    const failure = await fetch(`https://${ADDRESS}`, withKey(STAND_IN_KEY)).catch((error: unknown) => error);
    assert.ok(failure instanceof Error);
    // `fetch` wraps the TLS failure in an error of its own, so the code is found on the cause.
    assert.equal(errorCode(failure.cause), code);
    assert.equal(seen.requests, 0);
  });

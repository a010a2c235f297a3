/*
 * Runs the page server on a real local port and checks the status that each raw request line gets
 * back. A request may be served from a temporary site folder, forwarded to a small upstream
 * server, tunnelled or refused. The folder and both servers are set up once, before the tests that
 * share them are registered.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { after, test } from 'node:test';
import { sha256Digest } from '../../../base/digest.ts';
import { listenLocally } from '../../../base/listen-locally.ts';
import { temporaryFolder } from '../../../base/testing/temporary-folder.ts';
import { startPageServer } from './page-server.ts';

const root = temporaryFolder({ after });
// The name `pages-private` begins with `pages`, so a check of the bare prefix, without a
// separator, would let its secret out.
for (const folder of ['pages', 'pages/images', 'pages-private']) mkdirSync(join(root, folder));
for (const file of ['secret', 'pages-private/secret']) writeFileSync(join(root, file), 'secret');
for (const file of ['pages/index.html', 'pages/images/图 标.svg']) writeFileSync(join(root, file), 'content');
symlinkSync(join(root, 'pages-private'), join(root, 'pages/link'), 'junction');

const site = {
  source: { file: join(root, 'pages/index.html') },
  scripts: true,
  prepared: Promise.resolve(),
  longMessageAt: () => undefined,
};
/** Answers with the status that the path names, and announces a trailer that it cannot send. */
const upstream = createServer((socket) =>
  socket.once('data', (request) => {
    const status = /^GET \/(\d+)/.exec(request.toString())?.[1];
    // With a content length the message is not chunked, so Node would throw if the proxy passed
    // the trailer header on.
    socket.end(`HTTP/1.1 ${status} OK\r\ntrailer: x-sum\r\ncontent-length: 0\r\n\r\n`);
  }),
);
const upstreamHost = `127.0.0.1:${await listenLocally(upstream)}`;
after(() => upstream.close());

const server = await startPageServer({
  siteAt: (origin) => (origin === 'http://main.localhost' ? site : undefined),
  allowRequest: (address) => address.includes('127.0.0.1:1/') || address.includes(upstreamHost),
});
after(() => server.close());

/** By a bare socket, because a client would tidy the path first. */
async function statusOf(requestLine: string, header = 'sec-fetch-site: same-origin'): Promise<string> {
  const socket = connect(server.port, '127.0.0.1');
  socket.write(`${requestLine} HTTP/1.1\r\nhost: main.localhost\r\n${header}\r\n\r\n`);
  // Reading ends when the server closes the connection. `HTTP/1.1 404 Not Found` gives 404; a
  // connection destroyed without an answer gives an empty text, hence `dropped`.
  return (await text(socket)).split(' ')[1] ?? 'dropped';
}

/**
 * `/../secret` is already `/secret` once the URL is parsed, while `..%2Fsecret` keeps its escape
 * until the server decodes it and finds a real file outside the folder. `%E4` is not valid UTF-8,
 * so decoding throws. The last three are dropped for an origin that is not allowed, an address
 * that does not parse and a failed connection.
 */
const requests = [
  ['http://main.localhost/index.html', '200'],
  [`http://main.localhost/images/${encodeURIComponent('图 标')}.svg?v=1`, '200'],
  ['http://main.localhost/', '404'],
  ['http://main.localhost/images', '404'],
  ['http://main.localhost/../secret', '404'],
  ['http://main.localhost/..%2Fsecret', '404'],
  ['http://main.localhost/..%5Csecret', '404'],
  ['http://main.localhost/..%2Fpages-private%2Fsecret', '404'],
  [`http://main.localhost/${encodeURI(root)}/secret`, '404'],
  ['http://main.localhost/link/secret', '404'],
  ['http://main.localhost/index.html%00', '404'],
  ['http://main.localhost/%E4', '404'],
  ['http://main.localhost:81/index.html', 'dropped'],
  ['/index.html', 'dropped'],
  ['http://127.0.0.1:1/nobody-listens', 'dropped'],
] as const;
for (const [address, expected] of requests)
  test(`${address.replace(encodeURI(root), 'ROOT')}: ${expected}`, async () =>
    assert.equal(await statusOf(`GET ${address}`), expected));

test("another window's page gets none of the files", async () => {
  assert.equal(await statusOf('GET http://main.localhost/index.html', 'sec-fetch-site: cross-site'), '404');
});

test('the browser may keep a script only until its content changes', async () => {
  const script = join(root, 'pages/index.js');
  writeFileSync(script, 'old()');
  // This replaces the default header, so it must name the same origin itself, or the answer would
  // be 404.
  const headers = `sec-fetch-site: same-origin\r\nif-none-match: "${sha256Digest('old()')}"`;
  assert.equal(await statusOf('GET http://main.localhost/index.js', headers), '304');
  writeFileSync(script, 'new()');
  assert.equal(await statusOf('GET http://main.localhost/index.js', headers), '200');
});

/**
 * `undefined` selects the default header. Status 099 is read as 99, below the 100 from which the
 * proxy passes an answer on.
 */
const forwarded = [
  ['a Trailer header', `http://${upstreamHost}/200`, 'trailer: x-sum', '200'],
  ['a malformed user name', `http://%zz:%zz@${upstreamHost}/200`, undefined, '200'],
  ['an answer with an impossible status', `http://${upstreamHost}/099`, undefined, 'dropped'],
] as const;
for (const [title, address, header, expected] of forwarded)
  test(`forwarding survives ${title}`, async () => assert.equal(await statusOf(`GET ${address}`, header), expected));

// Port 1 is allowed but nobody listens, port 2 is not allowed, and 99999 makes no valid URL.
for (const authority of ['127.0.0.1:1', '127.0.0.1:2', '127.0.0.1:99999'])
  test(`a tunnel to ${authority}, which leads nowhere, is closed`, async () => {
    const socket = connect(server.port, '127.0.0.1');
    socket.write(`CONNECT ${authority} HTTP/1.1\r\n\r\n`);
    // The tunnel answers 200 before it judges the address, which it does only when the first bytes
    // arrive.
    await once(socket, 'data');
    await once(socket.resume().end('GET / HTTP/1.1\r\n\r\n'), 'close');
  });

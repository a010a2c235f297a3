/*
 * Exercises `boundedRequest` against a real HTTP server on this machine, with the real `fetch` but
 * a manual clock, so the deadline passes only when a test ticks it. `begin` starts the request and
 * returns once the server has received it; the test then writes the answer by hand and awaits
 * `reply`. Tests that expect a hang-up also await `hungUp`, the closing of the server's response.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import { test, type TestContext } from 'node:test';
import { TIMED_OUT } from '../shared/async.ts';
import { ManualClock } from '../shared/testing/manual-clock.ts';
import { boundedRequest, type BoundedRequest } from './bounded-request.ts';
import { listenLocally } from './listen-locally.ts';

/** Sends one request to a real server, and leaves the answer to the test. */
async function begin(t: TestContext, options: Partial<BoundedRequest> = {}) {
  const server = createServer();
  const port = await listenLocally(server);
  // Some tests never end their response, so the open connections must be closed as well.
  t.after(() => server.close().closeAllConnections());
  const timers = new ManualClock();
  const head = Promise.withResolvers<void>();
  const address = `http://127.0.0.1:${port}/`;
  // A test that passes its own `checkHead` replaces this one, and its `headArrived` then never
  // settles.
  const defaults = { fetch, timers, timeoutMs: 1000, maxBytes: 8, checkHead: () => head.resolve() };
  const reply = boundedRequest(address, { ...defaults, ...options });
  const [request, response] = (await once(server, 'request')) as [IncomingMessage, ServerResponse];
  // The listener for `close` is attached here, before the test acts, so an early hang-up is not
  // missed.
  return { reply, request, response, timers, headArrived: head.promise, hungUp: once(response, 'close') };
}

test('sends the request, and gives a refusal with a body of exactly the limit as a reply', async (t) => {
  const { reply, request, response, timers } = await begin(t, { method: 'POST', headers: { 'x-id': '7' }, body: '问' });
  assert.deepEqual([request.method, request.headers['x-id'], await text(request)], ['POST', '7', '问']);
  response.writeHead(429).end('12345678');
  const { status, body } = await reply;
  assert.equal(status, 429);
  assert.equal(body?.toString(), '12345678');
  // The deadline's timer must be cleared once the reply is complete.
  assert.equal(timers.pendingTimers, 0);
});

test('tells a reply without a body from one that is too long', async (t) => {
  const { reply, response } = await begin(t);
  response.writeHead(204).end();
  assert.equal((await reply).body?.length, 0);
});

test('hangs up on a body that passes the limit', async (t) => {
  const { reply, response, hungUp } = await begin(t);
  // Nine bytes against a limit of eight, and the response is never ended: the null must come
  // without waiting for the end.
  response.write('123456789');
  assert.equal((await reply).body, null);
  await hungUp;
});

test('follows no redirect', async (t) => {
  const { reply, response } = await begin(t);
  response.writeHead(307, { location: 'http://127.0.0.1:1/' }).end();
  assert.equal((await reply).status, 307);
});

test('hangs up when the time ends in the middle of the body', async (t) => {
  const { reply, response, timers, headArrived, hungUp } = await begin(t);
  response.write('1');
  // Without this wait the deadline could pass before the head arrives, and the body would not be
  // tested.
  await headArrived;
  timers.tick(1000);
  await assert.rejects(reply, { code: TIMED_OUT });
  await hungUp;
});

test('hangs up when the caller gives up', async (t) => {
  const caller = new AbortController();
  const { reply, hungUp } = await begin(t, { signal: caller.signal });
  caller.abort('room-closed');
  await assert.rejects(reply, (reason) => reason === 'room-closed');
  await hungUp;
});

test('hangs up on a refused head without waiting for the body', async (t) => {
  const { reply, response, hungUp } = await begin(t, { checkHead: ({ status }) => assert.equal(status, 200) });
  response.writeHead(500).write('1');
  // `actual` belongs to the assertion error thrown in `checkHead`, which shows that the caller
  // gets that very error.
  await assert.rejects(reply, { actual: 500 });
  await hungUp;
});

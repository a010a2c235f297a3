/*
 * Builds a slow line out of a real server: a child process is stopped while its connection queue
 * is full, so a further connection gets no answer until the process runs again. The request is
 * offered that address and a dead IPv6 one, and succeeds only if the first is not given up too
 * early.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { get } from 'node:http';
import { connect } from 'node:net';
import { test } from 'node:test';
import { waitForSlowLines } from './network.ts';

const SERVER = `
  const server = require('node:http').createServer((_, response) => response.end());
  server.listen({ port: 0, host: '127.0.0.1', backlog: 1 }, () => console.log(server.address().port));`;

/** Linux leaves a connection unanswered while the server's queue is full. */
const skip = process.platform !== 'linux';

test('a server that answers late is reached, although its other address leads nowhere', { skip }, async (t) => {
  waitForSlowLines();
  const server = spawn(process.execPath, ['-e', SERVER], { stdio: ['ignore', 'pipe', 'inherit'] });
  // SIGKILL also ends a stopped process, so a test that fails before SIGCONT leaves no server
  // behind.
  t.after(() => server.kill('SIGKILL'));
  const port = Number((await once(server.stdout, 'data'))[0]);
  server.kill('SIGSTOP');
  // With a backlog of 1, Linux queues two connections. The system completes them although the
  // process is stopped.
  const ahead = Array.from({ length: 2 }, () => connect(port, '127.0.0.1').on('error', () => {}));
  t.after(() => ahead.forEach((socket) => socket.destroy()));
  await Promise.all(ahead.map((socket) => once(socket, 'connect')));

  const addresses = [
    { address: '127.0.0.1', family: 4 },
    { address: '::1', family: 6 },
  ];
  const request = get({ port, agent: false, lookup: (_name, _options, found) => found(null, addresses) });
  // 500 ms is beyond Node's usual 250 ms for an address and well within the 2500 ms set here.
  setTimeout(() => server.kill('SIGCONT'), 500);
  const [response] = await once(request, 'response');
  assert.equal(response.statusCode, 200);
});

import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { connect } from 'node:tls';
import type { WebSocket } from 'ws';
import { startSlowLine } from '../../../../../stand-ins/network/slow-line.ts';
import { pcmBytes } from '../../../../../stand-ins/wav.ts';
import { mandarinSpeech } from '../../../../../tests/fixtures/speech/mandarin.ts';
import { systemNetwork } from '../../../base/network.ts';
import { until } from '../../../base/testing/until.ts';
import { systemTimers } from '../../../shared/timers.ts';
import { asRecord } from '../../../shared/values.ts';
import { appends, finish, update } from '../testing/page.ts';
import { startRig, type Rig } from '../testing/rig.ts';
import { totalLength } from './page-brake.ts';

const KIB = 1024;
const relays = [
  { route: '/api/realtime/qwen', provider: 'qwen', ready: 'session.updated' },
  { route: '/api/realtime/volcengine', provider: 'volcengineAst', ready: 'session.started' },
] as const;

/** Two and a half minutes of speech, as a page sends them after an outage. */
const speeches = Array.from({ length: 16 }, () => mandarinSpeech());
/**
 * Ready-made page messages, all sent at once in the tests below.
 */
const backlog = speeches.flatMap(appends);

for (const { route, provider, ready } of relays) {
  async function openOverSlowLine(t: TestContext) {
    const upstreams: WebSocket[] = [];
    const rig = await startRig(t, {
      gateway: {
        timers: systemTimers,
        dial(address, options) {
          // A local path takes the place of host and port, so the bytes go through the slow line
          // while TLS and the provider's address stay as they were. The line is created further
          // down, but this runs only when a page opens, after that.
          const createConnection = (tls: unknown) => connect({ ...asRecord(tls), path: line.path });
          const upstream = systemNetwork.dial(address, { ...options, createConnection });
          upstreams.push(upstream);
          return upstream;
        },
      },
    });
    const line = await startSlowLine(rig[provider].port, 8 * KIB * KIB);
    t.after(line.close);
    const page = await rig.openPage(route);
    page.send(update());
    await page.hear(ready);
    return { page, connection: rig[provider].connections[0]!, upstream: upstreams[0]! };
  }

  test(`a long backlog reaches ${provider} whole over a slow line, and waits in the page`, async (t) => {
    const { page, connection, upstream } = await openOverSlowLine(t);
    const speech = Buffer.concat(speeches.map(({ samples }) => pcmBytes(samples)));
    const inSocket: number[] = [];
    // Events after this count arrived during the backlog, and prove that a paused page can still
    // be written to.
    const heardBefore = page.events.length;
    page.send(...backlog, finish);
    // The page's own buffer doesn't tell when the host has read it all: the system may hold everything between them.
    const whenRead = page.handled().then(() => ({ arrived: connection.audio().length, heard: page.events.length }));
    // Samples the socket at every poll until the end. An error ends the wait as well, so a failed
    // relay shows at once and not as a time-out.
    const last = await until(() => {
      inSocket.push(upstream.bufferedAmount);
      return page.heard('session.finished')[0] ?? page.heard('error')[0];
    });
    assert.equal(last.type, 'session.finished');
    assert.ok(connection.audio().equals(speech));
    const { arrived, heard } = await whenRead;
    // When the host had read the last page message, over half of the speech was already with the
    // provider. Without the brake the host would have read everything long before.
    assert.ok(arrived > speech.length / 2, 'the host took it all at once');
    // The sender stops adding at 32 KiB but checks before each message, so the last one may go
    // over that. The bound here leaves room for it.
    assert.ok(Math.max(...inSocket) < 64 * KIB, `${Math.max(...inSocket)} bytes waited in the socket`);
    assert.ok(heard > heardBefore, 'the page heard nothing meanwhile');
  });

  test(`a line to ${provider} that is too slow for speech, but moves, is not given up`, async (t) => {
    let isSlow = false;
    const rig: Rig = await startRig(t, {
      gateway: {
        dial(address, options) {
          const createConnection = (tls: unknown) => {
            // Clears any path among the options, so that host and port decide where this goes.
            const line = connect({ ...asRecord(tls), path: undefined });
            const writeAll = line._writev!.bind(line);
            // A write is done when all of it has gone out, here at 100 kbit/s.
            line._writev = (chunks, done) => {
              const size = totalLength(chunks.map(({ chunk }) => chunk as Buffer));
              writeAll(chunks, (error) => {
                // The bytes leave at once; only the report that they have left is late. 100 kbit/s
                // are 12.5 bytes per millisecond, so a write of 32 KiB counts as done after about
                // 2.6 seconds, well within the 15 allowed.
                if (isSlow) rig.clock.setTimer(() => done(error), size / 12.5);
                else done(error);
              });
            };
            return line;
          };
          return systemNetwork.dial(address, { ...options, createConnection });
        },
      },
    });
    const page = await rig.openPage(route);
    page.send(update());
    await page.hear(ready);
    // Only after the session is ready, so that the opening isn't delayed by a clock nobody ticks.
    isSlow = true;
    page.send(...backlog);
    const isOpen = () => page.socket.readyState === page.socket.OPEN;
    // Up to 150 steps of 200 ms make 30 seconds on the rig's clock, twice the deadline of the
    // brake. The short real sleep lets the sockets do their work between the steps.
    for (let waitedMs = 0; waitedMs < 30_000 && isOpen(); waitedMs += 200) {
      rig.clock.tick(200);
      await sleep(5);
    }
    assert.ok(isOpen());
  });

  test(`when ${provider} takes nothing for 15 seconds, the page is told`, async (t) => {
    const rig = await startRig(t);
    const page = await rig.openPage(route);
    page.send(update());
    await page.hear(ready);
    // The connection stays open but takes nothing more, so no message is reported as sent and
    // nothing renews the deadline.
    rig[provider].connections[0]!.strike({ kind: 'stall' });
    page.send(...backlog, ...backlog);
    const { error } = await until(() => {
      // The clock moves a second with each poll, so the deadline passes soon after the brake has
      // set it.
      rig.clock.tick(1000);
      return page.heard('error')[0];
    });
    assert.deepEqual(error, { message: 'DIRECT_UPSTREAM_BACKPRESSURE' });
    assert.deepEqual(await page.closed, [1011, 'provider failed']);
    // The brake must not leave its deadline behind when the conversation ends.
    assert.equal(rig.clock.pendingTimers, 0);
  });
}

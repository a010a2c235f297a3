import assert from 'node:assert/strict';
import { describe, test, type TestContext } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import { ManualClock } from '../../desktop/src/shared/testing/manual-clock.ts';
import { audioOf, type Client } from './client/client.ts';
import { speechServices, type SpeechService } from './client/services.ts';
import type { Fault } from './faults.ts';
import { eventsOf, oneSentence, serve } from './testing/calls.ts';

const { qwenTranslation, qwenTts, volcengineAst, seedTts } = speechServices;

/** How each service's client sees the faults that differ between them. */
const qwenSigns = { unknown: 'stand_in.unknown_event', error: 'error', 'legacy-error': 'legacy error' };
/**
 * `swapped` names first the event that arrives too early when the order is disturbed, then the one
 * it has overtaken. The keys `unknown`, `error` and `legacy-error` have to be kinds of fault, as a
 * loop below uses them as such.
 */
const rows = [
  { service: qwenTranslation, ...qwenSigns, swapped: [/audio_transcript\.delta/, /transcription\.completed/] },
  { service: qwenTts, ...qwenSigns, swapped: [/response\.done/, /audio\.delta/] },
  {
    service: volcengineAst,
    unknown: 'event 999',
    error: 'sessionFailed',
    'legacy-error': 'error without event',
    swapped: [/translationFinal/, /sourceFinal/],
  },
  {
    service: seedTts,
    unknown: 'event 999',
    error: 'connectionFailed',
    'legacy-error': 'error frame',
    swapped: [/sessionFinished/, /^audio$/],
  },
] as const;

/**
 * A client reports 1006 when a connection fails or breaks without a closing frame, and 1005 when
 * that frame holds no code. Neither number is sent as such.
 */
const endings: readonly (readonly [Fault, code: number, failure: string])[] = [
  [{ kind: 'refuse', status: 401 }, 1006, 'Unexpected server response: 401'],
  [{ kind: 'refuse', status: 403 }, 1006, 'Unexpected server response: 403'],
  [{ kind: 'refuse', status: 429 }, 1006, 'Unexpected server response: 429'],
  [{ kind: 'drop-opening' }, 1006, 'socket hang up'],
  [{ kind: 'oversized' }, 1006, 'Max payload size exceeded'],
  [{ kind: 'close', code: 4321, reason: 'because' }, 4321, 'because'],
  [{ kind: 'close', code: 1005 }, 1005, ''],
];

/** The server's time stands still until the test moves `clock`. */
async function suffer(t: TestContext, service: SpeechService, fault: Fault) {
  const clock = new ManualClock();
  const { server, call } = await serve(t, service.start, { faults: [fault], timers: clock });
  const healthyCall = () => call(service.dialogue(oneSentence), { now: clock.now });
  const client = healthyCall();
  // Waiting here keeps the dials in order: a `healthyCall` made afterwards is the second and finds
  // the fault used up.
  const connection = await until(() => server.connections[0]);
  return { client, connection, clock, healthyCall };
}

/** By the time that a whole later conversation has ended, an answer to the first would have come. */
async function assertNothingComes(client: Client, healthyCall: () => Client): Promise<void> {
  assert.equal((await healthyCall().ended).code, 1000);
  assert.deepEqual(client.heard, []);
  // If `client.ended` has already settled, it wins, because it stands first. Otherwise the
  // resolved promise wins at once, so the check never waits for a connection that stays open.
  assert.equal(await Promise.race([client.ended, Promise.resolve('not ended')]), 'not ended');
}

for (const { service, swapped, ...signs } of rows)
  describe(service.title, { concurrency: true }, () => {
    for (const [fault, code, failure] of endings)
      test(JSON.stringify(fault), async (t) => {
        const { client } = await suffer(t, service, fault);
        assert.deepEqual(await client.ended, { code, failure });
        assert.deepEqual(client.heard, []);
      });

    // `signs` is what remains of the row without `service` and `swapped`. The event for
    // `malformed` is the same with all services and is added here.
    for (const [kind, event] of Object.entries({ malformed: 'unreadable', ...signs }))
      test(`${kind} comes first, and the conversation goes on`, async (t) => {
        const { client } = await suffer(t, service, { kind, message: 'Out of quota' } as Fault);
        assert.equal((await client.ended).code, 1000);
        assert.equal(client.heard[0]?.event, event);
        if (kind.endsWith('error')) assert.equal(client.heard[0].text, 'Out of quota');
      });

    test('hold-opening', async (t) => {
      const { client, healthyCall } = await suffer(t, service, { kind: 'hold-opening' });
      await assertNothingComes(client, healthyCall);
    });

    test('silent, though it listens', async (t) => {
      const { client, connection, healthyCall } = await suffer(t, service, { kind: 'silent' });
      await until(() => connection.frames.length > 0);
      await assertNothingComes(client, healthyCall);
    });

    test('stall reads nothing, then catches up', async (t) => {
      const { client, connection, clock, healthyCall } = await suffer(t, service, { kind: 'stall', forMs: 5000 });
      await assertNothingComes(client, healthyCall);
      // The client has long been talking, but none of it was read. The frames must have been kept,
      // since the conversation still completes once the five seconds are over.
      assert.deepEqual(connection.frames, []);
      clock.tick(5000);
      assert.equal((await client.ended).code, 1000);
    });

    test('slow', async (t) => {
      const { client, clock, healthyCall } = await suffer(t, service, { kind: 'slow', byMs: 2000 });
      // An answer must already be waiting before the clock moves. Otherwise its delay of 2000 ms
      // would begin later, and the ticks of 1999 and 1 would not reach its end.
      await until(() => clock.pendingTimers > 0);
      clock.tick(1999);
      await assertNothingComes(client, healthyCall);
      clock.tick(1);
      await until(() => client.heard.length > 0);
    });

    test('drop after ten seconds', async (t) => {
      const clock = new ManualClock();
      const { call } = await serve<unknown>(t, service.start, {
        faults: [{ kind: 'drop', afterMs: 10_000 }],
        timers: clock,
      });
      // The talk itself moves the clock, so the time passes on an open connection. It sends
      // nothing, which leaves the drop as the only timer.
      const client = call({ ...service.dialogue(oneSentence), talk: async () => clock.tick(9999) });
      await until(() => clock.now() > 0);
      assert.equal(clock.pendingTimers, 1);
      clock.tick(1);
      assert.deepEqual(await client.ended, { code: 1006, failure: '' });
    });

    test('out-of-order', async (t) => {
      const { client } = await suffer(t, service, { kind: 'out-of-order' });
      await client.ended;
      // Takes the last event of each kind. A missing early one gives -1 and would pass the
      // comparison, so it is ruled out separately.
      const [early, late] = swapped.map((pattern) => eventsOf(client).findLastIndex((event) => pattern.test(event)));
      assert.ok(early! >= 0 && early! < late!);
    });

    test('no-audio', async (t) => {
      const { client } = await suffer(t, service, { kind: 'no-audio' });
      assert.equal((await client.ended).code, 1000);
      assert.equal(audioOf(client.heard).length, 0);
    });
  });

test('a test strikes an open connection when it likes', async (t) => {
  const { client, connection } = await suffer(t, qwenTts, { kind: 'silent' });
  await until(() => connection.frames.length > 0);
  connection.strike({ kind: 'frame', frame: '{"type":"anything"}' });
  connection.strike({ kind: 'close', code: 1011 });
  assert.equal((await client.ended).code, 1011);
  assert.deepEqual(eventsOf(client), ['anything']);
});

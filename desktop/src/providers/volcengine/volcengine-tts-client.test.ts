import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Fault, LineFault } from '../../../../stand-ins/speech/faults.ts';
import { startSeedTts } from '../../../../stand-ins/speech/volcengine/seed-tts.ts';
import { until } from '../../base/testing/until.ts';
import { ManualClock } from '../../shared/testing/manual-clock.ts';
import { APP, certificate, closeSeenBy, dialWithoutPings, KEY } from '../gateway/testing/rig.ts';
import { PersistentVolcengineTtsClient } from './volcengine-tts-client.ts';
import { encodeTtsFrame, type TtsFrameInput } from './volcengine-tts-codec.ts';
import { buildVolcengineTtsHeaders } from './volcengine-tts-options.ts';

const hello = { text: 'Hello.', onAudio() {} };

async function start(t: TestContext, ...faults: Fault[]) {
  const standIn = await startSeedTts({ certificate, timeScale: 0, faults });
  t.after(() => standIn.close());
  // The clock serves as both timer and time source, so a timeout passes when a test ticks it.
  const clock = new ManualClock();
  const options = { endpoint: standIn.url, credentials: APP, timers: clock, now: clock.now };
  const client = new PersistentVolcengineTtsClient({ ...options, socketFactory: dialWithoutPings });
  return { standIn, clock, client };
}

/** A clause whose session is open, at a provider that says only what the test makes it say. */
async function startClause(t: TestContext) {
  const { standIn, clock, client } = await start(t);
  await client.connect();
  const provider = standIn.connections[0]!;
  // The connection must be made first, since the opening needs the provider's answer. From here on
  // it no longer answers by itself.
  provider.strike({ kind: 'silent' });
  const clause = client.synthesize(hello);
  provider.strike(frame({ event: 150 }));
  // These are the start of the connection, then the start, text and finish of the session. Waiting
  // for the fourth makes sure that the client is past the opening of the session when a test
  // strikes.
  await until(() => provider.requests.length === 4);
  return { standIn, clock, client, provider, clause };
}

/**
 * Type 9 is the default, an ordinary server response; sound overrides it with 11.
 */
const frame = (input: TtsFrameInput): LineFault => ({ kind: 'frame', frame: encodeTtsFrame({ type: 9, ...input }) });
const sound = (payload: string) => frame({ type: 11, event: 352, payload });

test('speaks clauses in turn on one connection, each chunk after the last was taken', async (t) => {
  const { standIn, client } = await start(t);
  assert.equal((await client.connect()).reused, false);
  assert.partialDeepStrictEqual(await client.connect(), { reused: true, warmupMs: 0 });
  // A chunk adds its number when it is handed over and the negative when it has been taken.
  // Overlapping calls would give 1, 2 in place of 1, -1.
  const steps: number[] = [];
  async function onAudio(_pcm: Buffer, chunkNumber: number) {
    steps.push(chunkNumber);
    await nextTurn();
    steps.push(-chunkNumber);
  }
  const first = client.synthesize({ text: 'One.', speedRatio: 0.5, requestId: 'first', onAudio });
  // The first clause marks the client busy before its first wait, so both calls are refused at
  // once, without disturbing it.
  await assert.rejects(client.synthesize(hello), /one active synthesis/);
  await assert.rejects(client.close(), /cannot close while synthesis is active/);
  await first;
  await client.synthesize(hello);
  await client.close();

  assert.deepEqual(steps.slice(0, 4), [1, -1, 2, -2]);
  const { requests, frames } = standIn.connections[0]!;
  // One start and one finish of the connection enclose two sessions of three requests each. The
  // refused calls sent nothing.
  assert.deepEqual(
    requests.map((request) => request.event),
    [1, 100, 200, 102, 100, 200, 102, 2],
  );
  // A speed of 0.5 is sent as -50. The additions are JSON inside a string, and have no language
  // because none was set.
  assert.ok(
    String(frames[2]).endsWith(
      '{"user":{"uid":"first"},"namespace":"BidirectionalTTS",' +
        '"req_params":{"speaker":"en_female_dacey_uranus_bigtts",' +
        '"audio_params":{"format":"pcm","sample_rate":24000,"speech_rate":-50},' +
        '"additions":"{\\"max_length_to_filter_parenthesis\\":0}","text":"One."},"event":200}',
    ),
  );
});

// These checks come before the part of synthesize that gives up the connection on an error.
test('a clause that cannot be sent leaves the connection as it was', async (t) => {
  const { client } = await start(t);
  await assert.rejects(client.synthesize(hello), /connection is not ready/);
  await client.connect();
  await assert.rejects(client.synthesize({ ...hello, text: ' \n' }), /text cannot be empty/);
  await assert.rejects(client.synthesize({ ...hello, text: 'x'.repeat(4001) }), /exceeds the desktop clause limit/);
  await assert.rejects(client.synthesize({ ...hello, speedRatio: 2.01 }), /between 0.5 and 2.0/);
  assert.ok(client.connected);
});

test('counts only sound, and listens on after the end of the speech until the session ends', async (t) => {
  const { provider, clause } = await startClause(t);
  // An empty chunk, an ending under the wrong type, an audio event without the audio type, and the
  // end of the speech: none may count as sound or end the clause.
  const noise = [
    sound(''),
    frame({ type: 12, event: 152 }),
    frame({ event: 352, payload: '{}' }),
    frame({ event: 359 }),
  ];
  // Two chunks of 2 and 4 bytes make the expected 6.
  for (const fault of [sound('ab'), ...noise, sound('cdef'), frame({ event: 152 })]) provider.strike(fault);
  assert.partialDeepStrictEqual(await clause, { audioChunkCount: 2, audioBytes: 6, terminalEvent: 152 });
});

/**
 * Each row holds what the provider sends and the error that must follow. Where the provider's own
 * words appear, the error keeps just a short reason such as quota. An ending sent after an error
 * must not turn the clause into a success.
 */
const clauseFailures: [LineFault[], string][] = [
  [[frame({ event: 152 })], 'Seed TTS returned no PCM audio'],
  [[frame({ event: 350, sessionId: 'other' })], 'Seed TTS returned data for an unexpected session'],
  [[sound('ab'), frame({ type: 15, flag: 0, errorCode: 401 }), frame({ event: 152 })], 'Seed TTS provider error 401'],
  [[frame({ type: 15, flag: 0 })], 'Seed TTS provider returned an error'],
  [
    [{ kind: 'error', message: 'quota exceeded for types: text_words_lifetime' }],
    'Seed TTS provider rejected the synthesis session (quota)',
  ],
  [[{ kind: 'frame', frame: 'text' }], 'Seed TTS returned an unexpected text frame'],
  [[{ kind: 'frame', frame: 'quota exceeded' }], 'Seed TTS returned an unexpected text frame (quota)'],
  [
    [sound('ab'), frame({ event: 152, payload: '{"status_code":45000000,"message":"quota exceeded"}' })],
    'Seed TTS ended the session without success (quota)',
  ],
  [[{ kind: 'malformed' }], 'Seed TTS frame ended before payload'],
  [[{ kind: 'oversized' }], 'Seed TTS WebSocket failed'],
  [[{ kind: 'drop' }], 'Seed TTS WebSocket closed unexpectedly'],
];
for (const [faults, message] of clauseFailures)
  test(`gives the connection up and can make a new one: ${message}`, async (t) => {
    // The same client is used again afterwards, so a failed clause must leave nothing behind that
    // blocks a new connection.
    const { client, provider, clause } = await startClause(t);
    for (const fault of faults) provider.strike(fault);
    await assert.rejects(clause, { message });
    assert.equal(client.state, 'closed');
    // The old socket reports its close only now, and must not fail the new one.
    await client.connect();
    assert.ok((await client.synthesize(hello)).audioBytes > 0);
  });

test('a clause that trickles on is ended at its deadline', async (t) => {
  const { standIn, clock, client } = await start(t);
  await client.connect();
  // Each chunk takes 15 seconds to play. The default limit is 30, so the time is up after the
  // second chunk, although frames keep coming.
  const clause = client.synthesize({ ...hello, onAudio: () => clock.tick(15_000) });
  await assert.rejects(clause, { message: 'Seed TTS synthesis did not finish before the deadline' });
  assert.deepEqual(await closeSeenBy(standIn), [1001, 'seed_tts_synthesis_failed']);
});

/**
 * The fault is set before the client connects, so it strikes during the opening.
 */
const openingFailures: [Fault, object][] = [
  [
    { kind: 'refuse', status: 401 },
    { message: 'Seed TTS WebSocket rejected (HTTP 401)', httpStatus: 401 },
  ],
  [{ kind: 'drop-opening' }, { message: 'Seed TTS WebSocket handshake failed' }],
  [{ kind: 'error' }, { message: 'Seed TTS provider rejected the connection' }],
  [{ kind: 'unknown' }, { message: 'Seed TTS protocol expected event 50, received 999' }],
];
for (const [fault, error] of openingFailures)
  test(`cannot connect: ${fault.kind}`, async (t) => {
    const { client, clock } = await start(t, fault);
    await assert.rejects(client.connect(), error);
    // A failed opening leaves the state failed, not closed as after a failed clause, and no timer
    // still running.
    assert.deepEqual([client.state, clock.pendingTimers], ['failed', 0]);
  });

// This is the default timeout. The second call is refused without harming the first, which goes on
// waiting for the clock.
test('waits twelve seconds for the opening', async (t) => {
  const { client, clock } = await start(t, { kind: 'hold-opening' });
  const connecting = client.connect();
  await assert.rejects(client.connect(), { message: 'Seed TTS cannot connect while connecting' });
  clock.tick(12_000);
  await assert.rejects(connecting, { message: 'Seed TTS WebSocket handshake timed out' });
});

test('an API key goes alone; without one, app id and app key stand in for each other', () => {
  // The first three headers are not about credentials and are skipped.
  const credentialHeaders = (credentials: object) => Object.entries(buildVolcengineTtsHeaders(credentials)).slice(3);
  assert.deepEqual(credentialHeaders({ ...APP, apiKey: ` ${KEY} ` }), [['X-Api-Key', KEY]]);
  assert.deepEqual(credentialHeaders({ apiKey: ' ', appKey: 'app', accessKey: 'access' }), [
    ['X-Api-App-Id', 'app'],
    ['X-Api-App-Key', 'app'],
    ['X-Api-Access-Key', 'access'],
  ]);
});

/**
 * The constructor itself throws, before anything is dialled. A row with credentials replaces the
 * valid ones.
 */
const refusedOptions = [
  [{ endpoint: 'nowhere' }, /address is invalid/],
  [{ endpoint: 'ws://host/' }, /credential-free WSS/],
  [{ endpoint: 'wss://me@host/' }, /credential-free WSS/],
  [{ resourceId: 'a\r\nb' }, /unsupported characters/],
  [{ sampleRate: 16000 }, /requires 24000 Hz/],
  [{ credentials: { accessKey: 'alone' } }, /requires App ID/],
] as const;
for (const [options, message] of refusedOptions)
  test(`refuses ${JSON.stringify(options)}`, () =>
    assert.throws(() => new PersistentVolcengineTtsClient({ credentials: APP, ...options }), message));

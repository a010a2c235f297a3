/*
 * Drives a RealtimeTtsSession against scripted sockets and a manual clock, and checks what its
 * owner is told. `dial` builds the session and logs its callbacks as short strings; `synthesizing`
 * and `silentFor` build on it to reach a running request or a connection that has been quiet for a
 * given time. A test then plays server frames, closes or clock ticks and compares the log, the
 * frames sent or the close code. Reading the log with `news` also empties it, so the moment of
 * reading decides what a later comparison sees.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { VOICE_AWAY_CODE } from '../../../src/shared/providers/realtime-events.ts';
import { ManualClock } from '../../../src/shared/testing/manual-clock.ts';
import { ScriptedSocket } from '../testing/scripted-socket.ts';
import { audio, audioDone, created, done, handshake, serviceError, wholeResponse } from '../testing/tts-frames.ts';
import { RealtimeTtsSession } from './realtime-tts.ts';

/**
 * `connect` runs synchronously until its socket is made, so the first socket exists when this
 * returns, while `connected` is still pending. The provider name goes into the URL, which the
 * session hands to its protocol to learn how strict the response rules are.
 */
function dial(provider = 'qwen') {
  const clock = new ManualClock();
  const sockets: ScriptedSocket[] = [];
  const heard: string[] = [];
  const session = new RealtimeTtsSession({
    config: { voice: 'Cherry', languageType: 'English', speechRate: 1, sampleRate: 24_000 },
    // `push` returns the new length, so the new socket is at that length minus one: the first push
    // returns 1 and the socket is read at 0.
    socketFactory: () => sockets[sockets.push(new ScriptedSocket()) - 1]!,
    timers: clock,
    now: clock.now,
    callbacks: {
      onStatus: (status) => heard.push(status),
      onFirstAudio: ({ requestId, latencyMs }) => heard.push(`first ${requestId} ${latencyMs}`),
      onAudio: ({ requestId }) => heard.push(`audio ${requestId}`),
      onResponseDone: (requestId) => heard.push(`done ${requestId}`),
      onInterrupted: ({ requestId, reason }) => heard.push(`interrupted ${requestId}: ${reason}`),
      onError: (message) => heard.push(`error: ${message}`),
    },
  });
  const connected = session.connect(`ws://127.0.0.1/api/tts/${provider}?target=en`);
  // `socket` looks up the latest socket at each call, so after a reconnect it means the new one. A
  // replaced socket has to be reached through `sockets`.
  return { session, clock, sockets, connected, socket: () => sockets.at(-1)!, news: () => heard.splice(0) };
}

/**
 * Leaves the request `cue` waiting for its response. Asserting the four statuses also empties the
 * log, so a test sees just what happens after the text was sent.
 */
async function synthesizing(provider?: string) {
  const call = dial(provider);
  call.socket().receive(...handshake);
  await call.connected;
  call.session.synthesize('cue', ' Hello \n there ');
  assert.deepEqual(call.news(), ['connecting', 'configuring', 'ready', 'synthesizing']);
  return call;
}

test('configures the voice, sends one text at a time and passes its audio on', async () => {
  const { session, socket, clock, news } = await synthesizing();
  assert.partialDeepStrictEqual(socket().sent, [
    { type: 'session.update' },
    { type: 'input_text_buffer.append', text: 'Hello there' },
    { type: 'input_text_buffer.commit' },
  ]);
  // The refusal comes from the status check, before anything is sent, so the running request is
  // left as it was.
  assert.throws(() => session.synthesize('next', 'Hi'), { message: 'TTS session is not ready: synthesizing' });
  // The latency counts from `synthesize` to the first audio: 300 ms pass here, and the log says
  // `first cue 300`.
  clock.tick(300);
  socket().receive(created('r'), { type: 'rate_limits' }, audio('r'), audio('r'), audioDone('r'), done('r'));
  // `ready` comes before `done cue`, so an owner that hears of the end can send the next text at
  // once. The second audio frame brings no second `first`.
  assert.deepEqual(news(), ['first cue 300', 'audio cue', 'audio cue', 'ready', 'done cue']);
  assert.equal(clock.pendingTimers, 0);
});

const withoutStatus = (type: string) => ({ type, response: { id: 'r' } });

test('the Volcengine relay may leave out statuses and the end of the audio', async () => {
  const { socket, news } = await synthesizing('volcengine');
  // Besides the missing statuses, no `audioDone` is sent. The same frames on a `qwen` URL break
  // three rules, each of which has its own row in `violations`.
  socket().receive(withoutStatus('response.created'), audio('r'), withoutStatus('response.done'));
  assert.equal(news().at(-1), 'done cue');
});

const speaking = [created('r'), audio('r')];
/**
 * Each row starts from a fresh request `cue` and ends with the one frame that breaks a rule. The
 * frames before it must be valid, or another rule would be reported first.
 */
const violations: [frames: unknown[], detail: string][] = [
  [['{'], 'TTS returned invalid JSON'],
  [[withoutStatus('response.created')], 'response.created did not report in_progress status'],
  [[{ type: 'response.created' }], 'response.created omitted response id'],
  [[created('r'), created('r')], 'response.created was duplicated or out of order'],
  [[audio('r')], 'response.audio.delta arrived before response.created'],
  [[created('r'), audio('other')], 'response.audio.delta response id did not match the active request'],
  [[created('r'), { ...audio('r'), status: 'failed' }], 'response.audio.delta reported unexpected status failed'],
  [[...speaking, audioDone('r'), audio('r')], 'response.audio.delta arrived after response.audio.done'],
  [[...speaking, audioDone('r'), audioDone('r')], 'response.audio.done was duplicated'],
  [[created('r'), done('r')], 'response.done arrived before any audio delta'],
  [[...speaking, done('r')], 'response.done arrived before response.audio.done'],
  [[...speaking, audioDone('r'), withoutStatus('response.done')], 'response.done did not report completed status'],
  [[{ type: 'session.finished' }], 'session.finished arrived before response.done'],
];
// The error is told before the interruption, and both carry the same message.
for (const [frames, detail] of violations) {
  test(`interrupts the request and closes the socket: ${detail}`, async () => {
    const { session, socket, news } = await synthesizing();
    socket().receive(...frames);
    const message = `TTS response protocol violation: ${detail}`;
    assert.deepEqual(news().slice(-2), [`error: ${message}`, `interrupted cue: ${message}`]);
    // A violation at `response.done` means that the service ended its answer without a usable
    // result, so that text counts as refused. The other violations say nothing about the text.
    assert.equal(session.refusedRequestId, detail.startsWith('response.done') ? 'cue' : undefined);
    assert.deepEqual(socket().closedWith, [4003, 'response_protocol_violation']);
  });
}

test('a completed response id may come again only on a new socket', async () => {
  const { session, socket, clock, news } = await synthesizing();
  socket().receive(...wholeResponse('r'));
  session.synthesize('second', 'Again');
  // The id `r` was completed by `wholeResponse` on this same connection, so its second use is a
  // violation although a new request is running.
  socket().receive(created('r'));
  assert.match(news().at(-1)!, /response.created reused a completed response id$/);
  // The scripted socket does not answer the client's close by itself here; the hang-up stands for
  // the server's part and starts the wait of 250 ms before the next socket.
  socket().hangUp(4003);
  clock.tick(250);
  socket().receive(...handshake);
  session.synthesize('third', 'Once more');
  socket().receive(...wholeResponse('r'));
  assert.equal(news().at(-1), 'done third');
});

// The limit counts losses since the last completed response. A successful handshake does not reset
// it, so a server that accepts and drops again cannot keep the session reconnecting forever.
test('reconnects twice between two completed responses, then fails', async () => {
  const { session, socket, sockets, clock, news } = await synthesizing();
  const dropAndReturn = () => {
    socket().hangUp();
    clock.tick(250);
    socket().receive(...handshake);
  };
  dropAndReturn();
  assert.deepEqual(news(), [
    'interrupted cue: connection_closed:1006:connection_closed',
    'reconnecting',
    'configuring',
    'ready',
  ]);
  session.synthesize('second', 'Again');
  // A late frame on the replaced socket must have no effect: if it were read, this error would end
  // the session before the second response.
  sockets[0]!.receive(serviceError);
  // This response sets the count back to zero, so the two drops that follow use up both attempts
  // and the one after them fails.
  socket().receive(...wholeResponse('r'));
  dropAndReturn();
  dropAndReturn();
  assert.equal(news().at(-1), 'ready');
  dropAndReturn();
  assert.deepEqual(news(), ['failed', 'error: TTS reconnect failed after 2 attempts']);
  // One first socket, one after the first drop and two after the completed response make four; the
  // last drop opens none.
  assert.equal(sockets.length, 4);
});

test('audio does not renew the time that a response has', async () => {
  const { socket, clock, news } = await synthesizing();
  // The limit is 12 000 ms from the request. Audio arrives after 11 999 ms, and one more
  // millisecond still ends the request.
  clock.tick(11_999);
  socket().receive(...speaking);
  clock.tick(1);
  // The first two entries are `first` and `audio`, which were told before the limit struck.
  assert.deepEqual(news().slice(2), ['interrupted cue: synthesis_timeout', 'error: TTS synthesis timed out for cue']);
  assert.deepEqual(socket().closedWith, [4002, 'synthesis_timeout']);
});

test('a response outlasts a computer that stands still in it', async () => {
  const { socket, clock, news } = await synthesizing();
  clock.tick(5000);
  // The ticks add up to 10 000 ms, which is under the limit of 12 000 ms. The standstill of 60 000
  // ms would exceed it if it counted.
  clock.freeze(60_000);
  clock.tick(5000);
  socket().receive(...wholeResponse('r'));
  assert.equal(news().at(-1), 'done cue');
});

test('a provider error ends the session for good', async () => {
  const { socket, sockets, clock, news } = await synthesizing();
  socket().receive(serviceError);
  // The connection was given up with the error, so neither its late close nor a minute of waiting
  // opens a second socket.
  socket().hangUp(1011);
  clock.tick(60_000);
  const message = 'TTS service returned an error';
  assert.deepEqual(news(), [`error: ${message}`, 'failed', `interrupted cue: ${message}`]);
  assert.deepEqual([sockets.length, socket().closedWith], [1, [1011, 'provider_error']]);
});

/**
 * Silence counts from the end of the response `r`. With 5000 ms the connection counts as silent,
 * with 4999 ms it does not yet.
 */
async function silentFor(silentMs: number) {
  const call = await synthesizing();
  call.socket().receive(...wholeResponse('r'));
  call.clock.tick(silentMs);
  call.news();
  return call;
}

const errorWith = (error: object) => (socket: ScriptedSocket) => socket.receive({ type: 'error', error });
/**
 * Each of these can be the service's way to end a connection that was idle. The errors must blame
 * the connection, in their code or message, to be usable while a text is waiting as well.
 */
const idleEnds: [string, (socket: ScriptedSocket) => void][] = [
  ['an error', errorWith({ message: 'request timeout' })],
  ['an error for a session that is over', errorWith({ code: 'session_expired', message: '' })],
  ['an error for a line that is away', errorWith({ code: VOICE_AWAY_CODE, message: '' })],
  ['the end of the session', (socket) => socket.receive({ type: 'session.finished' })],
  ['a close', (socket) => socket.hangUp(1000, 'finished')],
  [
    'a broken line',
    (socket) => {
      // The socket reports its failure first and its close second. The failure must not reach the
      // owner as an error, since the close leads to a silent replacement.
      socket.fail();
      socket.hangUp();
    },
  ],
];
/**
 * Kept apart from `idleEnds`, because with a text waiting `created('s')` would be the valid start
 * of its response and not an end.
 */
const strayFrame: (typeof idleEnds)[number] = ['a stray frame', (socket) => socket.receive(created('s'))];
for (const [what, end] of [...idleEnds, strayFrame])
  test(`a silent connection that ends with ${what} is replaced, and nobody is told`, async () => {
    const { session, socket, sockets, news } = await silentFor(5000);
    end(socket());
    // The replacement is opened at once, without the 250 ms of a normal reconnect, so the clock
    // need not move and `socket()` is already the new one.
    socket().receive(...handshake);
    assert.deepEqual([news(), sockets.length, session.getStatus()], [[], 2, 'ready']);
  });

for (const [what, end] of idleEnds)
  test(`a text that crosses ${what} of a silent connection is spoken once, by the next one`, async () => {
    const { session, socket, sockets, news } = await silentFor(5000);
    // The text goes to the old connection, which still looks ready, and crosses with its end.
    session.synthesize('late', 'Hello');
    end(socket());
    socket().receive(...handshake);
    // The old connection may still deliver an answer to the same text. It must be dropped, or the
    // text would be heard twice.
    sockets[0]!.receive(...wholeResponse('old'));
    socket().receive(...wholeResponse('new'));
    // `synthesizing` appears once although the text was sent twice, since the repeat happens while
    // the replacement is still kept quiet.
    assert.deepEqual(news(), ['synthesizing', 'first late 0', 'audio late', 'ready', 'done late']);
    assert.partialDeepStrictEqual(sockets[1]!.sent, [{}, { text: 'Hello' }, { type: 'input_text_buffer.commit' }]);
  });

test('what is no end of a silence is told', async () => {
  const soon = await silentFor(4999);
  soon.socket().hangUp(1000);
  assert.deepEqual(soon.news(), ['reconnecting']);

  const unpaid = await silentFor(5000);
  // A refused account would refuse the next connection too, so even an idle, silent connection
  // reports this and fails.
  unpaid.socket().receive({ type: 'error', error: { message: 'Arrearage' } });
  assert.equal(unpaid.news().at(-1), 'failed');

  const refused = await silentFor(5000);
  refused.session.synthesize('late', 'Hello');
  refused.socket().receive({ type: 'error', error: { message: 'This text cannot be spoken' } });
  assert.equal(refused.session.refusedRequestId, 'late');

  const heard = await silentFor(5000);
  heard.session.synthesize('late', 'Hello');
  // Once a part was heard, repeating the text would play its beginning twice, so the request is
  // interrupted instead.
  heard.socket().receive(created('s'), audio('s'));
  heard.socket().hangUp(1000);
  assert.match(heard.news().join(), /interrupted late/);
});

test('a silent connection that is not replaced within three seconds is told, and within twelve it is lost', async () => {
  const slow = await silentFor(5000);
  slow.session.synthesize('late', 'Hello');
  slow.socket().hangUp(1000);
  // After 3000 ms the owner is told `reconnecting`, but the attempt goes on. The handshake at 11
  // 999 ms is still in time, and the text is then repeated with every status told.
  slow.clock.tick(11_999);
  slow.socket().receive(...handshake);
  assert.deepEqual(slow.news(), ['synthesizing', 'reconnecting', 'configuring', 'ready', 'synthesizing']);

  const { session, socket, clock, news } = await silentFor(5000);
  session.synthesize('late', 'Hello');
  socket().hangUp(1000);
  clock.tick(12_000);
  const message = 'TTS connection timed out';
  assert.deepEqual(news().slice(2), ['failed', `interrupted late: ${message}`, `error: ${message}`]);

  const refused = await silentFor(5000);
  refused.socket().hangUp(1000);
  // The second hang-up hits the replacement before it was ready. That is treated as an ordinary
  // loss, so silent replacements cannot follow each other without end.
  refused.socket().hangUp(1011);
  assert.deepEqual(refused.news(), ['reconnecting']);

  const busy = await silentFor(5000);
  busy.session.synthesize('late', 'Hello');
  busy.socket().hangUp(1000);
  busy.socket().receive(serviceError);
  assert.equal(busy.session.refusedRequestId, undefined, 'it has not got the text');
});

/**
 * Each row holds the expected message, the act that makes connecting fail and the close that the
 * socket must get. No handshake has come yet when the act runs.
 */
const failedConnects: [string, (call: ReturnType<typeof dial>) => void, unknown][] = [
  ['TTS connection timed out', ({ clock }) => clock.tick(12_000), [4000, 'connection_timeout']],
  [
    'TTS connection aborted: player_stopped',
    ({ session }) => session.abort('player_stopped'),
    [1000, 'player_stopped'],
  ],
  ['TTS service returned an error', ({ socket }) => socket().receive(serviceError), [1011, 'provider_error']],
  [
    'TTS service refused the account: quota',
    ({ socket }) => socket().receive({ code: 'Arrearage', message: '', request_id: '' }),
    [1011, 'provider_error'],
  ],
];
for (const [message, act, close] of failedConnects) {
  test(`connecting fails: ${message}`, async () => {
    const call = dial();
    // The act rejects `connected` in this same turn, and the handler is attached right after it,
    // before Node would report an unhandled rejection.
    act(call);
    await assert.rejects(call.connected, { message });
    assert.deepEqual([call.socket().closedWith, call.clock.pendingTimers], [close, 0]);
  });
}

test('an abort between two sockets opens no further one', async () => {
  const { session, socket, sockets, clock } = await synthesizing();
  socket().hangUp();
  // The session is waiting for its reconnect timer here, with no open socket. The abort has to
  // clear that timer.
  session.abort();
  clock.tick(60_000);
  assert.deepEqual([sockets.length, session.getStatus()], [1, 'closed']);
});

test('a new voice waits for the running response, then gets a socket of its own', async () => {
  const { session, socket, sockets } = await synthesizing();
  // The trailing blank disappears in validation, so the voice equals the present one and costs no
  // new connection.
  assert.equal(session.updateConfig({ voice: 'Cherry ' }), 'unchanged');
  assert.equal(session.updateConfig({ voice: 'Ethan' }), 'deferred_reconnect');
  socket().receive(...wholeResponse('r'));
  // The end of the response makes the session ask for its finish. The new socket follows when the
  // server confirms that, and the new voice goes out in its first frame.
  assert.equal(socket().sent.at(-1)!.type, 'session.finish');
  socket().receive({ type: 'session.finished' });
  socket().receive(...handshake);
  assert.deepEqual(sockets[0]!.closedWith, [1000, 'session_finished']);
  assert.partialDeepStrictEqual(sockets[1]!.sent, [{ session: { voice: 'Ethan' } }]);
});

test('a finish lets the running response end, and fails when the server never confirms it', async () => {
  const confirmed = await synthesizing();
  // The finish is sent while `cue` is running. The response is neither interrupted nor lost, and
  // the session closes on `session.finished`.
  confirmed.session.finish();
  confirmed.socket().receive(...wholeResponse('r'), { type: 'session.finished' });
  assert.deepEqual(confirmed.news().slice(-2), ['done cue', 'closed']);

  const { session, socket, clock, news } = await synthesizing();
  socket().receive(...wholeResponse('r'));
  session.finish();
  clock.tick(12_000);
  assert.deepEqual(news().slice(-2), ['failed', 'error: TTS session finish timed out']);
  assert.deepEqual(socket().closedWith, [4001, 'finish_timeout']);
});

/*
 * Runs whole sessions against a scripted provider on a simulated clock, and checks how a stop ends
 * them. A test brings the session into some state, such as an outage, a song or a hung provider,
 * then stops it and looks at which sentences were spoken, what the drain recorded and how long it
 * took. Time passes as the rig moves its clock, so a stop that has to be watched midway is kept as
 * a promise and driven on with `rig.until`. The upper bounds on `waitedMs` matter as much as the
 * sentences: a stop must neither lose words nor wait for nothing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { asRecord } from '../../../src/shared/values.ts';
import { START_CANCELLED } from '../session-context.ts';
import { MUSIC, ROOM, speechOf } from '../testing/numbered-sentences.ts';
import type { FarSocket } from '../testing/scripted-provider.ts';
import { QWEN, SessionRig, VOLCENGINE } from '../testing/session-rig.ts';
import { amplified } from '../testing/songs.ts';

/** Of an opening song that pauses like a seller. */
async function playLine(rig: SessionRig, pauseMs = 500): Promise<void> {
  // Music for 2500 ms and then the quiet room, so a call takes 3000 ms with the default pause. The
  // background is left at the room, ready for a sentence.
  rig.background = MUSIC;
  await rig.wait(2500);
  rig.background = ROOM;
  await rig.wait(pauseMs);
}

/**
 * What happens, the drain reason expected of it, and the action that brings it about 200 ms into
 * the stop. The first does nothing, so that the drain's own limit has to end it.
 */
const drainEnds: [string, string, (rig: SessionRig) => unknown][] = [
  ['nothing', 'timeout', () => {}],
  ['a second stop', 'user_immediate', (rig) => rig.session.stop('window_closed')],
  ['a close', 'socket_closed', (rig) => rig.provider.socket.hangUp()],
  ['an error event', 'socket_closed', (rig) => rig.provider.socket.receive({ type: 'error' })],
];
for (const [what, reason, happen] of drainEnds)
  test(`a finish that is answered by ${what} ends the drain with "${reason}"`, async () => {
    const rig = await new SessionRig(QWEN).start();
    // Set after the start, so the session is up and only the finish goes unanswered.
    rig.provider.silent = true;
    const stopped = rig.session.stop();
    await rig.wait(200);
    assert.equal(rig.session.draining, true);
    happen(rig);
    await rig.until(stopped);
    await rig.assertReleased();
    assert.deepEqual(rig.column('provider.stop_drain_finished', 'reason'), [reason]);
    // The report keeps the reason of the first stop, also in the case where the second one came
    // with "window_closed".
    assert.deepEqual(rig.column('session.renderer_stopped', 'reason'), ['user']);
    assert.equal(rig.session.leftSpeech, false, 'nobody had said anything');
  });

for (const [what, reason] of [
  ['an empty wallet', 'hosted_wallet_insufficient'],
  ['a lost sign-in', 'membership_SESSION_REPLACED'],
  ['a platform session that the service has ended', 'hosted_connection_stopped'],
])
  test(`${what} sends no finish, and the sentence being heard plays to its end`, async () => {
    const rig = await new SessionRig(QWEN).start();
    await rig.speak();
    await rig.wait(400);
    await rig.stop(reason);
    // The setup of the session is the sole message listed, so no "session.finish" went out.
    assert.deepEqual(
      rig.provider.socket.sent.map(({ type }) => type),
      ['session.update'],
    );
    // No source was stopped by force: the voice ran out by itself, although the stop came 400 ms
    // after the speech.
    assert.ok(rig.graphs[0]!.sources.every(({ stopped }) => !stopped));
    assert.deepEqual(rig.spoken, [1]);
  });

// This reason also begins with "membership_" but is no cut-off, so the stop drains. It comes right
// after the speech, and the translation still has to arrive during the stop.
test('a membership that ends lets the sentence before it be translated', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.speak();
  await rig.stop('membership_MEMBERSHIP_EXPIRED');
  assert.deepEqual(rig.spoken, [1]);
});

test('an empty wallet lets the separate voice end its sentence, unless the seller then stops', async () => {
  for (const sellerStops of [false, true]) {
    const rig = await new SessionRig(VOLCENGINE).start();
    await rig.speak();
    await rig.wait(400);
    const stopped = rig.session.stop('membership_WALLET_INSUFFICIENT');
    // Within 10 ms the connection is gone while the voice still has its sentence to say. The paid
    // audio does not hold the socket open.
    await rig.clock.advance(10);
    assert.equal(rig.provider.socket.isOpen, false);
    // A joined stop gets the very promise of the first. With "user" it silences the voice, while
    // another wallet reason lets sentence 1 play out.
    assert.equal(rig.session.stop(sellerStops ? 'user' : 'hosted_wallet_insufficient'), stopped);
    await rig.stop('hosted_wallet_insufficient');
    assert.deepEqual(rig.spoken, sellerStops ? [] : [1]);
  }
});

// The socket opens after 30 ms and the session is confirmed 200 ms later; an opening takes 400 ms before that.
for (const afterMs of [-1, 0, 20, 100, 300, 600])
  test(`a stop ${afterMs < 0 ? 'in the turn of the start' : `${afterMs} ms into the start`} cancels it`, async () => {
    // The opening text puts the confirmation at 400 + 30 + 200 = 630 ms, so that even the stop at
    // 600 ms still finds a session that was never ready. Hence "not_connected" in all six cases.
    const rig = new SessionRig(VOLCENGINE, { aiOpeningText: 'Notice 9.' });
    // The rejection is awaited from here on, before the stop causes it, so that it does not count
    // as unhandled.
    const cancelled = assert.rejects(rig.begin(), { message: START_CANCELLED });
    if (afterMs >= 0) await rig.clock.advance(afterMs);
    await rig.until(Promise.all([rig.session.stop(), cancelled]));
    await rig.assertReleased();
    assert.deepEqual(rig.column('provider.stop_drain_finished', 'reason'), ['not_connected']);
  });

test('a stop while the output device is being opened cancels the start', async () => {
  const rig = new SessionRig({ ...QWEN, outputDeviceId: 'cable' });
  // Holds back the device's answer until the test gives it, so that the stop is over while
  // `setSinkId` is still pending.
  const opened = Promise.withResolvers<void>();
  rig.prepareGraph = (graph) => (graph.setSinkId = () => opened.promise);
  const cancelled = assert.rejects(rig.begin(), { message: START_CANCELLED });
  await rig.clock.advance(0);
  await rig.until(rig.session.stop());
  // The stop may resolve before the graph is closed. The release is therefore checked only after
  // the device has answered and the start has been rejected.
  assert.equal(rig.graphs[0]!.state, 'running', 'closed before the device answered, which crashes the page');
  opened.resolve();
  await cancelled;
  await rig.assertReleased();
});

test('a stop during an outage reconnects at once, and sends the finish behind the replayed speech', async () => {
  const rig = await new SessionRig(QWEN).start();
  // Set before the line is cut, so that no reconnect succeeds while the four sentences are said.
  rig.provider.down.translation = true;
  rig.provider.socket.hangUp();
  await rig.say(4);
  rig.provider.down.translation = false;
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2, 3, 4]);
  const [drain] = rig.recorded('provider.stop_drain_finished');
  assert.partialDeepStrictEqual(drain, { reason: 'finished', newSourceFinals: 4 });
  // The stop must trigger the reconnect itself. All four sentences have to be replayed and
  // translated within these 3000 ms.
  assert.ok(Number(drain?.waitedMs) < 3000, 'the stop sat out the delay of the reconnect');
});

for (const sentencesLeft of [0, 1])
  test(`a stop tells of the words that a long outage has cost, with ${sentencesLeft} sentences left to translate`, async () => {
    const rig = await new SessionRig(QWEN).start();
    rig.provider.down.translation = true;
    rig.provider.socket.hangUp();
    await rig.say();
    // After 125 s of outage the words from its beginning are given up and get no row. `leftSpeech`
    // must tell of them even if a later sentence is still translated in full.
    await rig.wait(125_000);
    await rig.say(sentencesLeft);
    rig.provider.down.translation = false;
    await rig.stop();
    assert.equal(rig.rows.size, sentencesLeft);
    assert.equal(rig.session.leftSpeech, true);
  });

test('a provider that hung shortly before the stop is given up after twelve seconds, and the last sentence finished', async () => {
  const rig = await new SessionRig(QWEN).start();
  // The connection stays open but answers nothing, so the stop sees no close and can only go by
  // the silence.
  rig.provider.socket.spoilt = () => {};
  await rig.speak();
  await rig.stop();
  assert.deepEqual(rig.spoken, [1]);
  const [drain] = rig.recorded('provider.stop_drain_finished');
  // The bound is the twelve seconds of patience plus three for another connection to translate the
  // sentence.
  assert.ok(Number(drain?.waitedMs) < 15_000, `the stop took ${Number(drain?.waitedMs)} ms`);
});

// The silence is sent to the provider but is not speech from the microphone. The subtitles mode
// keeps voices out of this test.
for (const [{ provider }, pauseMs] of [
  [QWEN, 0],
  [VOLCENGINE, 500],
] as const)
  test(`${provider} gets ${pauseMs} ms of silence ahead of each finish, which the upload does not count`, async () => {
    const rig = await new SessionRig({ provider, outputMode: 'subtitles' }).start();
    rig.provider.socket.spoilt = () => {};
    await rig.speak();
    // Long enough for the session to ask the silent provider for a sign of life, which is the
    // first of the two finishes.
    await rig.wait(40_000);
    await rig.speak();
    await rig.stop();
    const sockets = rig.provider.translationSockets;
    const finishes = sockets.flatMap(({ sent }) => sent).filter(({ type }) => type === 'session.finish');
    const heardMs = sockets.reduce((sum, socket) => sum + socket.heardMs, 0);
    assert.equal(finishes.length, 2, 'a question for a sign of life, and the stop');
    // The sum goes over all sockets, since the second finish need not go to the same one. For 500
    // ms of silence the upload must count 1000 ms less than the sockets heard, and for 0 ms
    // exactly as much.
    assert.deepEqual(rig.column('session.renderer_stopped', 'sentProviderAudioMs'), [heardMs - 2 * pauseMs]);
    assert.equal(rig.rows.size, 2);
  });

test('a stop over music asks a second connection to finish, and no third', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.background = MUSIC;
  await rig.say();
  await rig.wait(5000);
  // Used for the present socket and, through `incident`, for those that follow. Without a limit on
  // the attempts the stop would go on opening connections.
  const hangUpOnFinish = (socket: FarSocket) => (socket.spoilt = () => socket.hangUp());
  hangUpOnFinish(rig.provider.socket);
  rig.provider.incident = hangUpOnFinish;
  await rig.stop();
  assert.equal(rig.provider.translationSockets.length, 2);
});

/**
 * Applied right before the stop, when the first connection is already up, so that it hits just the
 * one that the stop opens in addition.
 */
const unavailable: [what: string, refuse: (rig: SessionRig) => unknown][] = [
  ['is refused', ({ provider }) => (provider.answerHandshake = (socket) => socket.hangUp(1007))],
  ['is never confirmed', ({ provider }) => (provider.answerHandshake = () => {})],
  ['cannot be opened', ({ provider }) => (provider.down.translation = true)],
];
for (const [what, refuse] of unavailable)
  for (const sentences of [0, 3])
    test(`a stop over a loud song after ${sentences} sentences does not wait for another connection that ${what}`, async () => {
      const rig = await new SessionRig(QWEN).start();
      await rig.say(sentences);
      // The song is loud enough to pass for speech, so the stop cannot rule out last words in it
      // and tries another connection.
      rig.background = amplified(3.8);
      await rig.wait(4000);
      refuse(rig);
      await rig.stop();
      const [drain] = rig.recorded('provider.stop_drain_finished');
      assert.ok(Number(drain?.waitedMs) < 3500, `the stop took ${Number(drain?.waitedMs)} ms`);
      // A failed second attempt is no loss: with nobody known to have spoken, the user must not be
      // told of missing words.
      assert.equal(rig.session.leftSpeech, false, 'nobody had said anything');
      assert.equal(rig.provider.translationSockets.length, 2);
    });

test('a stop over a steady noise that began before the session needs no other connection', async () => {
  const rig = new SessionRig(QWEN);
  // Set before the start, unlike in the tests above. Noise that has been there from the beginning
  // gives no reason to look for words in it.
  rig.background = MUSIC;
  await rig.start();
  await rig.stop();
  assert.equal(rig.provider.translationSockets.length, 1);
});

test('a stop soon after a silent provider was asked to finish waits three seconds for it, and loses no word', async () => {
  const rig = await new SessionRig(QWEN).start();
  let isAsked = false;
  rig.provider.socket.spoilt = () => (isAsked = true);
  // Sings until the session asks the provider, however many lines that takes, so that the stop
  // falls soon after the question.
  while (!isAsked) await playLine(rig);
  await rig.speak();
  await rig.stop();
  assert.deepEqual(rig.spoken, [1]);
  const [drain] = rig.recorded('provider.stop_drain_finished');
  // Three seconds of waiting for the silent provider, and less than two for the other connection
  // to finish the sentence.
  assert.ok(Number(drain?.waitedMs) < 5000, `the stop took ${Number(drain?.waitedMs)} ms`);
});

test('a short answer is not lost with a stop although the provider was just asked for a sign of life', async () => {
  const rig = await new SessionRig(QWEN).start();
  // A finish is answered after 3000 ms but a translation after 300 ms, which leaves a wide gap
  // between the question and its answer.
  Object.assign(rig.provider, { finishMs: 3000, lagMs: 300 });
  await rig.say(3);
  rig.background = amplified(3.8);
  while (!rig.provider.socket.sent.some(({ type }) => type === 'session.finish')) await rig.wait(100);
  rig.background = ROOM;
  // The 400 ms answer falls into that gap, behind a finish already sent. The stop must not take
  // the reply to the earlier finish as covering sentence 4.
  await rig.speak(400);
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2, 3, 4]);
});

test('the first sentence after an opening song is spoken although the line broke down four times in it', async () => {
  const rig = await new SessionRig(QWEN).start();
  for (let line = 1; line <= 10; line++) {
    await playLine(rig, 1500);
    if (line % 2 === 0 && line < 10) rig.provider.socket.hangUp();
  }
  await rig.speak();
  await rig.stop();
  assert.deepEqual(rig.spoken, [1]);
  const [drain] = rig.recorded('provider.stop_drain_finished');
  assert.ok(Number(drain?.waitedMs) < 10_000, `the stop took ${Number(drain?.waitedMs)} ms`);
});

test('a provider that needs longer than that for a sentence still gets the time to finish it', async () => {
  for (const settings of [QWEN, VOLCENGINE]) {
    const rig = await new SessionRig(settings).start();
    // Far beyond the twelve seconds after which a hung provider is given up. Here the provider is
    // slow but answers, and it must not be mistaken for a hung one.
    rig.provider.lagMs = 20_000;
    await rig.speak();
    await rig.stop();
    assert.deepEqual(rig.spoken, [1]);
  }
});

test('a stop still has a sentence spoken whose source does not come', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  const { socket } = rig.provider;
  const receive = socket.receive.bind(socket);
  // Drops the frames that complete the source text and passes on the rest. The original is bound
  // first, as it would lose its `this` when called on its own.
  socket.receive = (...frames) =>
    receive(...frames.filter((frame) => asRecord(frame).type !== 'source_transcript.done'));
  await rig.speak();
  await rig.stop();
  assert.deepEqual(rig.heardWhole, [1]);
});

test('a voice that speaks slowly is heard to its end by a stop', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  // More than the 15 s that a drain first gives to playback. It gets longer only while `delivered`
  // keeps growing.
  rig.provider.separateVoiceMs = 20_000;
  await rig.speak();
  await rig.stop();
  assert.deepEqual(rig.heardWhole, [1]);
});

test('a stop closes the output only when the device has played the last word, too', async () => {
  // Its voice ends right before the stop does.
  const rig = new SessionRig(VOLCENGINE);
  // Seconds between the end of the last sound on the graph's clock and the call of `close`. With a
  // latency of 0.2, a sound that ends at 5.0 allows the close from 5.2 on.
  let playedSeconds = 0;
  rig.prepareGraph = (graph) => {
    const close = graph.close.bind(graph);
    graph.close = () => {
      playedSeconds = graph.currentTime - Math.max(...graph.sources.map(({ endAt }) => endAt));
      return close();
    };
    Object.assign(graph, { outputLatency: 0.2 });
  };
  await rig.start();
  await rig.speak();
  await rig.stop();
  assert.ok(playedSeconds >= 0.2, `closed ${playedSeconds} s after the last sound`);
});

test('a stop during an outage with nothing left to translate ends at once', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  // An open microphone always leaves a tail to be translated.
  rig.microphoneMissing = true;
  // The microphone ends and, being marked as missing, cannot be found again. No tail is left to
  // translate, so the drain is "empty" after 0 ms, without a reconnect.
  rig.microphones[0]!.emit('ended');
  rig.provider.socket.hangUp();
  await rig.stop();
  assert.partialDeepStrictEqual(rig.recorded('provider.stop_drain_finished'), [{ reason: 'empty', waitedMs: 0 }]);
});

// The refusal, how long before the stop it began, how long after the stop the account returns, and
// the upper bound for the drain. `Infinity` stands for an account that does not return.
for (const [refusal, beforeMs, returnsMs, longestMs] of [
  ['HTTP 403', 0, 2000, 6000],
  ['HTTP 403', 0, Infinity, 11_000],
  ['HTTP 429', 0, 2000, 6000],
  ['HTTP 429', 100_000, Infinity, 6000],
  // Between two attempts, and the second would come too late.
  ['HTTP 429', 100_000, 4000, 7000],
] as const)
  test(`a stop asks an account again that was refused ${beforeMs} ms ago with ${refusal} and returns in ${returnsMs} ms, but not for two minutes`, async () => {
    const returns = returnsMs < Infinity;
    const rig = await new SessionRig(QWEN).start();
    // Sentence 1 is finished before the refusal, so it is heard in every case. Sentence 2 is still
    // open when the line is cut and depends on the account's return.
    await rig.say();
    await rig.speak();
    rig.provider.answerHandshake = (socket) => socket.receive({ type: 'error', error: { message: refusal } });
    rig.provider.socket.hangUp();
    await rig.wait(beforeMs);
    // The timer is set after the wait and right before the stop, so `returnsMs` counts from the
    // stop and not from the refusal.
    if (returns) rig.clock.setTimer(() => (rig.provider.answerHandshake = null), returnsMs);
    await rig.stop();
    const [drain] = rig.recorded('provider.stop_drain_finished');
    assert.ok(Number(drain?.waitedMs) < longestMs, `the stop took ${Number(drain?.waitedMs)} ms`);
    assert.deepEqual(rig.heardWhole, returns ? [1, 2] : [1]);
    assert.equal(rig.session.leftSpeech, !returns);
  });

test('a stop does not wait for an account that is refused again and again, each time only for what is said', async () => {
  const rig = await new SessionRig(QWEN).start();
  // The handshake is left alone, so connections are accepted and refused only later. A new
  // connection that comes up is therefore no sign that the account works again.
  const refuse = (socket: FarSocket) =>
    (socket.spoilt = () => socket.later(300, () => socket.receive({ type: 'error', error: { message: 'HTTP 403' } })));
  rig.provider.incident = refuse;
  refuse(rig.provider.socket);
  await rig.say(10);
  await rig.stop();
  const [drain] = rig.recorded('provider.stop_drain_finished');
  assert.ok(Number(drain?.waitedMs) < 7000, `the stop took ${Number(drain?.waitedMs)} ms`);
  assert.equal(rig.session.leftSpeech, true);
});

test('on a slow line, a stop hears whether an account is still refused before it gives up', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.speak();
  // Read when the delayed reply is due, not when the connection is opened. An attempt already
  // under way at the stop thus gets the new answer, if its 6000 ms end after the change.
  let answer: object = { type: 'error', error: { message: 'HTTP 403' } };
  rig.provider.answerHandshake = (socket) => socket.later(6000, () => socket.receive(answer));
  rig.provider.socket.hangUp();
  await rig.wait(70_000);
  answer = { type: 'session.updated', session: rig.provider.socket.session };
  await rig.stop();
  assert.deepEqual(rig.heardWhole, [1]);
});

test('a stop waits for a service in trouble, whose errors hold any number', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.speak();
  // The log number happens to contain the digits 403. It must not be taken for the refusal "HTTP
  // 403", which would make the stop give up sooner.
  rig.provider.answerHandshake = (socket) =>
    socket.receive({ code: 'InternalError', message: 'Failed, see log 20260403101112', request_id: '' });
  rig.provider.socket.hangUp();
  await rig.wait(12_000);
  assert.equal(rig.session.standingFault, null);
  // The service recovers 8 s into the stop, so the sentence is heard only if the stop still waits
  // then.
  rig.clock.setTimer(() => (rig.provider.answerHandshake = null), 8000);
  await rig.stop();
  assert.deepEqual(rig.heardWhole, [1]);
});

test('a stop does not wait for a lost voice that has nothing left to say', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  await rig.say();
  const { down, socket, voiceSockets } = rig.provider;
  // Both are down before the sockets are cut, so neither connection can come back. As everything
  // said has been spoken, the stop must not wait for either.
  down.translation = down.voice = true;
  for (const lost of [socket, voiceSockets.at(-1)!]) lost.hangUp();
  await rig.wait(5000);
  await rig.stop();
  assert.partialDeepStrictEqual(rig.recorded('provider.stop_drain_finished'), [{ reason: 'empty', waitedMs: 0 }]);
});

test('a stop during an outage still has a voice translated that only the provider hears', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  // A translation without any source text: the page knows of no sentence, but the provider has
  // heard one. The drain must reconnect and end as "finished", not as "empty".
  rig.provider.socket.receive({ type: 'translation.done', text: 'On sale' });
  rig.provider.socket.hangUp();
  await rig.stop();
  assert.deepEqual(rig.column('provider.stop_drain_finished', 'reason'), ['finished']);
});

test('the finish waits while the socket is congested', async () => {
  const rig = await new SessionRig(QWEN).start();
  const { socket } = rig.provider;
  // Stands for data that the socket has not sent yet. A second into the stop the finish is still
  // held back, and it follows once the buffer is empty.
  socket.bufferedAmount = 100_000;
  await rig.speak();
  const stopped = rig.session.stop();
  await rig.wait(1000);
  assert.equal(socket.sent.at(-1)?.type, 'session.update');
  socket.bufferedAmount = 0;
  await rig.until(stopped);
  assert.deepEqual(rig.spoken, [1]);
});

test('a stop during a correction refuses it, and closes both connections', async () => {
  const rig = await new SessionRig(QWEN).start();
  const refused = assert.rejects(rig.session.applySessionCorrection({ 特价: 'on offer' }));
  await rig.wait(100);
  await rig.stop();
  await refused;
  // This reason is what `#sealInput` gives when it aborts a pending replacement connection, so the
  // correction was still under way.
  assert.deepEqual(rig.provider.socket.closedWith, [4000, 'session_stop']);
});

test('a second stop does not wait for what a busy page has yet to hear', async () => {
  const rig = await new SessionRig(QWEN).start();
  // The page takes in the captured sound slowly, so a good part of the 2000 ms of speech is still
  // waiting when the stop begins.
  Object.assign(rig.captures[0]!, { pageBusy: true, blockTakesMs: 200 });
  await rig.speak(2000);
  const stopped = rig.session.stop();
  await rig.clock.advance(1000);
  const pressedAtMs = rig.clock.now();
  void rig.session.stop();
  await rig.until(stopped);
  // Counted from the second stop. The tail still on its way must not delay the release.
  assert.ok(rig.clock.now() - pressedAtMs < 1000);
  await rig.assertReleased();
});

for (const [end, spoken] of [
  ['stop', [1]],
  ['pause', []],
] as const)
  test(`the last syllable, which fills no whole chunk, is ${end === 'stop' ? 'kept' : 'dropped'} by a ${end}`, async () => {
    const rig = await new SessionRig(QWEN).start();
    // Too few samples for a chunk, so they can reach the provider only in the padded tail that a
    // stop takes. A pause takes none, and sentence 1 stays unspoken.
    await rig.capture(speechOf(++rig.provider.latestSentence).subarray(0, 1599));
    await rig.until(rig.session[end]());
    await rig.assertReleased();
    assert.deepEqual(rig.spoken, spoken);
  });

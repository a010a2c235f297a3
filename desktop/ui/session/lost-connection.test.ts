// Whatever the line does, each sentence reaches the audience once.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { encodeBase64Pcm16 } from '../audio/testing/signals.ts';
import { runDropEvening } from './testing/drop-evening.ts';
import { MUSIC, rowsOf, translationOf } from './testing/numbered-sentences.ts';
import { qwenFrames } from './testing/qwen-turn.ts';
import { platformTextRig, QWEN, ROADS, SessionRig, VOLCENGINE } from './testing/session-rig.ts';

// The seeds are 0 to 39 and one more. A failure names its seed, with which that evening can be run
// again alone.
test('in 41 evenings with connections lost at any moment, each sentence is saved, spoken and shown once', async () => {
  // The last one loses a connection in the middle of a sample.
  for (const seed of [...Array(40).keys(), 30_020])
    assert.deepEqual((await runDropEvening(seed)).findings, [], `the evening with the seed ${seed}`);
});

test('a cough behind a sentence that waits for its translation does not let go of that', async () => {
  const rig = await new SessionRig(QWEN).start();
  const { socket } = rig.provider;
  // Positions in the frames count from the sound this socket has heard so far, so the made-up
  // turns below are placed relative to it.
  const start = socket.heardMs;
  // The provider must not answer by itself, since the test delivers the frames by hand.
  rig.provider.silent = true;
  await rig.speak();
  await rig.wait(1000);
  // Only the first two frames of a turn are delivered, so neither turn brings a translation.
  const heard = (sentence: number, from: number, until: number) =>
    qwenFrames({ sentence, start: start + from, end: start + until }, false).slice(0, 2);
  const noWords = {
    type: 'conversation.item.input_audio_transcription.completed',
    item_id: 'source-2',
    transcript: '',
  };
  // Sentence 1 lies at 0 to 600 ms and the cough at 1000 to 1100 ms. Only the cough is completed,
  // and that must not count as the end of everything before it.
  socket.receive(...heard(1, 0, 600), ...heard(2, 1000, 1100), noWords);
  // Answers again before the line drops, so that the next connection can translate what it is
  // sent.
  rig.provider.silent = false;
  socket.hangUp();
  await rig.stop();
  assert.deepEqual(rig.spoken, [1]);
});

test('a sentence whose connection is lost between its text and its voice is still spoken', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.voiceLagMs = 3000;
  await rig.speak();
  // 1500 ms lies within the voice's lag of 3000 ms, so the line drops while the voice is still to
  // come.
  await rig.wait(1500);
  rig.provider.socket.hangUp();
  await rig.stop();
  assert.deepEqual(rig.spoken, [1]);
  assert.deepEqual([...rig.rows.values()], rowsOf(1));
});

test('a sentence is not heard again when the line drops before the old host has told where it ended', async () => {
  const rig = await new SessionRig(QWEN).start();
  const { socket } = rig.provider;
  const start = socket.heardMs;
  rig.provider.silent = true;
  await rig.speak();
  await rig.wait(1000);
  rig.provider.silent = false;
  const frames = qwenFrames({ sentence: 1, start, end: start + 600 }, true, { host: 'old' });
  // Delivers everything before the frame that reports the end. The turn has to contain that frame:
  // without it `findIndex` gives -1, and the slice would drop just the last frame.
  socket.receive(
    ...frames.slice(
      0,
      frames.findIndex(({ type }) => type === 'input_audio_buffer.speech_stopped'),
    ),
  );
  socket.hangUp();
  await rig.say();
  await rig.stop();
  // The translation had arrived, so sentence 1 must not be sent for a second voice although its
  // end is unknown.
  assert.deepEqual(rig.heardWhole, [1, 2]);
});

test('a line that drops late on a long connection overwrites no sentence that was translated long ago', async () => {
  const rig = await new SessionRig(QWEN).start();
  const { socket } = rig.provider;
  // Opens a translation for the latest sentence without any text, which leaves the session with an
  // item that has begun and nothing to show for it.
  const beginTranslation = () => {
    const { latestSentence } = rig.provider;
    const item = { id: `begun-${latestSentence}`, type: 'message', role: 'assistant' };
    socket.receive({ type: 'conversation.item.created', previous_item_id: `source-${latestSentence}`, item });
  };
  await rig.say(40);
  await rig.speak();
  beginTranslation();
  // The empty `output` names no item, so the session is not told which translation was cancelled.
  socket.receive({ type: 'response.done', response: { status: 'cancelled', output: [] } });
  await rig.wait(1500);
  await rig.say(4);
  await rig.speak();
  beginTranslation();
  socket.hangUp();
  await rig.wait(3000);
  await rig.stop();
  // 40 + 1 + 4 + 1 = 46 sentences were said, the 41st and the 46th by `speak`.
  const all = Array.from({ length: 46 }, (_, index) => index + 1);
  assert.deepEqual([...rig.rows.values()], rowsOf(...all));
  // Rows and transcript are compared separately and in order, so an old sentence that was
  // overwritten shows up in either.
  const saved = [...rig.transcript.values()].filter(({ kind }) => kind === 'translation');
  assert.deepEqual(
    saved.map(({ text }) => text),
    all.map(translationOf),
  );
});

test('a session that is resumed during a long outage goes on trying, and loses nothing', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.say();
  await rig.until(rig.session.pause());
  // Set before the second start, so the resumed stretch never had a connection to lose.
  rig.provider.down.translation = true;
  await rig.start();
  await rig.speak();
  await rig.wait(40_000);
  // After 40 seconds without a connection the session must still be trying, not have settled on a
  // fault.
  assert.equal(rig.session.standingFault, null);
  rig.provider.down.translation = false;
  await rig.wait(30_000);
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2]);
});

test('a stop in an outage goes on as soon as the network is back', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.down.translation = true;
  rig.provider.socket.hangUp();
  await rig.speak();
  await rig.wait(20_000);
  // Not awaited, because the network has to return while this stop is waiting for it.
  const stopped = rig.session.stop();
  await rig.wait(1000);
  rig.provider.down.translation = false;
  // The line above only lets connections succeed again; this tells the session so, which can then
  // try at once.
  rig.networkReturned();
  const returnedAtMs = rig.clock.now();
  await rig.until(stopped);
  assert.deepEqual(rig.spoken, [1]);
  // Counted from the return of the network, so the 21 seconds of outage before it do not matter.
  assert.ok(rig.clock.now() - returnedAtMs < 5000);
});

test('sentences that wait for the separate voice outlive the connection that translated them', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  const finals = [1, 2, 3, 4].map((n) => ({ type: 'translation.done', text: translationOf(n) }));
  // The last one still waits for its source.
  rig.provider.socket.receive(...finals, {
    type: 'translation.done',
    text: translationOf(5),
    start_time: 1,
    end_time: 2,
  });
  // No time passes between the five translations and this, so they are all still waiting when
  // their connection goes.
  rig.provider.socket.hangUp();
  await rig.wait(4000);
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2, 3, 4, 5]);
});

test('a sentence that waits for the separate voice when its connection is lost half-way is spoken once', async () => {
  const rig = await platformTextRig().start();
  const { provider } = rig;
  // Spreads the frames out, so that the line can be cut in the middle of a sentence.
  provider.frameGapMs = 100;
  // With the voice gone, whatever is released to it has to wait.
  provider.down.voice = true;
  provider.voiceSockets[0]!.hangUp();
  await rig.speak();
  // Once a clause is released, part of the sentence is already promised to the voice. The next
  // connection may translate the whole again, and the two must not both be heard.
  while (rig.recorded('provider.stable_translation_clause_released').length === 0) await rig.wait(100);
  provider.socket.hangUp();
  provider.down.voice = false;
  await rig.wait(8000);
  await rig.stop();
  assert.deepEqual(rig.heardWhole, [1]);
});

test('a sentence that the separate voice has spoken is listed, though its source was lost with the connection', async () => {
  const rig = await platformTextRig().start();
  // The source comes well after its translation, so the line drops in between.
  rig.provider.sourceLagMs = 3000;
  await rig.say();
  rig.provider.socket.hangUp();
  await rig.say();
  await rig.wait(3000);
  await rig.stop();
  // Sentence 1 stays first, without its source, and does not take over the source of sentence 2.
  assert.deepEqual([...rig.rows.values()], [['', translationOf(1)], ...rowsOf(2)]);
});

test('a sentence that Qwen has contradicted is not shown after its connection either', async () => {
  const rig = await new SessionRig(ROADS['Qwen with subtitles']).start();
  const { socket } = rig.provider;
  for (const sentence of [1, 2]) socket.receive(...qwenFrames({ sentence, start: sentence, end: sentence + 1 }, false));
  await rig.wait(100);
  const item = { id: 'translation-2', type: 'message', role: 'assistant' };
  // `translation-2` was taken for the translation of sentence 2, but is now said to follow
  // `source-9`. The session can no longer tell whose translation it is.
  socket.receive({ type: 'conversation.item.created', previous_item_id: 'source-9', item });
  socket.hangUp();
  await rig.wait(8000);
  await rig.stop();
  // The stop ends with an inactive overlay, so the last active one is looked up. It still shows
  // sentence 1.
  assert.equal(rig.overlays.findLast(({ active }) => active)?.translation, translationOf(1));
});

test('a sentence that never got a voice keeps its row when the connection is lost in a later one', async () => {
  const rig = await new SessionRig(QWEN).start();
  // Holds for sentence 1 only. Its missing voice must not make it look unfinished when the line
  // drops during sentence 3.
  rig.provider.withoutVoice = true;
  await rig.say();
  rig.provider.withoutVoice = false;
  await rig.say();
  await rig.speak();
  rig.provider.socket.hangUp();
  await rig.wait(5000);
  await rig.stop();
  assert.deepEqual([...rig.rows.values()], rowsOf(1, 2, 3));
});

test('a voice that is cut off by a lost connection is heard again whole, in the same row', async () => {
  const rig = await new SessionRig(QWEN).start();
  // The voice arrives in pieces, which leaves time to cut the line in the middle of it.
  rig.provider.frameGapMs = 50;
  await rig.speak();
  // A voice is listed in `spoken` once it has begun, not when it has ended, so the loop leaves
  // while sentence 1 is playing.
  while (rig.spoken.length === 0) await rig.wait(100);
  rig.provider.socket.hangUp();
  await rig.say();
  await rig.stop();
  // Sound that is already queued has to be stopped; otherwise it would run on into the repetition.
  const heard = rig.graphs[0]!.sources.filter(({ stopped }) => stopped);
  assert.ok(heard.length > 0, 'the first voice went on');
  assert.deepEqual([...rig.rows.values()], rowsOf(1, 2));
});

test('a voice that began before its text ends with its connection', async () => {
  const rig = await new SessionRig(QWEN).start();
  const delta = encodeBase64Pcm16(new Int16Array(48_000));
  // Sound for an item of which no text has come, so the session has only the item's id to go by.
  rig.provider.socket.receive({ type: 'response.audio.delta', item_id: 'translation-1', delta });
  rig.provider.socket.hangUp();
  // Checked without any wait: the loss itself must stop the sound, not a later timer or the stop
  // of the session.
  assert.deepEqual(
    rig.graphs[0]!.sources.map(({ stopped }) => stopped),
    [true],
  );
  await rig.stop();
});

test('a connection that is lost after the finish of a stop gets a successor, which finishes the last sentence', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  rig.provider.lagMs = 1000;
  await rig.speak();
  const stopped = rig.session.stop();
  // 300 ms is less than the lag of 1000 ms, so the finish has been sent while the translation is
  // outstanding. The next line makes sure of it.
  await rig.wait(300);
  assert.equal(rig.provider.socket.sent.at(-1)?.type, 'session.finish');
  rig.provider.socket.hangUp();
  await rig.until(stopped);
  await rig.assertReleased();
  assert.deepEqual(rig.spoken, [1]);
  // The change of connection must not count as a drain that was cut short.
  assert.deepEqual(rig.column('provider.stop_drain_finished', 'reason'), ['finished']);
});

test('a Qwen that says nothing of what it has heard, and only translates it, neither loses nor repeats a sentence with its connection', async () => {
  const rig = await new SessionRig(QWEN).start();
  // Without reports of heard speech, the session has to judge from the translations alone which
  // sound to send again.
  Object.assign(rig.provider, { onlyTranslates: true, pauseMs: 800, lagMs: 2200 });
  await rig.say(3);
  rig.provider.socket.hangUp();
  await rig.say();
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2, 3, 4]);
});

// Each habit takes away other reports, and both tests below run with each of them.
for (const [habit, options] of [
  ['only translates', { onlyTranslates: true }],
  ['does not say where it hears speech', { reportsStarts: false, reportsEnds: false }],
] as const) {
  test(`a Qwen that ${habit} loses nothing of what was said in an outage when the line goes again before it has caught up`, async () => {
    const rig = await new SessionRig(QWEN).start();
    Object.assign(rig.provider, { pauseMs: 800, lagMs: 1000, ...options });
    rig.provider.down.translation = true;
    rig.provider.socket.hangUp();
    await rig.say(15);
    rig.provider.down.translation = false;
    // Cuts the line when at least three of the 15 sentences have begun to be spoken, while the
    // rest may still be on its way.
    while (rig.spoken.length < 3) await rig.wait(100);
    rig.provider.socket.hangUp();
    await rig.say();
    await rig.stop();
    // The set ignores repeats, so this checks for losses alone: 15 sentences from the outage and
    // one after it.
    assert.equal(new Set(rig.spoken).size, 16);
  });

  test(`over music, a Qwen that ${habit} loses no sentence with its connection, and repeats only the latest`, async () => {
    const rig = await new SessionRig(QWEN).start();
    // Music fills the pauses, so silence cannot show where a sentence ended.
    rig.background = MUSIC;
    // The voice of each sentence ends just after the next one was said.
    Object.assign(rig.provider, { voiceLagMs: 930, ...options });
    await rig.say(15);
    await rig.speak();
    await rig.wait(200);
    rig.provider.socket.hangUp();
    await rig.wait(2000);
    await rig.stop();
    assert.equal(new Set(rig.spoken).size, 16);
    // Repeats are allowed within a bound: 16 sentences leave room for 8 more voices.
    assert.ok(rig.spoken.length <= 24, `${rig.spoken.length} sentences were heard`);
  });
}

test('a Qwen that writes down late what it does not place loses none of what was said meanwhile', async () => {
  const rig = await new SessionRig(QWEN).start();
  const { provider } = rig;
  Object.assign(provider, { reportsStarts: false, reportsEnds: false, lagMs: 5000 });
  // Three sentences of 2500 ms outlast the lag of 5000 ms, so later ones are still unanswered when
  // the first is heard.
  for (let said = 0; said < 3; said++) await rig.speak(2500);
  while (rig.spoken.length === 0) await rig.wait(100);
  provider.lagMs = 0;
  provider.socket.hangUp();
  await rig.wait(5000);
  await rig.stop();
  // A set keeps the order of first appearance, so sentences may be repeated but must first be
  // heard in order.
  assert.deepEqual([...new Set(rig.spoken)], [1, 2, 3]);
});

test('soon after an outage, a stop repeats nothing of what such a Qwen has joined over a pause', async () => {
  const rig = await new SessionRig(QWEN).start();
  const { provider } = rig;
  Object.assign(provider, { reportsStarts: false, reportsEnds: false, pauseMs: 1400 });
  provider.down.translation = true;
  provider.socket.hangUp();
  await rig.say(5);
  provider.down.translation = false;
  for (let said = 0; said < 2; said++) {
    await rig.speak(2000);
    await rig.wait(1200);
    // The break of 1200 ms is shorter than the provider's 1400 ms, so both halves become one
    // sentence; the 2000 ms after them end it. `goesOn` keeps the number, which makes 5 + 2 = 7
    // sentences.
    await rig.speak(2000, { goesOn: true });
    await rig.wait(2000);
  }
  await rig.stop();
  assert.deepEqual(rig.heardWhole, [1, 2, 3, 4, 5, 6, 7]);
});

test('over music, a sentence whose end Qwen does not report is not heard again after a reconnect', async () => {
  const rig = await new SessionRig(QWEN).start();
  // `Object.assign` returns the rig itself, so one line sets the music on the rig and the habit on
  // its provider.
  Object.assign(rig, { background: MUSIC }).provider.reportsEnds = false;
  await rig.say(4);
  rig.provider.socket.hangUp();
  await rig.say(2);
  await rig.stop();
  // Sentence 4 was finished before the line dropped, and its unreported end must not bring it
  // back.
  assert.deepEqual(rig.heardWhole, [1, 2, 3, 4, 5, 6]);
});

test('after a long silence a reconnect sends only the last of it again, ahead of the next sentence', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.say();
  await rig.wait(100_000);
  rig.provider.socket.hangUp();
  await rig.wait(2000);
  // If no recovery was recorded, this is `NaN`, which fails the comparison below as well.
  const pendingBytes = Number(rig.recorded('provider.translation_recovered')[0]?.pendingBytes);
  // The bound is 35 × 32,000 = 1,120,000 bytes. Sending the whole silence again would delay the
  // next sentence behind it.
  assert.ok(pendingBytes < 35 * 32_000, `${pendingBytes} bytes wait`);
  await rig.say();
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2]);
});

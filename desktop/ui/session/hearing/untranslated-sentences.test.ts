// Another connection translates what a provider has written down, or broken off.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { asRecord, textOf } from '../../../src/shared/values.ts';
import { pcm16ToFloat } from '../../audio/pcm16.ts';
import { chunksOf, vowel } from '../../audio/testing/signals.ts';
import { LIVE_NOTICES } from '../../messages/live-notices.ts';
import { MUSIC, ROOM, rowsOf, speechOf } from '../testing/numbered-sentences.ts';
import { answerFrames, speechFrames } from '../testing/qwen-turn.ts';
import { platformTextRig, QWEN, SessionRig, VOLCENGINE } from '../testing/session-rig.ts';
import { playSong, saySoftly } from '../testing/songs.ts';
import { ANSWERS_WITHIN_MS } from './assumptions.ts';

test('a sentence whose translation Qwen cancels is told, unless another translation of it comes', async () => {
  const cancelled = { type: 'response.done', response: { id: 'r', status: 'cancelled', output: [] } };
  const rig = await new SessionRig(QWEN).start();
  // Sentence 4 gets nothing but a cancelled answer. The others are translated after the lag.
  Object.assign(rig.provider, { refusal: cancelled, lagMs: 500 }).refused.add(4);
  const told = () => rig.messages.filter((text) => text === LIVE_NOTICES.sentenceCancelled.running).length;
  const sayCancelledAtFirst = async () => {
    const sentence = await rig.speak();
    // Shorter than the lag of 500 ms, so the cancelled answer comes before the real one.
    await rig.wait(400);
    const item = { id: `begun-${sentence}`, type: 'message', role: 'assistant' };
    // The link to the source sentence tells whose translation is cancelled below. Without it, the
    // cancellation would name no sentence.
    const begun = { type: 'conversation.item.created', previous_item_id: `source-${sentence}`, item };
    rig.provider.socket.receive(begun, cancelled);
    await rig.wait(1500);
  };
  await sayCancelledAtFirst();
  await rig.say(2);
  // Sentence 1 was cancelled, but its translation came after all, so nothing is told.
  assert.equal(told(), 0);
  await rig.say();
  await sayCancelledAtFirst();
  await rig.stop();
  assert.equal(told(), 1);
  // Sentences 1 and 5 are cancelled at first and then translated, while 4 never is. So there is
  // one notice, and 4 alone is missing.
  assert.deepEqual(rig.spoken, [1, 2, 3, 5]);
  assert.equal(rig.provider.translationSockets.length, 1);
});

for (const [road, createRig, output] of [
  ["Qwen's own voice", () => new SessionRig(QWEN), []],
  ['a separate voice', platformTextRig, [{ id: 'begun' }]],
] as const)
  test(`with ${road}, a translation that Qwen cancels and sends anew costs no sentence, also not when the line drops next`, async () => {
    const rig = await createRig().start();
    const { socket } = rig.provider;
    await rig.speak();
    socket.spoilt = () => {
      // The hook removes itself first, so that only the first sentence is cancelled.
      socket.spoilt = null;
      const utterance = { sentence: 1, start: 0, end: 0 };
      const frames = answerFrames(utterance, rig.plan.settings.apiSource === 'byok');
      socket.receive(speechFrames(utterance, false).at(-1));
      // The broken-off answer ends just before its text is complete. It gets ids of its own, so
      // that the full answer after it does not count as its continuation.
      const textEnd = frames.findIndex(({ type }) => /^response\.(text|audio_transcript)\.done$/.test(String(type)));
      const begun = JSON.stringify(frames.slice(0, textEnd)).replaceAll('translation-1', 'begun');
      socket.receive(...JSON.parse(begun), {
        type: 'response.done',
        response: { id: 'r', status: 'cancelled', output },
      });
      socket.receive(...frames);
    };
    await rig.wait(1500);
    await rig.speak();
    // There is no pause after sentence 2, so its translation is left to the next connection. That
    // one must not speak sentence 1 again, although its first answer was cancelled.
    socket.hangUp();
    await rig.wait(5000);
    await rig.stop();
    assert.deepEqual([...rig.rows.values()], rowsOf(1, 2));
    assert.deepEqual(rig.spoken, [1, 2]);
    assert.ok(!rig.messages.includes(LIVE_NOTICES.sentenceDropped.running));
  });

function qwenRig(manner: 'answersEmpty' | 'writesNothing'): SessionRig {
  const rig = new SessionRig(QWEN);
  rig.provider[manner] = true;
  return rig;
}

const WRITING_ROADS = [
  ['Qwen', () => new SessionRig(QWEN)],
  ['Qwen with empty answers', () => qwenRig('answersEmpty')],
  ['Qwen that does not even write', () => qwenRig('writesNothing')],
  ['Volcengine', () => new SessionRig(VOLCENGINE)],
  ['a platform session', platformTextRig],
] as const;

for (const [road, createRig] of WRITING_ROADS)
  test(`${road}: the seller reads of a provider that only writes down what he says, once a new connection has not helped`, async () => {
    const rig = await createRig().start();
    await rig.say();
    rig.provider.onlyWrites = true;
    // One connection is given up after this time, and the next one after twice as long. A sentence takes two seconds.
    for (const fault of [null, 'serviceAway']) {
      // With T for ANSWERS_WITHIN_MS, each round takes about 2T. The first connection is given up
      // after about T, within the first round, and the second one at about 3T, within the second.
      // Only then does the fault stand.
      await rig.say(ANSWERS_WITHIN_MS / 1000);
      assert.equal(rig.session.standingFault, fault);
    }
    rig.provider.onlyWrites = false;
    await rig.say(10);
    // A single translation sets the count of given-up connections back to zero, and the fault goes
    // with it.
    assert.equal(rig.session.standingFault, null);
    await rig.stop();
  });

for (const [road, createRig] of WRITING_ROADS)
  test(`${road}: the seller also reads of a provider that has never translated anything`, async () => {
    const rig = await createRig().start();
    rig.provider.onlyWrites = true;
    // As long as no voice is known, only one connection is given up for this. The fault then has
    // to come from waiting long on the second one, not from a second change.
    await rig.say(60);
    assert.equal(rig.session.standingFault, 'serviceAway');
    rig.provider.onlyWrites = false;
    await rig.say();
    assert.equal(rig.session.standingFault, null);
    await rig.stop();
  });

for (const [road, createRig] of WRITING_ROADS)
  test(`${road}: what a provider only writes down for minutes is translated afterwards`, async () => {
    const rig = await createRig().start();
    // "三，二，一，上链接！" is louder than what follows it.
    await playSong(rig, 600, [speechOf(0).map((sample) => 1.8 * sample)]);
    await rig.wait(1500);
    // The two outages differ in length, so that the second one also shows that the first has left
    // no longer patience behind.
    for (const sentences of [25, 50]) {
      rig.provider.onlyWrites = true;
      await rig.say(sentences);
      rig.provider.onlyWrites = false;
      await rig.say(10);
      assert.equal(rig.session.standingFault, null);
    }
    const connections = rig.provider.translationSockets.length;
    // Nothing is amiss with a provider that leaves out one sentence in a pause.
    rig.provider.onlyWrites = true;
    await rig.say();
    // A single waiting sentence is never overdue, however long it waits: the time is counted from
    // the second one.
    await rig.wait(120_000);
    assert.equal(rig.provider.translationSockets.length, connections);
    rig.provider.onlyWrites = false;
    await rig.stop();
    // Sentence 0 is the played one, and 25 + 10 + 50 + 10 make 1 to 95. Sentence 96, said last,
    // was only written down and stays out.
    const sentences = [...Array(96).keys()];
    assert.deepEqual([...rig.rows.values()], rowsOf(...sentences));
    assert.deepEqual(rig.spoken, sentences);
  });

for (const [road, createRig] of [
  ['Qwen', () => new SessionRig(QWEN)],
  ['Volcengine', () => new SessionRig(VOLCENGINE)],
  ['a platform session', platformTextRig],
] as const)
  test(`${road}: another connection translates the sentences that a provider leaves out, unless it always does`, async () => {
    const rig = await createRig().start();
    await rig.say(2);
    rig.provider.onlyWrites = true;
    await rig.say(2);
    rig.provider.onlyWrites = false;
    // With sentence 5 the provider goes on past 3 and 4, which is what makes another connection
    // worth asking. They must still be spoken before 5.
    await rig.say(2);
    assert.deepEqual(rig.spoken, [1, 2, 3, 4, 5, 6]);
    assert.equal(rig.provider.translationSockets.length, 2);
    // After one such question, the next is allowed only a minute later.
    await rig.wait(60_000);
    // The next connection leaves out sentence 10 as well. That comes within a minute of the
    // question, so no other is asked for ten minutes, and sentence 45 brings no fourth connection.
    for (const sentence of [10, 45]) rig.provider.untranslated.add(sentence);
    await rig.say(40);
    assert.equal(rig.provider.translationSockets.length, 3);
    assert.deepEqual(rig.messages, []);
    await rig.stop();
  });

test('a sentence that was begun before the last translation came may be part of it, and is not translated again', async () => {
  for (const settings of [QWEN, VOLCENGINE]) {
    const rig = await new SessionRig(settings).start();
    rig.provider.lagMs = 400;
    rig.provider.untranslated.add(2);
    await rig.speak();
    // The pause is so short that the translation of sentence 1 comes when sentence 2 has already
    // begun. It might hold the beginning of 2, which is therefore not counted as left out when 3
    // is translated.
    await rig.wait(500);
    await rig.say(2);
    assert.deepEqual(rig.spoken, [1, 3]);
    assert.equal(rig.provider.translationSockets.length, 1);
    await rig.stop();
  }
});

test('a stop has another connection translate what the last one only wrote down, or says that it is missing', async () => {
  for (const recovers of [true, false]) {
    const rig = await new SessionRig(QWEN).start();
    rig.provider.onlyWrites = true;
    await rig.say(10);
    // Set before the stop, so that it decides how the connection that the stop opens will behave.
    rig.provider.onlyWrites = !recovers;
    const pressedAtMs = rig.clock.now();
    await rig.stop();
    assert.ok(rig.clock.now() - pressedAtMs < 20_000, 'it asks one connection after another');
    assert.equal(rig.spoken.length, recovers ? 10 : 0);
    // What nobody has translated must be reported as missing, and nothing may be reported when it
    // was recovered.
    assert.equal(rig.session.leftSpeech, !recovers);
  }
});

test('a stop has no other connection translate again what is written down only after its translation', async () => {
  for (const settings of [QWEN, VOLCENGINE]) {
    const rig = new SessionRig(settings);
    Object.assign(rig.provider, { reportsEnds: false, endErrorMs: 300 });
    rig.provider.incident = (socket) => {
      // Bound before it is replaced, since the new function still needs the real one to deliver
      // frames.
      const receive = socket.receive.bind(socket);
      const late: unknown[] = [];
      socket.receive = (frame, ...others) => {
        const { type } = asRecord(frame);
        // The held transcripts come at the very last moment, just before the end of the session,
        // when their translations are long there.
        if (type === 'session.finished') receive(...late);
        if (/transcription\.completed|source_transcript\.done/.test(textOf(type))) late.push(frame);
        else receive(frame);
        // The frames are passed on one by one, so each is checked and their order is kept.
        if (others.length > 0) socket.receive(...others);
      };
    };
    await rig.start();
    for (let sentence = 1; sentence <= 3; sentence++) {
      await rig.speak();
      // No pause after the third sentence: the stop comes while its translation may still be due.
      await rig.wait(sentence < 3 ? 500 : 0);
    }
    await rig.stop();
    assert.equal(rig.provider.translationSockets.length, 1);
    assert.deepEqual(rig.spoken, [1, 2, 3]);
  }
});

/** Qwen writes down one line of the song in the room, and does not translate it. */
async function hearLyrics(rig: SessionRig, line: number): Promise<void> {
  const { socket } = rig.provider;
  // The start is taken before the wait, so the line covers the three seconds of room sound that
  // are sent meanwhile.
  const lyrics = { sentence: line, start: socket.heardMs, end: socket.heardMs + 3000 };
  await rig.wait(3000);
  // Ids of their own keep the lyrics apart from the seller's sentences, which are numbered from 1
  // as well.
  socket.receive(...speechFrames(lyrics, false).map((frame) => ({ ...frame, item_id: `lyrics-${line}` })));
}

test('a song that Qwen writes down and does not translate ends no connection, neither before the first sentence nor in a pause', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.unheardLimitMs = Infinity;
  rig.background = MUSIC;
  // Thirty lines come before the first sentence and thirty after it, so both cases are covered on
  // one connection.
  for (let line = 1; line <= 60; line++) {
    await hearLyrics(rig, line);
    if (line === 30) await rig.say();
  }
  assert.equal(rig.provider.translationSockets.length, 1);
  await rig.stop();
});

test('a song with pauses like those of a seller, which Qwen writes down before the first sentence, costs one connection', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.unheardLimitMs = Infinity;
  rig.provider.pace = 4;
  for (let line = 1; line <= 60; line++) {
    rig.background = MUSIC;
    await hearLyrics(rig, line);
    // Half a second of quiet after each line makes the song look like speech. As no voice is known
    // yet, one connection is given up for it, and no second one.
    rig.background = ROOM;
    await rig.wait(500);
  }
  await rig.say();
  assert.deepEqual(rig.spoken, [1]);
  assert.equal(rig.provider.translationSockets.length, 2);
  assert.equal(rig.session.standingFault, null);
  await rig.stop();
});

test('a song in a break that is as loud as a second presenter ends no connection either', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.unheardLimitMs = Infinity;
  // Both voices are heard in turn before the song, so the session has to allow for two levels of
  // speech, and the song is as loud as one of them.
  for (let round = 0; round < 4; round++) {
    await saySoftly(rig, 1, 1500, -1.25);
    await saySoftly(rig, 1, 1500);
  }
  rig.background = chunksOf(vowel(-25), 20).map((chunk) => pcm16ToFloat(chunk));
  for (let line = 1; line <= 60; line++) await hearLyrics(rig, line);
  // This translation comes after sixty untranslated lines. If they counted as the seller's, it
  // would pass for one that leaves sentences out, and cost a connection.
  await saySoftly(rig, 1, 1500, -1.25);
  assert.equal(rig.provider.translationSockets.length, 1);
  await rig.stop();
});

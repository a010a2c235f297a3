// Whatever the line does, each sentence reaches the audience once.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { disturbances } from '../../../tests/audio/ear/rooms.ts';
import { asRecord, textOf } from '../../src/shared/values.ts';
import { pcm16ToFloat } from '../audio/pcm16.ts';
import { chunksOf, encodeBase64Pcm16, vowel } from '../audio/testing/signals.ts';
import { LIVE_NOTICES } from '../messages/live-notices.ts';
import { runDropEvening } from './testing/drop-evening.ts';
import { MUSIC, ROOM, sourceOf, speechOf, translationOf } from './testing/numbered-sentences.ts';
import { qwenFrames } from './testing/scripted-provider.ts';
import { platformTextRig, QWEN, ROADS, SessionRig, VOLCENGINE } from './testing/session-rig.ts';

const rowsOf = (...sentences: number[]) => sentences.map((n) => [sourceOf(n), translationOf(n)]);

test('in 41 evenings with connections lost at any moment, each sentence is saved, spoken and shown once', async () => {
  // The last one loses a connection in the middle of a sample.
  for (const seed of [...Array(40).keys(), 30_020])
    assert.deepEqual((await runDropEvening(seed)).findings, [], `the evening with the seed ${seed}`);
});

for (const [road, settings] of Object.entries(ROADS))
  test(`${road}: a sentence that the provider cannot process is given up and told, and costs no other`, async () => {
    const rig = new SessionRig(settings);
    rig.provider.refused.add(2);
    await rig.start();
    await rig.say(2);
    await rig.wait(8000);
    await rig.say(2);
    while (rig.rows.size < 3) await rig.wait(1000);
    assert.equal(rig.messages.at(-1), LIVE_NOTICES.sentenceRefused.running, 'the seller cannot read it');
    await rig.stop();
    assert.deepEqual([...rig.rows.values()], rowsOf(1, 3, 4));
    assert.equal(rig.messages.filter((text) => text === LIVE_NOTICES.sentenceRefused.running).length, 1);
    // Qwen's error names the sentence. Any other may be the provider's own trouble, until it has lasted for long.
    const connections = settings.provider === 'qwen' ? 2 : 14;
    assert.ok(rig.provider.translationSockets.length <= connections, 'it went on reconnecting');
  });

test('a sentence that Volcengine cannot process costs no other, also behind music with loud beats', async () => {
  const rig = new SessionRig(VOLCENGINE);
  rig.provider.refused.add(2);
  await rig.start();
  await rig.say();
  const beat = pcm16ToFloat(chunksOf(vowel(-29), 1)[0]!);
  rig.background = [beat, ...MUSIC.slice(0, 4)];
  await rig.wait(12_000);
  await rig.say(2);
  await rig.wait(150_000);
  await rig.say();
  await rig.stop();
  assert.deepEqual([...rig.rows.values()], rowsOf(1, 3, 4));
});

test('a short word that Volcengine cannot process costs no sentence after it, also when it knows its end only by that', async () => {
  const rig = new SessionRig(VOLCENGINE);
  rig.provider.refused.add(2);
  rig.provider.pauseMs = 1500;
  await rig.start();
  await rig.say();
  await rig.wait(1000);
  await rig.speak(300);
  await rig.wait(1300);
  await rig.say(2);
  await rig.wait(150_000);
  await rig.stop();
  assert.deepEqual([...rig.rows.values()], rowsOf(1, 3, 4));
});

for (const [refused, pace] of [
  [[2, 3, 50, 60, 70], Infinity],
  // The audience is still behind from the first one when the next comes.
  [[2, 30, 50], 2],
  [[2, 30, 31], 2],
] as const)
  test(`sentences that Volcengine refuses again and again (${refused.join(', ')}) cost no others`, async () => {
    const rig = new SessionRig(VOLCENGINE);
    for (const sentence of refused) rig.provider.refused.add(sentence);
    rig.provider.pace = pace;
    await rig.start();
    await rig.say(90);
    await rig.stop();
    const all = Array.from({ length: 90 }, (_, index) => index + 1);
    const others = all.filter((sentence) => !rig.provider.refused.has(sentence));
    assert.deepEqual([...rig.rows.values()], rowsOf(...others));
  });

test('a long time in which the provider ends every connection costs no sentence in the short ones after it', async () => {
  const rig = new SessionRig(VOLCENGINE);
  const endConnections = async (forMs: number) => {
    rig.provider.incident = (socket) => socket.later(1000, () => socket.hangUp(1011));
    rig.provider.silent = true;
    rig.provider.socket.hangUp(1011);
    await rig.say(2);
    await rig.wait(forMs);
    Object.assign(rig.provider, { incident: null, silent: false });
    await rig.wait(40_000);
    await rig.say();
  };
  await rig.start();
  await rig.say(2);
  await endConnections(105_000);
  assert.ok(rig.messages.includes(LIVE_NOTICES.sentenceRefused.running), 'nothing was given up');
  await endConnections(30_000);
  await endConnections(30_000);
  await rig.stop();
  assert.deepEqual([...rig.rows.values()].slice(-7), rowsOf(5, 6, 7, 8, 9, 10, 11));
});

test('two long times in which the provider ends every connection do not make it one that refuses words', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  await rig.say(2);
  const endConnections = async (...pausesMs: number[]) => {
    rig.provider.incident = (socket) => socket.later(1000, () => socket.hangUp(1011));
    rig.provider.silent = true;
    rig.provider.socket.hangUp(1011);
    for (const pauseMs of pausesMs) {
      await rig.say();
      await rig.wait(pauseMs);
    }
    Object.assign(rig.provider, { incident: null, silent: false });
    await rig.wait(40_000);
  };
  // The first sentence is given up, and the connections after that end as well.
  await endConnections(97_000, 3000);
  await endConnections(97_000, 3000);
  await endConnections(22_000);
  await rig.stop();
  assert.deepEqual([...rig.rows.values()], rowsOf(1, 2, 4, 6, 7));
});

const LOUD_SONG = chunksOf(vowel(-29), 20).map((chunk) => pcm16ToFloat(chunk));

for (const [name, song] of [
  ['with pauses', MUSIC.map((chunk) => chunk.map((sample) => 3 * sample))],
  ['without pauses', LOUD_SONG],
] as const)
  test(`after two minutes of a loud song ${name}, a short time in which the provider ends every connection costs no sentence`, async () => {
    const rig = await new SessionRig(VOLCENGINE).start();
    await rig.say(5);
    rig.background = song;
    await rig.wait(125_000);
    const { refused } = Object.assign(rig.provider, { closesOnRefusal: true });
    for (let sentence = 6; sentence <= 15; sentence++) refused.add(sentence);
    rig.clock.setTimer(() => refused.clear(), 22_000);
    await rig.say(10);
    await rig.wait(30_000);
    await rig.stop();
    assert.deepEqual([...rig.rows.values()], rowsOf(...Array.from({ length: 15 }, (_, index) => index + 1)));
    assert.ok(
      !rig.messages.includes(LIVE_NOTICES.sentenceRefused.running),
      'the seller reads of a sentence that was never said',
    );
  });

test('over a loud song, a long time in which the provider ends every connection costs only a few sentences', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  await rig.say(5);
  rig.background = LOUD_SONG;
  const { refused } = Object.assign(rig.provider, { closesOnRefusal: true });
  for (let sentence = 6; sentence <= 55; sentence++) refused.add(sentence);
  rig.clock.setTimer(() => refused.clear(), 100_000);
  await rig.say(50);
  await rig.wait(30_000);
  await rig.stop();
  assert.ok(rig.rows.size >= 47, `${55 - rig.rows.size} were lost`);
});

for (const refusal of [
  { type: 'response.done', response: { id: 'r', status: 'failed', output: [] } },
  { type: 'response.done', response: { id: 'r', status: 'incomplete', output: [] } },
  { type: 'error', error: { code: 'data_inspection_failed', message: 'Forbidden content' } },
  { type: 'error', error: { code: 'DIRECT_PROVIDER_ERROR', type: 'data_inspection_failed' } },
  { code: 'DataInspectionFailed', message: '', request_id: '' },
])
  test(`a sentence that Qwen refuses with ${JSON.stringify(refusal)} is tried once more, then told, and costs no other`, async () => {
    const rig = await new SessionRig(QWEN).start();
    Object.assign(rig.provider, { refusal }).refused.add(2);
    await rig.say(5);
    await rig.stop();
    assert.deepEqual([...rig.rows.values()], rowsOf(1, 3, 4, 5));
    assert.deepEqual(rig.spoken, [1, 3, 4, 5]);
    assert.equal(rig.messages.filter((text) => text === LIVE_NOTICES.sentenceRefused.running).length, 1);
    assert.equal(rig.provider.translationSockets.length, 2);
  });

test('a cough behind a sentence that waits for its translation does not let go of that', async () => {
  const rig = await new SessionRig(QWEN).start();
  const { socket } = rig.provider;
  const start = socket.heardMs;
  rig.provider.silent = true;
  await rig.speak();
  await rig.wait(1000);
  const heard = (sentence: number, from: number, until: number) =>
    qwenFrames({ sentence, start: start + from, end: start + until }, false).slice(0, 2);
  const noWords = {
    type: 'conversation.item.input_audio_transcription.completed',
    item_id: 'source-2',
    transcript: '',
  };
  socket.receive(...heard(1, 0, 600), ...heard(2, 1000, 1100), noWords);
  rig.provider.silent = false;
  socket.hangUp();
  await rig.stop();
  assert.deepEqual(rig.spoken, [1]);
});

test('a sentence whose connection is lost between its text and its voice is still spoken', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.voiceLagMs = 3000;
  await rig.speak();
  await rig.wait(1500);
  rig.provider.socket.hangUp();
  await rig.stop();
  assert.deepEqual(rig.spoken, [1]);
  assert.deepEqual([...rig.rows.values()], rowsOf(1));
});

const tooMany = { code: 'rate_limit_exceeded' };
for (const refusal of [
  { type: 'response.done', response: { id: 'r', status: 'failed', status_details: { error: tooMany }, output: [] } },
  { type: 'conversation.item.input_audio_transcription.failed', item_id: 'source-1', error: tooMany },
  { type: 'error', error: { message: 'Closed by the provider (quota)' } },
])
  test(`an account that Qwen refuses only when it hears speech, with "${refusal.type}", is told and costs no words`, async () => {
    const rig = await new SessionRig(QWEN).start();
    const { refused } = Object.assign(rig.provider, { refusal });
    for (let sentence = 1; sentence <= 6; sentence++) refused.add(sentence);
    await rig.say(6);
    await rig.wait(30_000);
    assert.equal(rig.session.standingFault, 'quotaSpent');
    refused.clear();
    await rig.wait(15_000);
    await rig.stop();
    assert.deepEqual(rig.spoken, [1, 2, 3, 4, 5, 6]);
    assert.ok(!rig.messages.includes(LIVE_NOTICES.sentenceRefused.running));
  });

for (const [lagMs, error] of [
  [700, { code: 'internal_error' }],
  [700, tooMany],
  [6000, tooMany],
] as const)
  test(`Qwen translates what it could not write down, with "${error.code}" and within ${lagMs} ms, and the connection goes on`, async () => {
    const rig = await new SessionRig(QWEN).start();
    rig.provider.lagMs = lagMs;
    for (let said = 0; said < 5; said++) {
      const item_id = `source-${await rig.speak()}`;
      const failed = { type: 'conversation.item.input_audio_transcription.failed', item_id, error };
      await rig.wait(400);
      rig.provider.socket.receive(failed);
      await rig.wait(1500);
      rig.provider.socket.receive(failed);
    }
    await rig.wait(5 * lagMs);
    await rig.stop();
    assert.deepEqual(rig.spoken, [1, 2, 3, 4, 5]);
    assert.equal(rig.provider.translationSockets.length, 1);
    assert.ok(!rig.messages.includes(LIVE_NOTICES.sentenceRefused.running));
  });

test('speech that Qwen could not write down before its connection was lost ends no later one', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.say();
  const type = 'conversation.item.input_audio_transcription.failed';
  rig.provider.socket.receive({ type, item_id: 'unwritten', error: { code: 'internal_error' } });
  rig.provider.socket.hangUp();
  await rig.say(6);
  await rig.stop();
  assert.equal(rig.provider.translationSockets.length, 2);
  assert.deepEqual(rig.spoken, [1, 2, 3, 4, 5, 6, 7]);
});

test('a sentence whose translation Qwen cancels is told, unless another translation of it comes', async () => {
  const cancelled = { type: 'response.done', response: { id: 'r', status: 'cancelled', output: [] } };
  const rig = await new SessionRig(QWEN).start();
  Object.assign(rig.provider, { refusal: cancelled, lagMs: 500 }).refused.add(4);
  const told = () => rig.messages.filter((text) => text === LIVE_NOTICES.sentenceCancelled.running).length;
  const sayCancelledAtFirst = async () => {
    const sentence = await rig.speak();
    await rig.wait(400);
    const item = { id: `begun-${sentence}`, type: 'message', role: 'assistant' };
    const begun = { type: 'conversation.item.created', previous_item_id: `source-${sentence}`, item };
    rig.provider.socket.receive(begun, cancelled);
    await rig.wait(1500);
  };
  await sayCancelledAtFirst();
  await rig.say(2);
  assert.equal(told(), 0);
  await rig.say();
  await sayCancelledAtFirst();
  await rig.stop();
  assert.equal(told(), 1);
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
      socket.spoilt = null;
      const frames = qwenFrames({ sentence: 1, start: 0, end: 0 }, rig.plan.settings.apiSource === 'byok').slice(2);
      const begun = JSON.stringify(frames.slice(0, -2)).replaceAll('translation-1', 'begun');
      socket.receive(...JSON.parse(begun), {
        type: 'response.done',
        response: { id: 'r', status: 'cancelled', output },
      });
      socket.receive(...frames);
    };
    await rig.wait(1500);
    await rig.speak();
    socket.hangUp();
    await rig.wait(5000);
    await rig.stop();
    assert.deepEqual([...rig.rows.values()], rowsOf(1, 2));
    assert.deepEqual(rig.spoken, [1, 2]);
    assert.ok(!rig.messages.includes(LIVE_NOTICES.sentenceDropped.running));
  });

test('a line that drops late on a long connection overwrites no sentence that was translated long ago', async () => {
  const rig = await new SessionRig(QWEN).start();
  const { socket } = rig.provider;
  const beginTranslation = () => {
    const { latestSentence } = rig.provider;
    const item = { id: `begun-${latestSentence}`, type: 'message', role: 'assistant' };
    socket.receive({ type: 'conversation.item.created', previous_item_id: `source-${latestSentence}`, item });
  };
  await rig.say(40);
  await rig.speak();
  beginTranslation();
  socket.receive({ type: 'response.done', response: { status: 'cancelled', output: [] } });
  await rig.wait(1500);
  await rig.say(4);
  await rig.speak();
  beginTranslation();
  socket.hangUp();
  await rig.wait(3000);
  await rig.stop();
  const all = Array.from({ length: 46 }, (_, index) => index + 1);
  assert.deepEqual([...rig.rows.values()], rowsOf(...all));
  const saved = [...rig.transcript.values()].filter(({ kind }) => kind === 'translation');
  assert.deepEqual(
    saved.map(({ text }) => text),
    all.map(translationOf),
  );
});

for (const closesOnRefusal of [false, true])
  test(`in fluent speech, one sentence that the provider answers with ${closesOnRefusal ? 'a close' : 'an error'} costs no other`, async () => {
    const rig = await new SessionRig(ROADS['Volcengine with subtitles']).start();
    Object.assign(rig.provider, { closesOnRefusal }).refused.add(3);
    for (let sentence = 1; sentence <= 8; sentence++) {
      await rig.speak();
      await rig.wait(400);
    }
    await rig.wait(20_000);
    await rig.stop();
    assert.deepEqual([...rig.rows.values()], rowsOf(1, 2, 4, 5, 6, 7, 8));
  });

test('two refused sentences cost none that is translated more slowly than they are refused', async () => {
  const rig = await new SessionRig(ROADS['Qwen with subtitles']).start();
  Object.assign(rig.provider, { frameGapMs: 100, lagMs: 700 }).refused.add(2).add(3);
  await rig.speak();
  rig.provider.socket.hangUp();
  for (let sentence = 2; sentence <= 4; sentence++) {
    await rig.wait(400);
    await rig.speak();
  }
  await rig.wait(10_000);
  await rig.stop();
  assert.deepEqual([...rig.rows.values()], rowsOf(1, 4));
});

test('a session that is resumed during a long outage goes on trying, and loses nothing', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.say();
  await rig.until(rig.session.pause());
  rig.provider.down.translation = true;
  await rig.start();
  await rig.speak();
  await rig.wait(40_000);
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
  const stopped = rig.session.stop();
  await rig.wait(1000);
  rig.provider.down.translation = false;
  rig.networkReturned();
  const returnedAtMs = rig.clock.now();
  await rig.until(stopped);
  assert.deepEqual(rig.spoken, [1]);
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
  rig.provider.socket.hangUp();
  await rig.wait(4000);
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2, 3, 4, 5]);
});

test('a sentence that waits for the separate voice when its connection is lost half-way is spoken once', async () => {
  const rig = await platformTextRig().start();
  const { provider } = rig;
  provider.frameGapMs = 100;
  provider.down.voice = true;
  provider.voiceSockets[0]!.hangUp();
  await rig.speak();
  while (rig.recorded('provider.stable_translation_clause_released').length === 0) await rig.wait(100);
  provider.socket.hangUp();
  provider.down.voice = false;
  await rig.wait(8000);
  await rig.stop();
  assert.deepEqual(rig.heardWhole, [1]);
});

test('a sentence that the separate voice has spoken is listed, though its source was lost with the connection', async () => {
  const rig = await platformTextRig().start();
  rig.provider.sourceLagMs = 3000;
  await rig.say();
  rig.provider.socket.hangUp();
  await rig.say();
  await rig.wait(3000);
  await rig.stop();
  assert.deepEqual([...rig.rows.values()], [['', translationOf(1)], ...rowsOf(2)]);
});

test('a sentence that Qwen has contradicted is not shown after its connection either', async () => {
  const rig = await new SessionRig(ROADS['Qwen with subtitles']).start();
  const { socket } = rig.provider;
  for (const sentence of [1, 2]) socket.receive(...qwenFrames({ sentence, start: sentence, end: sentence + 1 }, false));
  await rig.wait(100);
  const item = { id: 'translation-2', type: 'message', role: 'assistant' };
  socket.receive({ type: 'conversation.item.created', previous_item_id: 'source-9', item });
  socket.hangUp();
  await rig.wait(8000);
  await rig.stop();
  assert.equal(rig.overlays.findLast(({ active }) => active)?.translation, translationOf(1));
});

test('a sentence that never got a voice keeps its row when the connection is lost in a later one', async () => {
  const rig = await new SessionRig(QWEN).start();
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
  rig.provider.frameGapMs = 50;
  await rig.speak();
  while (rig.spoken.length === 0) await rig.wait(100);
  rig.provider.socket.hangUp();
  await rig.say();
  await rig.stop();
  const heard = rig.graphs[0]!.sources.filter(({ stopped }) => stopped);
  assert.ok(heard.length > 0, 'the first voice went on');
  assert.deepEqual([...rig.rows.values()], rowsOf(1, 2));
});

test('a voice that began before its text ends with its connection', async () => {
  const rig = await new SessionRig(QWEN).start();
  const delta = encodeBase64Pcm16(new Int16Array(48_000));
  rig.provider.socket.receive({ type: 'response.audio.delta', item_id: 'translation-1', delta });
  rig.provider.socket.hangUp();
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
  await rig.wait(300);
  assert.equal(rig.provider.socket.sent.at(-1)?.type, 'session.finish');
  rig.provider.socket.hangUp();
  await rig.until(stopped);
  await rig.assertReleased();
  assert.deepEqual(rig.spoken, [1]);
  assert.deepEqual(rig.column('provider.stop_drain_finished', 'reason'), ['finished']);
});

test('a Qwen that says nothing of what it has heard, and only translates it, neither loses nor repeats a sentence with its connection', async () => {
  const rig = await new SessionRig(QWEN).start();
  Object.assign(rig.provider, { onlyTranslates: true, pauseMs: 800, lagMs: 2200 });
  await rig.say(3);
  rig.provider.socket.hangUp();
  await rig.say();
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2, 3, 4]);
});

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
    while (rig.spoken.length < 3) await rig.wait(100);
    rig.provider.socket.hangUp();
    await rig.say();
    await rig.stop();
    assert.equal(new Set(rig.spoken).size, 16);
  });

  test(`over music, a Qwen that ${habit} loses no sentence with its connection, and repeats only the latest`, async () => {
    const rig = await new SessionRig(QWEN).start();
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
    assert.ok(rig.spoken.length <= 24, `${rig.spoken.length} sentences were heard`);
  });
}

test('a Qwen that writes down late what it does not place loses none of what was said meanwhile', async () => {
  const rig = await new SessionRig(QWEN).start();
  const { provider } = rig;
  Object.assign(provider, { reportsStarts: false, reportsEnds: false, lagMs: 5000 });
  for (let said = 0; said < 3; said++) await rig.speak(2500);
  while (rig.spoken.length === 0) await rig.wait(100);
  provider.lagMs = 0;
  provider.socket.hangUp();
  await rig.wait(5000);
  await rig.stop();
  assert.deepEqual([...new Set(rig.spoken)], [1, 2, 3]);
});

test('a Qwen that does not say where it hears speech is replaced as soon at its fourth hang as at its first', async () => {
  const rig = await new SessionRig(QWEN).start();
  const { clock, provider } = rig;
  Object.assign(provider, { reportsStarts: false, reportsEnds: false });
  const speakOn = async () => {
    await rig.speak(2000);
    await rig.wait(700);
  };
  const hangsMs: number[] = [];
  while (provider.translationSockets.length < 5) {
    for (let said = 0; said < 4; said++) await speakOn();
    const { socket } = provider;
    const hungAtMs = clock.now();
    socket.spoilt = () => {};
    while (provider.socket === socket) await speakOn();
    hangsMs.push(clock.now() - hungAtMs);
  }
  await rig.stop();
  assert.ok(Math.max(...hangsMs) < 30_000, `it took ${hangsMs.join(', ')} ms`);
});

test('after such a Qwen has hung, a stop repeats nothing', async () => {
  const rig = await new SessionRig(QWEN).start();
  const { provider } = rig;
  Object.assign(provider, { reportsStarts: false, reportsEnds: false });
  const speakOn = async () => {
    await rig.speak(3000);
    await rig.wait(1500);
  };
  for (let said = 0; said < 3; said++) await speakOn();
  const { socket } = provider;
  socket.spoilt = () => {};
  while (provider.socket === socket) await speakOn();
  for (let said = 0; said < 2; said++) await speakOn();
  await rig.stop();
  assert.equal(rig.spoken.length, new Set(rig.spoken).size, rig.spoken.join(' '));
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
    await rig.speak(2000, { goesOn: true });
    await rig.wait(2000);
  }
  await rig.stop();
  assert.deepEqual(rig.heardWhole, [1, 2, 3, 4, 5, 6, 7]);
});

test('over music, a sentence whose end Qwen does not report is not heard again after a reconnect', async () => {
  const rig = await new SessionRig(QWEN).start();
  Object.assign(rig, { background: MUSIC }).provider.reportsEnds = false;
  await rig.say(4);
  rig.provider.socket.hangUp();
  await rig.say(2);
  await rig.stop();
  assert.deepEqual(rig.heardWhole, [1, 2, 3, 4, 5, 6]);
});

test('after a long silence a reconnect sends only the last of it again, ahead of the next sentence', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.say();
  await rig.wait(100_000);
  rig.provider.socket.hangUp();
  await rig.wait(2000);
  const pendingBytes = Number(rig.recorded('provider.translation_recovered')[0]?.pendingBytes);
  assert.ok(pendingBytes < 35 * 32_000, `${pendingBytes} bytes wait`);
  await rig.say();
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2]);
});

function songOf(levelDb: number): Float32Array[] {
  const song = disturbances.music(levelDb);
  return Array.from({ length: 100 }, (_, chunk) =>
    Float32Array.from({ length: 1600 }, (_, sample) => song(1600 * chunk + sample)),
  );
}

/** It is 18 dB quieter than the seller. */
const SONG = songOf(-36);

async function playSong(rig: SessionRig, durationMs: number, song = SONG): Promise<void> {
  for (let chunk = 0; chunk < durationMs / 100; chunk++) await rig.capture(song[chunk % song.length]!);
}

for (const [road, settings] of Object.entries(ROADS))
  test(`${road}: music before the first sentence or in a pause of five minutes ends no connection, and little of it is sent again after a drop`, async () => {
    const rig = await new SessionRig(settings).start();
    await playSong(rig, 60_000);
    await rig.speak();
    await playSong(rig, 300_000);
    assert.equal(rig.recorded('provider.runtime_fault_generation_sealed').length, 0);
    rig.provider.socket.hangUp();
    await playSong(rig, 3000);
    const pendingBytes = Number(rig.recorded('provider.translation_recovered')[0]?.pendingBytes);
    assert.ok(pendingBytes < 35 * 32_000, `${pendingBytes} bytes wait`);
    await rig.speak();
    await playSong(rig, 2000);
    await rig.stop();
    assert.deepEqual([...rig.rows.values()], rowsOf(1, 2));
  });

const amplified = (gain: number) => MUSIC.map((chunk) => chunk.map((sample) => gain * sample));
const LOUD_MUSIC = amplified(3);

async function playPausingSong(rig: SessionRig, lines: number, music = MUSIC): Promise<void> {
  for (let line = 1; line <= lines; line++) {
    rig.background = music;
    await rig.wait(2500);
    rig.background = ROOM;
    await rig.wait(500);
  }
}

for (const [road, settings] of Object.entries(ROADS))
  test(`${road}: an opening song that pauses like a seller is no outage, and little of it goes out ahead of the first words`, async () => {
    const rig = await new SessionRig(settings).start();
    await playPausingSong(rig, 100);
    const repeatedBytes = rig.column('provider.translation_recovered', 'pendingBytes').map(Number);
    assert.ok(Math.max(...repeatedBytes) < 40 * 32_000, `${repeatedBytes.join()} bytes`);
    await rig.say();
    assert.deepEqual(
      rig.messages.filter((text) => text.includes('翻译连接')),
      [],
    );
    await rig.stop();
    assert.deepEqual([...rig.rows.values()], rowsOf(1));
  });

for (const [pauseMs, rest] of [
  [0, 'goes on with what is said next'],
  [100_000, 'is asked to finish in the pause after them'],
] as const)
  test(`the first words after an opening song outlive a provider that hung on them, and ${rest}`, async () => {
    const rig = await new SessionRig(QWEN).start();
    await playPausingSong(rig, 5);
    rig.provider.silent = true;
    await rig.say(4);
    rig.provider.silent = false;
    await rig.wait(pauseMs);
    await rig.say(2);
    await rig.wait(3000);
    assert.deepEqual([...rig.rows.values()], rowsOf(1, 2, 3, 4, 5, 6));
    await rig.stop();
  });

test('after an opening song as loud as speech, a provider that is only slow is not given up for ever', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.lagMs = 7000;
  await playPausingSong(rig, 5, LOUD_MUSIC);
  await rig.say(10);
  assert.deepEqual([...rig.rows.values()][0], rowsOf(1)[0]);
  await rig.stop();
});

test('a busy provider that says nothing before the end of a long sentence is taken for one that hangs only once', async () => {
  for (const settings of [QWEN, VOLCENGINE]) {
    const rig = await new SessionRig(settings).start();
    Object.assign(rig.provider, { lagMs: 5000, finishMs: 5000 });
    for (let sentence = 1; sentence <= 4; sentence++) {
      await rig.speak(25_000);
      await rig.wait(8000);
    }
    await rig.stop();
    assert.equal(rig.recorded('provider.upstream_stalled').length, 1);
    assert.deepEqual([...rig.rows.values()], rowsOf(1, 2, 3, 4));
  }
});

for (const [road, settings, provider] of [
  ['Qwen', QWEN, {}],
  ['Qwen without the ends of sentences', QWEN, { reportsEnds: false, pauseMs: 800 }],
  ['Qwen that hears hardly faster than people speak', QWEN, { pace: 1.2 }],
  ['Volcengine', VOLCENGINE, {}],
] as const)
  test(`${road}: over a song nearly as loud as the seller, only its beginning is sent twice, nobody reads of a reconnect, and the audience has caught up`, async () => {
    const rig = await new SessionRig(settings).start();
    Object.assign(rig.provider, provider);
    for (const lines of [20, 50, 10]) {
      await playPausingSong(rig, lines, LOUD_MUSIC);
      rig.background = LOUD_MUSIC;
      await rig.say(3);
    }
    const repeatedBytes = rig.column('provider.translation_recovered', 'pendingBytes').map(Number);
    assert.ok(repeatedBytes.reduce((sum, bytes) => sum + bytes, 0) < 60 * 32_000, `${repeatedBytes.join()} bytes`);
    assert.deepEqual(
      rig.messages.filter((text) => text.includes('翻译连接')),
      [],
    );
    for (let line = 1; line <= 20; line++) {
      await playPausingSong(rig, 1, LOUD_MUSIC);
      if (road === 'Qwen') assert.equal(rig.session.audienceQueuedMs, 0, 'the song counts as late speech');
    }
    await rig.stop();
    assert.deepEqual([...rig.rows.values()], rowsOf(...Array.from({ length: 9 }, (_, index) => index + 1)));
  });

for (const settings of [QWEN, VOLCENGINE])
  test(`${settings.provider}: after a long pause over a loud song, a provider that hangs under fluent speech is soon replaced`, async () => {
    const rig = await new SessionRig(settings).start();
    await rig.say(2);
    await playPausingSong(rig, 90, LOUD_MUSIC);
    rig.background = LOUD_MUSIC;
    await rig.say(15);
    rig.provider.socket.spoilt = () => {};
    await rig.say(20);
    assert.ok(rig.rows.size > 17, 'the provider was still trusted');
    await rig.stop();
    assert.equal(rig.rows.size, 37);
  });

test('a silent provider that hears the seller when it is asked to finish does not get the song before that again', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.say(2);
  await playPausingSong(rig, 40, LOUD_MUSIC);
  const { socket } = rig.provider;
  socket.spoilt = () => {
    const audio_start_ms = socket.heardMs - 500;
    if (socket.sent.at(-1)?.type === 'session.finish')
      socket.receive({ type: 'input_audio_buffer.speech_started', item_id: 'source-3', audio_start_ms });
  };
  rig.background = amplified(4.3);
  await rig.wait(500);
  await playPausingSong(rig, 40, LOUD_MUSIC);
  const repeatedBytes = rig.column('provider.translation_recovered', 'pendingBytes').map(Number);
  assert.ok(Math.max(...repeatedBytes) < 20 * 32_000, `${repeatedBytes.join()} bytes`);
  await rig.stop();
});

test("after a correction in a helper's talk, a silent renewal sends none of it a third time", async () => {
  const rig = await new SessionRig(QWEN).start();
  const talk = async (durationMs: number) => {
    for (let left = durationMs; left > 0; left -= 5000) {
      await playSong(rig, 1500, LOUD_MUSIC);
      await rig.wait(3500);
    }
  };
  await rig.say(2);
  await talk(20_000);
  await rig.until(rig.session.applySessionCorrection({ 特价: 'on offer' }));
  await talk(60_000);
  const repeatedBytes = rig.column('provider.translation_recovered', 'pendingBytes').map(Number);
  assert.ok(repeatedBytes.length > 0 && Math.max(...repeatedBytes) < 10 * 32_000, `${repeatedBytes.join()} bytes`);
  await rig.stop();
});

test('soft speech that a provider misses before a correction, and its next connection as well, is sent once more', async () => {
  const rig = await new SessionRig(QWEN).start();
  const { provider } = rig;
  await rig.say(2);
  provider.silent = true;
  await saySoftly(rig, 2, 1500, 0.45);
  provider.silent = false;
  provider.incident = (socket) => {
    provider.incident = null;
    socket.spoilt = () => {};
    socket.later(4000, () => (socket.spoilt = null));
  };
  await rig.until(rig.session.applySessionCorrection({ 特价: 'on offer' }));
  await rig.wait(60_000);
  await rig.stop();
  assert.deepEqual(rig.heardWhole, [1, 2, 3, 4]);
});

/** Half as loud as usual, and so hardly louder than the loud music. */
async function saySoftly(rig: SessionRig, sentences: number, pauseMs: number, softerBy = 0.505): Promise<void> {
  for (let said = 0; said < sentences; said++) {
    const speech = speechOf(++rig.provider.latestSentence);
    await playSong(rig, 600, [speech.map((sample, at) => sample - softerBy * speechOf(0)[at]!)]);
    await rig.wait(pauseMs);
  }
}

test('what a second presenter says from afar is not lost while a provider is silent', async () => {
  const rig = await new SessionRig(QWEN).start();
  const sayFromNearby = () => saySoftly(rig, 1, 1500, -1.25);
  const sayFromAfar = (sentences: number) => saySoftly(rig, sentences, 1500);
  for (let round = 0; round < 4; round++) {
    await sayFromNearby();
    await sayFromAfar(1);
  }
  rig.provider.silent = true;
  await sayFromAfar(4);
  rig.provider.silent = false;
  await sayFromNearby();
  await rig.wait(5000);
  await rig.stop();
  assert.deepEqual(
    rig.heardWhole,
    Array.from({ length: 13 }, (_, index) => index + 1),
  );
});

test('over a loud song, soft speech outlives a provider that hangs when its connection is old enough to be replaced', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.say(2);
  await playPausingSong(rig, 60, LOUD_MUSIC);
  while (rig.provider.socket.heardMs < 212_000) {
    await rig.say();
    await playPausingSong(rig, 6, LOUD_MUSIC);
  }
  while (rig.provider.socket.heardMs < 235_000) await playPausingSong(rig, 1, LOUD_MUSIC);
  const said = rig.provider.latestSentence;
  rig.background = LOUD_MUSIC;
  rig.provider.socket.spoilt = () => {};
  await saySoftly(rig, 5, 1500);
  await rig.stop();
  assert.deepEqual([...rig.rows.values()], rowsOf(...Array.from({ length: said + 5 }, (_, index) => index + 1)));
});

test('after a loud song, minutes of soft speech outlive a provider that hangs', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  await rig.say(2);
  await playPausingSong(rig, 60, LOUD_MUSIC);
  rig.provider.socket.spoilt = () => {};
  await saySoftly(rig, 13, 12_000);
  await rig.stop();
  assert.deepEqual([...rig.rows.values()], rowsOf(...Array.from({ length: 15 }, (_, index) => index + 1)));
});

test('the seller is told when the new session that follows an opening song does not come', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.answerHandshake = () => {};
  await playPausingSong(rig, 7);
  assert.equal(rig.session.translationRecoveryState.reconnecting, true);
  rig.provider.answerHandshake = null;
  await rig.wait(20_000);
  assert.equal(rig.session.translationRecoveryState.reconnecting, false);
  await rig.stop();
});

test('a song that is only 10 dB quieter than the seller ends no connection in a pause', async () => {
  const loudSong = songOf(-32);
  for (const settings of [QWEN, VOLCENGINE]) {
    const rig = await new SessionRig(settings).start();
    for (let sentence = 1; sentence <= 3; sentence++) {
      await rig.speak();
      await playSong(rig, 4000, loudSong);
    }
    await playSong(rig, 300_000, loudSong);
    assert.equal(rig.recorded('provider.runtime_fault_generation_sealed').length, 0);
    rig.provider.socket.spoilt = () => {};
    await rig.speak(2500);
    await playSong(rig, 60_000, loudSong);
    assert.deepEqual([...rig.rows.values()], rowsOf(1, 2, 3, 4), 'a provider that hangs was not noticed');
    await rig.stop();
  }
});

for (const [room, between] of Object.entries({
  'a quiet room': ROOM,
  'a room where a loud song has ended': songOf(-32),
}))
  test(`in ${room}, a provider that hangs is noticed although the seller has turned away from the microphone`, async () => {
    const rig = await new SessionRig(QWEN).start();
    for (let sentence = 1; sentence <= 4; sentence++) {
      await rig.speak();
      await playSong(rig, 4000, between);
    }
    rig.provider.socket.spoilt = () => {};
    const softSpeech = speechOf(5).map((sample) => sample / 3);
    for (let sentence = 0; sentence < 15; sentence++) {
      await playSong(rig, 600, [softSpeech]);
      await rig.wait(2400);
    }
    assert.equal(rig.provider.translationSockets.length, 2);
    await rig.stop();
  });

test('a provider that hangs from the start is noticed when the seller begins to speak over the opening music', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.socket.spoilt = () => {};
  await playSong(rig, 60_000);
  for (let sentence = 1; sentence <= 6; sentence++) {
    await rig.speak(2500);
    await playSong(rig, 500);
  }
  await playSong(rig, 3000);
  assert.deepEqual([...rig.rows.values()], rowsOf(1, 2, 3, 4, 5, 6));
  await rig.stop();
});

test('a bang that the provider ignores costs no more reconnects once its sound is no longer kept', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.say();
  for (const chunk of chunksOf(vowel(-27), 5)) await rig.capture(pcm16ToFloat(chunk));
  await rig.wait(300_000);
  const stalls = rig.recorded('provider.upstream_stalled').length;
  assert.ok(stalls <= 2, `${stalls} reconnects`);
  await rig.stop();
});

test('a long sentence of which a provider says nothing before its end ends no connection', async () => {
  for (const settings of [QWEN, VOLCENGINE]) {
    const rig = await new SessionRig(settings).start();
    for (let sentence = 1; sentence <= 3; sentence++) {
      await rig.speak(10_000);
      await rig.wait(1500);
    }
    assert.equal(rig.provider.translationSockets.length, 1);
    await rig.stop();
  }
});

test('a sentence of a seller who speaks rarely outlives a provider that hangs', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.socket.spoilt = () => {};
  await rig.speak();
  await rig.wait(35_000);
  assert.deepEqual(rig.spoken, [1]);
  await rig.stop();
});

function emptyAnswersRig(): SessionRig {
  const rig = new SessionRig(QWEN);
  rig.provider.answersEmpty = true;
  return rig;
}

for (const [road, createRig] of [
  ['Qwen', () => new SessionRig(QWEN)],
  ['Qwen with empty answers', emptyAnswersRig],
  ['Volcengine', () => new SessionRig(VOLCENGINE)],
  ['a platform session', platformTextRig],
] as const)
  test(`${road}: what a provider only writes down for minutes is translated afterwards, and the seller reads of it`, async () => {
    const rig = await createRig().start();
    // "三，二，一，上链接！" is louder than what follows it.
    await playSong(rig, 600, [speechOf(0).map((sample) => 1.8 * sample)]);
    await rig.wait(1500);
    for (const sentences of [25, 50]) {
      rig.provider.onlyWrites = true;
      await rig.say(sentences);
      assert.equal(rig.session.standingFault, sentences === 50 ? 'serviceAway' : null);
      rig.provider.onlyWrites = false;
      await rig.say(10);
      assert.equal(rig.session.standingFault, null);
    }
    const connections = rig.provider.translationSockets.length;
    // Nothing is amiss with a provider that leaves out one sentence in a pause.
    rig.provider.onlyWrites = true;
    await rig.say();
    await rig.wait(120_000);
    assert.equal(rig.provider.translationSockets.length, connections);
    rig.provider.onlyWrites = false;
    await rig.stop();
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
    await rig.say(2);
    assert.deepEqual(rig.spoken, [1, 2, 3, 4, 5, 6]);
    assert.equal(rig.provider.translationSockets.length, 2);
    await rig.wait(60_000);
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
    rig.provider.onlyWrites = !recovers;
    const pressedAtMs = rig.clock.now();
    await rig.stop();
    assert.ok(rig.clock.now() - pressedAtMs < 20_000, 'it asks one connection after another');
    assert.equal(rig.spoken.length, recovers ? 10 : 0);
    assert.equal(rig.session.leftSpeech, !recovers);
  }
});

test('a stop has no other connection translate again what is written down only after its translation', async () => {
  for (const settings of [QWEN, VOLCENGINE]) {
    const rig = new SessionRig(settings);
    Object.assign(rig.provider, { reportsEnds: false, endErrorMs: 300 });
    rig.provider.incident = (socket) => {
      const receive = socket.receive.bind(socket);
      const late: unknown[] = [];
      socket.receive = (frame, ...others) => {
        const { type } = asRecord(frame);
        if (type === 'session.finished') receive(...late);
        if (/transcription\.completed|source_transcript\.done/.test(textOf(type))) late.push(frame);
        else receive(frame);
        if (others.length > 0) socket.receive(...others);
      };
    };
    await rig.start();
    for (let sentence = 1; sentence <= 3; sentence++) {
      await rig.speak();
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
  const lyrics = { sentence: line, start: socket.heardMs, end: socket.heardMs + 3000 };
  await rig.wait(3000);
  const [started, stopped, written] = qwenFrames(lyrics, false);
  socket.receive(...[started!, stopped!, written!].map((frame) => ({ ...frame, item_id: `lyrics-${line}` })));
}

test('a song that Qwen writes down and does not translate ends no connection, neither before the first sentence nor in a pause', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.background = MUSIC;
  for (let line = 1; line <= 60; line++) {
    await hearLyrics(rig, line);
    if (line === 30) await rig.say();
  }
  assert.equal(rig.provider.translationSockets.length, 1);
  await rig.stop();
});

test('a song with pauses like those of a seller, which Qwen writes down before the first sentence, costs one connection', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.pace = 4;
  for (let line = 1; line <= 60; line++) {
    rig.background = MUSIC;
    await hearLyrics(rig, line);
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
  for (let round = 0; round < 4; round++) {
    await saySoftly(rig, 1, 1500, -1.25);
    await saySoftly(rig, 1, 1500);
  }
  rig.background = chunksOf(vowel(-25), 20).map((chunk) => pcm16ToFloat(chunk));
  for (let line = 1; line <= 60; line++) await hearLyrics(rig, line);
  await saySoftly(rig, 1, 1500, -1.25);
  assert.equal(rig.provider.translationSockets.length, 1);
  await rig.stop();
});

test('what was said while a provider hung is translated before what it goes on with', async () => {
  const platform = platformTextRig();
  platform.askService = () => new Promise((answer) => platform.clock.setTimer(() => answer(platform.service), 2000));
  for (const rig of [new SessionRig(QWEN), new SessionRig(VOLCENGINE), platform]) {
    await rig.start();
    await rig.say();
    rig.provider.silent = true;
    await rig.say();
    await rig.wait(12_000);
    rig.provider.silent = false;
    await rig.say(2);
    await rig.stop();
    assert.deepEqual(rig.spoken, [1, 2, 3, 4]);
  }
});

test('after pauses with a song, what was said while a provider hung for some seconds is still not lost', async () => {
  for (const settings of [QWEN, VOLCENGINE]) {
    const rig = await new SessionRig(settings).start();
    await rig.say(2);
    for (const lines of [3, 5, 9, 17]) {
      await playPausingSong(rig, lines, LOUD_MUSIC);
      await rig.say();
    }
    rig.provider.silent = true;
    await rig.say();
    await rig.wait(8000);
    rig.provider.silent = false;
    await rig.say(2);
    await rig.stop();
    assert.deepEqual([...rig.rows.values()], rowsOf(1, 2, 3, 4, 5, 6, 7, 8, 9));
  }
});

test('over a slow line, a helper whom the provider leaves out ends no connection: all would wait for the line once more', async () => {
  for (const settings of [QWEN, VOLCENGINE]) {
    const rig = await new SessionRig(settings).start();
    for (let round = 0; round < 4; round++) {
      await saySoftly(rig, 1, 1500, -1.25);
      await saySoftly(rig, 1, 1500);
    }
    const { socket } = rig.provider;
    const [send, slowSinceMs] = [socket.send.bind(socket), rig.clock.now()];
    let sentMs = 0;
    socket.send = (frame) => {
      sentMs += 100;
      send(frame);
    };
    const isBusy = () => sentMs > 0.9 * (rig.clock.now() - slowSinceMs);
    Object.defineProperty(socket, 'bufferedAmount', { get: () => (isBusy() ? 100_000 : 0) });
    await rig.say(8);
    for (let round = 0; round < 4; round++) {
      rig.background = chunksOf(vowel(-25), 20).map((chunk) => pcm16ToFloat(chunk));
      await rig.wait(2000);
      rig.background = ROOM;
      await rig.wait(6000);
      await rig.say(4);
    }
    assert.equal(rig.provider.translationSockets.length, 1);
    await rig.stop();
  }
});

test('one error of the membership service costs nothing of what was said while a provider hung', async () => {
  const rig = platformTextRig();
  const answers = [() => Promise.reject(new Error('RESOURCE_BUSY'))];
  rig.askService = async () => answers.shift()?.() ?? rig.service;
  await rig.start();
  await rig.say();
  rig.provider.silent = true;
  await rig.say();
  await rig.wait(32_000);
  rig.provider.silent = false;
  await rig.say(2);
  await rig.stop();
  assert.equal(answers.length, 0);
  assert.deepEqual(rig.spoken, [1, 2, 3, 4]);
});

test('a membership service that answers with errors costs no connection over a loud song, and saves none that hangs', async () => {
  const rig = await platformTextRig().start();
  await rig.say(2);
  rig.askService = () => Promise.reject(new Error('SERVICE_UNAVAILABLE'));
  await playPausingSong(rig, 25, LOUD_MUSIC);
  await rig.say();
  assert.equal(rig.provider.translationSockets.length, 1);
  rig.provider.socket.spoilt = () => {};
  for (let sentence = 4; sentence <= 25; sentence++) {
    await rig.say();
    await rig.wait(4000);
  }
  await rig.stop();
  assert.deepEqual([...rig.rows.values()], rowsOf(...Array.from({ length: 25 }, (_, index) => index + 1)));
  assert.equal(rig.provider.translationSockets.length, 2);
});

for (const isKnown of [true, false])
  test(`over a loud song, a platform session keeps its connection while nobody can grant it a new one, ${isKnown ? 'as' : 'which'} the window ${isKnown ? 'knows' : 'does not know yet'}`, async () => {
    const rig = await platformTextRig().start();
    await rig.say(2);
    rig.service.serverReachable = false;
    rig.facts.membershipReachable = !isKnown;
    await playPausingSong(rig, 100, LOUD_MUSIC);
    await rig.say(3);
    assert.equal(rig.provider.translationSockets.length, 1);
    rig.service.serverReachable = rig.facts.membershipReachable = true;
    await playPausingSong(rig, 10, LOUD_MUSIC);
    await rig.say();
    await rig.stop();
    assert.deepEqual([...rig.rows.values()], rowsOf(1, 2, 3, 4, 5, 6));
  });

// Speech that a provider cannot process costs no other.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pcm16ToFloat } from '../../audio/pcm16.ts';
import { chunksOf, vowel } from '../../audio/testing/signals.ts';
import { LIVE_NOTICES } from '../../messages/live-notices.ts';
import { MUSIC, rowsOf } from '../testing/numbered-sentences.ts';
import { QWEN, ROADS, SessionRig, VOLCENGINE } from '../testing/session-rig.ts';

// Runs once for each entry of `ROADS`. Sentences are numbered through the whole session, so the
// two calls of `say(2)` speak 1 to 4, and only the refused 2 may be missing from the rows.
for (const [road, settings] of Object.entries(ROADS))
  test(`${road}: a sentence that the provider cannot process is given up and told, and costs no other`, async () => {
    const rig = new SessionRig(settings);
    rig.provider.refused.add(2);
    await rig.start();
    await rig.say(2);
    await rig.wait(8000);
    await rig.say(2);
    // How long it takes until a refused sentence is given up differs between the roads, so the
    // test waits by the second for the rows of 1, 3 and 4 instead of for a fixed time. It would
    // not end if one of them never came.
    while (rig.rows.size < 3) await rig.wait(1000);
    assert.equal(rig.messages.at(-1), LIVE_NOTICES.sentenceRefused.running, 'the seller cannot read it');
    await rig.stop();
    assert.deepEqual([...rig.rows.values()], rowsOf(1, 3, 4));
    // The last message was checked before the stop; this count also covers the stop, and fails
    // when the same sentence is told twice.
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
  // One loud chunk ahead of four chunks of music gives a beat that sound level alone may take for
  // a voice.
  const beat = pcm16ToFloat(chunksOf(vowel(-29), 1)[0]!);
  rig.background = [beat, ...MUSIC.slice(0, 4)];
  await rig.wait(12_000);
  await rig.say(2);
  // Longer than the 90 seconds after which `ProviderHearing` thinks that speech may be hidden
  // behind loud music, so sentence 4 comes after that limit.
  await rig.wait(150_000);
  await rig.say();
  await rig.stop();
  assert.deepEqual([...rig.rows.values()], rowsOf(1, 3, 4));
});

test('a short word that Volcengine cannot process costs no sentence after it, also when it knows its end only by that', async () => {
  const rig = new SessionRig(VOLCENGINE);
  rig.provider.refused.add(2);
  // The silence of 1300 ms after the short word is kept below this value. Whoever changes one of
  // the two numbers has to look at the other, or the word may get an end of its own.
  rig.provider.pauseMs = 1500;
  await rig.start();
  await rig.say();
  await rig.wait(1000);
  // This word of 300 ms counts as sentence 2, the refused one, so the next `say(2)` speaks 3 and
  // 4.
  await rig.speak(300);
  await rig.wait(1300);
  await rig.say(2);
  await rig.wait(150_000);
  await rig.stop();
  assert.deepEqual([...rig.rows.values()], rowsOf(1, 3, 4));
});

// Each row holds the refused sentences and the pace of the provider. They lie far apart, side by
// side or at every second place, because giving up one must not take a neighbour with it, nor use
// up the time that the later ones need.
for (const [refused, pace] of [
  [[2, 3, 50, 60, 70], Infinity],
  // The audience is still behind from the first one when the next comes.
  [[2, 30, 50], 2],
  [[2, 29, 30], 2],
  // And it would be too late for the last ones if each had to be proven like the first.
  [[2, 4, 6, 8], 2],
  [[5, 7, 8, 10, 12], Infinity],
] as const)
  test(`sentences that Volcengine refuses again and again (${refused.join(', ')}) cost no others`, async () => {
    const rig = new SessionRig(VOLCENGINE);
    for (const sentence of refused) rig.provider.refused.add(sentence);
    rig.provider.pace = pace;
    await rig.start();
    await rig.say(90);
    await rig.stop();
    const all = Array.from({ length: 90 }, (_, index) => index + 1);
    // Of 90 sentences, the first row leaves 85 and the row with 2, 4, 6 and 8 leaves 86. The
    // comparison includes the order, so a sentence that is sent again must not come after later
    // ones.
    const others = all.filter((sentence) => !rig.provider.refused.has(sentence));
    assert.deepEqual([...rig.rows.values()], rowsOf(...others));
  });

test('a long time in which the provider ends every connection costs no sentence in the short ones after it', async () => {
  const rig = new SessionRig(VOLCENGINE);
  // One call uses up three sentence numbers: two are spoken while connections end, and one after
  // the provider has had 40 seconds to recover.
  const endConnections = async (forMs: number) => {
    rig.provider.incident = (socket) => socket.later(1000, () => socket.hangUp(1011));
    rig.provider.silent = true;
    // The connection that is open already is ended by hand, so that the bad time begins at once.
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
  // Without this check the test could pass although the long time cost nothing, and it would then
  // say nothing about the short ones that follow a loss.
  assert.ok(rig.messages.includes(LIVE_NOTICES.sentenceRefused.running), 'nothing was given up');
  await endConnections(30_000);
  await endConnections(30_000);
  await rig.stop();
  // Sentences 1 and 2 come before the trouble, 3 and 4 fall into the long time, and 5 is the first
  // one after it. The last seven rows are therefore 5 to 11; what became of 3 and 4 is left open.
  assert.deepEqual([...rig.rows.values()].slice(-7), rowsOf(5, 6, 7, 8, 9, 10, 11));
});

test('three minutes in which the provider ends every connection cost hardly more than what was said in the first of them', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  await rig.say(3);
  rig.provider.incident = (socket) => socket.later(1000, () => socket.hangUp(1011));
  rig.provider.silent = true;
  rig.provider.socket.hangUp(1011);
  // Each round takes 1200 + 800 ms, so 90 rounds make three minutes, with 30 sentences in each
  // minute.
  for (let said = 0; said < 90; said++) {
    await rig.speak(1200);
    await rig.wait(800);
  }
  Object.assign(rig.provider, { incident: null, silent: false });
  await rig.wait(60_000);
  await rig.stop();
  // The 30 sentences of the first minute may be lost, and three more of the 60 after it. Only the
  // number of rows is checked, not which sentences they hold.
  assert.ok(rig.rows.size >= 3 + 57, `${rig.rows.size - 3} of the last 60 sentences`);
});

test('two long times in which the provider ends every connection do not make it one that refuses words', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  await rig.say(2);
  // Speaks one sentence before each pause, so the number of arguments is also the number of
  // sentences said while connections end.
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
  // Sentences 5 and 6 fall into this second long time. As in the first, where 3 was lost and 4
  // kept, only the earlier one may be given up.
  await endConnections(97_000, 3000);
  // This is the real trial: sentence 7 has to outlast 22 seconds of ended connections. If the two
  // losses before had marked the provider as one that refuses words, it could be given up too
  // soon.
  await endConnections(22_000);
  await rig.stop();
  assert.deepEqual([...rig.rows.values()], rowsOf(1, 2, 4, 6, 7));
});

/**
 * The same vowel level as the beat above, but held through every chunk, so the song leaves no
 * quiet place between sentences.
 */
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
    // `Object.assign` returns the provider itself, so `refused` is its own set, and clearing it
    // later changes what the provider does.
    const { refused } = Object.assign(rig.provider, { closesOnRefusal: true });
    for (let sentence = 6; sentence <= 15; sentence++) refused.add(sentence);
    // Set on the clock of the rig before anybody speaks, so the refusals end while the ten
    // sentences are still being said or sent again. Set after `say`, it would come too late.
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
  // Of 55 sentences at most eight may be missing, although refusals go on for 100 seconds.
  assert.ok(rig.rows.size >= 47, `${55 - rig.rows.size} were lost`);
});

// The refusals come in three shapes: an answer that ends without output, an error event with its
// reason in `code` or `type`, and a bare object that has no event type at all. They must all lead
// to the same result.
for (const refusal of [
  { type: 'response.done', response: { id: 'r', status: 'failed', output: [] } },
  { type: 'response.done', response: { id: 'r', status: 'incomplete', output: [] } },
  { type: 'error', error: { code: 'data_inspection_failed', message: 'Forbidden content' } },
  { type: 'error', error: { code: 'DIRECT_PROVIDER_ERROR', type: 'data_inspection_failed' } },
  { type: 'error', error: { code: 'IPInfringementSuspect' } },
  { type: 'error', error: { code: 'FaqRuleBlocked' } },
  { code: 'CustomRoleBlocked', message: '', request_id: '' },
  { code: 'DataInspectionFailed', message: '', request_id: '' },
])
  test(`a sentence that Qwen refuses with ${JSON.stringify(refusal)} is tried once more, then told, and costs no other`, async () => {
    const rig = await new SessionRig(QWEN).start();
    Object.assign(rig.provider, { refusal }).refused.add(2);
    await rig.say(5);
    await rig.stop();
    assert.deepEqual([...rig.rows.values()], rowsOf(1, 3, 4, 5));
    // Rows and spoken audio are checked apart, since a sentence could be missing from one and
    // still reach the audience by the other.
    assert.deepEqual(rig.spoken, [1, 3, 4, 5]);
    assert.equal(rig.messages.filter((text) => text === LIVE_NOTICES.sentenceRefused.running).length, 1);
    // Two connections are the first try and the single repeat. One would mean that the sentence
    // was given up without a second chance, three that it was sent once too often.
    assert.equal(rig.provider.translationSockets.length, 2);
  });

test('words that Qwen refuses before it has told that somebody speaks are told, and cost no other sentence', async () => {
  const rig = await new SessionRig(QWEN).start();
  const refusal = { type: 'error', error: { code: 'FaqRuleBlocked' } };
  // With neither starts nor ends reported, the error is the first sign of sentence 2. No place in
  // the audio is known for it, which is the case that `noteRefusedWords` handles.
  Object.assign(rig.provider, { refusal, reportsStarts: false, reportsEnds: false }).refused.add(2);
  await rig.say(5);
  await rig.stop();
  assert.deepEqual([...rig.rows.values()], rowsOf(1, 3, 4, 5));
  assert.equal(rig.messages.filter((text) => text === LIVE_NOTICES.sentenceRefused.running).length, 1);
});

test('a minute in which every answer of Qwen fails costs two sentences, and less than ten connections', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.say();
  rig.provider.fails = true;
  await rig.say(30);
  rig.provider.fails = false;
  await rig.say(30);
  await rig.stop();
  // Sentences 2 to 31 are said while every answer fails, and 32 to 61 after that. The list runs
  // from 4 to 61, so only 2 and 3 may be lost.
  const kept = Array.from({ length: 58 }, (_, index) => index + 4);
  assert.deepEqual([...rig.rows.values()], rowsOf(1, ...kept));
  assert.ok(rig.provider.translationSockets.length < 10, `${rig.provider.translationSockets.length} connections`);
});

const tooMany = { code: 'rate_limit_exceeded' };
// The first of these differs from a refused sentence only by the error in its details. That must
// be enough to blame the account and to keep the words.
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
    // The fault has to be standing before the refusals are cleared, or the test would not show
    // that the seller was told.
    assert.equal(rig.session.standingFault, 'quotaSpent');
    refused.clear();
    await rig.wait(15_000);
    await rig.stop();
    // The two waits add up to 45 seconds, within the two minutes for which speech is kept, so all
    // six sentences can still be sent again.
    assert.deepEqual(rig.spoken, [1, 2, 3, 4, 5, 6]);
    assert.ok(!rig.messages.includes(LIVE_NOTICES.sentenceRefused.running));
  });

// The same transcription error stands for a spent account in the test above. Here the translation
// comes all the same, so the error alone must cost neither the connection nor the sentence.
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
      // The failure arrives 400 ms after the sentence and again 1500 ms later. With a lag of 700
      // ms that is once before the lag has passed and once after; with 6000 ms both come before.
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
  // The failure names an item that was never reported, and the connection is lost right after it.
  // Remembered for the next connection, it would end that one too and make a third.
  rig.provider.socket.receive({ type, item_id: 'unwritten', error: { code: 'internal_error' } });
  rig.provider.socket.hangUp();
  await rig.say(6);
  await rig.stop();
  assert.equal(rig.provider.translationSockets.length, 2);
  assert.deepEqual(rig.spoken, [1, 2, 3, 4, 5, 6, 7]);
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
  // Hanging up before the lag of 700 ms has passed leaves sentence 1 without its translation, so
  // the next connection has to make up for it while 2 and 3 are being refused.
  rig.provider.socket.hangUp();
  for (let sentence = 2; sentence <= 4; sentence++) {
    await rig.wait(400);
    await rig.speak();
  }
  await rig.wait(10_000);
  await rig.stop();
  assert.deepEqual([...rig.rows.values()], rowsOf(1, 4));
});

test('five sounds in a row that Qwen cannot make out do not hold up what is said after them', async () => {
  const rig = await new SessionRig(QWEN).start();
  for (const sound of [2, 3, 4, 5, 6]) rig.provider.refused.add(sound);
  await rig.say(14);
  await rig.wait(3000);
  // Checked before the stop, because the stop could still bring in sentences that had been held up
  // until then.
  assert.deepEqual([...rig.rows.values()], rowsOf(1, 7, 8, 9, 10, 11, 12, 13, 14));
  assert.ok(rig.provider.translationSockets.length < 10, `${rig.provider.translationSockets.length} connections`);
  await rig.stop();
});

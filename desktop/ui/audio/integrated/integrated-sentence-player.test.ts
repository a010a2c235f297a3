/*
 * Drives the whole player through a rig with its own clock and audio graph, and checks when sound
 * is scheduled, which subtitles are shown and what the callbacks are told. An entry such as "a
 * 25-125" gives a sentence with the start and end of its sound in milliseconds, where 25 is the
 * default lead. The tests go from order and pacing through text updates to the ways in which the
 * voice is ended or interrupted: subtitles only, a lost connection, a drain and a stop.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { concatPcm16 } from '../pcm16.ts';
import { IntegratedRig, level, RATE } from '../testing/integrated-rig.ts';

test('sentences play in order without a gap, each under its own subtitle', () => {
  const rig = new IntegratedRig();
  assert.equal(rig.say('a', 100, 200), true);
  rig.say('b', 300);
  // After the 25 ms of lead each packet starts where the last one ended, also from one sentence to
  // the next.
  assert.deepEqual(rig.played, ['a 25-125', 'a 125-325', 'b 325-625']);
  assert.equal(rig.graph.sources[0]!.connectedTo, rig.graph.gains[0]);
  assert.equal(rig.player.queuedAudioMs(), 625);
  assert.partialDeepStrictEqual(rig.player.snapshot(), { activeItemId: 'a', planCount: 2, scheduledSourceCount: 3 });
  // One millisecond before "a" ends, the next subtitle must not show yet.
  rig.clock.tick(324);
  assert.deepEqual(rig.shown, ['a!']);
  rig.clock.tick(1);
  assert.deepEqual([rig.shown, rig.player.isNaturallyIdle()], [['a!', null, 'b!'], false]);
  rig.clock.tick(300);
  assert.deepEqual([rig.outcomes, rig.drops], [{ a: true, b: true }, []]);
  assert.deepEqual([rig.player.isNaturallyIdle(), rig.clock.pendingTimers], [true, 0]);
});

// The default lead is 25 ms, and a lead of 1 ms is raised to 5.
for (const [startLeadSeconds, late] of [
  [undefined, 'a 1025-1125'],
  [0.001, 'a 1005-1105'],
] as const)
  test(`with a lead of ${startLeadSeconds}, a packet that comes after its sentence ran dry plays as ${late}`, () => {
    const rig = new IntegratedRig({ startLeadSeconds });
    rig.open('a');
    rig.push(100);
    rig.clock.tick(1000);
    rig.push(100);
    assert.equal(rig.played[1], late);
  });

test('reports name the sentence and its connection', () => {
  const rig = new IntegratedRig({ streamingAudio: false });
  rig.player.startSentence({ id: 'a', translatedText: '', sourceText: '', createdAtMs: 0, diagnosticGeneration: 7 });
  rig.push(100, 50);
  rig.clock.tick(15_000);
  const sentence = { itemId: 'a', generation: 7 };
  const second = { ...sentence, scheduledDurationMs: 50 };
  // The second packet waits for the lead and the first packet, 25 + 100 ms; its 50 ms at 24,000
  // samples a second are 1200 samples.
  const scheduled = { ...second, scheduledDelayMs: 125, sampleRate: RATE, decodedSamples: 1200 };
  assert.deepEqual([rig.told('onAudioScheduled')[1], rig.told('onNodeEnded')[1]], [scheduled, second]);
  assert.deepEqual(rig.told('onFirstAudioScheduled'), [
    { itemId: 'a', scheduledDelayMs: 25, startAtContextTime: 0.025 },
  ]);
  // Both packets had already been scheduled, so the timeout reports the sentence with no chunk
  // left in it.
  assert.deepEqual(rig.told('onDrop'), [
    { ...sentence, reason: 'provider-done-timeout', chunkCount: 0, decodedSamples: 0 },
  ]);
});

test('a long pause is shortened, and a short one at the end is played when the sentence closes', () => {
  const rig = new IntegratedRig();
  rig.open('a');
  // The two silent packets in the middle form one pause of 1000 ms, of which 120 remain. The last
  // 250 ms are kept whole.
  for (const packet of [level(97, 100), level(0, 200), level(0, 800), level(97, 100), level(0, 250)])
    rig.player.pushPcm(packet, RATE);
  rig.player.finishSentence();
  const expected = concatPcm16([level(97, 100), level(0, 120), level(97, 100), level(0, 250)]);
  assert.deepEqual(concatPcm16(rig.graph.sources.map((source) => source.samples)), expected);
  assert.deepEqual(concatPcm16(rig.told('onBeforeAudioSchedule')), expected);
});

/** With the graph's lead, two seconds that are played at normal speed. */
const TWO_SECONDS = [500, 500, 475, 500];

test('a backlog is played faster in steps, nothing of it is lost, and each sentence begins at its own pace', () => {
  const rig = new IntegratedRig();
  // After two seconds at normal speed, 1050 ms are pressed into 1000 at 1.05. With 3000 ms queued,
  // the next 1100 become 1000 at 1.1, so "a" ends at 4000.
  rig.say('a', ...TWO_SECONDS, 350, 350, 350, 275, 275, 275, 275);
  // The first 200 ms play as spoken. With 4200 ms queued, the other 1150 become 1000 at 1.15,
  // which brings the total to 5200.
  rig.say('b', 200, 230, 230, 230, 230, 230);
  const stretches = rig.told('onTimeStretch').map((s) => [s.itemId, s.requestedRate, s.inputSamples, s.outputSamples]);
  assert.deepEqual(stretches, [
    ['a', 1.05, 25_200, 24_000],
    ['a', 1.1, 26_400, 24_000],
    ['b', 1.15, 27_600, 24_000],
  ]);
  assert.ok(rig.played.includes('b 4000-4200'));
  assert.equal(rig.player.queuedAudioMs(), 5200);
  rig.clock.tick(5200);
  assert.deepEqual(rig.outcomes, { a: true, b: true });
});

test('without catch-up a backlog plays as it came', () => {
  const rig = new IntegratedRig({ catchupPlayback: false });
  rig.say('a', 9000, 1000);
  assert.equal(rig.played.at(-1), 'a 9525-10025');
});

test('the voice keeps up with sentences that come whole, in one packet each', () => {
  const rig = new IntegratedRig();
  for (let sentence = 0; sentence < 60; sentence++) {
    // Each sentence lasts 4.8 s, but the next one comes after 4 s. Without catch-up the voice
    // would fall 0.8 s further behind each time, which makes 48 s after sixty sentences.
    rig.say(`${sentence}`, 4800);
    rig.clock.tick(4000);
  }
  assert.ok(rig.player.queuedAudioMs() < 4000, `${rig.player.queuedAudioMs()} ms behind`);
});

test('when the provider stalls, the compressor gives up what it holds before the voice runs dry', () => {
  const rig = new IntegratedRig();
  rig.open('a');
  rig.push(...TWO_SECONDS, 210);
  rig.clock.tick(1999);
  assert.deepEqual(rig.told('onTimeStretch'), []);
  rig.clock.tick(1);
  // The 210 ms that followed the first two seconds are played at 1.05, and 210 / 1.05 leaves 200.
  assert.equal(rig.player.queuedAudioMs(), 200);
});

test('a text reaches the sentence of its unit, also after its audio is complete, and a final one stays', () => {
  const rig = new IntegratedRig();
  const update = (textUnitId: string, translatedText: string, translationFinal: boolean, sourceText = '') =>
    rig.player.updateReceivingSentence({ textUnitId, translatedText, translationFinal, sourceText });
  for (const id of ['a', 'b']) {
    rig.open(id, ` ${id} `);
    rig.push(100);
    rig.player.finishSentence();
  }
  // The draft for " a" still succeeds: its translation yields to the final "One.", but its source
  // text is taken over.
  const answers = [update('b', 'Two', false), update('a', 'One.', true), update(' a', 'On', false, '一')];
  assert.deepEqual([...answers, update('c', 'Three', true)], [true, true, true, false]);
  rig.clock.tick(125);
  // By now "a" has ended, so the update returns false, yet nothing is reported as dropped.
  assert.equal(update('a', 'Late.', true), false);
  assert.deepEqual([rig.shown, rig.drops], [['a!', 'One.', 'One.', null, 'Two'], []]);
  assert.equal(rig.told('onSubtitle')[2]!.sourceText, '一');
});

test('after subtitles only, what is on the graph plays out and no new sentence is heard', () => {
  const rig = new IntegratedRig();
  rig.say('a', 100);
  rig.open('b');
  rig.push(100);
  // No chunk is dropped, because the packet of "b" is already on the graph. It plays out, but
  // without a subtitle.
  assert.deepEqual(rig.player.requestSubtitleOnly(), { currentProtected: true, droppedSentences: 1, droppedChunks: 0 });
  assert.equal(rig.player.requestSubtitleOnly().droppedSentences, 0);
  assert.deepEqual([rig.push(100), rig.player.finishSentence(), rig.say('c', 100)], [false, false, false]);
  assert.deepEqual(rig.drops, [
    'subtitle-only-audio-packet b 1',
    'subtitle-only-new-sentence c 0',
    'subtitle-only-audio-packet c 1',
  ]);
  assert.equal(rig.timesReady, 0);
  rig.clock.tick(225);
  assert.deepEqual([rig.played, rig.shown, rig.timesReady], [['a 25-125', 'b 125-225'], ['a!', null], 1]);
  assert.equal(rig.player.isNaturallyIdle(), true);
});

test('after subtitles only, the sentence that is being heard still takes its packets', () => {
  const rig = new IntegratedRig();
  rig.open('a');
  rig.push(100);
  rig.player.requestSubtitleOnly();
  assert.deepEqual([rig.push(100), rig.player.finishSentence()], [true, true]);
  rig.clock.tick(225);
  assert.deepEqual([rig.outcomes, rig.timesReady], [{ a: true }, 1]);
});

test('a lost connection leaves only the sentence that is being heard, and the next one follows it at once', () => {
  const rig = new IntegratedRig();
  rig.say('a', 100);
  rig.say('b', 100);
  rig.open('c');
  rig.push(100);
  assert.deepEqual(rig.player.flushPendingForAcousticRecovery(), {
    currentProtected: true,
    protectedItemId: 'a',
    droppedSentences: 2,
    droppedChunks: 0,
    acceptingSpeech: true,
  });
  // "b" and "c" are cut 225 and 325 ms before they would have ended, and "d" then takes the place
  // of "b" at 125 ms.
  assert.deepEqual(rig.cancelled, ['acoustic-input-recovery b 225', 'acoustic-input-recovery c 325']);
  rig.say('d', 100);
  // A minute without a drop shows that the unfinished "c" left no deadline behind.
  rig.clock.tick(60_000);
  assert.deepEqual([rig.played, rig.drops], [['a 25-125', 'd 125-225'], []]);
  assert.deepEqual(rig.outcomes, { a: true, b: false, c: false, d: true });
});

test('a drain plays all that has arrived of the current sentence, and then takes nothing', async () => {
  const rig = new IntegratedRig();
  rig.open('a');
  // This gives 2000 ms at normal speed and 1050 ms that the drain must let out at 1.05, so the end
  // comes at 3000.
  rig.push(...TWO_SECONDS, 350, 350, 350);
  let drained = false;
  const drain = rig.player.drainCurrentReceivedAudio();
  void drain.then(() => (drained = true));
  assert.equal(rig.player.drainCurrentReceivedAudio(), drain);
  assert.deepEqual([rig.push(100), rig.player.finishSentence(), rig.open('b'), rig.drops], [false, false, false, []]);
  await rig.clock.advance(2999);
  assert.equal(drained, false);
  await rig.clock.advance(1);
  assert.deepEqual([drained, rig.outcomes, rig.clock.pendingTimers], [true, { a: true }, 0]);
});

test('a drain ends at once when nothing plays, and a second after its audio when the graph stands still', async () => {
  await new IntegratedRig().player.drainCurrentReceivedAudio();
  const rig = new IntegratedRig();
  // The drain cannot count on nodes ending here and falls back on time: 2000 ms of audio and one
  // second more.
  rig.graph.state = 'suspended';
  rig.say('a', ...TWO_SECONDS);
  const drain = rig.player.drainCurrentReceivedAudio();
  rig.clock.tick(2999);
  assert.equal(rig.player.snapshot().stopped, false);
  rig.clock.tick(1);
  assert.equal(rig.player.snapshot().stopped, true);
  await drain;
});

test('a stop silences everything once and for all', () => {
  const rig = new IntegratedRig();
  rig.say('a', 100);
  rig.open('b');
  rig.push(100);
  rig.clock.tick(50);
  rig.player.stop('session-handoff');
  rig.player.stop();
  // The empty packet is reported even after a stop, while the refused sentence is not.
  assert.deepEqual([rig.say('c', 100), rig.push(0)], [false, false]);
  rig.clock.tick(0);
  // The numbers are what was left at 50 ms, 125 - 50 and 225 - 50; the second stop adds nothing.
  assert.deepEqual(rig.cancelled, ['session-handoff a 75', 'session-handoff b 175']);
  assert.deepEqual([rig.played, rig.shown, rig.outcomes, rig.drops], [[], ['a!', null], {}, ['empty-packet - 1']]);
  assert.deepEqual([rig.clock.pendingTimers, rig.player.queuedAudioMs(), rig.player.isNaturallyIdle()], [0, 0, false]);
});

test('a callback that throws is reported, and the voice goes on', () => {
  // onError throws as well, and that must neither spread nor be reported again.
  const rig = new IntegratedRig({}, { onSubtitle: () => assert.fail(), onError: () => assert.fail() });
  assert.equal(rig.say('a', 100), true);
  assert.deepEqual(rig.told('onError'), ['字幕回调异常；声音状态仍按实际 WebAudio 结果记录']);
});

const callbacks = [
  'onSubtitle',
  'onBeforeAudioSchedule',
  'onTimeStretch',
  'onAudioScheduled',
  'onNodeEnded',
  'onNodeCancelled',
  'onDrop',
  'onSentenceDone',
] as const;
for (const name of callbacks)
  test(`a stop from within ${name} leaves no sound and no timer`, () => {
    // If the callback never came, the count would stay at -1 and the test would fail.
    let startedBeforeStop = -1;
    function stop(): void {
      // Only the first call records the count, since the stop itself may bring the same callback
      // again.
      if (startedBeforeStop < 0) startedBeforeStop = rig.graph.sources.length;
      rig.player.stop();
    }
    const rig: IntegratedRig = new IntegratedRig({}, { [name]: stop });
    rig.say('a', 2000, 1000, 1000);
    rig.open('b');
    rig.push(100);
    rig.clock.tick(2025);
    // Opening "c" inside "b" breaks the order and so provokes a drop, unless the player has
    // already stopped.
    rig.open('c');
    rig.clock.tick(0);
    assert.deepEqual([rig.graph.sources.length, rig.clock.pendingTimers], [startedBeforeStop, 0]);
    assert.deepEqual(rig.told('onError'), []);
  });

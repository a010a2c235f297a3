/*
 * Feeds the player broken, late or refused input and checks what is dropped, cut, reported and
 * still heard. Each fault in the table strikes once sentence "a" is scheduled, and one shared test
 * expects the voice to end after it. The later tests cover the room for waiting sentences, the
 * deadline 15 s after the last packet, and sentences withheld or rejected for translation safety.
 * Time passes through the rig's clock, so deadlines are tested to the millisecond.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { IntegratedRig, level, RATE } from '../testing/integrated-rig.ts';

const UNPLAYABLE = '厂商一体式声音无法安全安排，已停止后续译音，避免字幕与声音错句';

interface Fault {
  readonly strike: (rig: IntegratedRig) => unknown;
  /**
   * Each entry is the reason, the sentence or a dash, and the number of packets lost.
   */
  readonly drops: readonly string[];
  /** The reason for which the audio of sentence "b" is cut. */
  readonly cut?: string;
  readonly error?: string;
}

/**
 * Opens "b" with 100 ms of audio before the fault; afterwards its end must no longer count as a
 * success.
 */
const inSentence = (strike: Fault['strike']) => (rig: IntegratedRig) => {
  rig.open('b');
  rig.push(100);
  strike(rig);
  assert.equal(rig.player.finishSentence(), false);
};
const unplayable = { drops: ['webaudio-schedule-failed b 1'], cut: 'webaudio-schedule-failed', error: UNPLAYABLE };

const faults: Record<string, Fault> = {
  'a packet outside a sentence': { strike: (rig) => rig.push(100), drops: ['orphan-audio-packet - 1'] },
  'an end outside a sentence': { strike: (rig) => rig.player.finishSentence(), drops: ['orphan-sentence-done - 0'] },
  'a sentence without audio': { strike: (rig) => rig.say('b'), drops: ['provider-done-without-audio b 0'] },
  'a sentence inside a sentence': {
    strike: inSentence((rig) => [rig.open('c'), rig.push(100)]),
    drops: ['overlapping-sentence-start b 0', 'overlapping-sentence-start c 1'],
    cut: 'overlapping-sentence-start',
  },
  'a text that does not say whether it is final': {
    strike: inSentence((rig) => rig.player.updateReceivingSentence({ textUnitId: 'b' })),
    drops: ['invalid-text-update b 0'],
    cut: 'invalid-text-update',
  },
  'a graph that refuses': {
    strike: inSentence((rig) => [(rig.graph.refusesToStart = true), rig.push(100)]),
    ...unplayable,
  },
  'a change of the sample rate': {
    strike: inSentence((rig) => rig.player.pushPcm(level(98, 10), 16_000)),
    ...unplayable,
  },
  'no sample rate in a sentence': {
    strike: inSentence((rig) => rig.player.pushPcm(level(98, 10), NaN)),
    ...unplayable,
  },
  'no sample rate outside a sentence': {
    strike: (rig) => rig.player.pushPcm(level(98, 10), 0),
    drops: ['webaudio-schedule-failed - 1'],
    error: '厂商一体式声音采样率无效，已停止后续译音',
  },
};
for (const [title, { strike, drops, cut, error }] of Object.entries(faults))
  test(`${title} ends the voice, after the sentence that is being heard`, () => {
    const rig = new IntegratedRig();
    rig.say('a', 500);
    strike(rig);
    assert.deepEqual(rig.drops, drops);
    // The cut "b" was 625 ms from its end: 25 ms of lead, 500 ms of "a" and its own 100 ms.
    assert.deepEqual([rig.cancelled, rig.told('onError')], [cut ? [`${cut} b 625`] : [], error ? [error] : []]);
    assert.deepEqual([rig.say('z', 100), rig.timesReady], [false, 0]);
    rig.clock.tick(525);
    assert.deepEqual([rig.played, rig.shown, rig.timesReady], [['a 25-525'], ['a!', null], 1]);
    assert.deepEqual([rig.player.isNaturallyIdle(), rig.clock.pendingTimers], [true, 0]);
  });

test('when the sentence that is being heard fails, its subtitle goes and subtitles only is ready at once', () => {
  const rig = new IntegratedRig();
  rig.graph.refusesToStart = true;
  rig.say('a', 100);
  assert.deepEqual([rig.shown, rig.timesReady], [['a!', null], 1]);
  assert.partialDeepStrictEqual(rig.told('onSentenceDone'), [{ playable: false, scheduleFailed: true }]);
});

// No limit and a fractional one both give room for 20, and 500 is capped at 100.
for (const [maxPendingSentencePlans, room] of [
  [undefined, 20],
  [2.5, 20],
  [500, 100],
] as const)
  test(`with a limit of ${maxPendingSentencePlans}, sentence ${room + 1} is one too many`, () => {
    const rig = new IntegratedRig({ maxPendingSentencePlans });
    for (let sentence = 0; sentence < room; sentence++) assert.ok(rig.say(`a${sentence}`, 10));
    rig.say('b', 10);
    // The start is refused without a packet, and its one packet is then dropped for the same
    // reason.
    assert.deepEqual(rig.drops, ['sentence-plan-capacity b 0', 'sentence-plan-capacity b 1']);
    assert.equal(rig.player.snapshot().subtitleOnlyRequested, true);
  });

test('a sentence is over 15 s after its last packet, whatever texts come, and the next one is heard', () => {
  const rig = new IntegratedRig();
  rig.open('a');
  rig.clock.tick(10_000);
  rig.push(100);
  rig.clock.tick(14_999);
  // The packet at 10,000 ms moved the deadline to 25,000; this text at 24,999 does not move it
  // again.
  rig.player.updateReceivingSentence({ textUnitId: 'a', translationFinal: false });
  assert.deepEqual(rig.outcomes, {});
  rig.clock.tick(1);
  assert.deepEqual([rig.drops, rig.outcomes, rig.timesReady], [[], { a: true }, 0]);
  assert.equal(rig.clock.pendingTimers, 0);
  assert.equal(rig.say('b', 100), true);
});

test('a sentence goes on after the computer has slept in it, whichever wakes first, its timer or its next packet', () => {
  for (const first of ['timer', 'packet']) {
    let sleptMs = 0;
    // Only the time that the player reads jumps by an hour; the rig's timers keep their own clock.
    const rig: IntegratedRig = new IntegratedRig({ now: () => rig.clock.now() + sleptMs });
    rig.open('a');
    rig.push(100);
    sleptMs = 3_600_000;
    if (first === 'timer') rig.clock.tick(15_000);
    assert.equal(rig.push(100), true, first);
    // The first packet after waking starts a new 15 s, so 14,999 ms later the sentence is still
    // open.
    rig.clock.tick(14_999);
    assert.equal(rig.player.finishSentence(), true, first);
    assert.deepEqual(rig.drops, [], first);
  }
});

test('a seller who speaks for ten minutes without a pause is heard to the end', () => {
  const rig = new IntegratedRig();
  rig.open('a');
  // Forty gaps of 14.9 s make 596 s, and each gap is 100 ms short of the deadline.
  for (let packet = 0; packet < 40; packet++) {
    rig.clock.tick(14_900);
    assert.ok(rig.push(1000));
  }
  assert.ok(rig.player.finishSentence());
  assert.deepEqual([rig.drops, rig.cancelled], [[], []]);
});

test('without timers or names in the packets, a deadline is found by a tick or by the packet that missed it', () => {
  const [ticked, pushed] = [0, 1].map(() => {
    const rig = new IntegratedRig({ enableInternalWatchdog: false, streamingAudio: false });
    rig.open('a');
    rig.clock.tick(15_000);
    return rig;
  });
  // The first call names a time before the deadline, the second reads the clock at 15,000 ms, and
  // the third finds the sentence already gone.
  assert.deepEqual([ticked!.player.tick(14_999), ticked!.player.tick(), ticked!.player.tick()], [false, true, false]);
  // The late packet is queued before the deadline is checked, so the drop below includes it: one
  // chunk, one second of samples.
  assert.equal(pushed!.push(1000), false);
  assert.deepEqual(pushed!.told('onDrop'), [
    { reason: 'provider-done-timeout', itemId: 'a', chunkCount: 1, decodedSamples: RATE },
  ]);
});

test('a refused sentence that is never finished is forgotten 15 s after its last packet', () => {
  const rig = new IntegratedRig();
  rig.player.requestSubtitleOnly();
  rig.open('a');
  rig.clock.tick(10_000);
  rig.push(100);
  rig.clock.tick(14_999);
  // The player is not idle while it still expects packets of the refused sentence.
  assert.equal(rig.player.isNaturallyIdle(), false);
  rig.clock.tick(1);
  assert.deepEqual([rig.drops.at(-1), rig.player.isNaturallyIdle()], ['translation-safety-boundary-timeout a 0', true]);
});

test('a withheld sentence is skipped and the voice goes on; one that is being heard cannot be withheld', () => {
  const rig = new IntegratedRig();
  const withhold = (id: string) => rig.player.ignoreNextProviderSentenceForTranslationSafety(id);
  // Names are trimmed and a blank one is refused.
  assert.deepEqual([withhold(' b '), withhold(' '), rig.say('a', 100), withhold('a')], [true, false, true, false]);
  rig.say('b', 100);
  rig.open('c');
  // Rejected after its start but before its first packet, so the packet is what the drops show for
  // "c".
  assert.equal(rig.player.rejectSentenceForTranslationSafety('c'), true);
  rig.push(100);
  rig.player.finishSentence();
  rig.say('d', 100);
  // "d" follows "a" directly; the skipped sentences leave no gap.
  assert.deepEqual(rig.played, ['a 25-125', 'd 125-225']);
  assert.deepEqual(
    rig.drops,
    ['b 0', 'b 1', 'c 1'].map((drop) => `translation-safety-blocked ${drop}`),
  );
});

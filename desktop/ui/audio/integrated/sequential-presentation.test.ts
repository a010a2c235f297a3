/*
 * Runs a player without direct presentation through a test rig, and compares what was played,
 * shown and dropped with exact lists. Time moves by the ticks of the rig's clock, so starts and
 * ends can be given to the millisecond. An entry of `played` names the sentence with its start and
 * end; an entry of `drops` gives the reason, the sentence and a number of chunks. With streaming
 * off as well, a sentence cannot start before its final text is there.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { IntegratedRig } from '../testing/integrated-rig.ts';

const inSequence = { directPresentation: false, streamingAudio: false };
const finalText = (textUnitId: string) => ({ textUnitId, translationFinal: true, translatedText: 'Final.' });

test('a sentence waits for the one before, and for its final text', () => {
  const rig = new IntegratedRig(inSequence);
  rig.say('a', 100, 100);
  // The blank unit id is trimmed to null, so b belongs to no unit until a final text brings one.
  rig.open('b', ' ');
  rig.push(100);
  assert.equal(rig.player.futureQueuedAudioMs(), 100);
  rig.clock.tick(1000);
  // The text for a comes after a has ended. The second update is refused because b has no unit and
  // the text is not final. The third lets b start at 1025, and the fourth finds its subtitle
  // frozen.
  const updates = [finalText('a'), { ...finalText('b'), translationFinal: false }, finalText('b'), finalText('b')];
  assert.deepEqual(
    updates.map((update) => rig.player.updateReceivingSentence(update)),
    [false, false, true, false],
  );
  assert.deepEqual(rig.played, ['a 25-125', 'a 125-225', 'b 1025-1125']);
  assert.deepEqual([rig.shown, rig.drops], [['a!', null, 'Final.'], ['text-update-after-playback-start b 0']]);
});

test('a sentence whose final text does not come in time is skipped', () => {
  const rig = new IntegratedRig(inSequence);
  for (const id of ['a', 'b']) {
    rig.open(id, id);
    rig.push(100);
    rig.player.finishSentence();
  }
  rig.player.updateReceivingSentence(finalText('b'));
  rig.clock.tick(4000);
  // b has its text at once but must wait behind a. With the same lead of 25 ms as above, its start
  // at 3625 means that a was given up at 3600.
  assert.deepEqual([rig.played, rig.drops], [['b 3625-3725'], ['translation-safety-timeout a 1']]);
  assert.equal(rig.clock.pendingTimers, 0);
});

test('the text of another unit ends the voice', () => {
  const rig = new IntegratedRig(inSequence);
  rig.open('a', 'a');
  rig.push(100);
  // No sentence has unit b, so the update falls to the one being received, and its unit is a.
  rig.player.updateReceivingSentence(finalText('b'));
  assert.deepEqual([rig.drops, rig.timesReady], [['cross-unit-text-update a 0', 'cross-unit-text-update a 1'], 1]);
});

test('a sentence whose subtitle cannot be shown is not played', () => {
  const rig = new IntegratedRig(inSequence, { onSubtitle: () => assert.fail() });
  rig.say('a', 100);
  assert.deepEqual([rig.played, rig.drops, rig.timesReady], [[], ['subtitle-publish-failed a 1'], 1]);
});

for (const [streamingAudio, dropped, outcomes] of [
  [true, 1, { a: true, b: false, c: true }],
  [false, 2, { a: true, b: false, c: false }],
] as const)
  test(`a severe backlog costs ${streamingAudio ? 'the oldest waiting sentence' : 'the voice'}`, () => {
    const rig = new IntegratedRig({ ...inSequence, streamingAudio });
    rig.say('a', 100);
    // These 5000 ms alone are not above the threshold; the 1 ms of c is what tips it.
    rig.say('b', 5000);
    rig.say('c', 1);
    rig.clock.tick(1000);
    const backlog = { queuedAudioMs: 5001, thresholdMs: 5000, protectedItemId: 'a' };
    const counts = { droppedSentenceCount: dropped, droppedChunkCount: dropped };
    assert.deepEqual([rig.told('onSevereBacklog'), rig.outcomes], [[{ ...backlog, ...counts }], outcomes]);
  });

test('a sentence that the backlog dropped does not time out while its packets still come', () => {
  const rig = new IntegratedRig({ directPresentation: false });
  rig.say('a', 100);
  rig.open('b');
  for (const durationMs of [5001, 100, 100]) {
    assert.equal(rig.push(durationMs), false);
    rig.clock.tick(10_000);
  }
  rig.player.finishSentence();
  assert.deepEqual([rig.drops, rig.say('c', 100)], [Array(3).fill('severe-backlog-future-sentence b 1'), true]);
});

test('a stop tells of the audio that still waited', () => {
  const rig = new IntegratedRig(inSequence);
  rig.say('a', 100);
  rig.say('b', 100, 100);
  rig.player.stop('session-handoff');
  assert.deepEqual(rig.drops, ['session-handoff-buffered-audio b 2']);
});

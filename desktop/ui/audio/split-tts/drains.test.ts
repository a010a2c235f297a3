/*
 * Covers the ways in which a busy player gives up work: flush, cancellation by source, failure of
 * the voice, an empty wallet and the change to subtitles only. Most tests start from `busyPlayer`,
 * which holds cues in each stage at once, make one request, and let `playOut` finish what is left.
 * The subtitles shown then tell which sentences survived. In the expected times each cue takes 25
 * ms more than its audio.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { connectedRig, cuesOf, type SplitTtsRig } from '../testing/split-tts-rig.ts';
import { serviceError } from '../testing/tts-frames.ts';

/** a1 is heard, a2 and b1 have their audio, b2 is being synthesized, c1 and d1 are queued, e1 is deferred. */
async function busyPlayer(callbacks?: Parameters<typeof connectedRig>[1]) {
  const rig = await connectedRig({ maxPendingItems: 2 }, callbacks);
  // The first letter of a sentence's first cue is its source key, so 'a1' and 'a2' share the key
  // 'a'.
  for (const cues of [['a1', 'a2'], ['b1', 'b2'], ['c1'], ['d1']])
    rig.player.enqueueBatch(cuesOf(...cues), cues[0]![0]);
  rig.answer(1000, 1000, 1000);
  // The response for b2 is begun but not ended, which keeps it in synthesis until `playOut` ends
  // it.
  rig.begin(100);
  rig.player.enqueueBatch(cuesOf('e1'), 'e');
  return rig;
}

/** Lets the server answer whatever is still asked, and everything play out. */
async function playOut(rig: SplitTtsRig) {
  rig.more(100);
  rig.end();
  rig.clock.tick(5000);
  // Each round answers one more cue and plays its 100 ms, until neither queued nor deferred
  // sentences are left.
  while (!(await rig.player.waitForIdle(0))) {
    rig.answer(100);
    rig.clock.tick(125);
  }
}

test('a flush keeps only the sentence being heard, ignores the audio still coming, and takes new sentences', async () => {
  const rig = await busyPlayer();
  assert.deepEqual(rig.player.flushPendingForAcousticRecovery(), {
    droppedParentBatches: 4,
    currentProtected: true,
    protectedParentBatches: 1,
    acceptingSpeech: true,
  });
  rig.player.enqueue('new');
  await playOut(rig);
  assert.deepEqual(rig.shown, ['a1', 'a2', 'new']);
  // Responses 3 and 4 belong to b1 and b2, whose sentence was flushed. c1, d1 and e1 were never
  // requested, so 'new' gets response 5.
  assert.deepEqual(
    rig.played.map(([response]) => response),
    [1, 2, 5],
  );
  // Sentences are counted here, not cues: b, c, d and e make 4, although b has two cues.
  assert.partialDeepStrictEqual(rig.snapshot, { droppedItems: 4, protectedParentBatches: 0 });
});

test('a sentence stays protected in the pause between two of its cues', async () => {
  const rig = await connectedRig();
  rig.player.enqueueBatch(cuesOf('a1', 'a2'));
  rig.answer(100);
  // a1 ends after 125 ms and a2 has no audio yet, so nothing is playing when the flush comes.
  rig.clock.tick(500);
  assert.partialDeepStrictEqual(rig.player.flushPendingForAcousticRecovery(), { currentProtected: true });
  rig.answer(100);
  assert.deepEqual(rig.shown, ['a1', 'a2']);
});

/**
 * The sentence being heard is protected from its own key. Any other is cancelled whole, even b,
 * which already has audio, and e, which is only deferred. An empty key matches none.
 */
const conflicts = [
  ['a', 0, true, 'a1 a2 b1 b2 c1 d1 e1'],
  ['b', 1, false, 'a1 a2 c1 d1 e1'],
  ['c', 1, false, 'a1 a2 b1 b2 d1 e1'],
  ['e', 1, false, 'a1 a2 b1 b2 c1 d1'],
  ['', 0, false, 'a1 a2 b1 b2 c1 d1 e1'],
] as const;
for (const [key, droppedParentBatches, currentProtected, shown] of conflicts) {
  test(`cancelling the source "${key}" leaves ${shown}`, async () => {
    const rig = await busyPlayer();
    assert.deepEqual(rig.player.cancelUnplayedBySource(key), { droppedParentBatches, currentProtected });
    await playOut(rig);
    assert.equal(rig.shown.join(' '), shown);
  });
}

test('when the voice fails, every unheard cue is handed back once and in order, and the audible one ends', async () => {
  const handedBack: string[] = [];
  const rig: SplitTtsRig = await busyPlayer({
    onStatus(status) {
      // The cues are drained inside the status callback, while the failure is still being handled.
      // Since they are taken here, `onSubtitleFallback` must not report them again.
      if (status === 'failed')
        handedBack.push(...rig.player.drainUnplayedForSubtitleFallback().map(({ text }) => text));
    },
  });
  rig.socket.receive(serviceError);
  assert.deepEqual(handedBack, ['a2', 'b1', 'b2', 'c1', 'd1', 'e1']);
  assert.deepEqual([rig.told('onSubtitleFallback'), rig.player.enqueue('late')], [[], null]);
  rig.clock.tick(5000);
  // The audio of a1 had arrived completely, so it plays to its end: 1000 + 25 ms.
  assert.deepEqual(rig.subtitles, [
    [0, 'a1'],
    [1025, ''],
  ]);
  assert.equal(await rig.player.waitForIdle(0), true);
});

test('an empty wallet hangs up at once, and plays what has arrived of the sentence being heard', async () => {
  const rig = await connectedRig();
  rig.player.enqueueBatch(cuesOf('a1', 'a2', 'a3'));
  rig.player.enqueue('b1');
  rig.answer(1000);
  rig.begin(300);
  const drain = rig.player.drainCurrentReceivedAudio();
  assert.equal(rig.player.drainCurrentReceivedAudio(), drain);
  assert.deepEqual(rig.socket.closedWith, [1000, 'wallet_insufficient']);
  const settledAt = drain.then(rig.clock.now);
  await rig.clock.advance(5000);
  // a1 ends at 1025 ms, and the 300 ms received of a2 end at 1025 + 300 + 25 = 1350. Nothing had
  // arrived of a3, and b1 is another sentence.
  assert.deepEqual([await settledAt, rig.shown, rig.graph.state], [1350, ['a1', 'a2'], 'running']);
});

test('that drain ends at once in silence, and by a stop when the graph has stalled', async () => {
  await (await connectedRig()).player.drainCurrentReceivedAudio();

  const rig = await connectedRig();
  rig.graph.state = 'suspended';
  rig.player.enqueue('a1');
  rig.begin(500);
  const settledAt = rig.player.drainCurrentReceivedAudio().then(rig.clock.now);
  await rig.clock.advance(5000);
  // The 500 ms of audio would need 525 ms, but a suspended graph does not play them. The drain
  // settles 1000 ms after that and closes the graph.
  assert.deepEqual([await settledAt, rig.graph.state], [1525, 'closed']);
});

/**
 * The first request still plays b, which has begun to arrive, and gives up c, d and e. The second
 * also keeps the queued c and d, but not the deferred e.
 */
const subtitleOnlyRequests = [
  ['requestSubtitleOnlyAfterCurrent', { droppedItems: 3, currentProtected: true }, 'a1 a2 b1 b2'],
  ['requestSubtitleOnlyAfterExistingQueue', { preservedPendingItems: 4, currentProtected: true }, 'a1 a2 b1 b2 c1 d1'],
] as const;
for (const [request, result, shown] of subtitleOnlyRequests) {
  test(`${request} is ready after ${shown}`, async () => {
    const rig = await busyPlayer();
    assert.deepEqual(rig.player[request](), result);
    assert.equal(rig.snapshot.subtitleOnlyReady, false);
    await playOut(rig);
    assert.deepEqual([rig.shown.join(' '), rig.snapshot.subtitleOnlyReady], [shown, true]);
  });
}

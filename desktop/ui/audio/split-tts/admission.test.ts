/*
 * Drives the whole player through a rig with a simulated clock and server, and checks what becomes
 * of sentences that find the queue full. An array with items means queued, an empty one deferred,
 * and null refused. The order of `answer` and `tick` matters: the first delivers audio and the
 * second plays it, which frees places for the sentences behind.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { connectedRig, cuesOf, SplitTtsRig } from '../testing/split-tts-rig.ts';

test('refuses a blank sentence silently, and one of too many cues aloud', () => {
  const rig = new SplitTtsRig();
  // One blank cue refuses the whole sentence, also when another has text.
  assert.equal(rig.player.enqueueBatch(cuesOf('one', ' \n')), null);
  assert.deepEqual(rig.told('onQueueOverflow'), []);
  assert.equal(rig.player.enqueueBatch(cuesOf(...'1234567'.split(''))), null);
  assert.deepEqual(rig.told('onQueueOverflow'), [{ pendingItems: 0, maxPendingItems: 4 }]);
});

test('a flood of sentences is queued, deferred or kept waiting, and spoken in order of arrival', async () => {
  const rig = await connectedRig({ maxPendingItems: 2 });
  const texts = '12345678'.split('');
  // With a limit of 2, sentence 1 goes into synthesis, 2 and 3 are queued, 4 and 5 deferred, and 6
  // to 8 wait. The last three are deferred in their turn, so they also settle with an empty list.
  const results = texts.map((text) => rig.player.enqueueBatchWhenCapacityAvailable(cuesOf(text)));
  assert.equal(rig.player.enqueue('one too many'), null);
  assert.equal(rig.snapshot.pendingItems, 2);
  for (const _ of texts) {
    rig.answer(100);
    rig.clock.tick(125);
  }
  assert.deepEqual(
    (await Promise.all(results)).map((items) => items!.length),
    [1, 1, 1, 0, 0, 0, 0, 0],
  );
  assert.deepEqual(rig.shown, texts);
});

test('a deferred sentence gets its turn when all before it are synthesized, and is never overtaken', async () => {
  const rig = await connectedRig({ maxPendingItems: 2 });
  for (const text of ['1', '2', '3']) {
    rig.player.enqueue(text);
    rig.answer(100);
  }
  // All three have their audio, but those not yet played still fill the limit of 2.
  assert.deepEqual(await rig.player.enqueueBatchWhenCapacityAvailable(cuesOf('deferred')), []);
  rig.clock.tick(3 * 125);
  assert.equal(await rig.player.waitForIdle(0), false);
  rig.player.enqueue('newer');
  rig.answer(100, 100);
  rig.clock.tick(2 * 125);
  assert.deepEqual(rig.shown, ['1', '2', '3', 'deferred', 'newer']);
  assert.equal(await rig.player.waitForIdle(0), true);
});

test('a waiting sentence that went stale is refused and does not block those behind it', async () => {
  const rig = await connectedRig({ maxPendingItems: 1 });
  for (const text of ['1', '2', '3']) rig.player.enqueue(text);
  let isValid = true;
  const stale = rig.player.enqueueBatchWhenCapacityAvailable(cuesOf('stale'), () => isValid);
  const fresh = rig.player.enqueueBatchWhenCapacityAvailable(cuesOf('fresh'));
  const cancelled = rig.player.enqueueBatchWhenCapacityAvailable(cuesOf('cancelled'));
  isValid = false;
  // This answer moves 2 into synthesis and 3 into the queue. The free deferred place is offered to
  // `stale`, which is refused, and then goes to `fresh`; `cancelled` still waits.
  rig.answer(100);
  assert.equal(rig.player.cancelPendingAdmissions({ discardDeferred: true }), 1);
  assert.deepEqual([await stale, await fresh, await cancelled], [null, [], null]);
  assert.equal(rig.snapshot.droppedItems, 1);
});

test('a late source text reaches playing, queued, deferred and future cues that have none', async () => {
  const rig = await connectedRig({ maxPendingItems: 1 });
  rig.player.enqueueBatch(cuesOf('playing'), 'key');
  rig.player.enqueueBatch([{ text: 'queued' }, { text: 'own', sourceText: '自己的' }], 'key');
  rig.player.enqueueBatch(cuesOf('deferred'), 'key');
  rig.begin(100);
  rig.player.bindSourceText('key', ' 原 话 ');
  rig.end();
  for (let cue = 0; cue < 3; cue++) {
    rig.answer(100);
    rig.clock.tick(250);
  }
  // `playing` is listed twice because binding a source text announces the active cue again. The
  // announcements of null are left out.
  assert.deepEqual(
    rig.calls('onSubtitle').flatMap(([text, item]) => (item ? `${text}:${item.sourceText}` : [])),
    ['playing:', 'playing:原 话', 'queued:原 话', 'own:自己的', 'deferred:原 话'],
  );
  assert.equal(rig.player.enqueueBatch(cuesOf('future'), 'key')![0]!.sourceText, '原 话');
});

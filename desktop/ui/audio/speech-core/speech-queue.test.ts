/*
 * Drives the queue through playback, overflow, clearing and refused calls, with a clock that is
 * moved by hand so that recorded times are exact. The subtitle callback writes to a list, which
 * shows both what was displayed and when it was taken away. The refusals share one prepared queue
 * layout and compare its state before and after the call.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SynchronizedSpeechQueue } from './speech-queue.ts';

function queueOf(...ids: string[]) {
  const clock = { time: 100 };
  const subtitles: (string | null)[] = [];
  const queue = new SynchronizedSpeechQueue({
    provider: 'local',
    now: () => clock.time,
    onSubtitleChange: (item) => subtitles.push(item?.translatedText ?? null),
  });
  // The untidy whitespace is deliberate input: the subtitles are expected as "say a", with the
  // line break collapsed. All items are created at time 100.
  queue.enqueueBatch(ids.map((id) => ({ id, translatedText: ` say\n${id}` })));
  // Goes straight from synthesizing to playing, without markReady.
  const play = () => queue.startPlayback(queue.dequeueForSynthesis()!.id);
  return { queue, clock, subtitles, play };
}

test('an item keeps the time of each step, and its subtitle shows while it plays', () => {
  const { queue, clock, subtitles } = queueOf('a', 'b');
  const steps = ['dequeueForSynthesis', 'markReady', 'startPlayback', 'finishPlayback'] as const;
  for (const step of steps) {
    // Moves before the step, so the four steps are stamped 110, 120, 130 and 140.
    clock.time += 10;
    queue[step]('a');
  }
  assert.partialDeepStrictEqual(queue.getItem('a'), {
    state: 'finished',
    synthesisStartedAtMs: 110,
    readyAtMs: 120,
    playbackStartedAtMs: 130,
    playbackEndedAtMs: 140,
  });
  assert.deepEqual(subtitles, ['say a', null]);
  // The remaining item was queued at 100 and the clock stands at 140, hence an age of 40.
  assert.partialDeepStrictEqual(queue.getSnapshot(), { pendingItems: 1, activeItemId: '', oldestPendingAgeMs: 40 });
  // Forgetting removes the finished item but leaves the one that is still queued.
  queue.forget('a');
  queue.forget('b');
  assert.deepEqual([queue.getItem('a'), queue.getItem('b')?.state], [null, 'queued']);
});

test('a full queue drops its oldest for one more, but not for a blank one', () => {
  const { queue } = queueOf('a', 'b', 'c', 'd');
  // The blank text must be refused before room is made, or an item would be lost for nothing.
  assert.throws(() => queue.enqueue(' '), { message: 'Speech item translatedText cannot be empty' });
  assert.equal(queue.getSnapshot().droppedItems, 0);
  queue.enqueue('e');
  assert.equal(queue.getItem('a')?.dropReason, 'queue_capacity');
  assert.partialDeepStrictEqual(queue.getSnapshot(), { pendingItems: 4, droppedItems: 1 });
});

test('clearing fails what plays and drops the rest', () => {
  const { queue, subtitles, play } = queueOf('a', 'b', 'c');
  play();
  // The playing item is not named in the set, yet it is not dropped either.
  assert.deepEqual(
    queue.dropPendingExcept(new Set(['c'])).map(({ id }) => id),
    ['b'],
  );
  // The playing item ends as failed because no transition leads from playing to dropped.
  queue.clear('player_stopped');
  assert.partialDeepStrictEqual(queue.getItem('a'), { state: 'failed', errorMessage: 'player_stopped' });
  assert.partialDeepStrictEqual(queue.getItem('c'), { state: 'dropped', dropReason: 'player_stopped' });
  assert.deepEqual(subtitles, ['say a', null]);
});

const texts = (...all: string[]) => all.map((translatedText) => ({ translatedText }));
/**
 * Each call meets "a" playing, "b" synthesizing and "c" queued.
 */
const refusals: [string, (queue: SynchronizedSpeechQueue, clock: { time: number }) => unknown][] = [
  ['Speech queue batch exceeds the remaining physical cue capacity', (q) => q.enqueueBatch(texts('1', '2', '3', '4'))],
  ['Speech item translatedText cannot be empty', (q) => q.enqueueBatch(texts('1', ' '))],
  ['Illegal speech item transition: playing -> playing', (q) => q.startPlayback('a')],
  ['Illegal speech item transition: queued -> ready', (q) => q.markReady('c')],
  ['Cannot play b; a is still active', (q) => q.startPlayback('b')],
  ['Cannot finish inactive speech item: b', (q) => q.finishPlayback('b')],
  ['Playing speech items must be finished or failed, not dropped', (q) => q.drop('a')],
  ['Unknown speech item: z', (q) => q.fail('z', 'gone')],
  ['Speech item timestamps must be monotonic', (q, clock) => (clock.time--, q.markReady('b'))],
];
for (const [message, act] of refusals) {
  test(`refuses, and changes nothing: ${message}`, () => {
    const { queue, clock, play } = queueOf('a', 'b', 'c');
    clock.time += 10;
    play();
    queue.dequeueForSynthesis();
    // The pending count is included because items added by a half-accepted batch would have other
    // ids and would not show among these three.
    const state = () => [queue.getSnapshot().pendingItems, ...['a', 'b', 'c'].map((id) => queue.getItem(id))];
    // Transitions build new records, so the earlier state is not altered by a later change.
    const before = state();
    assert.throws(() => act(queue, clock), { message });
    assert.deepEqual(state(), before);
  });
}

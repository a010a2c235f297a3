import assert from 'node:assert/strict';
import { getEventListeners } from 'node:events';
import { describe, test } from 'node:test';
import { setImmediate as promisesSettled } from 'node:timers/promises';
import { SerialQueue, SingleFlight, TIMED_OUT, unlessAborted, waitAtMost, withDeadline } from './async.ts';
import { ManualClock } from './testing/manual-clock.ts';

const never = () => new Promise<never>(() => {});
const mustNotRun = () => assert.fail('this work must not run');
const throwing = () => {
  throw new Error('broken');
};

describe('a single flight', () => {
  test('is joined by later callers, also from inside its own work, and is free before they resume', async () => {
    const flight = new SingleFlight<string>();
    let inner: Promise<string> | undefined;
    const first = flight.run(() => {
      inner = flight.run(mustNotRun);
      return 'first';
    });
    assert.equal(inner, first);
    assert.equal(flight.run(mustNotRun), first);
    assert.equal(flight.running, first);
    assert.equal(await first, 'first');
    assert.equal(flight.running, null);
    assert.equal(await flight.run(() => 'second'), 'second');
  });

  test('turns a throw into a failure, and is free after it', async () => {
    const flight = new SingleFlight<string>();
    await assert.rejects(flight.run(throwing), /broken/);
    assert.equal(await flight.run(() => 'again'), 'again');
  });
});

describe('a serial queue', () => {
  test('starts a job only when the one before it has ended', async () => {
    const queue = new SerialQueue();
    const slow = Promise.withResolvers<void>();
    const events: string[] = [];
    void queue.run(() => slow.promise.then(() => events.push('slow')));
    void queue.run(() => events.push('quick'));
    const idle = queue.idle().then(() => events.push('idle'));
    await promisesSettled();
    assert.equal(events.length, 0);
    slow.resolve();
    await idle;
    assert.deepEqual(events, ['slow', 'quick', 'idle']);
  });

  test('gives a failure to its own caller only', async () => {
    const queue = new SerialQueue();
    const failed = assert.rejects(queue.run(throwing), /broken/);
    const idle = queue.idle();
    assert.equal(await queue.run(() => 'next'), 'next');
    await Promise.all([failed, idle]);
  });
});

describe('a deadline', () => {
  function begin(work: () => unknown, timeoutError?: () => Error) {
    const timers = new ManualClock();
    const caller = new AbortController();
    const signals: AbortSignal[] = [];
    const watched = (signal: AbortSignal) => {
      signals.push(signal);
      return work();
    };
    const result = withDeadline(watched, { timeoutMs: 100, timers, signal: caller.signal, timeoutError });
    const leftovers = () => timers.pendingTimers + getEventListeners(caller.signal, 'abort').length;
    return { timers, caller, result, signal: signals[0]!, leftovers };
  }

  test('passes on the outcome of work that ends in time, and leaves nothing behind', async () => {
    const [good, bad] = [begin(() => 'done'), begin(throwing)];
    await assert.rejects(bad.result, /broken/);
    assert.equal(await good.result, 'done');
    assert.equal(good.signal.aborted, false);
    assert.equal(good.leftovers() + bad.leftovers(), 0);
  });

  for (const [timeoutError, expected] of [
    [undefined, { code: TIMED_OUT }],
    [() => new Error('too slow'), { message: 'too slow' }],
  ] as const)
    test(`fails on time with ${JSON.stringify(expected)}, though the work ignores its signal`, async () => {
      const { timers, result, signal, leftovers } = begin(never, timeoutError);
      timers.tick(99);
      assert.equal(signal.aborted, false);
      timers.tick(1);
      assert.equal(signal.aborted, true);
      await assert.rejects(result, expected);
      assert.equal(leftovers(), 0);
    });

  test("fails with the caller's reason when the caller gives up", async () => {
    const { caller, result, signal, leftovers } = begin(never);
    caller.abort(new Error('stopped'));
    assert.equal(signal.aborted, true);
    await assert.rejects(result, /stopped/);
    assert.equal(leftovers(), 0);
  });

  test('starts no work for a caller who has given up already', async () => {
    const signal = AbortSignal.abort(new Error('stopped'));
    await assert.rejects(withDeadline(mustNotRun, { timeoutMs: 100, signal }), /stopped/);
    await assert.rejects(unlessAborted(mustNotRun, signal), /stopped/);
  });
});

test('a limited wait gives the outcome, or undefined when the time is up', async () => {
  const clock = new ManualClock();
  assert.equal(await waitAtMost(Promise.resolve('done'), 100, clock), 'done');
  await assert.rejects(waitAtMost(Promise.reject(new Error('broken')), 100, clock), /broken/);
  assert.equal(clock.pendingTimers, 0);
  const waiting = waitAtMost(never(), 100, clock);
  clock.tick(100);
  assert.equal(await waiting, undefined);
});

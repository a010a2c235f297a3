/*
 * Runs the waiting loops against attempts that refuse with scripted error codes. refuseWith plays
 * the held file, and an injected wait records or counts the pauses, so the asynchronous cases take
 * no real time, while whileHeld does stop the thread. The module under test remembers long-held
 * paths and the brief mode between calls, so each test keeps to a path of its own.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { codedError, errorCode } from '../shared/errors.ts';
import { waitBrieflyWhile, whileHeld, whileHeldAsync } from './held-files.ts';

const ALL_PAUSES = [5, 15, 30, 50, 100, 200, 400, 600, 800, 800];

/** Refuses with each code in turn, and then succeeds. */
function refuseWith(codes: readonly string[]) {
  const left = [...codes];
  return () => {
    const code = left.shift();
    if (code) throw codedError(code);
    return 'done';
  };
}

/**
 * Codes to refuse with, pauses expected, outcome. The order matters: the fourth case outlasts all
 * pauses and leaves 'a' marked as long held, so whatever follows it gets three pauses at most. The
 * last case needs only one.
 */
const cases = [
  [[], [], 'done'],
  [['EACCES', 'EPERM', 'EBUSY'], [5, 15, 30], 'done'],
  [ALL_PAUSES.map(() => 'EBUSY'), ALL_PAUSES, 'done'],
  [[...ALL_PAUSES.map(() => 'EBUSY'), 'EPERM'], ALL_PAUSES, 'EPERM'],
  [['EBUSY', 'ENOSPC'], [5], 'ENOSPC'],
] as const;
for (const [codes, expectedWaits, expectedOutcome] of cases)
  test(`after ${codes.length} refusals, the last of them ${codes.at(-1)}, the outcome is ${expectedOutcome}`, async () => {
    const waits: number[] = [];
    const attempt = refuseWith(codes);
    const wait = async (delayMs: number) => void waits.push(delayMs);
    const outcome = await whileHeldAsync('a', async () => attempt(), wait).catch(errorCode);
    assert.deepEqual([waits, outcome], [expectedWaits, expectedOutcome]);
  });

test('the host waits long while nothing sounds, and briefly during a session', (t) => {
  t.after(() => waitBrieflyWhile(() => true));
  // Every call needs a new attempt, because an attempt uses up its list of codes. Five refusals
  // need 5 + 15 + 30 + 50 + 100 ms; the brief mode gives up at the fourth.
  const fiveRefusals = () => refuseWith(Array(5).fill('EBUSY'));
  waitBrieflyWhile(() => false);
  assert.equal(whileHeld('b', fiveRefusals()), 'done');
  waitBrieflyWhile(() => true);
  assert.throws(() => whileHeld('b', fiveRefusals()), { code: 'EBUSY' });
});

test('a file that is held for good is waited for once, until it has been free again', async () => {
  let waits = 0;
  const wait = async () => {
    waits++;
  };
  const attempt = async (codes: readonly string[]) => {
    waits = 0;
    const refuse = refuseWith(codes);
    await whileHeldAsync('c', async () => refuse(), wait).catch(() => {});
    return waits;
  };
  const forGood = Array(20).fill('EBUSY');
  // The first call uses all ten pauses and marks the path, so the second gets three. The success
  // in the third call removes the mark, and the fourth has ten again.
  assert.deepEqual(
    [await attempt(forGood), await attempt(forGood), await attempt([]), await attempt(forGood)],
    [10, 3, 0, 10],
  );
});

/*
 * Runs `speak` on a manual clock, over a line that suffers from bursts alone, and checks when the
 * chunks are sent.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ManualClock } from '../../../desktop/src/shared/testing/manual-clock.ts';
import { sleep } from '../../../desktop/src/shared/timers.ts';
import { firstSentence } from '../testing/calls.ts';
import { speak } from './voice.ts';

test('bursts bring a second of sound at once, three times a second', async () => {
  const clock = new ManualClock();
  const line = { wait: (ms: number) => sleep(ms, clock), suffers: (kind: string) => kind === 'bursts' };
  const times: number[] = [];
  void speak(line, firstSentence.sound, () => times.push(clock.now()));
  await clock.advance(1000);
  const bursts = Map.groupBy(times, Math.round);
  // Ten chunks of 100 ms at triple speed make a wait of 333.3 ms, so the third burst comes at
  // 666.7.
  assert.deepEqual([...bursts.keys()], [0, 333, 667]);
  assert.equal(bursts.get(0)?.length, 10);
});

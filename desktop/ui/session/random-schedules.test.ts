/*
 * Plays the schedules of seeds 1 to 200 in turn and requires over 400 translated sentences in
 * total, so near-idle runs fail.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { runRandomSchedule } from './testing/random-schedule.ts';

test('in 200 random evenings no sentence is lost or spoken twice, and a stop leaves nothing behind', async () => {
  let sentences = 0;
  for (let seed = 1; seed <= 200; seed++) sentences += await runRandomSchedule(seed);
  assert.ok(sentences > 400, `only ${sentences} sentences were translated`);
});

/*
 * Runs the rename with scripted failures and a recorded wait, so no file is touched and no time
 * passes. Each case checks both the delays used and how the rename ended.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { codedError, errorCode } from '../shared/errors.ts';
import { renameWithTransientRetry } from './rename-with-retry.ts';

const cases = [
  [[], [], 'renamed'],
  [['EACCES', 'EPERM', 'EBUSY', 'EBUSY'], [25, 75, 200, 500], 'renamed'],
  [['EBUSY', 'EBUSY', 'EBUSY', 'EBUSY', 'EPERM'], [25, 75, 200, 500], 'EPERM'],
  [['EBUSY', 'ENOSPC'], [25], 'ENOSPC'],
] as const;
for (const [failures, expectedWaits, expectedOutcome] of cases)
  test(`after [${failures.join(', ')}] the outcome is ${expectedOutcome}`, async () => {
    const waits: number[] = [];
    const outcome = await renameWithTransientRetry('a', 'b', {
      wait: async (delayMs) => void waits.push(delayMs),
      async renameFile() {
        // Each retry follows exactly one wait, so the number of waits is also the index of the
        // attempt. Past the end of the list there is no code, and the rename succeeds.
        const code = failures[waits.length];
        if (code) throw codedError(code);
      },
    }).then(() => 'renamed', errorCode);
    assert.deepEqual([waits, outcome], [expectedWaits, expectedOutcome]);
  });

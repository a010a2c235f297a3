/*
 * Walks `listDevices` through one hang and its recovery, with mocked timers and an
 * `enumerateDevices` whose promises the test settles by hand. The module keeps its last list
 * between calls, so the order of the steps matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';
import { listDevices } from './list-devices.ts';

test('while a camera hangs the last list counts, and the next one is announced', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const answers: ((devices: unknown[]) => void)[] = [];
  const media = new EventTarget();
  const enumerateDevices = () => new Promise((resolve) => answers.push(resolve));
  Object.defineProperty(navigator, 'mediaDevices', { value: Object.assign(media, { enumerateDevices }) });
  let changes = 0;
  media.addEventListener('devicechange', () => changes++);
  async function listWithin(limitMs: number) {
    const list = listDevices();
    // The call has to come before the tick, since only a timer that is already running can be
    // moved past its limit.
    t.mock.timers.tick(limitMs);
    return list;
  }

  await assert.rejects(listWithin(10_000), { message: SESSION_REFUSALS.deviceListHangs });
  answers.shift()!(['microphone']);
  await setImmediate();
  assert.deepEqual(await listWithin(10_000), ['microphone']);
  // Only the first one has to wait so long.
  assert.deepEqual(await listWithin(1000), ['microphone']);
  assert.equal(changes, 1);
  // Two requests are still open. Only the first answer finds `hangs` set and announces itself, so
  // the count goes from 1 to 2, not 3.
  for (const answer of answers) answer(['microphone', 'headset']);
  await setImmediate();
  assert.equal(changes, 2);
  assert.deepEqual(await listWithin(10_000), ['microphone', 'headset']);
});

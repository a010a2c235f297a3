/*
 * Runs `playOnOutput` against a fake graph whose device is opened, refused or left hanging by the
 * test. The sound makers all fail the test when called, because no sound may be made before the
 * device has opened. `openSlowDevice` has to run before `playOnOutput`, which creates its
 * `AudioContext` at once.
 */
import assert from 'node:assert/strict';
import test, { type TestContext } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { ManualClock } from '../../../src/shared/testing/manual-clock.ts';
import { FakeAudioGraph } from '../../audio/testing/fake-audio-graph.ts';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';
import { errorText } from '../../messages/user-message.ts';
import { playOnOutput } from './play-on-output.ts';

/** Its device answers only when the test says so. */
function openSlowDevice(t: TestContext) {
  const graph = new FakeAudioGraph(new ManualClock());
  const device = Promise.withResolvers<void>();
  graph.setSinkId = () => device.promise;
  Object.assign(globalThis, {
    // An arrow function cannot be called with `new`. An ordinary one can, and the object it
    // returns takes the place of the new instance, so the test holds the very graph that is played
    // on.
    AudioContext: function AudioContext() {
      return graph;
    },
  });
  t.after(() => Reflect.deleteProperty(globalThis, 'AudioContext'));
  return { graph, device };
}

test('a sound that is stopped while its device still opens leaves the graph open until then', async (t) => {
  const { graph, device } = openSlowDevice(t);
  const stop = new AbortController();
  const playing = playOnOutput('cable', () => assert.fail('Nobody wants to hear it any more'), { signal: stop.signal });
  stop.abort();
  await assert.rejects(playing, { name: 'AbortError' });
  // Closing it now would crash the page.
  assert.equal(graph.state, 'running');
  // The call has already failed by now, but its graph closes only once the device has answered.
  device.resolve();
  await setImmediate();
  assert.equal(graph.state, 'closed');
});

test('a sound whose device never answers fails with a word on the device', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  openSlowDevice(t);
  const playing = playOnOutput('cable', () => assert.fail('It has no device'), {
    signal: new AbortController().signal,
  });
  // Exactly the limit in `playOnOutput`; a longer limit there would leave this test waiting.
  t.mock.timers.tick(10_000);
  await assert.rejects(playing, { message: SESSION_REFUSALS.outputCannotStart });
});

test('a sound whose device is gone says so, and not just to try again', async (t) => {
  const { device } = openSlowDevice(t);
  // The name decides the message: with another one, `deviceFailure` would choose
  // `outputCannotOpen`.
  device.reject(new DOMException('AudioContext.setSinkId(): the device is not found.', 'NotFoundError'));
  const playing = playOnOutput('headset', () => assert.fail('It has no device'), {
    signal: new AbortController().signal,
  });
  // What the seller reads of it.
  assert.equal(await playing.catch((error: unknown) => errorText(error)), SESSION_REFUSALS.outputMissing);
});

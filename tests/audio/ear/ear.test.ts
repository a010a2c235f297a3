/*
 * Tests the hearing of a live session at several levels. Sessions in Node hear composed rooms, and
 * their bursts are compared with the times at which speech was placed. Pages in a real window then
 * hear sound through virtual devices, loudspeakers included. The last test compares memory
 * readings over a long run.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { noise } from '../../../desktop/ui/audio/testing/signals.ts';
import { startDesktop } from '../../harness/desktop.ts';
import type * as BusyPage from './busy-page.ts';
import { HANGOVER_MS, listenTo } from './ear.ts';
import { measureMemoryWhileListening } from './hours-of-audio.ts';
import { listenInWindow, speakBesideLoudspeakers } from './listening.ts';
import { disturbances, speechInRoom, talkInRoom } from './rooms.ts';

declare const testPage: typeof BusyPage;

const rooms = [
  ['a quiet room', undefined],
  ['a room with a fan', disturbances.fan(-40)],
] as const;
for (const [title, disturbance] of rooms)
  test(`in ${title} each Mandarin sentence is one burst, from its beginning to the end of the hangover`, async () => {
    const { spans, ...room } = speechInRoom(disturbance);
    const { bursts } = await listenTo(room);
    // The counts come first because bursts and spans are paired by index below.
    assert.equal(bursts.length, spans.length);
    bursts.forEach((burst, index) => {
      const { startMs, endMs } = spans[index]!;
      assert.ok(Math.abs(burst.startMs - startMs) <= 300, `begins at ${burst.startMs}, spoken from ${startMs}`);
      // With a hangover of 800 ms, speech that ends at 5000 ms must close its burst after 5000 and
      // by 5900 ms. A burst that never ended has `endMs` Infinity and fails.
      assert.ok(burst.endMs > endMs && burst.endMs <= endMs + HANGOVER_MS + 100, `ends at ${burst.endMs}`);
    });
  });

const openings = {
  'a steady phrase': talkInRoom(noise(-66)),
  'a pause in the first second': talkInRoom(noise(-66), { fromMs: 1200 }),
  'pauses of a second': talkInRoom(noise(-66), { pauseMs: 1000 }),
  'a quiet voice': talkInRoom(noise(-66), { gainDb: -20 }),
  'a loud voice': talkInRoom(noise(-66), { gainDb: 10 }),
  'a noisy room': talkInRoom(noise(-45)),
  'a fan': talkInRoom(disturbances.fan(-40), { fromMs: 1200 }),
};
for (const [opening, talk] of Object.entries(openings))
  test(`a seller who talks already when the microphone opens is soon heard: ${opening}`, async () => {
    const { bursts } = await listenTo(talk);
    // Without any burst this is Infinity, so a voice that is never heard fails too.
    const firstHeardMs = bursts[0]?.startMs ?? Infinity;
    assert.ok(firstHeardMs < 4000, `heard after ${firstHeardMs} ms`);
  });

test('a session in a page hears the sentences that are spoken into its microphone', async (t) => {
  const { bursts, spans } = await listenInWindow(await startDesktop(t));
  assert.equal(bursts.length, spans.length);
});

test('a voice that comes back from loudspeakers is soon cancelled, and not translated for ever', async (t) => {
  const { cancelledInTime, isEndless } = await speakBesideLoudspeakers(await startDesktop(t));
  // True only if a cancellation was requested before a second translated sentence had ended. No
  // request at all counts as Infinity and fails.
  assert.ok(cancelledInTime);
  // On a busy computer the canceller itself lets some of the voice through, so a few more sentences may come.
  assert.equal(isEndless, false);
});

test('a page that is blocked for up to a second loses no sample of the microphone and hears none twice', async (t) => {
  const { page } = await (await startDesktop(t)).openTestPage({ script: join(import.meta.dirname, 'busy-page.ts') });
  const blockedMs = [60, 300, 1000];
  const results = await page.evaluate((times) => testPage.countJumps(times), blockedMs);
  for (const [index, { heardMs, jumps }] of results.entries()) {
    assert.equal(jumps, 0, `after ${blockedMs[index]} ms`);
    // Listening goes on for a while after each block, so more than the blocked time must have
    // arrived. This catches audio that stopped coming without a jump in the count.
    assert.ok(heardMs > blockedMs[index]!, `only ${heardMs} ms came`);
  }
});

test('ten more minutes of audio with outages take no more memory', async () => {
  // Four readings, one after each five minutes of audio. The second and fourth are compared, at 10
  // and 20 minutes, so growth while the session warms up doesn't count. Outages repeat every five
  // minutes, so both readings fall at the same point of the cycle.
  const [, settled, , later] = await measureMemoryWhileListening(4, 5 * 60_000);
  assert.ok(later! - settled! < 500_000, `grew by ${later! - settled!} bytes`);
});

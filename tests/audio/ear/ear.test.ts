import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startDesktop } from '../../harness/desktop.ts';
import { HANGOVER_MS, listenTo } from './ear.ts';
import { measureMemoryWhileListening } from './hours-of-audio.ts';
import { listenInWindow } from './listening.ts';
import { disturbances, speechInRoom } from './rooms.ts';

const rooms = [
  ['a quiet room', undefined],
  ['a room with a fan', disturbances.fan(-40)],
] as const;
for (const [title, disturbance] of rooms)
  test(`in ${title} each Mandarin sentence is one burst, from its beginning to the end of the hangover`, async () => {
    const { spans, ...room } = speechInRoom(disturbance);
    const { bursts } = await listenTo(room);
    assert.equal(bursts.length, spans.length);
    bursts.forEach((burst, index) => {
      const { startMs, endMs } = spans[index]!;
      assert.ok(Math.abs(burst.startMs - startMs) <= 300, `begins at ${burst.startMs}, spoken from ${startMs}`);
      assert.ok(burst.endMs > endMs && burst.endMs <= endMs + HANGOVER_MS + 100, `ends at ${burst.endMs}`);
    });
  });

test('a session in a page hears the sentences that are spoken into its microphone', async (t) => {
  const { bursts, spans } = await listenInWindow(await startDesktop(t));
  assert.equal(bursts.length, spans.length);
});

test('ten more minutes of audio with outages take no more memory', async () => {
  const [, settled, , later] = await measureMemoryWhileListening(4, 5 * 60_000);
  assert.ok(later! - settled! < 500_000, `grew by ${later! - settled!} bytes`);
});

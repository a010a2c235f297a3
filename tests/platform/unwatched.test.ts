// Pages that nobody looks at. Playwright stays away here: a page that it has joined always counts as visible.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import { startDesktop } from '../harness/desktop.ts';
import { createWindow, setStage } from './stage.ts';

const TICKING_PAGE = `<script>
  host.listen('count', () => {
    let ticks = 0;
    setInterval(() => ticks++, 10);
    setTimeout(() => host.request('counted', ticks), 2000);
  });
  document.onvisibilitychange = () => document.hidden && host.request('hidden');
</script>`;

test('timers keep their speed in a hidden and in a minimized window', async (t) => {
  const desktop = await startDesktop(t);
  const { platform, bridge } = await setStage(desktop);
  const counts: number[] = [];
  const knowsItIsHidden = new Set<string>();
  platform.messaging.handle('counted', (_from, ticks) => counts.push(Number(ticks)));
  platform.messaging.handle('hidden', ({ window }) => void knowsItIsHidden.add(window.role));

  const [main, overlay] = [
    createWindow(t, platform, { bridge }),
    createWindow(t, platform, { bridge, role: 'overlay' }),
  ];
  await Promise.all([main.loadMarkup(TICKING_PAGE), overlay.loadMarkup(TICKING_PAGE)]);
  main.show();
  const { id } = await until(async () =>
    (await desktop.screen.windows()).find(({ role, focused }) => role === 'main' && focused),
  );
  await desktop.screen.input('windowminimize', id);
  await until(() => knowsItIsHidden.has('main'));

  for (const window of [main, overlay]) window.send('count', null);
  await until(() => counts.length === 2);
  // Slowed down, a page gets one tick a second: the count tells the two apart on the busiest machine.
  for (const ticks of counts) assert.ok(ticks > 20, `only ${ticks} ticks`);
});

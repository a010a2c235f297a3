// A program that has nothing to do with the application: its window fills the screen and notes where it is clicked.
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { VIRTUAL_SCREEN } from '../../desktop/scripts/virtual-display.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import type { TestDesktop } from '../harness/desktop.ts';
import { openPlatform } from '../harness/open-platform.ts';

/**
 * Opens a second platform with its own user-data folder and one window, which leaves free 40 px at
 * the top of the screen and 1 px at the right and at the bottom. Its page reports each press of
 * the mouse in screen coordinates, so that a test can compare them with the points it clicked. The
 * caller receives the live array, which goes on growing.
 */
const ROLE = 'dialog-0';

export async function startOtherProgram(t: Pick<TestContext, 'after'>, desktop: TestDesktop, markup: string) {
  const program = await openPlatform({ ...desktop.environment, TINGFAN_USER_DATA: join(desktop.folder, 'other') });
  t.after(program.close);
  const bounds = { x: 0, y: 40, width: VIRTUAL_SCREEN.width - 1, height: VIRTUAL_SCREEN.height - 41 };
  const window = program.platform.windows.create({ role: ROLE, profile: '', title: 'Another program', bounds });
  await window.loadMarkup(markup);

  const clicks: { x: number; y: number }[] = [];
  const page = await program.page(ROLE);
  await page.exposeFunction('noteClick', (x: number, y: number) => clicks.push({ x, y }));
  await page.evaluate(`addEventListener('mousedown', ({ screenX, screenY }) => noteClick(screenX, screenY))`);
  window.show();
  // Returning before the window has the focus would let the caller look at the screen or click too
  // early.
  await until(async () => (await desktop.screen.window(ROLE))?.focused);
  return { clicks };
}

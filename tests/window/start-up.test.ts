// The main window's start-up in the real application.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { STARTED_MARK } from '../../desktop/ui/startup/bootstrap-renderer.ts';
import { declaredElements } from '../../desktop/ui/state/elements/element-table.ts';
import { UI_ELEMENTS } from '../../desktop/ui/state/elements/ui-elements.ts';
import { startDesktop } from '../harness/desktop.ts';
import { launchAccepted } from '../harness/started-application.ts';

test('the built page has each declared id exactly once, and starts without an error', async (t) => {
  const { main } = await launchAccepted(await startDesktop(t));
  const errors: string[] = [];
  main.on('pageerror', (error) => errors.push(error.message));
  main.on('console', (message) => message.type() === 'error' && errors.push(message.text()));
  // The listeners were attached after the launch, so a second load is needed for them to hear a
  // start from its beginning.
  await main.reload();
  await main.waitForSelector('body[data-runtime-state]', { state: 'attached' });
  // Checked before the wait for the mark, so that a failed start shows its errors and not just a
  // timeout. The last assertion looks again for later ones.
  assert.deepEqual(errors, []);
  await main.waitForFunction((mark) => performance.getEntriesByName(mark).length > 0, STARTED_MARK);
  const ids = await main.locator('[id]').evaluateAll((elements) => elements.map(({ id }) => id));
  // indexOf finds the first place of an id: in a, b, a the third has place 2 but index 0, and is
  // reported.
  const repeated = ids.filter((id, place) => ids.indexOf(id) !== place);
  const missing = declaredElements(UI_ELEMENTS).filter(({ id }) => !ids.includes(id));
  assert.deepEqual({ repeated, missing, errors }, { repeated: [], missing: [], errors: [] });
});

/*
 * Checks in a real page that a control stays disabled while its own request runs, whatever a
 * redraw asks for in the meantime. Both tests start from a form whose held request has begun,
 * redraw the button, and then let the request fail or succeed. What the redraw asked for decides
 * the state of the button afterwards.
 */
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import { pageTests } from '../testing/page-tests.ts';
import type * as busy from './busy.ts';
import type * as listeners from './listeners.ts';

const openPage = pageTests<typeof busy & typeof listeners>(import.meta, {
  modules: ['./busy.ts', './listeners.ts'],
  body: '<form><button type="submit">显示字幕</button></form><output></output>',
});

/** A form whose request is under way after a double click. */
async function openBusyForm(t: TestContext) {
  const { page, ui, host } = await openPage(t);
  const request = host.hold('showOverlay');
  await ui.evaluate(({ attachListeners, on, whileBusy, bridge }) => {
    const show = () => whileBusy(document.querySelector('button')!, bridge.showOverlay);
    attachListeners([on(document.forms[0]!, 'submit', show, '显示失败')], (error, failureText) => {
      document.querySelector('output')!.value = `${failureText} ${String(error)}`;
    });
  });
  await page.dblclick('button');
  // Submits without the button, so its disabled state cannot stop this: only the busy check in
  // `whileBusy` keeps a second request from starting.
  await page.evaluate(() => document.forms[0]!.requestSubmit());
  const redraw = (disabled: boolean) =>
    ui.evaluate(({ setDisabled }, value) => setDisabled(document.querySelector('button')!, value), disabled);
  return { page, host, request, redraw };
}

test('a busy button asks once, stays disabled through a redraw, and recovers from a failure', async (t) => {
  const { page, host, request, redraw } = await openBusyForm(t);
  await redraw(false);
  assert.equal(await page.isDisabled('button'), true);
  request.reject(new Error('不行'));
  await page.getByText('显示失败 Error: 不行').waitFor();
  assert.deepEqual(host.called, ['showOverlay']);
  // The button lost the focus when it was disabled, and gets it back on being enabled.
  assert.equal(await page.locator('button:enabled:focus').count(), 1);
});

test('a button that was locked during its request stays locked', async (t) => {
  const { page, request, redraw } = await openBusyForm(t);
  await redraw(true);
  request.resolve({ visible: true });
  // The button is disabled before and after the answer, so only the loss of `aria-busy` shows that
  // the request has ended.
  await page.locator('button:not([aria-busy])').waitFor();
  assert.equal(await page.isDisabled('button'), true);
});

// Tests that are the steps of one walk through one window.
import { test } from 'node:test';
import type { Page } from 'playwright-core';

/** Each step goes on where the last one ended, so after a failure the others would only wait for their timeouts. */
export function stepsIn(page: Pick<Page, 'innerText'>) {
  let lost = false;
  return function step(name: string, walk: () => Promise<void>): void {
    test(name, async (t) => {
      if (lost) return t.skip('An earlier step has failed');
      lost = true;
      await walk().catch(async (error: Error) => {
        throw new Error(`The window shows: ${await page.innerText('body').catch(() => 'nothing, it is closed')}`, {
          cause: error,
        });
      });
      lost = false;
    });
  };
}

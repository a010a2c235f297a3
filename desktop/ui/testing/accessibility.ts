// Asks axe-core about the page as it stands, in both palettes.
import assert from 'node:assert/strict';
import axeCore from 'axe-core';
import type { Page } from 'playwright-core';

declare const axe: typeof axeCore;

/** Fails on every serious or critical finding. */
export async function assertAccessible(page: Page): Promise<void> {
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axeCore.source);
  for (const colorScheme of ['dark', 'light'] as const) {
    // Without motion, so that no colour is measured in the middle of a transition.
    await page.emulateMedia({ colorScheme, reducedMotion: 'reduce' });
    const findings = await page.evaluate(async () => {
      // A script that follows the system's palette hears of the change with the next frame.
      await new Promise(requestAnimationFrame);
      const { violations } = await axe.run({ preload: false, resultTypes: ['violations'] });
      return violations
        .filter(({ impact }) => impact === 'serious' || impact === 'critical')
        .flatMap(({ id, nodes }) => nodes.map(({ html, failureSummary }) => `${id}: ${html}\n${failureSummary}`));
    });
    assert.deepEqual(findings, [], `In the ${colorScheme} palette:\n${findings.join('\n')}`);
  }
  await page.emulateMedia({ reducedMotion: null });
}

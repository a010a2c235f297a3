// Asks axe-core about the page as it stands, in both palettes.
import assert from 'node:assert/strict';
import axeCore from 'axe-core';
import type { Page } from 'playwright-core';

declare const axe: typeof axeCore;

/**
 * A rule, and the one element that is excused from it. The routing button's name holds all its visible words in their
 * order, but with more words between them, and the rule accepts only an unbroken run.
 */
const EXCUSED: Readonly<Record<string, string>> = { 'label-content-name-mismatch': '[data-focus-key="ready-routing"]' };

/** Fails on every serious or critical finding. */
export async function assertAccessible(page: Page): Promise<void> {
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axeCore.source);
  for (const colorScheme of ['dark', 'light'] as const) {
    // Without motion, so that no colour is measured in the middle of a transition.
    await page.emulateMedia({ colorScheme, reducedMotion: 'reduce' });
    const findings = await page.evaluate(async (excused) => {
      // A script that follows the system's palette hears of the change with the next frame, or the one after.
      await new Promise(requestAnimationFrame);
      await new Promise(requestAnimationFrame);
      const { violations } = await axe.run({ preload: false, elementRef: true, resultTypes: ['violations'] });
      return violations
        .filter(({ impact }) => impact === 'serious' || impact === 'critical')
        .flatMap(({ id, nodes }) =>
          nodes
            .filter(({ element }) => !excused[id] || !element?.matches(excused[id]))
            .map(({ html, failureSummary }) => `${id}: ${html}\n${failureSummary}`),
        );
    }, EXCUSED);
    assert.deepEqual(findings, [], `In the ${colorScheme} palette:\n${findings.join('\n')}`);
  }
  await page.emulateMedia({ reducedMotion: null });
}

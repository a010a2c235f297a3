// Tests of the shell on a blank page: any state can be shown, acted on and photographed without a session.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import type { Page } from 'playwright-core';
import { assertAccessible } from '../../testing/accessibility.ts';
import type { PageSources } from '../../testing/page-files.ts';
import { pageTests, type PageOptions } from '../../testing/page-tests.ts';
import type { ShellControl } from '../control/shell-control.ts';
import type { ShellSnapshot } from '../snapshot/shell-snapshot.ts';
import { changed, type SnapshotChange } from './sample-snapshots.ts';
import type * as scripted from './scripted-control.ts';

/** They run in the test. A member without an answer succeeds; a list is then empty. */
export type ControlAnswers = {
  -readonly [Member in keyof ShellControl]?: (...values: Parameters<ShellControl[Member]>) => unknown;
};

export interface ShellOptions extends Omit<PageOptions, 'answers'> {
  readonly answers?: ControlAnswers;
}

/** Call it once at the top of a test file, like `pageTests`; the result mounts the shell with a first snapshot. */
export function shellTests<Modules = unknown>(testFile: ImportMeta, sources: Partial<PageSources> = {}) {
  const openPage = pageTests<Modules & typeof scripted>(testFile, {
    body: '<div id="shell-root"></div>',
    ...sources,
    modules: [join(import.meta.dirname, 'scripted-control.ts'), ...(sources.modules ?? [])],
  });

  return async function openShell(
    t: TestContext,
    first: ShellSnapshot,
    { answers = {}, ...options }: ShellOptions = {},
  ) {
    const { page, ui, savePictures } = await openPage(t, options);
    await page.exposeFunction('answerControl', (member: keyof ShellControl, values: unknown[]) => {
      const answer = answers[member] as ((...values: unknown[]) => unknown) | undefined;
      if (answer) return answer(...values);
      return member.startsWith('list') ? [] : undefined;
    });
    const control = await ui.evaluateHandle(({ ScriptedControl }, snapshot) => new ScriptedControl(snapshot), first);
    await control.evaluate((it) => it.mount());
    let current = first;

    async function show(snapshot: ShellSnapshot): Promise<void> {
      current = snapshot;
      await control.evaluate((it, next) => it.show(next), snapshot);
    }

    return {
      page,
      ui,
      control,
      /** May be changed while the test runs. */
      answers,
      show,
      change: (change: SnapshotChange) => show(changed(current, change)),
      button: (label: string) => page.getByRole('button', { name: label, exact: true }),
      /** The calls since the last look, each as [member, ...values], once all of them are answered. */
      takeCalls: () => control.evaluate((it) => it.settled().then(() => it.calls.splice(0))),
      /** The same without waiting, for a test that holds an answer back. */
      takeCallsNow: () => control.evaluate((it) => it.calls.splice(0)),
      focusKey: () => page.evaluate(() => (document.activeElement as HTMLElement).dataset.focusKey),
      bannerText: async () => (await page.locator('.tf-notice p').allTextContents()).join(),
      /** Saves the pictures, and fails when something is wider than the window or axe-core objects. */
      async inspect(picture: string): Promise<void> {
        await savePictures(picture);
        assert.deepEqual(await page.evaluate(findSidewaysOverflow), [], `${picture} is too wide`);
        await assertAccessible(page);
      },
    };
  };
}

function findSidewaysOverflow(): string[] {
  const regions = Array.from(document.querySelectorAll('html, main, dialog, .tf-dialog-content'));
  return regions.filter((region) => region.scrollWidth > region.clientWidth).map((region) => region.tagName);
}

/** The changes of the document while `act` runs, each as its kind and the class of its element. */
export async function changesDuring(page: Page, act: () => Promise<unknown>): Promise<string[]> {
  const changes = await page.evaluateHandle(() => {
    const seen: string[] = [];
    new MutationObserver((records) => {
      seen.push(...records.map(({ type, target }) => `${type} ${(target as Element).className}`));
    }).observe(document, { subtree: true, childList: true, attributes: true, characterData: true });
    return seen;
  });
  await act();
  return changes.jsonValue();
}

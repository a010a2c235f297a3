/*
 * Runs the shell's widgets in a page and looks at what a seller would meet there. Each test opens
 * its own shell with the idle sample, then either mounts blocks through the shell control, opens a
 * dialog directly or reads computed styles. Code passed to an evaluate call runs in the page, so
 * it reaches the widgets through its arguments and not through this module's scope.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { IDLE } from '../testing/sample-snapshots.ts';
import { shellTests } from '../testing/shell-tests.ts';
import type * as dialogs from './action-dialogs.ts';
import type * as appearance from './appearance-select.ts';
import type * as blocks from './blocks.ts';
import type * as segments from './segmented-choice.ts';

/**
 * The widget imports are types and vanish at run time. The modules that `ui` offers in the page
 * are the ones listed here, so the type and the list must be changed together.
 */
const openShell = shellTests<typeof dialogs & typeof appearance & typeof blocks & typeof segments>(import.meta, {
  modules: ['./action-dialogs.ts', './appearance-select.ts', './blocks.ts', './segmented-choice.ts'],
});

test('the blocks of a page are accessible, and the appearance select applies and confirms a choice', async (t) => {
  const { page, ui, control, inspect } = await openShell(t, IDLE);
  await ui.evaluate((kit, it) => {
    it.mount({
      home({ theme }) {
        const element = Object.assign(document.createElement('div'), { className: 'tf-page' });
        element.append(
          kit.pageHeading('设置', () => {}, '改动立即保存').element,
          ...(['error', 'warning', 'info', 'success'] as const).map((tone) => kit.shellBanner('提示', tone)),
          kit.segmentedChoice<number>(
            '字号',
            [
              [28, '小'],
              [34, '中'],
              [48, '大'],
            ],
            34,
            () => {},
          ).element,
          ...(['pending', 'attention'] as const).map((state) => kit.shellCheckCard('mic', '麦克风', '说明', state)),
          kit.appearanceSelect(theme, 'look').element,
          kit.shellLoadingState(),
        );
        return { element };
      },
    });
  }, control);
  await inspect('widgets');
  // The id given to the select also names its status line, which is why the confirmation is found
  // under `look-status`.
  await page.selectOption('#look', 'dark');
  assert.equal(await page.getAttribute('html', 'data-tf-theme'), 'dark');
  assert.equal(await page.textContent('#look-status'), '已保存到这台电脑。');
});

test('a confirmation stays open after a failure, and closes after the success', async (t) => {
  const { page, ui, button } = await openShell(t, IDLE);
  await ui.evaluate(({ openConfirmDialog }) => {
    let tries = 0;
    openConfirmDialog({
      title: '删除翻译记录',
      confirmLabel: '删除',
      // The first try rejects and the second resolves, so one dialog passes through both outcomes.
      action: () => (++tries === 1 ? Promise.reject(new Error('locked')) : Promise.resolve()),
      onError: (_error, addLine) => addLine('删除未成功，请重试。'),
    });
  });
  await button('删除').click();
  assert.equal(await page.textContent('dialog [role="alert"]'), '删除未成功，请重试。');
  await button('删除').click();
  // Waits until the dialog has left the document; a hidden one would not do.
  await page.locator('dialog').waitFor({ state: 'detached' });
});

test('in high contrast, the knob of a switch stays visible on its fill', async (t) => {
  const { page } = await openShell(t, IDLE);
  // Forced colours replace the page's own backgrounds with system colours, which can make two
  // parts look alike. Reduced motion is set because a colour read during a transition would not be
  // the final one.
  await page.emulateMedia({ forcedColors: 'active', reducedMotion: 'reduce' });
  await page.locator('.tf-switch-input').evaluate((input: HTMLInputElement) => (input.checked = true));
  // The knob is a pseudo-element, so no locator can reach it; its style is read through the track,
  // and `undefined` reads the track itself.
  const [fill, knob] = await page
    .locator('.tf-switch-track')
    .evaluate((track) => [undefined, '::before'].map((part) => getComputedStyle(track, part).backgroundColor));
  assert.notEqual(knob, fill);
});

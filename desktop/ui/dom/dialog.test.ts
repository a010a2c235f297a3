/*
 * Drives the modal dialog in a real page with real keys and clicks: where the focus goes, which
 * clicks count, and what a question answers. The tests build their dialogs inside the page through
 * `ui`, then act from outside through `page`, as a user would. The markup gives them an opener to
 * return to and a shell button as the fallback when that opener is gone. Some steps run within one
 * page task on purpose, because the dialog does its closing at once while the browser's own close
 * event follows later.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { pageTests } from '../testing/page-tests.ts';
import type * as busy from './busy.ts';
import type * as controls from './controls.ts';
import type * as dialog from './dialog.ts';
import type * as questions from './questions.ts';
import type * as builder from './shell-element.ts';
import type * as strayClicks from './stray-clicks.ts';

const openPage = pageTests<
  typeof dialog & typeof questions & typeof controls & typeof builder & typeof busy & typeof strayClicks
>(import.meta, {
  modules: ['./dialog.ts', './questions.ts', './controls.ts', './shell-element.ts', './busy.ts', './stray-clicks.ts'],
  body: '<div id="shell-root"><button>首页</button></div><button id="opener">打开</button>',
});

/**
 * The close button holds only an icon, so its label names it; controls without a label are named
 * by their text.
 */
const focused = (page: Page) =>
  page.evaluate(() => document.activeElement?.ariaLabel ?? document.activeElement?.textContent);

test('focuses the first usable control, keeps Tab inside, and returns the focus at Escape', async (t) => {
  const { page, ui, savePictures } = await openPage(t);
  await page.focus('#opener');
  await ui.evaluate(({ openDialog, shellElement, shellButton, shellInput, shellToggle, shellField }) => {
    // The hidden input and the disabled button come first, so the initial focus has to pass over
    // both before it reaches "更多".
    const content = shellElement(
      'div',
      'tf-dialog-content',
      Object.assign(shellInput('搜索'), { hidden: true }),
      shellElement('div', 'tf-actions', shellButton('停用', null, 'danger', true), shellButton('更多', null, 'text')),
      shellField('声音', shellElement('select', '', new Option('温暖甜美')), '下一场生效'),
      shellField('问题', shellInput('例：多久发货')),
      shellToggle('显示原话', true, () => {}),
      shellToggle('允许拖动字幕', false, () => {}),
      shellElement('div', 'tf-actions', shellButton('删除', null, 'danger'), shellButton('保存', null, 'primary')),
    );
    openDialog('选择声音', content, { sheet: true });
  });
  assert.equal(await focused(page), '更多');
  await savePictures('dialog');
  await page.keyboard.press('Shift+Tab');
  // The first press goes back from "更多" to the close button in the header. That is the first stop
  // of the dialog, so the second press wraps round to the last one, "保存".
  await page.keyboard.press('Shift+Tab');
  assert.equal(await focused(page), '保存');
  await page.keyboard.press('Tab');
  assert.equal(await focused(page), '关闭');
  await page.getByRole('dialog', { name: '选择声音' }).press('Escape');
  await page.locator('dialog').waitFor({ state: 'detached' });
  assert.equal(await focused(page), '打开');
});

test('a double click presses one control, also when a dialog opens or closes under the pointer', async (t) => {
  const { page, ui } = await openPage(t);
  /** The browser sees two single clicks in it. */
  const doubleClickUnsteadily = async (x: number) => {
    // Each call sends a click count of 1, and the second lands 4 pixels across and 3 down, so the
    // browser does not join the two into a double click.
    await page.mouse.click(x, 300);
    await page.mouse.click(x + 4, 303);
  };
  const pressed = await ui.evaluateHandle(({ openDialog, shellButton, shellElement, ignoreStrayClicks }) => {
    const names: string[] = [];
    // The button fills the window, so a second click at the same point hits whatever has just
    // appeared or been uncovered there.
    const cover = (button: HTMLElement) => {
      button.style.cssText = 'position: fixed; inset: 0; width: 100%; height: 100%';
      return button;
    };
    ignoreStrayClicks(document);
    cover(document.querySelector<HTMLElement>('#opener')!).addEventListener('click', () => {
      names.push('opener');
      const choice = shellButton('选择', () => {
        names.push('choice');
        // The name is added first, so the third choice makes four names and closes the dialog. The
        // two choices of the second double click reach only two and three, and leave it open.
        if (names.length > 3) opened.close();
      });
      const opened = openDialog('选择声音', shellElement('div', '', cover(choice)));
    });
    return names;
  });
  await page.mouse.dblclick(100, 300);
  assert.deepEqual(await pressed.jsonValue(), ['opener']);
  await page.mouse.dblclick(200, 300);
  assert.deepEqual(await pressed.jsonValue(), ['opener', 'choice', 'choice'], 'within one dialog both clicks count');
  await page.mouse.dblclick(300, 300);
  assert.deepEqual(await pressed.jsonValue(), ['opener', 'choice', 'choice', 'choice']);
  await doubleClickUnsteadily(400);
  // The list already holds four names, so the slice shows just what this pair added: the opener,
  // and no choice from the dialog that it opened.
  assert.deepEqual((await pressed.jsonValue()).slice(4), ['opener']);
  await doubleClickUnsteadily(500);
  assert.deepEqual((await pressed.jsonValue()).slice(5), ['choice'], 'it closed the dialog');
});

test('a double click takes one entry of a list away, and pressing on clears it', async (t) => {
  const { page, ui } = await openPage(t);
  await ui.evaluate(({ shellButton, ignoreStrayClicks }) => {
    ignoreStrayClicks(document);
    // A click removes the first entry that is left, and the next one moves up under the resting
    // pointer. A second click that counted would therefore take away an entry the user never aimed
    // at.
    const entries = Array.from('12345', (name) => shellButton(name, () => entries.shift()!.remove()));
    document.body.replaceChildren(...entries);
    for (const entry of entries) entry.style.cssText = 'display: block; width: 100px; height: 40px';
  });
  await page.mouse.move(50, 30);
  const press = async (clickCount: number) => {
    await page.mouse.down({ clickCount });
    await page.mouse.up({ clickCount });
    return page.locator('button').count();
  };
  const left = [];
  // One press at a time, since each acts on the list the last one left. Of five entries the first
  // press leaves 4, the second of the double click changes nothing, and the two after it leave 3
  // and 2.
  for (const clickCount of [1, 2, 3, 3]) left.push(await press(clickCount));
  assert.deepEqual(left, [4, 4, 3, 2]);
});

test('an opener that is disabled when its dialog closes gets the focus once it is enabled', async (t) => {
  const { page, ui } = await openPage(t);
  await page.focus('#opener');
  await ui.evaluate(({ openDialog, shellElement, setDisabled }) => {
    const opener = document.querySelector<HTMLButtonElement>('#opener')!;
    const dialog = openDialog('纠正这句话', shellElement('div'));
    setDisabled(opener, true);
    // The opener cannot take the focus while it is disabled, so closing only notes that it is
    // owed. The `setDisabled` call below pays it, as nothing else has taken the focus by then.
    dialog.close();
    setDisabled(opener, false);
  });
  assert.equal(await focused(page), '打开');
});

test('closes all dialogs at once, each once, and focuses the shell when the opener is gone', async (t) => {
  const { page, ui } = await openPage(t);
  await page.focus('#opener');
  const closing = await ui.evaluate(async ({ openDialog, closeAllDialogs, shellElement }) => {
    const closed: string[] = [];
    const dialogs = ['一', '二'].map((title) =>
      openDialog(title, shellElement('div'), { onClose: () => closed.push(title) }),
    );
    document.getElementById('opener')!.remove();
    closeAllDialogs();
    const left = document.querySelectorAll('dialog').length;
    // The browser's close event arrives in a later task and calls `close` again. Waiting for it
    // proves that `onClose` does not run twice; "一" is closed last, so its event is the one to
    // wait for.
    await new Promise((resolve) => dialogs[0]!.element.addEventListener('close', resolve));
    return { closed, left, ended: dialogs.every(({ signal }) => signal.aborted) };
  });
  assert.deepEqual(closing, { closed: ['二', '一'], left: 0, ended: true });
  // The upper dialog hands the focus to the lower one, whose opener has been removed and has no
  // focus key, so the shell's first button gets it.
  assert.equal(await focused(page), '首页');
});

test('a confirmation is true only for "确定", and false when its lifetime ends', async (t) => {
  const { page, ui } = await openPage(t);
  for (const button of ['确定', '取消', '关闭']) {
    // Not awaited here: the answer comes only after the click below. The tags in the question must
    // appear as plain text.
    const answer = ui.evaluate(({ askConfirmation }) => askConfirmation('停止吗？\n<b>真的</b>'));
    assert.equal(await page.locator('dialog p').innerText(), '停止吗？\n<b>真的</b>');
    await page.getByRole('button', { name: button }).click();
    assert.equal(await answer, button === '确定');
  }
  const withdrawn = await ui.evaluate(({ askConfirmation }) => {
    const session = new AbortController();
    // One lifetime ends while its question is open, the other had ended before it was asked. Both
    // must answer false and leave no dialog behind.
    const answers = [askConfirmation('一', session.signal), askConfirmation('二', AbortSignal.abort())];
    session.abort();
    return Promise.all(answers);
  });
  assert.deepEqual(withdrawn, [false, false]);
  assert.equal(await page.locator('dialog').count(), 0);
});

test('a text question takes Enter, but not the Enter that confirms pinyin', async (t) => {
  const { page, ui } = await openPage(t);
  const answer = ui.evaluate(({ askText }) => askText('审批依据', '旧的'));
  // Had this Enter been taken, the answer would be the old text, given before the new one was
  // typed.
  await page.getByLabel('审批依据').dispatchEvent('keydown', { key: 'Enter', isComposing: true });
  // Typing replaces the selection, so the expected answer holds only if the old text is selected
  // when the question opens; otherwise the new text would be added to it.
  await page.keyboard.insertText('新的');
  await page.keyboard.press('Enter');
  assert.equal(await answer, '新的');

  const cancelled = ui.evaluate(({ askText }) => askText('审批依据', '旧的'));
  await page.getByLabel('审批依据').press('Escape');
  assert.equal(await cancelled, null);
});

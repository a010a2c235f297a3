/*
 * Runs the form's readers and the element registry inside a page, since they depend on how a
 * browser treats radio buttons, selects and prototypes. Each test opens its page through
 * `openPage`, calls the modules with `ui.evaluate`, and compares the plain data that comes back,
 * because the elements themselves cannot leave the page.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pageTests } from '../testing/page-tests.ts';
import type * as registry from './elements/ui-elements.ts';
import type * as readers from './form-readers.ts';

const openPage = pageTests<typeof registry & typeof readers>(import.meta, {
  modules: ['./elements/ui-elements.ts', './form-readers.ts'],
});

test('the output mode is the checked choice of the hidden form, and the voice while none is checked', async (t) => {
  const { ui } = await openPage(t);
  const modes = await ui.evaluate(({ createUiElements, selectedOutputMode }) => {
    const elements = createUiElements();
    const unchosen = selectedOutputMode(elements);
    // The choices share one name, so each click unchecks the one before, and the results follow
    // the order of the markup.
    const chosen = elements.outputModeChoices.map((choice) => {
      choice.click();
      return selectedOutputMode(elements);
    });
    return { unchosen, chosen };
  });
  assert.deepEqual(modes, { unchosen: 'voice', chosen: ['voice', 'subtitles', 'original'] });
});

test('each list of the registry holds the elements that its panel switches, and no others', async (t) => {
  const { ui } = await openPage(t);
  const sizes = await ui.evaluate(({ createUiElements }) => {
    // Only the lists are arrays, so the single elements and their keys drop out here.
    const lists = Object.entries(createUiElements()).filter(([, found]) => Array.isArray(found));
    return Object.fromEntries(lists.map(([key, found]) => [key, (found as readonly HTMLElement[]).length]));
  });
  assert.deepEqual(sizes, {
    workspaceButtons: 2,
    workspaceSections: 15,
    settingsButtons: 5,
    livePanelButtons: 2,
    membershipDialogCloseButtons: 8,
    setupGuideSteps: 6,
    setupGuideTargets: 6,
    publicChatViewButtons: 3,
    outputModeChoices: 3,
  });
});

test('an output without a label, or one that has gone, reads as the default output', async (t) => {
  const { ui } = await openPage(t);
  const labels = await ui.evaluate(({ createUiElements, selectedOutputLabel }) => {
    const { output } = createUiElements();
    output.append(new Option(' CABLE Input ', 'cable'), new Option(' ', 'nameless'));
    // ' CABLE Input ' is trimmed, ' ' trims to nothing and falls back, and 'unplugged' matches no
    // option, which leaves the select with no selected option at all.
    return ['cable', 'nameless', 'unplugged'].map((id) => {
      output.value = id;
      return selectedOutputLabel({ output });
    });
  });
  assert.deepEqual(labels, ['CABLE Input', '系统默认输出', '系统默认输出']);
});

test('an option without a text is named by its value, and a locked select disables every option', async (t) => {
  const { ui } = await openPage(t);
  const { open, locked } = await ui.evaluate(({ readSelectOptions }) => {
    const select = document.createElement('select');
    select.append(new Option('英语', 'en'), Object.assign(new Option('', 'ja'), { disabled: true }));
    // `open` is read first: the assignment after it disables the same select, and would otherwise
    // mark 'en' as disabled in both results.
    return { open: readSelectOptions(select), locked: readSelectOptions(Object.assign(select, { disabled: true })) };
  });
  assert.deepEqual(open, [
    { id: 'en', label: '英语', disabled: false },
    { id: 'ja', label: 'ja', disabled: true },
  ]);
  assert.deepEqual(
    locked.map(({ disabled }) => disabled),
    [true, true],
  );
});

test('an output can be chosen only in a browser that has setSinkId', async (t) => {
  const { page, ui } = await openPage(t);
  const selectable = () => ui.evaluate(({ audioSinkSelectable }) => audioSinkSelectable());
  assert.equal(await selectable(), true);
  // The reader looks at the prototype at each call, so removing the method is enough, without a
  // reload.
  await page.evaluate(() => Reflect.deleteProperty(AudioContext.prototype, 'setSinkId'));
  assert.equal(await selectable(), false);
});

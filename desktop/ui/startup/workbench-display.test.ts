// The display rules of the workbench, as tables over the real page; and each of its views, pictured and checked by axe.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { SETTINGS_SECTIONS } from '../state/view-states.ts';
import { assertAccessible } from '../testing/accessibility.ts';
import { windowTests } from './testing/window-tests.ts';

const openWindow = windowTests(import.meta);

/**
 * The order of the keys is the order of the names in the expected texts below. The selectors under
 * `never` are joined into one list: if a single one of them is displayed, the word "never" enters
 * the result and the exact comparison fails.
 */
const PARTS = {
  readiness: '#readiness-summary',
  serviceBar: '.live-service-bar',
  productBar: '#live-product-bar',
  panelSwitch: '.live-panel-switch',
  translation: '.translation-card',
  chat: '#public-chat-live-card',
  stop: '#stop-button',
  summary: '#session-end-panel',
  save: '#save-button',
  membership: '#membership-panel',
  heading: '#configuration-title',
  devices: '#microphone-select',
  serviceGroup: '.audio-advanced-group',
  chatSwitch: '#public-chat-enabled',
  chatChannel: '#public-chat-channel',
  materials: '#translation-materials-panel',
  never: [
    '#onboarding-button',
    '[data-workspace-view=acceptance]',
    '[data-technical-setting]',
    '#session-summary',
    '#start-boundary',
    '#live-command-bar',
    '#setup-guide',
    '#prewarm-toggle',
    '#business-message-count',
    '#business-market-select',
    '#market-compliance-import',
    '#business-question-list',
    '#business-translation-state',
  ].join(),
};

/**
 * Returns the names of the displayed parts, separated by spaces. The callback runs in the page and
 * cannot see this module's variables, so `PARTS` goes in as an argument. A selector without a
 * match is simply left out, and a part that is merely scrolled out of view still counts as
 * displayed.
 */
const displayed = (page: Page) =>
  page.evaluate(
    (parts) =>
      Object.entries(parts)
        .filter(([, selector]) => [...document.querySelectorAll(selector)].some((part) => part.checkVisibility()))
        .map(([name]) => name)
        .join(' '),
    PARTS,
  );

/**
 * These become data attributes of the body: `runtimeState` is written as `data-runtime-state`.
 * Every case below sets both of these marks.
 */
const idle = { runtimeState: 'idle', anchorPanel: 'translation' };
const chatting = { ...idle, runtimeState: 'running', publicChatRunning: 'true' };
/**
 * The widths 1051 and 1050 stand on the two sides of a limit. At 1051 px the translation and the
 * chat are displayed together; at 1050 px the switch appears, and `anchorPanel` chooses one of
 * them. The last case shows that the choice has no effect while no chat runs: the translation
 * stays.
 */
const anchorCases = [
  [1280, idle, 'readiness serviceBar translation'],
  [1280, { ...idle, runtimeState: 'starting' }, 'readiness serviceBar translation'],
  [1280, { ...idle, runtimeState: 'running' }, 'serviceBar productBar translation'],
  [1280, { ...idle, readinessDetailOpen: 'true' }, 'readiness'],
  [1280, { ...chatting, readinessDetailOpen: 'true' }, 'readiness'],
  [1051, chatting, 'serviceBar productBar translation chat'],
  [1050, chatting, 'serviceBar productBar panelSwitch translation'],
  [1050, { ...chatting, anchorPanel: 'public-chat' }, 'serviceBar productBar panelSwitch chat'],
  [1050, { ...idle, anchorPanel: 'public-chat' }, 'readiness serviceBar translation'],
] as const;

const sectionCases = [
  ['membership', 'save membership'],
  ['service', 'save heading serviceGroup'],
  ['audio', 'save heading devices serviceGroup'],
  ['public-chat', 'save chatSwitch'],
  ['products', 'save materials'],
] as const;

// The subtests share one page and run in order, and some start from the view that the one before
// has left.
test('what the workbench displays', async (t) => {
  const { page, parts, showWorkbench } = await openWindow(t);
  await showWorkbench();

  for (const [section, expected] of sectionCases)
    await t.test(`the section "${section}" displays ${expected}`, async () => {
      await page.click(`[data-settings-target=${section}]`);
      // The pressed state shows that the section has changed, so the parts are not read too early.
      await page.waitForSelector(`[data-settings-target=${section}][aria-pressed=true]`);
      assert.equal(await displayed(page), expected);
    });

  await t.test("the chat's fields come with its switch", async () => {
    await page.click('[data-settings-target=public-chat]');
    // Setting `checked` from a script fires no input or change event, so the channel field has to
    // appear without the help of a listener for one.
    await page.$eval('#public-chat-enabled', (toggle: HTMLInputElement) => void (toggle.checked = true));
    assert.equal(await displayed(page), 'save chatSwitch chatChannel');
  });

  await t.test('the ended view displays only the summary', async () => {
    await parts.evaluate(({ workbench }) => workbench.showWorkspace('ended'));
    assert.equal(await displayed(page), 'summary');
  });

  await t.test('the readiness detail covers the ended view, and a change of view closes it', async () => {
    // A dispatched event reaches the button even where a real click would wait for it to be
    // visible.
    await page.dispatchEvent('#readiness-detail-button', 'click');
    assert.equal(await displayed(page), 'readiness');
    // This also leaves the anchor view open, which the cases below need: they set marks, but
    // choose no view.
    await page.dispatchEvent('[data-workspace-target=anchor]', 'click');
    assert.equal(await displayed(page), 'readiness serviceBar translation');
  });

  for (const [width, marks, expected] of anchorCases)
    await t.test(`the anchor view at ${width} px with ${JSON.stringify(marks)} displays ${expected}`, async () => {
      await page.setViewportSize({ width, height: 840 });
      // The marks are written straight to the body, without a live session. Two of them are
      // missing from some cases, so they are deleted first; otherwise an open readiness detail
      // would carry over into the next case.
      await page.evaluate((given) => {
        delete document.body.dataset.publicChatRunning;
        delete document.body.dataset.readinessDetailOpen;
        Object.assign(document.body.dataset, given);
      }, marks);
      assert.equal(await displayed(page), expected);
    });
});

test('the more-menu closes after a command, on Escape and on a click elsewhere', async (t) => {
  const { page, showWorkbench } = await openWindow(t);
  await showWorkbench();
  // The command comes last because it opens the routing wizard, which the test awaits after the
  // loop.
  const ways = [
    () => page.keyboard.press('Escape'),
    () => page.click('#app-name'),
    () => page.getByRole('button', { name: '接入直播软件', exact: true }).click(),
  ];
  for (const close of ways) {
    await page.click('#header-more-menu summary');
    await page.waitForSelector('#preflight-button');
    await close();
    await page.waitForSelector('#preflight-button', { state: 'hidden' });
  }
  await page.waitForSelector('dialog.routing-wizard');
});

test('the check shows its result in the settings and after a session, and leaves the settings in view', async (t) => {
  const { page, parts, press, showWorkbench } = await openWindow(t);
  await showWorkbench();
  await page.click('[data-settings-target=audio]');
  // `press` dispatches the click once the button is enabled, so the menu that holds the button can
  // stay closed.
  await press('preflight-button');
  await page.waitForSelector('#settings-message:has-text("开播前必要检查已通过")');
  // `isVisible` answers at once, without waiting: the audio settings must still be there when the
  // message appears.
  assert.equal(await page.isVisible('#microphone-select'), true);
  await parts.evaluate(({ workbench }) => workbench.showWorkspace('ended'));
  await press('preflight-button');
  await page.waitForSelector('#runtime-message:has-text("开播前必要检查已通过")');
});

test('on a small laptop, the reason for a refused key or save is in view', async (t) => {
  const { page, showWorkbench } = await openWindow(t);
  await showWorkbench();
  await page.click('[data-settings-target=service]');
  await page.selectOption('#api-source-select', 'byok');
  await page.selectOption('#service-setup-provider', { label: '千问' });
  await page.fill('#qwen-api-key', 'typed-key');
  // The value has the form of a key but goes into the workspace field, so both the probe and the
  // save are refused.
  await page.fill('#qwen-workspace-id', 'sk-a-key-in-the-wrong-field');
  // What remains of 1366 x 768 at 125 %, and at 150 %.
  for (const size of [
    { width: 1093, height: 543 },
    { width: 911, height: 441 },
  ])
    for (const button of ['probe-button', 'save-button']) {
      await page.setViewportSize(size);
      // Each of the four rounds starts from the top of the card with an empty status line.
      // Otherwise the scroll position or the message of the round before could satisfy the checks.
      await page.$eval('#delivery-settings', (card) => card.scrollTo(0, 0));
      await page.$eval('#service-setup-status', (line) => line.replaceChildren());
      await page.click(`#${button}`);
      await page.waitForSelector('#service-setup-status.error:has-text("填得不对")');
      const [line, card] = await Promise.all(
        ['#service-setup-status', '#delivery-settings'].map((part) => page.locator(part).boundingBox()),
      );
      // Compares the lower edges: a line at y 400 with a height of 20 needs a card that reaches
      // down to 420 or further.
      assert.ok(line!.y + line!.height <= card!.y + card!.height, `${button} at ${size.width}`);
    }
});

test('every view is accessible, and fits the usual and the smallest window', async (t) => {
  const { page, parts, has, press, savePictures, showWorkbench } = await openWindow(t);
  await showWorkbench();

  // Content that is larger than its box in either direction fails, such as 1101 px in a box of
  // 1100. The accessibility check comes after the loop, so it runs at 1280 x 840.
  async function inspect(name: string): Promise<void> {
    await savePictures(`workbench-${name}`);
    for (const [width, height] of [
      [1100, 680],
      [1280, 840],
    ] as const) {
      await page.setViewportSize({ width, height });
      const overflowing = await page
        .locator('html, .workbench-main')
        .evaluateAll((boxes) =>
          boxes.some((box) => box.scrollWidth > box.clientWidth || box.scrollHeight > box.clientHeight),
        );
      assert.equal(overflowing, false, `${name} overflows at ${width} px`);
    }
    await assertAccessible(page);
  }

  for (const section of SETTINGS_SECTIONS) {
    await page.click(`[data-settings-target=${section}]`);
    await inspect(section);
  }
  await page.click('#settings-cancel-button');
  // The menu stays open after its inspection, because the next click needs the preflight button in
  // view.
  await page.click('#header-more-menu summary');
  await inspect('menu');
  await page.click('#preflight-button');
  await has('#readiness-summary.ready');
  await press('readiness-detail-button');
  await inspect('readiness-detail');
  await page.click('#readiness-detail-back');

  await page.click('#start-button');
  await page.waitForSelector('#stop-button:has-text("停止直播翻译")');
  await parts.evaluate(({ workbench }) => {
    const [source, translation] = [
      '这款连衣裙是纯棉的，夏天穿很透气',
      'This dress is pure cotton, and airy in summer.',
    ];
    // Twelve rows with distinct ids, "0" to "11", so that the live view and the history detail are
    // measured with a filled list.
    for (let row = 0; row < 12; row++) workbench.recordTranslationHistory(`${row}`, source, translation);
    workbench.showLine('source', source);
    workbench.showLine('translation', translation);
  });
  await page.click('#live-correction-panel summary');
  await inspect('live');
  await page.click('#translation-history-detail-button');
  await inspect('history-detail');

  // `evaluate` waits for the promise of the stop, so the ended view is inspected only after the
  // scripted session has finished.
  await parts.evaluate(({ workbench }) => workbench.requestStop());
  await inspect('ended');
  await page.click('#session-end-detail-button');
  await inspect('ended-detail');
});

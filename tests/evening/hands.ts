// How the seller operates a window: with the mouse, or with the keyboard alone. Both send only real input.
import assert from 'node:assert/strict';
import type { Locator, Page } from 'playwright-core';
import { until } from '../../desktop/src/base/testing/until.ts';
import type { Screen } from '../harness/screen.ts';

export interface Hands {
  /** Presses a button, or opens a folded group. */
  press(control: Locator, times?: number): Promise<void>;
  /** Switches on a check box or a switch, or chooses a radio button. */
  tick(control: Locator): Promise<void>;
  /** Replaces the text of a field. */
  write(field: Locator, text: string): Promise<void>;
  /** Chooses the entry of a drop-down list whose label begins so. */
  choose(list: Locator, label: string): Promise<void>;
  /** Moves a slider to its right end. */
  turnUp(slider: Locator): Promise<void>;
  /** Closes the dialog that is open inside a page. */
  dismiss(page: Page): Promise<void>;
  closeWindow(role: string): Promise<void>;
}

export type HandsKind = keyof typeof HANDS;

/** More stops than any screen has. */
const MOST_TABS = 80;

const roleOf = (page: Page) => new URL(page.url()).hostname.split('.')[0]!;

async function replaceText({ keyboard }: Page, text: string): Promise<void> {
  await keyboard.press('Control+A');
  // Chinese comes from an input method, which hands over finished words.
  await (/^[ -~]*$/.test(text) ? keyboard.type(text) : keyboard.insertText(text));
}

async function arrowTo(list: Locator, label: string): Promise<void> {
  const entries = () =>
    list.evaluate((select: HTMLSelectElement) =>
      Array.from(select.options)
        .filter(({ disabled }) => !disabled)
        .map(({ text, selected }) => ({ text, selected })),
    );
  const wanted = ({ text }: { text: string }) => text.startsWith(label);
  await until(async () => (await entries()).some(wanted));
  const offered = await entries();
  const steps = offered.findIndex(wanted) - offered.findIndex(({ selected }) => selected);
  for (let step = 0; step < Math.abs(steps); step++)
    await list.page().keyboard.press(steps > 0 ? 'ArrowDown' : 'ArrowUp');
}

function mouse(screen: Screen): Hands {
  return {
    press: (control, times = 1) => control.click({ clickCount: times }),
    tick: (control) => control.click(),
    async write(field, text) {
      await field.click();
      await replaceText(field.page(), text);
    },
    async choose(list, label) {
      await list.click();
      await arrowTo(list, label);
      await list.page().keyboard.press('Enter');
    },
    async turnUp(slider) {
      const { width, height } = (await slider.boundingBox())!;
      await slider.click({ position: { x: width - 2, y: height / 2 } });
    },
    dismiss: (page) => page.getByRole('dialog').getByRole('button', { name: '关闭', exact: true }).click(),
    closeWindow: (role) => screen.close(role),
  };
}

/** Runs in the page. Returns the key that moves the focus towards the control. */
function nextKey(control: HTMLElement): string {
  const focused = document.activeElement!;
  if (focused === control) return 'arrived';
  if (focused === document.body) return 'nowhere';
  const group = (element: Element) => (element.matches('[type=radio]') ? element.getAttribute('name') : null);
  const follows = focused.compareDocumentPosition(control) & Node.DOCUMENT_POSITION_FOLLOWING;
  if (group(control) && group(control) === group(focused)) return follows ? 'ArrowDown' : 'ArrowUp';
  return follows ? 'Tab' : 'Shift+Tab';
}

const untilFocused = (page: Page) => until(() => page.evaluate(() => document.activeElement !== document.body));

function keyboard(screen: Screen): Hands {
  const entered = new WeakSet<Page>();

  /** Playwright's keys reach any window, but a seller's keys reach only the active one. */
  async function untilActive(role: string): Promise<void> {
    await until(async () => (await screen.window(role))?.focused).catch(async () =>
      assert.fail(`The keys do not go to the ${role} window: ${JSON.stringify(await screen.windows())}`),
    );
  }

  async function reach(control: Locator): Promise<void> {
    const page = control.page();
    await control.and(page.locator(':not(:disabled)')).waitFor();
    await untilActive(roleOf(page));
    for (let tabs = 0; tabs < MOST_TABS; tabs++) {
      const key = await control.evaluate(nextKey);
      if (key === 'arrived') return void entered.add(page);
      // Only a window that has just opened may have its focus nowhere. A busy control gets it back when it is done.
      if (key !== 'nowhere' || !entered.has(page)) await page.keyboard.press(key === 'nowhere' ? 'Tab' : key);
      else await untilFocused(page).catch(() => assert.fail(`The focus was lost before ${String(control)}`));
    }
    assert.fail(`The keyboard cannot reach ${String(control)}`);
  }

  return {
    async press(control, times = 1) {
      await reach(control);
      for (let time = 0; time < times; time++) await control.page().keyboard.press('Enter');
    },
    async tick(control) {
      await reach(control);
      await control.page().keyboard.press('Space');
    },
    async write(field, text) {
      await reach(field);
      await replaceText(field.page(), text);
    },
    async choose(list, label) {
      await reach(list);
      await arrowTo(list, label);
    },
    async turnUp(slider) {
      await reach(slider);
      await slider.page().keyboard.press('End');
    },
    dismiss: (page) => page.keyboard.press('Escape'),
    async closeWindow(role) {
      await untilActive(role);
      await screen.input('key', 'alt+F4');
    },
  };
}

const HANDS = { mouse, keyboard };

/** `npm run long -- evening` names the hands in the environment. */
export function handsOn(screen: Screen, usual: HandsKind): Hands {
  return HANDS[(process.env.TINGFAN_HANDS as HandsKind | undefined) ?? usual](screen);
}

// The pages of one run as Playwright sees them, found by their window's role.
import { chromium, type BrowserContext, type ConsoleMessage, type Page } from 'playwright-core';
import { until } from '../../desktop/src/base/testing/until.ts';

/** From the first call on, every page of the run believes itself visible and focused: ask the screen about that. */
export interface Pages {
  /** Waits for the window of that role ("main", "overlay", "agreement", "reminder") and for its page to load. */
  page(role: string): Promise<Page>;
  /** Waits for a question, an error box or a file dialog. */
  dialog(): Promise<Page>;
  /** Waits for a dialog, presses the button with exactly that label, and returns the dialog's text. */
  pressDialogButton(label: string): Promise<string>;
  /** Waits for an open or save dialog and answers it with that path. */
  chooseFile(path: string): Promise<void>;
  /** The uncaught errors, unhandled rejections and policy violations of all windows since the last call. */
  takeProblems(): string[];
}

/** The browser complains so when a page is reloaded right after its load, before the host has it count as touched. */
const UNTOUCHED = "Blocked attempt to show a 'beforeunload' confirmation panel";

/** A click that closes its own window may be cut short by that. */
export async function pressClosingButton(page: Page, label: string): Promise<void> {
  const closed = new Promise((done) => page.once('close', done));
  try {
    await page.getByRole('button', { name: label, exact: true }).click();
  } catch (error) {
    if (!page.isClosed()) throw error;
  }
  await closed;
}

/** `endpoints` returns the debugging address of every browser that the run has started so far. */
export function watchPages(endpoints: () => readonly string[]): Pages {
  const known = new Set<string>();
  const contexts: BrowserContext[] = [];
  const problems: string[] = [];

  async function watchProblems(page: Page): Promise<void> {
    const noteError = (error: Error) => problems.push(`${page.url()}: ${error.stack || error.message}`);
    // The browser reports a refusal by any of its policies as an error on the console.
    const noteMessage = (message: ConsoleMessage) => {
      if (message.type() === 'error' && !message.text().startsWith(UNTOUCHED))
        problems.push(`${page.url()}: ${message.text()}`);
    };
    page.on('pageerror', noteError).on('console', noteMessage);
    // What happened before the page was found. A window may close before it answers.
    (await page.pageErrors().catch(() => [])).forEach(noteError);
    (await page.consoleMessages().catch(() => [])).forEach(noteMessage);
  }

  async function attach(endpoint: string): Promise<void> {
    known.add(endpoint);
    // The pages keep their own fonts and colour scheme, and a chosen file its real path.
    const browser = await chromium.connectOverCDP(endpoint, { noDefaults: true, isLocal: true });
    const context = browser.contexts()[0]!;
    context.on('page', (page) => void watchProblems(page));
    await Promise.all(context.pages().map(watchProblems));
    // Without a listener Playwright answers the page's dialogs itself, which would override the host's veto on closing.
    contexts.push(context.on('dialog', () => {}));
  }

  function openPages(): Page[] {
    // An attempt fails when the browser of an in-memory profile has ended with its last window.
    for (const endpoint of endpoints()) if (!known.has(endpoint)) attach(endpoint).catch(() => {});
    return contexts.flatMap((context) => context.pages());
  }

  async function pageAt(prefix: string): Promise<Page> {
    const page = await until(() => openPages().findLast((open) => open.url().startsWith(prefix))).catch(
      (error: Error) => Promise.reject(new Error(`No window shows ${prefix}. ${error.message}`)),
    );
    await page.waitForLoadState();
    return page;
  }

  const dialog = () => pageAt('http://dialog-');
  return {
    page: (role) => pageAt(`http://${role}.localhost/`),
    dialog,
    takeProblems: () => [...new Set(problems.splice(0))],
    async pressDialogButton(label) {
      const page = await dialog();
      const text = await page.locator('main').innerText();
      await pressClosingButton(page, label);
      return text;
    },
    async chooseFile(path) {
      const page = await dialog();
      await page.getByRole('textbox').fill(path);
      await pressClosingButton(page, await page.locator('button.default').innerText());
    },
  };
}

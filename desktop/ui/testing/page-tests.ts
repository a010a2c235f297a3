// Tests in a headless page: one browser and one bundle for a test file, and a fresh page for each test.
import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { after, type TestContext } from 'node:test';
import { chromium, type JSHandle, type Page, type Route } from 'playwright-core';
import { inRepository } from '../../scripts/repository.ts';
import { findBrowser } from '../../src/platform/chromium/browser/browser-program.ts';
import type { BridgeMember, HostBridge } from '../../src/shared/bridge/bridge-sides.ts';
import type { Size } from '../../src/shared/geometry.ts';
import { buildPageFiles, type PageSources } from './page-files.ts';
import { ScriptedHost, type Answers } from './scripted-host.ts';

export const SMALLEST_WINDOW = { width: 1100, height: 680 };
const USUAL_WINDOW = { width: 1280, height: 840 };
const USUAL_DISPLAY = { width: 1920, height: 1080 };
const ORIGIN = 'http://main.localhost';
const ADDRESS = `${ORIGIN}/index.html`;
/** The full browser builds a window with its toolbar for every page, which costs more than most tests do. */
const HEADLESS_SHELL = 'chromium-headless-shell';
const FAKE_AUDIO = [
  '--use-fake-device-for-media-stream',
  '--use-fake-ui-for-media-stream',
  '--autoplay-policy=no-user-gesture-required',
];

export interface PageOptions {
  readonly answers?: Answers;
  readonly size?: Size;
  /** Around a page of another size than usual, it is just as large as the page, and so after each `setViewportSize`. */
  readonly display?: Size;
  /** Runs before the page loads, for example to install Playwright's clock or an init script. */
  readonly prepare?: (page: Page) => Promise<unknown>;
}

export interface TestedPage<Modules> {
  readonly page: Page;
  readonly host: ScriptedHost;
  /** The exports of the modules, and the bridge, inside the page: use `evaluate` and `evaluateHandle`. */
  readonly ui: JSHandle<Modules & { readonly bridge: HostBridge }>;
  /** The function of that name below, for this page. */
  savePictures(name: string): Promise<void>;
  /** Returns the problems so far, which then no longer fail the test. */
  takeProblems(): Promise<string[]>;
}

/**
 * Call it once at the top of a test file; the result opens a page. A test fails when its page had an uncaught error,
 * an unhandled rejection, a violation of the content policy, a change of address or a request without an answer.
 */
export function pageTests<Modules>(testFile: ImportMeta, sources: PageSources) {
  const launched = chromium.launch({
    executablePath: findBrowser({ ...process.env, TINGFAN_BROWSER: HEADLESS_SHELL }),
    args: FAKE_AUDIO,
  });
  const ready = Promise.all([launched, buildPageFiles(testFile.dirname, sources)]);
  after(async () => (await launched).close());

  return async function openPage(t: TestContext, options: PageOptions = {}): Promise<TestedPage<Modules>> {
    const [browser, files] = await ready;
    const { size, display = size ?? USUAL_DISPLAY } = options;
    const page = await browser.newPage({ viewport: size ?? USUAL_WINDOW, screen: display, locale: 'zh-CN' });
    const problems: string[] = [];
    const host = new ScriptedHost(page, options.answers ?? {}, (problem) => problems.push(problem));

    async function takeProblems(): Promise<string[]> {
      // Rejections and violations are reported in a later task. A message also arrives under a paused clock.
      await page.evaluate(() => {
        const { port1, port2 } = new MessageChannel();
        port2.postMessage(null);
        return new Promise<void>((resolve) => (port1.onmessage = () => resolve()));
      });
      if (page.url() !== ADDRESS) problems.push(`The page's address changed to ${page.url()}`);
      return problems.splice(0);
    }

    t.after(async () => assert.deepEqual(await takeProblems().finally(() => page.close()), []));
    page.on('pageerror', (error) => problems.push(error.stack || error.message));
    await page.route(`${ORIGIN}/**`, (route) => serve(route, files));
    await page.exposeFunction('askScriptedHost', (member: BridgeMember, values: []) => host.receive(member, values));
    await options.prepare?.(page);
    await page.goto(ADDRESS);
    const ui = await page.evaluateHandle<Modules & { bridge: HostBridge }>('window.testModules');
    return { page, host, ui, takeProblems, savePictures: (name) => savePictures(page, name) };
  };
}

const CONTENT_TYPES: Readonly<Record<string, string>> = { html: 'text/html', css: 'text/css', js: 'text/javascript' };

/** Pictures come from the last build. */
function serve(route: Route, files: ReadonlyMap<string, string>): Promise<void> {
  const { pathname } = new URL(route.request().url());
  const body = files.get(pathname);
  if (body !== undefined) return route.fulfill({ body, contentType: CONTENT_TYPES[pathname.split('.')[1]!] });
  const path = inRepository('desktop/build/pages', pathname.slice(1));
  return route.fulfill(existsSync(path) ? { path } : { status: 404 });
}

/**
 * Does nothing unless TINGFAN_PICTURES names a folder. Then it saves the main window's page in both sizes and both
 * palettes, and fails when axe-core objects. A page in a real window is left at the usual size.
 */
export async function savePictures(page: Page, name: string): Promise<void> {
  const folder = process.env.TINGFAN_PICTURES;
  if (!folder) return;
  const ownSize = page.viewportSize();
  for (const size of [SMALLEST_WINDOW, USUAL_WINDOW]) {
    await page.setViewportSize(size);
    for (const colorScheme of ['dark', 'light'] as const) {
      // Without motion: the shell follows the palette a frame later, and its transitions would be in the picture.
      await page.emulateMedia({ colorScheme, reducedMotion: 'reduce' });
      await page.screenshot({ path: join(folder, `${name}-${size.width}-${colorScheme}.png`), animations: 'disabled' });
    }
  }
  if (ownSize) await page.setViewportSize(ownSize);
  // Loaded only here, because axe-core is large and most test files never need it.
  const { assertAccessible } = await import('./accessibility.ts');
  await assertAccessible(page);
}

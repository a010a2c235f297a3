// The real platform on a desktop of its own, and windows on it that last for one test.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import type { Page } from 'playwright-core';
import type { PageWindow, Platform, WindowEvents, WindowOptions } from '../../desktop/src/platform/platform.ts';
import type { TestDesktop } from '../harness/desktop.ts';
import { buildBridge } from '../harness/test-page.ts';

export const OPEN_BRIDGE_SOURCE = join(import.meta.dirname, 'open-bridge.ts');

export function createWindow(t: TestContext, platform: Platform, options: Partial<WindowOptions> = {}): PageWindow {
  const defaults = { role: 'main', profile: '', title: '测试', bounds: { width: 800, height: 600 } } as const;
  const window = platform.windows.create({ ...defaults, ...options });
  t.after(() => window.destroy());
  return window;
}

/** The names of the events that the window raises from now on, in their order. */
export function eventsOf(window: PageWindow, ...names: (keyof WindowEvents)[]): string[] {
  const raised: string[] = [];
  for (const name of names) window.on(name, () => void raised.push(name));
  return raised;
}

/** The way to evaluate in the page's isolated world, as only a page that had broken out of its own could. */
export async function enterHostWorld(page: Page): Promise<(expression: string) => Promise<unknown>> {
  const session = await page.context().newCDPSession(page);
  const world = new Promise<number>((found) =>
    session.on('Runtime.executionContextCreated', ({ context }) => context.name === 'host' && found(context.id)),
  );
  await session.send('Runtime.enable');
  const contextId = await world;
  return async (expression) => (await session.send('Runtime.evaluate', { expression, contextId })).result.value;
}

export async function setStage(desktop: TestDesktop) {
  const opened = await desktop.openPlatform();
  const bridge = await buildBridge(OPEN_BRIDGE_SOURCE, desktop.folder);
  const pageFile = join(desktop.folder, 'pages', 'index.html');
  mkdirSync(join(desktop.folder, 'pages'), { recursive: true });
  writeFileSync(pageFile, '<!doctype html><title>测试</title><body>');

  return {
    ...opened,
    bridge,
    pageFile,
    /** A loaded, still hidden window with the open bridge. */
    async open(t: TestContext, options: Partial<WindowOptions> = {}, markup?: string) {
      const window = createWindow(t, opened.platform, { bridge, ...options });
      await (markup === undefined ? window.load(pageFile) : window.loadMarkup(markup));
      const page = await opened.page(window.role);
      // The next test must not find this page under its role.
      t.after(() => page.isClosed() || page.waitForEvent('close'));
      return { window, page };
    },
  };
}

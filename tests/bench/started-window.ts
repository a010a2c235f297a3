// The main window in the real application, with its parts in the benchmark's hands.
import type { JSHandle } from 'playwright-core';
import type * as inPage from '../../desktop/ui/startup/testing/window-in-page.ts';
import { buildPageFiles } from '../../desktop/ui/testing/page-files.ts';
import { startDesktop } from '../harness/desktop.ts';
import { launchAccepted } from '../harness/started-application.ts';

export type WindowParts = ReturnType<typeof inPage.startWindow>;
type Application = Awaited<ReturnType<typeof launchAccepted>>;

/** The exports of `more`, which are relative to this folder, join the page's `testModules`. */
export async function inStartedWindow(
  measure: (parts: JSHandle<WindowParts>, application: Application) => Promise<void>,
  more: readonly string[] = [],
): Promise<void> {
  const modules = ['../../desktop/ui/startup/testing/window-in-page.ts', ...more];
  const [desktop, files] = await Promise.all([startDesktop(), buildPageFiles(import.meta.dirname, { modules })]);
  try {
    const application = await launchAccepted(desktop);
    const { main } = application;
    await main.waitForSelector('#shell-root main');
    // The page's own script keeps its parts to itself, so a second window is started in fresh markup.
    const markup = files.get('/index.html')!.split(/<\/?body[^>]*>/)[1]!;
    await main.evaluate((body) => void (document.body.innerHTML = body), markup);
    await main.evaluate(files.get('/modules.js')!);
    const parts = await main.evaluateHandle<WindowParts>('testModules.startWindow(testModules)');
    await main.waitForFunction(({ state }) => state.startup.shellMounted, parts);
    await measure(parts, application);
    await application.quit();
  } finally {
    await desktop.close();
  }
}

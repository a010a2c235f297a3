// How a test run learns that a page behind its hidden window will never answer.
import type { PageWindow } from '../../platform/platform.ts';

export interface PagePorts {
  mainWindow(): PageWindow | null;
  /** Gives the window once its page has loaded. Rejects for a missing window and for a failed load. */
  waitForLoad(window: PageWindow | null): Promise<PageWindow>;
}

/** Rejects when the page fails to load or its process dies; otherwise it never settles. */
export function pageFailure(
  window: PageWindow | null,
  { waitForLoad }: Pick<PagePorts, 'waitForLoad'>,
): Promise<never> {
  return new Promise((_, reject) => {
    window?.on('pageGone', ({ reason }) => reject(new Error(`页面进程已退出：${reason}`)));
    waitForLoad(window).catch(reject);
  });
}

// Keeps a window on its one page, and asks the host before the user closes it.
import type { PageTarget } from '../browser/browser.ts';

/** Has a new document count as touched by the user. Until then, the browser closes its window without asking the host. */
export async function touchPage({ page }: PageTarget): Promise<void> {
  // It fails when the page has gone or goes on to another document, which is touched in its turn.
  await page.call('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => {});
}

export interface PageLockOptions {
  allowedAddress(): string;
  mayClose(): boolean;
}

/**
 * The isolated world cancels what the page itself starts. This stops what it never sees: a dropped file, the back
 * key, and any document in a frame.
 */
export async function lockPage({ id, page }: PageTarget, { allowedAddress, mayClose }: PageLockOptions): Promise<void> {
  const allowed = (address: string) => address.split('#')[0] === allowedAddress();
  page.on('Fetch.requestPaused', ({ requestId, frameId, request }) => {
    // An aborted navigation leaves the present document standing; any other failure shows an error page.
    if (frameId === id && allowed(request.url)) page.tell('Fetch.continueRequest', { requestId });
    else page.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  });

  // The browser asks the same question on F5 as before closing; only a navigation under way tells them apart.
  let destination: string | null = null;
  page.on('Page.frameStartedNavigating', ({ frameId, url }) => {
    if (frameId === id) destination = url;
  });
  page.on('Page.frameStoppedLoading', ({ frameId }) => {
    if (frameId === id) destination = null;
  });
  page.on('Page.javascriptDialogOpening', ({ type }) => {
    if (type !== 'beforeunload') return;
    const leaving = destination;
    destination = null;
    page.tell('Page.handleJavaScriptDialog', { accept: leaving === null ? mayClose() : allowed(leaving) });
  });

  await page.call('Fetch.enable', { patterns: [{ resourceType: 'Document' }] });
}

// Noticing that a page hangs, answers again, or has lost its process.
import { backgroundTimers } from '../../../base/background-timers.ts';
import type { Listeners } from '../../listeners.ts';
import type { WindowEvents } from '../../platform.ts';
import type { PageTarget } from '../browser/browser.ts';

const PROBE_INTERVAL_MS = 1000;
/** Counted in ticks and not by the clock, so that no page counts as hung after the machine has slept. */
const TICKS_UNTIL_UNRESPONSIVE = 5;

export function watchPageHealth({ id, page, browser }: PageTarget, events: Listeners<WindowEvents>): void {
  /** How long the current probe has waited; null while none is pending. */
  let ticksWaited: number | null = null;
  let inDialog = false;

  async function probe(): Promise<void> {
    ticksWaited = 0;
    // The probe fails when the page is gone, which is reported separately.
    const answer = await page.call('Runtime.evaluate', { expression: '0' }).catch(() => null);
    const wasUnresponsive = ticksWaited >= TICKS_UNTIL_UNRESPONSIVE;
    ticksWaited = null;
    if (answer && wasUnresponsive) events.emit('responsive');
  }

  const timer = backgroundTimers.setRepeatingTimer(() => {
    if (ticksWaited === null) void probe();
    else if (!inDialog && ++ticksWaited === TICKS_UNTIL_UNRESPONSIVE) events.emit('unresponsive');
  }, PROBE_INTERVAL_MS);
  page.on('detached', () => backgroundTimers.clearTimer(timer));
  // A page that shows `alert` or `confirm` is waiting for the user, and is not hung.
  page.on('Page.javascriptDialogOpening', () => (inDialog = true));
  page.on('Page.javascriptDialogClosed', () => (inDialog = false));

  browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
    if (targetId !== id) return;
    backgroundTimers.clearTimer(timer);
    events.emit('pageGone', { reason: status, exitCode: errorCode });
  });
}

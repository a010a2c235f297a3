// Locks a window to its page and records when that page hangs or dies.
import type { Log } from '../../base/log.ts';
import type { PageWindow } from '../../platform/platform.ts';
import { errorMessage } from '../../shared/errors.ts';
import { WINDOW_OBSERVER } from '../../shared/host/operations.ts';
import type { PlainRecord } from '../../shared/values.ts';

export interface PageWatchOptions {
  readonly log: Log;
  /** Starts writing the session metrics: a seller who sees a hung window may well end the process next. */
  readonly flushMetrics: () => void;
}

const loads = new WeakMap<PageWindow, Promise<void>>();

export function secureWindow(window: PageWindow, allowedFile: string, { log, flushMetrics }: PageWatchOptions): void {
  let unresponsive = false;

  function record(type: string, detail: PlainRecord): void {
    log(type, detail);
    flushMetrics();
  }

  function noteResponsiveness(hangs: boolean): void {
    if (hangs === unresponsive) return;
    unresponsive = hangs;
    record(hangs ? 'window.unresponsive' : 'window.responsive', {
      windowRole: window.role,
      observedBy: WINDOW_OBSERVER,
      automaticAction: 'none',
      rawTextPersisted: false,
      rawAudioPersisted: false,
    });
  }

  window.on('unresponsive', () => noteResponsiveness(true));
  window.on('responsive', () => noteResponsiveness(false));
  window.on('pageGone', ({ reason, exitCode }) => record('renderer.process_gone', { reason, exitCode }));
  const loading = window.load(allowedFile);
  loading.catch((error: unknown) => log('window.load_failed', { windowRole: window.role, error: errorMessage(error) }));
  loads.set(window, loading);
}

/** Gives the window once its page has loaded. Rejects for a missing window and for a failed load. */
export async function waitForLoad(window: PageWindow | null): Promise<PageWindow> {
  if (!window || window.destroyed) throw new Error('窗口未创建');
  await loads.get(window);
  return window;
}

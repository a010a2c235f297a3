// Stops reading a page while much waits for its provider. The audio then stays in the page, which can send it again.
import type { WebSocket } from 'ws';
import { systemTimers, type Timer, type Timers } from '../../../shared/timers.ts';
import { isOpen } from '../../provider-socket.ts';

const MOST_WAITING_BYTES = 256 * 1024;
const STUCK_AFTER_MS = 15_000;

export interface PageBrakeOptions {
  readonly page: WebSocket;
  /** What the provider's socket and the relay's queues hold. */
  readonly waitingBytes: () => number;
  /** The provider's line has taken nothing for 15 seconds. Not even the page's close can be read then. */
  readonly onStuck: (error: Error) => void;
  readonly timers?: Timers;
}

export const totalLength = (items: readonly { readonly length: number }[]) =>
  items.reduce((total, { length }) => total + length, 0);

/** Call the returned function after each message of the page, after each one that has gone out, and at the end. */
export function createPageBrake({ page, waitingBytes, onStuck, timers = systemTimers }: PageBrakeOptions) {
  /** Set while the page is paused. */
  let deadline: Timer | undefined;

  return function adjust(): void {
    const isPaused = deadline !== undefined;
    timers.clearTimer(deadline);
    deadline = undefined;
    if (isOpen(page) && waitingBytes() > MOST_WAITING_BYTES) {
      page.pause();
      deadline = timers.setTimer(() => onStuck(new Error('DIRECT_UPSTREAM_BACKPRESSURE')), STUCK_AFTER_MS);
    } else if (isPaused) page.resume();
  };
}

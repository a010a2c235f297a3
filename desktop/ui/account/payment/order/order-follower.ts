// Follows one order until it is paid or over. Its answers may come late, twice or out of order.
import type { PayableOrder } from '../../../../src/shared/membership/membership-money-types.ts';
import type { Timers } from '../../../../src/shared/timers.ts';
import { LatestLifetime, runAfter, runEvery } from '../../../dom/lifetime.ts';
import { orderStatusAdvance } from './order-status.ts';

export const POLL_MS = 3000;

export interface FollowerOptions<Kind> {
  fetchOrder(orderId: string): Promise<Kind>;
  /** At every change, and each second while the order waits. `trouble` is the failure of the last poll, or null. */
  draw(order: Kind | null, trouble: unknown): void;
  /** Once for each order. */
  paid(order: Kind): void;
  /** Nothing is polled, drawn or reported after its end. */
  readonly signal?: AbortSignal;
  readonly timers?: Timers;
}

export function createOrderFollower<Kind extends PayableOrder>(options: FollowerOptions<Kind>) {
  const { timers } = options;
  const waiting = new LatestLifetime(options.signal);
  const paidOrders = new Map<string, Kind>();
  let shown: Kind | null = null;
  let trouble: unknown = null;

  const draw = () => options.draw(shown, trouble);

  /** For any answer about the shown order. One about another order, or an older one, is dropped. */
  function take(fetched: Kind): void {
    if (options.signal?.aborted || fetched.id !== shown?.id || !orderStatusAdvance(shown, fetched)) return;
    shown = fetched;
    trouble = null;
    if (fetched.status !== 'PENDING') waiting.end();
    draw();
    if (fetched.status !== 'PAID' || paidOrders.has(fetched.id)) return;
    paidOrders.set(fetched.id, fetched);
    options.paid(fetched);
  }

  function pollLater(orderId: string, signal: AbortSignal): void {
    async function poll(): Promise<void> {
      try {
        const fetched = await options.fetchOrder(orderId);
        if (!signal.aborted) take(fetched);
      } catch (error) {
        if (!signal.aborted) trouble = error;
      }
      pollLater(orderId, signal);
    }
    runAfter(POLL_MS, () => void poll(), { signal, timers });
  }

  return {
    take,
    current: () => shown,

    follow(order: Kind): void {
      if (order.id === shown?.id) return take(order);
      // A list that was read before the payment still offers the order as unpaid.
      shown = paidOrders.get(order.id) ?? order;
      const signal = waiting.renew();
      pollLater(order.id, signal);
      runEvery(1000, draw, { signal, timers });
      take(shown);
    },

    clear(): void {
      waiting.end();
      shown = null;
      trouble = null;
      draw();
    },
  };
}

// Follows every unpaid order of the signed-in account, shown or not. Answers may come late, twice or out of order.
import type { PayableOrder } from '../../../../src/shared/membership/membership-money-types.ts';
import { steadyNow, type Timers } from '../../../../src/shared/timers.ts';
import { LatestLifetime, runAfter, whenEnded } from '../../../dom/lifetime.ts';
import { markLifetime } from '../../panel-action.ts';
import { POLL_MS, readUntilAnswered } from '../polling.ts';
import { orderStatusAdvance } from './order-status.ts';

/** A payment can arrive after the order has ended. */
export const LATE_PAYMENT_MS = 600_000;

interface FollowerOptions<Order> {
  listOrders(): Promise<readonly Order[]>;
  fetchOrder(orderId: string): Promise<Order>;
  /** Once for each order. */
  paid(order: Order): void;
  readonly timers?: Timers;
  now?(): number;
}

export interface Followed<Order> {
  readonly order: Order;
  readonly until: number;
  /** When the time to pay is over, on the same clock as `until`. */
  readonly payableUntil: number | null;
  /** The failure of the last poll, or null. */
  trouble: unknown;
}

export type OrderFollower<Order extends PayableOrder> = ReturnType<typeof createOrderFollower<Order>>;

export function createOrderFollower<Order extends PayableOrder>(options: FollowerOptions<Order>) {
  const { timers, now = steadyNow } = options;
  const followed = new Map<string, Followed<Order>>();
  const watchers = new Set<() => void>();
  const accounts = new LatestLifetime();
  let signal = accounts.renew();
  let polling = false;

  function endOfFollowing(order: Order, known?: Followed<Order>): number {
    if (order.status === 'PENDING') return Infinity;
    if (order.status !== 'EXPIRED' && order.status !== 'CLOSED') return 0;
    // Its own expiry counts only for an order that had ended before: the service can close one early.
    if (known) return known.until === Infinity ? now() + LATE_PAYMENT_MS : known.until;
    return now() + Math.min(0, order.payableMs ?? -Infinity) + LATE_PAYMENT_MS;
  }

  const unpaid = () => Array.from(followed.values()).filter(({ until }) => until > now());

  function changed(): void {
    for (const draw of watchers) draw();
  }

  /** For any answer about an order. An older one is dropped. */
  function take(order: Order): void {
    const known = followed.get(order.id);
    if (!orderStatusAdvance(known?.order, order)) return;
    const payableUntil = order.payableMs === null ? null : now() + order.payableMs;
    followed.set(order.id, { order, until: endOfFollowing(order, known), payableUntil, trouble: null });
    changed();
    pollLater();
    if (order.status === 'PAID' && known && known.order.status !== 'PAID') options.paid(order);
  }

  /** A service may never end the orders that nobody paid. They gather in its list, and would all be polled. */
  function takeList(orders: readonly Order[]): void {
    const isLeftBehind = ({ id, status, payableMs }: Order) =>
      !followed.has(id) && status === 'PENDING' && payableMs !== null && payableMs <= -LATE_PAYMENT_MS;
    orders.filter((order) => !isLeftBehind(order)).forEach(take);
  }

  async function poll(known: Followed<Order>, account: AbortSignal): Promise<void> {
    try {
      const order = await options.fetchOrder(known.order.id);
      if (!account.aborted) take(order);
    } catch (error) {
      if (account.aborted) return;
      known.trouble = error;
      changed();
    }
  }

  function pollLater(): void {
    if (polling || unpaid().length === 0) return;
    const account = signal;
    async function pollAll(): Promise<void> {
      await Promise.all(unpaid().map((known) => poll(known, account)));
      if (account.aborted) return;
      polling = false;
      pollLater();
    }
    polling = true;
    runAfter(POLL_MS, () => void pollAll(), { signal: account, timers });
  }

  return {
    take,
    takeList,
    find: (orderId: string) => followed.get(orderId),
    waiting: () => Array.from(followed.values(), ({ order }) => order).filter(({ status }) => status === 'PENDING'),

    /** Calls `draw` after every change, until `end`. */
    watch(draw: () => void, end?: AbortSignal): void {
      watchers.add(draw);
      whenEnded(end, () => watchers.delete(draw));
    },

    /** For a change of account. Answers for the former one are dropped. */
    reset(): void {
      signal = accounts.renew();
      polling = false;
      followed.clear();
      changed();
    },

    /** Reads the orders of the account that has signed in. Never rejects, and resolves when they are known. */
    async begin(): Promise<void> {
      const orders = await readUntilAnswered(options.listOrders, markLifetime(signal), timers);
      if (orders) takeList(orders);
    },
  };
}

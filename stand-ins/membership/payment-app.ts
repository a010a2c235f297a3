// What a test does in place of the buyer's payment app.
import { bookEntry, DAY_MS, PLAN_DAYS } from './shop.ts';
import type { StoredState } from './state.ts';

function orderAndBuyer(state: StoredState, orderId: string) {
  const order = state.shop.orders.find(({ id }) => id === orderId);
  const account = state.accounts.find(({ id }) => id === order?.accountId);
  if (!order || !account) throw new Error(`The shop has no order ${orderId}`);
  return { order, account };
}

/** Also an expired order can be paid: a payment may arrive late. */
export function payOrder(state: StoredState, orderId: string, now = Date.now()): void {
  const { order, account } = orderAndBuyer(state, orderId);
  if (order.paidAt !== null) throw new Error(`The order ${orderId} is paid already`);
  order.status = 'PAID';
  order.paidAt = now;
  if ('amount_micro' in order.goods) {
    account.walletMicro += order.goods.amount_micro;
    return bookEntry(state.shop, account.id, 'TOPUP', order.goods.amount_micro, now);
  }
  const { membership } = account;
  const from = Math.max(now, membership.ends_at ? Date.parse(membership.ends_at) : now);
  membership.status = 'ACTIVE';
  membership.ends_at = new Date(from + PLAN_DAYS[order.goods.plan_code] * DAY_MS).toISOString();
}

export function expireOrder(state: StoredState, orderId: string): void {
  orderAndBuyer(state, orderId).order.status = 'EXPIRED';
}

/** Pays out the open refund of a membership order. */
export function completeRefund(state: StoredState, orderId: string): void {
  const { order, account } = orderAndBuyer(state, orderId);
  const refund = state.shop.refunds.find(({ view }) => view.order_id === orderId && view.status === 'PENDING');
  if (!refund) throw new Error(`The order ${orderId} has no open refund`);
  refund.view.status = 'SUCCEEDED';
  order.status = 'REFUNDED';
  Object.assign(account.membership, { status: 'NONE', ends_at: null });
}

export function signContract({ shop }: StoredState, accountId: string): void {
  const contract = shop.contracts[accountId];
  if (contract?.state !== 'PENDING_SIGNATURE') throw new Error(`No contract of ${accountId} waits for a signature`);
  contract.state = 'ACTIVE';
}

// The shop's records, and what a test does in place of the buyer's payment app. The shop is closed until `open` is set.
import type { Account, StoredState } from './state.ts';

export const DAY_MS = 86_400_000;

export const PLAN_DAYS = { MONTHLY: 30, ANNUAL: 365 } as const;

export type Goods =
  | { readonly plan_code: keyof typeof PLAN_DAYS; readonly amount_fen: number }
  | { readonly amount_micro: number };

export interface ShopOrder {
  readonly id: string;
  readonly accountId: string;
  readonly clientRequestId: string;
  /** What was asked for. A request id stands for one wish only. */
  readonly wish: string;
  readonly goods: Goods;
  readonly paymentProvider: string;
  readonly expiresAt: number;
  status: 'PENDING' | 'EXPIRED' | 'PAID' | 'REFUNDED';
  qrContent: string | null;
  paidAt: number | null;
  /** Of a top-up, by request id. It is refunded at once. */
  readonly refunds: Record<string, { readonly amount_micro: number; readonly view: object }>;
}

export interface ShopRefund {
  readonly accountId: string;
  readonly view: {
    readonly id: string;
    readonly order_id: string;
    status: 'PENDING' | 'SUCCEEDED' | 'WITHDRAWN';
    readonly amount_fen: number;
    readonly created_at: string;
  };
}

export interface Shop {
  open: boolean;
  /** Where the pages for paying and signing are said to be. Nothing answers there. */
  pageOrigin: string;
  /** What a new order costs. */
  readonly pricesFen: Record<keyof typeof PLAN_DAYS, number>;
  /** Is added to each new top-up. */
  bonusMicro: number;
  /** A top-up is then refunded only as a whole. */
  fullRefundsOnly: boolean;
  readonly orders: ShopOrder[];
  /** Of memberships. */
  readonly refunds: ShopRefund[];
  readonly entries: { accountId: string; at: string; kind: 'TOPUP' | 'USAGE' | 'REFUND'; amount_micro: number }[];
  /** By account id. */
  readonly contracts: Record<string, { readonly id: string; state: 'PENDING_SIGNATURE' | 'ACTIVE' | 'CANCELLED' }>;
}

export function closedShop(): Shop {
  const records = { orders: [], refunds: [], entries: [], contracts: {} };
  const pricesFen = { MONTHLY: 9900, ANNUAL: 99_900 };
  const pageOrigin = 'https://openapi.alipay.com';
  return { open: false, pageOrigin, pricesFen, bonusMicro: 0, fullRefundsOnly: false, ...records };
}

export const refundedMicro = ({ refunds }: ShopOrder) =>
  Object.values(refunds).reduce((sum, { amount_micro }) => sum + amount_micro, 0);

export function bookEntry(
  { shop }: StoredState,
  account: Account,
  kind: Shop['entries'][0]['kind'],
  micro: number,
  now: number,
): void {
  shop.entries.push({ accountId: account.id, at: new Date(now).toISOString(), kind, amount_micro: micro });
}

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
    return bookEntry(state, account, 'TOPUP', order.goods.amount_micro, now);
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

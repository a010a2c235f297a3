// The shop's records. The shop is closed until `open` is set.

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
  { entries }: Shop,
  accountId: string,
  kind: Shop['entries'][0]['kind'],
  micro: number,
  now: number,
): void {
  entries.push({ accountId, at: new Date(now).toISOString(), kind, amount_micro: micro });
}

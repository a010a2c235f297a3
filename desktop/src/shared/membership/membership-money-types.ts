// Plans, orders, refunds and the wallet. Nothing is sold during the public beta, but the window reads these.
import type { MembershipSnapshot } from './membership-types.ts';

export const PLAN_CODES = ['MONTHLY', 'ANNUAL'] as const;
export const PAYMENT_PROVIDERS = ['WECHAT', 'ALIPAY'] as const;
export const ORDER_STATUSES = ['PENDING', 'PAYMENT_CREATE_FAILED', 'EXPIRED', 'CLOSED', 'PAID', 'REFUNDED'] as const;

export type PlanCode = (typeof PLAN_CODES)[number];
export type PaymentProvider = (typeof PAYMENT_PROVIDERS)[number];

export interface PlanCatalog {
  readonly plans: readonly { readonly code: PlanCode; readonly available: boolean; readonly amountFen: number }[];
  readonly paymentProviders: readonly PaymentProvider[];
  readonly agreementUrl: string;
  readonly agreementVersion: string;
}

export interface OrderRequest {
  readonly planCode: PlanCode;
  readonly paymentProvider: PaymentProvider;
  readonly agreementVersion: string;
  readonly agreementAccepted: true;
  /** The same id never makes a second order. */
  readonly clientRequestId?: string;
}

export interface Order {
  readonly id: string;
  readonly status: (typeof ORDER_STATUSES)[number];
  readonly expiresAt: string | null;
  readonly planCode: PlanCode;
  readonly paymentProvider: PaymentProvider;
  readonly amountFen: number;
  readonly qrContent: string | null;
}

export interface CreatedOrder {
  readonly order: Order;
  readonly qrContent: string | null;
  readonly clientRequestId: string;
}

export interface RefundRequest {
  readonly orderId: string;
  readonly reasonCode: string;
}

export interface RefundPreview {
  readonly orderId: string;
  readonly usedDays: number;
  readonly amountFen: number;
}

export interface Refund {
  readonly id: string;
  readonly orderId: string;
  readonly status: string;
  readonly amountFen: number;
  readonly createdAt: string;
}

/** A refund and the membership after it; without `state` the window has to refresh by itself. */
export interface RefundOutcome {
  readonly refund: Refund;
  readonly state: MembershipSnapshot | null;
  readonly statusRefreshRequired: boolean;
}

export interface Wallet {
  /** In micro-units: 10,000 are one bean, 1,000,000 are one yuan. */
  readonly availableMicro: number;
  readonly agreement: { readonly version: string; readonly url: string };
}

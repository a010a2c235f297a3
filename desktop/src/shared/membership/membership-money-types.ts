// Plans, orders, refunds and the wallet.
import type { MembershipSnapshot } from './membership-types.ts';

export const PLAN_CODES = ['MONTHLY', 'ANNUAL'] as const;
export const PAYMENT_PROVIDERS = ['WECHAT', 'ALIPAY'] as const;
export const ORDER_STATUSES = ['PENDING', 'PAYMENT_CREATE_FAILED', 'EXPIRED', 'CLOSED', 'PAID', 'REFUNDED'] as const;
export const WALLET_ENTRY_KINDS = ['TOPUP', 'USAGE', 'REFUND'] as const;

/** A fen buys one bean. */
export const MICRO_PER_FEN = 10_000;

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
}

export interface PayableOrder {
  readonly id: string;
  readonly status: (typeof ORDER_STATUSES)[number];
  /** For how long it can still be paid; negative once that is over, and null when it never is. */
  readonly payableMs: number | null;
  readonly paymentProvider: PaymentProvider;
  /** Only WeChat has one, and the host has checked it. */
  readonly qrContent: string | null;
}

export interface Order extends PayableOrder {
  readonly planCode: PlanCode;
  readonly amountFen: number;
}

export interface PagePaymentRequest {
  /** "MODEL" is a top-up. */
  readonly kind: 'MEMBERSHIP' | 'MODEL';
  readonly orderId: string;
}

export type AutoRenewChange =
  | { readonly action: 'create'; readonly planCode: PlanCode }
  | { readonly action: 'cancel'; readonly contractId: string };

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
  readonly agreement: { readonly version: string; readonly url: string } | null;
  readonly packages: readonly { readonly label: string; readonly amountMicro: number }[];
  readonly paymentProviders: readonly PaymentProvider[];
}

export interface TopupRequest {
  /** A whole number of fen. */
  readonly amountMicro: number;
  readonly paymentProvider: PaymentProvider;
  readonly agreementVersion: string;
}

export interface TopupOrder extends PayableOrder {
  readonly amountMicro: number;
  readonly refundedMicro: number;
}

export interface WalletEntry {
  readonly at: string;
  readonly kind: (typeof WALLET_ENTRY_KINDS)[number] | 'OTHER';
  readonly amountMicro: number;
}

export interface WalletRecords {
  readonly orders: readonly TopupOrder[];
  readonly entries: readonly WalletEntry[];
}

export interface WalletRefundRequest {
  readonly orderId: string;
  readonly amountMicro: number;
}

export interface WalletRefundPreview extends WalletRefundRequest {
  readonly amountFen: number;
}

interface WalletActions {
  wallet(): Wallet;
  createOrder(input: TopupRequest): TopupOrder;
  previewRefund(input: WalletRefundRequest): WalletRefundPreview;
  /** `refundedMicro` is what the order shows as refunded so far. It tells a repeated request from a further refund. */
  requestRefund(input: WalletRefundRequest & Pick<TopupOrder, 'refundedMicro'>): Refund;
  getOrder(input: { readonly orderId: string }): TopupOrder;
  records(): WalletRecords;
}

export type WalletAction = keyof WalletActions;
export type WalletInput<Action extends WalletAction> = Parameters<WalletActions[Action]>;
export type WalletResult<Action extends WalletAction> = ReturnType<WalletActions[Action]>;

export type WalletErrorCode =
  | 'ORDER_NOT_PAYABLE'
  | 'RECHARGE_POLICY_CHANGED'
  | 'TOPUP_INTENT_STORAGE_UNAVAILABLE'
  | 'RECHARGE_REFUND_FULL_REQUIRED'
  | 'REFUND_ACTIVE_SESSION'
  | 'MODEL_REFUND_BELOW_CENT';

export type WalletReply = WalletResult<WalletAction> | { readonly walletError: WalletErrorCode };

// The wallet's actions: its balance and records, top-ups, and their refunds.
import { errorCode } from '../../shared/errors.ts';
import {
  WALLET_ENTRY_KINDS,
  type Wallet,
  type WalletAction,
  type WalletErrorCode,
  type WalletRecords,
  type WalletRefundPreview,
  type WalletRefundRequest,
  type WalletReply,
  type WalletResult,
} from '../../shared/membership/membership-money-types.ts';
import {
  identifier,
  list,
  oneOf,
  optional,
  record,
  text,
  time,
  webAddress,
  where,
  whole,
} from '../../shared/readers.ts';
import { isOneOf } from '../../shared/values.ts';
import { read, reply } from '../readers.ts';
import { amountFen, dropUnsoundCode, paymentProvider, refundOfOrder, requireSoundCode } from './money-replies.ts';
import { topupRequest } from './topup-intents.ts';
import { createTopups, topupOrder, type TopupOptions } from './topups.ts';

const signedMicro = whole(Number.MIN_SAFE_INTEGER);

const wallet = reply<Wallet>({
  // A session may run on into its grace, which leaves a debt.
  availableMicro: signedMicro,
  agreement: reply({ version: text(80), url: webAddress }),
  packages: optional(list(reply({ label: text(80), amountMicro: whole(1) }), 20), []),
  paymentProviders: optional(list(paymentProvider, 2), []),
});

const records = reply<WalletRecords>({
  orders: list((value) => dropUnsoundCode(topupOrder(value)), 50),
  entries: list(reply({ at: time, kind: oneOf(WALLET_ENTRY_KINDS), amountMicro: signedMicro }), 100),
});

const orderRequest = record({ orderId: identifier });
const refundRequest = record<WalletRefundRequest>({ orderId: identifier, amountMicro: whole(1) });
const refundPreview = reply<WalletRefundPreview>({ orderId: identifier, amountMicro: whole(), amountFen });

const REFUND_ERRORS = ['RECHARGE_REFUND_FULL_REQUIRED', 'REFUND_ACTIVE_SESSION'] as const;

/** Only the text of a thrown error crosses the bridge. These the window must tell apart, so they go as a reply. */
const ANSWERED_ERRORS: Partial<Record<WalletAction, readonly WalletErrorCode[]>> = {
  createOrder: [
    'ORDER_NOT_PAYABLE',
    'RECHARGE_POLICY_CHANGED',
    'TOPUP_INTENT_UNRESOLVED',
    'TOPUP_INTENT_STORAGE_UNAVAILABLE',
  ],
  previewRefund: REFUND_ERRORS,
  requestRefund: REFUND_ERRORS,
};

export function createWallet(options: TopupOptions) {
  const { ask } = options;
  const topups = createTopups(options);

  const actions: { readonly [Action in WalletAction]: (input?: unknown) => Promise<WalletResult<Action>> } = {
    wallet: () => ask('GET wallet', wallet),
    records: () => ask('GET wallet/records', records),
    pendingTopup: topups.pendingTopup,
    createOrder: (input) => topups.createOrder(read(topupRequest, input)),

    async getOrder(input) {
      const { orderId } = read(orderRequest, input);
      return requireSoundCode(
        await ask(
          `GET wallet/orders/${orderId}`,
          where(topupOrder, ({ id }) => id === orderId),
        ),
      );
    },

    previewRefund(input) {
      const body = read(refundRequest, input);
      return ask(
        'POST wallet/refunds/preview',
        where(refundPreview, ({ orderId }) => orderId === body.orderId),
        { body },
      );
    },

    requestRefund(input) {
      const body = read(refundRequest, input);
      return ask('POST wallet/refunds', refundOfOrder(body.orderId), { body });
    },
  };
  const walletAction = oneOf(Object.keys(actions) as WalletAction[]);

  return {
    getWallet: actions.wallet,

    async hostedWallet(name: unknown, input?: unknown): Promise<WalletReply> {
      const action = read(walletAction, name);
      try {
        return await actions[action](input);
      } catch (error) {
        const code = errorCode(error);
        if (isOneOf(code, ANSWERED_ERRORS[action] ?? [])) return { walletError: code };
        throw error;
      }
    },
  };
}

// The wallet's actions: its balance and records, top-ups, and their refunds.
import { codedError, errorCode } from '../../shared/errors.ts';
import {
  MICRO_PER_FEN,
  WALLET_ENTRY_KINDS,
  type TopupRequest,
  type Wallet,
  type WalletAction,
  type WalletErrorCode,
  type WalletRecords,
  type WalletRefundPreview,
  type WalletRefundRequest,
  type WalletReply,
  type WalletResult,
} from '../../shared/membership/membership-money-types.ts';
import { MEMBERSHIP_NOTICES } from '../../shared/membership/membership-notices.ts';
import {
  identifier,
  oneOf,
  optional,
  orElse,
  record,
  text,
  time,
  webAddress,
  where,
  whole,
} from '../../shared/readers.ts';
import { isOneOf } from '../../shared/values.ts';
import { amount, knownWord, orderId, read, readableRows, reply } from '../readers.ts';
import { isAnswerLost, MembershipClientError } from '../service/errors.ts';
import type { Ask } from '../service/http.ts';
import type { ServiceClock } from '../service/service-clock.ts';
import {
  amountFen,
  dropUnsoundCode,
  payable,
  paymentProvider,
  paymentProviders,
  paymentSceneOf,
  refundOfOrder,
  requireSoundCode,
} from './money-replies.ts';
import type { Wishes } from './wishes.ts';

/**
 * Allows amounts below zero, down to the smallest integer that a number holds exactly.
 */
const signedMicro = amount(Number.MIN_SAFE_INTEGER);

/** Enough for years of daily sales: the service may send all records at once. */
const MAX_RECORDS = 10_000;

/**
 * An unreadable agreement becomes null and absent lists become empty, so the balance can still be
 * shown without them.
 */
const wallet = reply<Wallet>({
  // A session may run on into its grace, which leaves a debt.
  availableMicro: signedMicro,
  agreement: orElse(reply({ version: text(80), url: webAddress }), null),
  packages: optional(readableRows(reply({ label: text(80), amountMicro: amount(1) }), 20), []),
  paymentProviders: optional(paymentProviders, []),
});

const topupFields = reply({ amountMicro: amount(1), refundedMicro: optional(amount(), 0) });
/**
 * A kind that is not in the list is read as OTHER, so a new kind does not cost the row.
 */
const entry = reply({ at: time, kind: knownWord(WALLET_ENTRY_KINDS, 'OTHER'), amountMicro: signedMicro });

/**
 * Amounts must be whole fen, as a payment cannot carry less. In the tests 10_000_000 micro are
 * 1000 fen, so 10_000 micro is the smallest top-up.
 */
const topupRequest = record<TopupRequest>({
  amountMicro: where(whole(1), (micro) => micro % MICRO_PER_FEN === 0),
  paymentProvider,
  agreementVersion: text(80),
});
const orderRequest = record({ orderId: identifier });
const refundFields = { orderId: identifier, amountMicro: whole(1) };
const previewRequest = record<WalletRefundRequest>(refundFields);
/**
 * refundedMicro is what had been refunded before this request. It tells a repeat from a further
 * refund of the same amount, and is not sent as part of the request.
 */
const refundRequest = record({ ...refundFields, refundedMicro: optional(whole(), 0) });
const refundPreview = reply<WalletRefundPreview>({ orderId, amountMicro: amount(), amountFen });

const REFUND_ERRORS = ['RECHARGE_REFUND_FULL_REQUIRED', 'REFUND_ACTIVE_SESSION', 'MODEL_REFUND_BELOW_CENT'] as const;

/** Only the text of a thrown error crosses the bridge. These the window must tell apart, so they go as a reply. */
const ANSWERED_ERRORS: Partial<Record<WalletAction, readonly WalletErrorCode[]>> = {
  createOrder: ['ORDER_NOT_PAYABLE', 'RECHARGE_POLICY_CHANGED', 'TOPUP_INTENT_STORAGE_UNAVAILABLE'],
  previewRefund: REFUND_ERRORS,
  requestRefund: REFUND_ERRORS,
};

/** It would take the balance and pay nothing back. */
function refuseBelowCent(fen: number): void {
  // Also catches fractions: with 10_000 micro to the fen, 5_000 micro give 0.5 and are refused.
  if (fen < 1) throw new MembershipClientError('MODEL_REFUND_BELOW_CENT');
}

/**
 * Plain reads go straight through `ask`. Orders and refunds go through `wishes`, so that repeating
 * one after a lost answer does not pay twice.
 */
export function createWallet(ask: Ask, wishes: Wishes, clock: ServiceClock) {
  const topupOrder = payable(topupFields, clock);
  // A listed order with an unsound code stays in the list without the code, whereas createOrder
  // and getOrder are about paying one order.
  const records = reply<WalletRecords>({
    orders: readableRows((value) => dropUnsoundCode(topupOrder(value)), MAX_RECORDS),
    entries: readableRows(entry, MAX_RECORDS),
  });

  // The mapped type demands a handler for every action. Input is unknown because it comes from the
  // window, so each handler that takes input reads it before use.
  const actions: { readonly [Action in WalletAction]: (input?: unknown) => Promise<WalletResult<Action>> } = {
    wallet: () => ask('GET wallet', wallet),
    records: () => ask('GET wallet/records', records),

    // An answer must name the same provider and at least the amount asked for: for 50_000_000
    // micro, 55_000_000 passes and 10_000 does not. The payment scene is derived here from the
    // provider, not taken from the window.
    async createOrder(input) {
      const request = read(topupRequest, input);
      const answer = await wishes.placeOrder({
        route: 'POST wallet/orders',
        request: { ...request, paymentScene: paymentSceneOf(request.paymentProvider) },
        // The service may add a bonus to the amount.
        reader: where(
          topupOrder,
          (given) => given.amountMicro >= request.amountMicro && given.paymentProvider === request.paymentProvider,
        ),
      });
      return answer.reply;
    },

    async getOrder(input) {
      const { orderId } = read(orderRequest, input);
      // An answer about another order is rejected, and so is one whose code is unsound, since the
      // member may be about to pay by it.
      return requireSoundCode(
        await ask(
          `GET wallet/orders/${orderId}`,
          where(topupOrder, ({ id }) => id === orderId),
        ),
      );
    },

    async previewRefund(input) {
      const body = read(previewRequest, input);
      const ownPreview = where(refundPreview, ({ orderId }) => orderId === body.orderId);
      const preview = await ask('POST wallet/refunds/preview', ownPreview, { body });
      // Here the service's own fen figure decides; requestRefund has to work it out from the
      // amount.
      refuseBelowCent(preview.amountFen);
      return preview;
    },

    async requestRefund(input) {
      const { refundedMicro, ...request } = read(refundRequest, input);
      // Checked before the wish is carried out, so a refund that pays nothing is neither stored
      // nor sent.
      refuseBelowCent(request.amountMicro / MICRO_PER_FEN);
      const reader = refundOfOrder(request.orderId);
      // With the occasion, 10_000_000 micro asked twice at refundedMicro 0 is one refund; asked
      // again at refundedMicro 10_000_000 it is a second one.
      const wish = { route: 'POST wallet/refunds', request, occasion: refundedMicro, reader } as const;
      return wishes.carryOut(wish).catch((error: unknown) => {
        // The refund may have been made, so the member gets a text that says it is unconfirmed.
        // The code stays the same for callers in the host.
        throw isAnswerLost(error) ? codedError(errorCode(error), MEMBERSHIP_NOTICES.refundUnconfirmed) : error;
      });
    },
  };
  // Built from the handlers themselves, so a name from the window can reach nothing but an own key
  // of `actions`.
  const walletAction = oneOf(Object.keys(actions) as WalletAction[]);

  return {
    getWallet: actions.wallet,

    async hostedWallet(name: unknown, input?: unknown): Promise<WalletReply> {
      const action = read(walletAction, name);
      try {
        // The await is needed: without it a rejection would pass by this catch, and the listed
        // codes would never become replies.
        return await actions[action](input);
      } catch (error) {
        const code = errorCode(error);
        // Actions without a list, such as getOrder, fall back to an empty one and throw every
        // error.
        if (isOneOf(code, ANSWERED_ERRORS[action] ?? [])) return { walletError: code };
        throw error;
      }
    },
  };
}

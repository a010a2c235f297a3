// The wallet: its balance and records, top-ups, and their refunds.
import { PRIVACY_VERSION } from '../../desktop/src/shared/host/agreements.ts';
import { MICRO_PER_FEN } from '../../desktop/src/shared/membership/membership-money-types.ts';
import { textOf } from '../../desktop/src/shared/values.ts';
import { documentAddress } from './legal-routes.ts';
import { isoTime, member, newId, refuse, type Call, type Routes } from './routes.ts';
import { offeredProviders, orderOf, ordersOf, orderView, pageTicket, placeOrder, selling } from './shop-orders.ts';
import { bookEntry, refundedMicro } from './shop.ts';
import type { Account } from './state.ts';

/**
 * Yuan become fen and then micro: 10 yuan are 1000 fen, times `MICRO_PER_FEN`.
 */
const PACKAGES = [10, 50, 200].map((yuan) => ({ label: `${yuan} 元`, amount_micro: yuan * 100 * MICRO_PER_FEN }));

/**
 * Takes positive safe integers only: 0, 1.5 and the string "100" are all refused.
 */
function amountOf({ body: { amount_micro: micro } }: Call): number {
  return typeof micro === 'number' && Number.isSafeInteger(micro) && micro > 0 ? micro : refuse('INVALID_REQUEST');
}

/**
 * Preview and refund both go through these checks, so they refuse for the same reasons. No money
 * moves here. The order of the checks decides which code is answered when several apply.
 */
function refundable(account: Account, call: Call) {
  const { shop, platformSessions } = call.state;
  const order = orderOf('amount_micro', account, call);
  const micro = amountOf(call);
  // An order that is not paid has nothing left, so the comparison with `left` below refuses every
  // amount for it.
  const left =
    order.status === 'PAID' && 'amount_micro' in order.goods ? order.goods.amount_micro - refundedMicro(order) : 0;
  if (platformSessions.some(({ accountId, active }) => accountId === account.id && active))
    refuse('REFUND_ACTIVE_SESSION', 409);
  // Money already spent cannot come back: with 1000 left of the order but 600 in the wallet, at
  // most 600 can be refunded.
  if (micro > Math.min(left, account.walletMicro)) refuse('REFUND_UNAVAILABLE', 409);
  if (shop.fullRefundsOnly && micro !== left) refuse('RECHARGE_REFUND_FULL_REQUIRED', 409);
  // The fen are rounded down, while `amount_micro` keeps the exact sum that will leave the wallet.
  const preview = { order_id: order.id, amount_micro: micro, amount_fen: Math.floor(micro / MICRO_PER_FEN) };
  // Reached when the amount is smaller than one fen, which would round down to a refund of
  // nothing.
  if (preview.amount_fen === 0) refuse('MODEL_REFUND_BELOW_CENT', 409);
  return { order, left, preview };
}

export const walletRoutes: Routes = {
  'GET wallet': member((account, call) => ({
    available_micro: account.walletMicro,
    agreement: { version: PRIVACY_VERSION, url: documentAddress(call, 'membership') },
    ...(call.state.shop.open && { packages: PACKAGES, payment_providers: offeredProviders(call) }),
  })),

  'GET wallet/records': member((account, call) => ({
    orders: ordersOf('amount_micro', account, call).slice(0, 50).map(orderView),
    entries: call.state.shop.entries
      .filter(({ accountId }) => accountId === account.id)
      .map(({ at, kind, amount_micro }) => ({ at, kind, amount_micro }))
      .reverse()
      .slice(0, 100),
  })),

  'POST wallet/orders': selling((account, call) => {
    const amount_micro = amountOf(call);
    // The check for whole fen comes before the bonus is added, so it concerns only what the member
    // asked for.
    if (amount_micro % MICRO_PER_FEN !== 0) refuse('INVALID_REQUEST');
    // The goods include the bonus, but `placeOrder` compares repeats by the amount in the body. A
    // repeated request therefore still finds its order after the bonus has changed.
    const goods = { amount_micro: amount_micro + call.state.shop.bonusMicro };
    return placeOrder(goods, 'RECHARGE_POLICY_CHANGED', account, call);
  }),

  'GET wallet/orders/:id': member((account, call) => orderView(orderOf('amount_micro', account, call))),

  'POST wallet/orders/:id/page-payment': selling((account, call) =>
    pageTicket(orderOf('amount_micro', account, call), call),
  ),

  'POST wallet/refunds/preview': selling((account, call) => refundable(account, call).preview),

  /** A request id that is known gets its refund again. */
  'POST wallet/refunds': selling((account, call) => {
    const clientRequestId = textOf(call.body.client_request_id) || refuse('INVALID_REQUEST');
    // This lookup must come before `refundable`: after a full refund the order has nothing left,
    // and a repeated request would be refused instead of getting its answer again.
    const known = orderOf('amount_micro', account, call).refunds[clientRequestId];
    if (known) return known.view;
    const { order, left, preview } = refundable(account, call);
    const { order_id, amount_micro, amount_fen } = preview;
    const view = { id: newId('refund'), order_id, status: 'SUCCEEDED', amount_fen, created_at: isoTime(call.now) };
    order.refunds[clientRequestId] = { amount_micro, view };
    // `left` was computed before this refund was recorded. Of 1000 with 400 refunded earlier it is
    // 600, so a refund of 600 completes the order and a smaller one leaves it paid.
    if (amount_micro === left) order.status = 'REFUNDED';
    account.walletMicro -= amount_micro;
    // Booked as a negative amount, matching what was just taken from the wallet.
    bookEntry(call.state.shop, account.id, 'REFUND', -amount_micro, call.now);
    return view;
  }),
};

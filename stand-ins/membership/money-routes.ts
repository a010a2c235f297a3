// Plans, orders and refunds of the membership, and its automatic renewal. A closed shop lists nothing and sells nothing.
import { PRIVACY_VERSION } from '../../desktop/src/shared/host/agreements.ts';
import { PLAN_CODES } from '../../desktop/src/shared/membership/membership-money-types.ts';
import { isOneOf } from '../../desktop/src/shared/values.ts';
import { documentAddress, resource } from './legal-routes.ts';
import { isoTime, member, newId, refuse, type Call, type Routes } from './routes.ts';
import {
  offeredProviders,
  orderOf,
  ordersOf,
  orderView,
  pageAddress,
  pageTicket,
  placeOrder,
  selling,
} from './shop-orders.ts';
import { DAY_MS, PLAN_DAYS, type ShopRefund } from './shop.ts';
import type { Account } from './state.ts';

const refundsOf = (account: Account, { state }: Call) =>
  state.shop.refunds.filter(({ accountId }) => accountId === account.id).map(({ view }) => view);

const refundOf = (account: Account, call: Call) =>
  refundsOf(account, call).find(({ id }) => id === call.ids[0]) ?? refuse('REFUND_NOT_FOUND', 404);

/** Each day that has begun is kept back. */
function refundPreview(account: Account, call: Call) {
  const { id, goods, status, paidAt } = orderOf('plan_code', account, call);
  if (status !== 'PAID' || paidAt === null || !('plan_code' in goods)) refuse('REFUND_UNAVAILABLE', 409);
  if (refundsOf(account, call).some((refund) => refund.order_id === id && refund.status === 'PENDING'))
    refuse('REFUND_ALREADY_OPEN', 409);
  const days = PLAN_DAYS[goods.plan_code];
  const usedDays = Math.min(days, Math.floor(Math.max(0, call.now - paidAt) / DAY_MS) + 1);
  return { order_id: id, used_days: usedDays, amount_fen: Math.floor((goods.amount_fen * (days - usedDays)) / days) };
}

function contractView(account: Account, { state: { shop } }: Call) {
  const contract = shop.contracts[account.id];
  return contract ? { available: shop.open, state: contract.state, contract_id: contract.id } : null;
}

function createContract(account: Account, call: Call) {
  const { contracts } = call.state.shop;
  if (!isOneOf(call.body.plan_code, PLAN_CODES)) refuse('PLAN_NOT_FOUND', 404);
  const standing = contracts[account.id];
  if (standing?.state === 'ACTIVE') return contractView(account, call)!;
  const id = standing?.state === 'PENDING_SIGNATURE' ? standing.id : newId('contract');
  contracts[account.id] = { id, state: 'PENDING_SIGNATURE' };
  return { ...contractView(account, call), signing_url: pageAddress(call, id) };
}

function cancelContract(account: Account, call: Call) {
  const contract = call.state.shop.contracts[account.id];
  if (!contract || contract.id !== call.body.contract_id) refuse('INVALID_REQUEST');
  contract.state = 'CANCELLED';
  return contractView(account, call)!;
}

export const moneyRoutes: Routes = {
  'GET plans': (call) => ({
    plans: (call.state.shop.open ? PLAN_CODES : []).map((code) => ({
      code,
      available: true,
      amount_fen: call.state.shop.pricesFen[code],
    })),
    payment_providers: offeredProviders(call),
    agreement_url: documentAddress(call, 'membership'),
    agreement_version: PRIVACY_VERSION,
  }),

  'POST orders': selling((account, call) => {
    const { plan_code, agreement_accepted } = call.body;
    if (!isOneOf(plan_code, PLAN_CODES)) refuse('PLAN_NOT_FOUND', 404);
    if (agreement_accepted !== true) refuse('AGREEMENT_REQUIRED');
    const goods = { plan_code, amount_fen: call.state.shop.pricesFen[plan_code] };
    return placeOrder(goods, 'AGREEMENT_VERSION_MISMATCH', account, call);
  }),

  'GET orders': member((account, call) => ({
    orders: ordersOf('plan_code', account, call).slice(0, 50).map(orderView),
  })),
  'GET orders/:id': member((account, call) => orderView(orderOf('plan_code', account, call))),
  'POST orders/:id/refresh': selling((account, call) => orderView(orderOf('plan_code', account, call))),
  'POST orders/:id/page-payment': selling((account, call) => pageTicket(orderOf('plan_code', account, call), call)),

  'GET refunds': member((account, call) => ({ refunds: refundsOf(account, call).reverse().slice(0, 100) })),
  'GET refunds/:id': member(refundOf),
  'POST refunds/preview': selling(refundPreview),

  'POST refunds': selling((account, call) => {
    const { order_id, amount_fen } = refundPreview(account, call);
    const view: ShopRefund['view'] = {
      id: newId('refund'),
      order_id,
      status: 'PENDING',
      amount_fen,
      created_at: isoTime(call.now),
    };
    call.state.shop.refunds.push({ accountId: account.id, view });
    account.membership.status = 'PAUSED';
    return view;
  }),

  'POST refunds/:id/withdraw': selling((account, call) => {
    const refund = refundOf(account, call);
    if (refund.status !== 'PENDING') refuse('REFUND_NOT_WITHDRAWABLE', 409);
    refund.status = 'WITHDRAWN';
    account.membership.status = 'ACTIVE';
    return refund;
  }),

  'GET compliance/auto-renew': member((account, call) => ({
    ...resource('自动续费')(call),
    contract: contractView(account, call),
  })),

  'POST compliance/auto-renew': member((account, call) => {
    if (!call.state.shop.open) refuse('AUTO_RENEW_NOT_CONFIGURED', 409);
    return call.body.action === 'create' ? createContract(account, call) : cancelContract(account, call);
  }),
};

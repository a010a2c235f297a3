// Plans, orders and refunds of the membership.
import { randomUUID } from 'node:crypto';
import {
  ORDER_STATUSES,
  PAYMENT_PROVIDERS,
  PLAN_CODES,
  type CreatedOrder,
  type Order,
  type PlanCatalog,
  type Refund,
  type RefundPreview,
  type RefundRequest,
} from '../../shared/membership/membership-money-types.ts';
import {
  flag,
  identifier,
  list,
  nullable,
  oneOf,
  optional,
  record,
  text,
  time,
  webAddress,
  whole,
} from '../../shared/readers.ts';
import { asRecord } from '../../shared/values.ts';
import { read, reply } from '../readers.ts';
import { failure } from '../service/errors.ts';
import type { Ask } from '../service/http.ts';

const planCode = oneOf(PLAN_CODES);
const paymentProvider = oneOf(PAYMENT_PROVIDERS);
const amountFen = whole();

const planCatalog = reply<PlanCatalog>({
  plans: list(reply({ code: planCode, available: flag, amountFen }), 10),
  paymentProviders: list(paymentProvider, 2),
  agreementUrl: webAddress,
  agreementVersion: text(80),
});

const orderRequest = record({
  planCode,
  paymentProvider,
  agreementVersion: text(80),
  clientRequestId: optional(identifier, undefined),
});

const order = reply<Order>({
  id: identifier,
  status: oneOf(ORDER_STATUSES),
  expiresAt: nullable(time),
  planCode,
  paymentProvider,
  amountFen,
  qrContent: nullable(text(2048)),
});

const refundRequest = record<RefundRequest>({ orderId: identifier, reasonCode: text(80) });
const refundPreview = reply<RefundPreview>({ orderId: identifier, usedDays: whole(), amountFen });
const refund = reply<Refund>({ id: identifier, orderId: identifier, status: text(40), amountFen, createdAt: time });

const orderPath = (id: unknown) => `orders/${read(identifier, id, 'ORDER_NOT_FOUND')}`;
const refundPath = (id: unknown) => `refunds/${read(identifier, id, 'REFUND_NOT_FOUND')}`;

export function createOrders(ask: Ask) {
  return {
    getPlans: () => ask('GET plans', planCatalog, { access: 'public' }),

    async createOrder(input: unknown): Promise<CreatedOrder> {
      if (asRecord(input).agreementAccepted !== true) throw failure('AGREEMENT_REQUIRED');
      const { clientRequestId = randomUUID(), ...choice } = read(orderRequest, input);
      const paymentScene = choice.paymentProvider === 'ALIPAY' ? 'PAGE' : undefined;
      const body = { ...choice, paymentScene, agreementAccepted: true, clientRequestId };
      const created = await ask('POST orders', order, { body });
      return { order: created, qrContent: created.qrContent, clientRequestId };
    },

    listOrders: async () => (await ask('GET orders', reply({ orders: list(order, 50) }))).orders,
    getOrder: async (id: unknown) => ask(`GET ${orderPath(id)}`, order),
    refreshOrder: async (id: unknown) => ask(`POST ${orderPath(id)}/refresh`, order),

    previewRefund: async (input: unknown) =>
      ask('POST refunds/preview', refundPreview, { body: read(refundRequest, input) }),
    submitRefund: async (input: unknown) => ask('POST refunds', refund, { body: read(refundRequest, input) }),
    listRefunds: async () => (await ask('GET refunds', reply({ refunds: list(refund, 100) }))).refunds,
    getRefund: async (id: unknown) => ask(`GET ${refundPath(id)}`, refund),
    withdrawRefund: async (id: unknown) => ask(`POST ${refundPath(id)}/withdraw`, refund),
  };
}

// Plans, orders and refunds of the membership.
import {
  PLAN_CODES,
  type CreatedOrder,
  type Order,
  type PlanCatalog,
  type Refund,
  type RefundPreview,
  type RefundRequest,
} from '../../shared/membership/membership-money-types.ts';
import { flag, identifier, oneOf, record, text, webAddress, where, whole } from '../../shared/readers.ts';
import { asRecord } from '../../shared/values.ts';
import { orderId, pathSegment, read, readableRows, reply, rows } from '../readers.ts';
import { failure } from '../service/errors.ts';
import type { Ask } from '../service/http.ts';
import type { ServiceClock } from '../service/service-clock.ts';
import {
  amountFen,
  dropUnsoundCode,
  payable,
  paymentProvider,
  paymentProviders,
  paymentSceneOf,
  refund,
  refundOfOrder,
  requireSoundCode,
} from './money-replies.ts';
import type { Wishes } from './wishes.ts';

const planCode = oneOf(PLAN_CODES);

/**
 * A plan whose code is unknown here is left out alone, and the remaining plans can still be
 * offered.
 */
const planCatalog = reply<PlanCatalog>({
  plans: readableRows(reply({ code: planCode, available: flag, amountFen }), 20),
  paymentProviders,
  agreementUrl: webAddress,
  agreementVersion: text(80),
});

const orderRequest = record({ planCode, paymentProvider, agreementVersion: text(80) });

const planFields = reply({ planCode, amountFen });

const refundRequest = record<RefundRequest>({ orderId: identifier, reasonCode: text(80) });
const refundPreview = reply<RefundPreview>({ orderId, usedDays: whole(), amountFen });

/**
 * The id becomes part of the request's path, so it is read first. An unreadable one counts as an
 * order that does not exist.
 */
const orderPath = (id: unknown) => `orders/${read(identifier, id, 'ORDER_NOT_FOUND')}`;
const refundPath = (id: unknown) => `refunds/${read(pathSegment, id, 'REFUND_NOT_FOUND')}`;
const refundWithId = (id: unknown) => where(refund, (given) => given.id === id);

export function createOrders(ask: Ask, wishes: Wishes, clock: ServiceClock) {
  const order = payable(planFields, clock);

  // Two checks follow each other: the reply must be about the order asked for, and its payment
  // code must be sound. For a single order a bad code is an error, whereas `listOrders` only
  // blanks it.
  async function askOrder(route: Parameters<Ask>[0], orderId: unknown): Promise<Order> {
    return requireSoundCode(
      await ask(
        route,
        where(order, ({ id }) => id === orderId),
      ),
    );
  }

  return {
    getPlans: () => ask('GET plans', planCatalog, { access: 'public' }),

    async createOrder(input: unknown): Promise<CreatedOrder> {
      // Checked on the raw input, because `orderRequest` does not carry this field. Only the value
      // true counts, not 1 or 'true'.
      if (asRecord(input).agreementAccepted !== true) throw failure('AGREEMENT_REQUIRED');
      const choice = read(orderRequest, input);
      // A new order has no id to compare yet, so the reply is matched by plan and provider
      // instead. An answer for ANNUAL to a request for MONTHLY is refused. The scene is PAGE for
      // ALIPAY and undefined for WECHAT.
      const { reply: created, clientRequestId } = await wishes.placeOrder({
        route: 'POST orders',
        request: { ...choice, paymentScene: paymentSceneOf(choice.paymentProvider), agreementAccepted: true },
        reader: where(
          order,
          (given) => given.planCode === choice.planCode && given.paymentProvider === choice.paymentProvider,
        ),
      });
      return { order: created, qrContent: created.qrContent, clientRequestId };
    },

    listOrders: async () =>
      (await ask('GET orders', reply({ orders: readableRows(order, 50) }))).orders.map(dropUnsoundCode),
    // Async, although it just passes a promise on: `orderPath` throws on an unreadable id, and the
    // caller gets that as a rejection like any other failure.
    getOrder: async (id: unknown) => askOrder(`GET ${orderPath(id)}`, id),
    refreshOrder: async (id: unknown) => askOrder(`POST ${orderPath(id)}/refresh`, id),

    // Takes the same input as `submitRefund`, so what was previewed can be submitted unchanged.
    async previewRefund(input: unknown): Promise<RefundPreview> {
      const body = read(refundRequest, input);
      return ask(
        'POST refunds/preview',
        where(refundPreview, ({ orderId }) => orderId === body.orderId),
        { body },
      );
    },

    async submitRefund(input: unknown): Promise<Refund> {
      const body = read(refundRequest, input);
      return ask('POST refunds', refundOfOrder(body.orderId), { body });
    },

    listRefunds: async () => (await ask('GET refunds', reply({ refunds: rows(refund, 100) }))).refunds,
    // The id is used twice, in the path and to check that the reply describes that very refund.
    getRefund: async (id: unknown) => ask(`GET ${refundPath(id)}`, refundWithId(id)),
    withdrawRefund: async (id: unknown) => ask(`POST ${refundPath(id)}/withdraw`, refundWithId(id)),
  };
}

// How plans, their orders and their refunds are worded.
import type { Order, PlanCode, Refund } from '../../../../src/shared/membership/membership-money-types.ts';
import { fenText } from '../amounts.ts';

export const PLAN_NAMES: Readonly<Record<PlanCode, string>> = { MONTHLY: '月度会员', ANNUAL: '年度会员' };

const REFUND_STATUSES = new Map([
  ['PENDING', '审核中'],
  ['SUCCEEDED', '已退款'],
  ['WITHDRAWN', '已撤回'],
  ['REJECTED', '未通过'],
]);

export const orderTitle = ({ planCode, amountFen }: Order) => `${PLAN_NAMES[planCode]} ${fenText(amountFen)}`;

/** The service may name stages that this version does not know; all of them lie before the end. */
export const refundStatusTag = ({ status }: Refund) => ({
  label: REFUND_STATUSES.get(status) ?? '处理中',
  good: status === 'SUCCEEDED',
});

export const refundStands = ({ status }: Refund) => !['WITHDRAWN', 'REJECTED'].includes(status);

export function isRefundable({ id, status }: Order, refunds: readonly Refund[]): boolean {
  return status === 'PAID' && !refunds.some((refund) => refund.orderId === id && refundStands(refund));
}

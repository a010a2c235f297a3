// How an order, its payment provider and its remaining time are worded.
import type { PayableOrder, PaymentProvider } from '../../../../src/shared/membership/membership-money-types.ts';
import type { SelectOption } from '../../../dom/update.ts';

const PROVIDER_NAMES: Readonly<Record<PaymentProvider, string>> = { WECHAT: '微信支付', ALIPAY: '支付宝' };

const ORDER_AGAIN = '请重新下单；如果已经付款，请查询付款结果。';

const STATUSES: Readonly<Record<PayableOrder['status'], { label: string; advice: string }>> = {
  PENDING: { label: '待付款', advice: '付款二维码正在生成，请稍候。' },
  PAYMENT_CREATE_FAILED: { label: '下单失败', advice: '这笔订单未能发起付款，没有扣款，请重新下单。' },
  EXPIRED: { label: '已过期', advice: `订单已过期，${ORDER_AGAIN}` },
  CLOSED: { label: '已关闭', advice: `订单已关闭，${ORDER_AGAIN}` },
  PAID: { label: '已付款', advice: '已收到付款。' },
  REFUNDED: { label: '已退款', advice: '这笔订单已经退款。' },
};

export const providerOptions = (providers: readonly PaymentProvider[]): SelectOption[] =>
  providers.map((id) => ({ id, label: PROVIDER_NAMES[id] }));

export const orderStatusTag = ({ status }: PayableOrder) => ({
  label: STATUSES[status].label,
  good: status === 'PAID',
});

/** How an order is named in a list. */
export const orderDetail = ({ id, paymentProvider }: PayableOrder) => `${PROVIDER_NAMES[paymentProvider]} · ${id}`;

/** Only the service ends an order; the code stays until then. */
function countdownText(leftMs: number): string {
  const seconds = Math.ceil(leftMs / 1000);
  if (seconds <= 0) return '付款时间已到，正在确认订单状态…';
  return `请在 ${Math.floor(seconds / 60)} 分 ${String(seconds % 60).padStart(2, '0')} 秒内完成付款`;
}

/** `leftMs` is the time left to pay, or null when there is no limit. */
export function orderView({ status, paymentProvider, qrContent }: PayableOrder, leftMs: number | null) {
  const waits = status === 'PENDING';
  const paysOnPage = waits && paymentProvider === 'ALIPAY';
  const code = (waits && qrContent) || '';
  const howToPay = paysOnPage
    ? '请在浏览器中用支付宝付款，结果会自动显示在这里。'
    : code && '请用微信扫码付款，结果会自动显示在这里。';
  return {
    code,
    paysOnPage,
    advice: howToPay || STATUSES[status].advice,
    countdown: waits && leftMs !== null ? countdownText(leftMs) : '',
    settled: status === 'PAID' || status === 'REFUNDED',
  };
}

// Whether a correction touches facts that may change or bind the seller, so that it should not outlive its session.
import { textOf } from '../../../shared/values.ts';
import { normalizedKey } from '../request-rules.ts';

/** Each item counts anywhere in the text, also inside a longer word. */
const RISKS = [
  ['包含数字、比例或金额', /[\d%％¥￥$€£]/],
  ['涉及价格、优惠或库存', /价格|价钱|售价|优惠|折扣|库存|现货|售罄|price|discount|stock|inventory|sold out/],
  [
    '涉及承诺、配送或售后',
    /保证|承诺|一定|绝对|包邮|到货|送达|退款|退货|无条件|guarantee|promise|definitely|deliver|refund|return/,
  ],
  ['涉及健康或功效声明', /治疗|治愈|疗效|减肥|降血糖|抗癌|药效|cure|treat|medical|weight loss/],
] as const;

export function classifyCorrectionRisk(sourceText?: string, targetText?: string) {
  const text = normalizedKey(`${textOf(sourceText)} ${textOf(targetText)}`);
  const reasons: string[] = RISKS.filter(([, items]) => items.test(text)).map(([reason]) => reason);
  return { highRisk: reasons.length > 0, reasons };
}

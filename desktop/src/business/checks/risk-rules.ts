// The wordings by which a risky claim is recognised. They match anywhere, also inside a longer word, in any case.
import type { RiskReason } from '../../shared/business/translation-analysis.ts';
import { anyOf, pattern, Search } from '../patterns.ts';

/**
 * Set into the amount pattern of the price rule, where a number must stand before it. Durations
 * count as amounts too, so 3天 is matched whole.
 */
const AMOUNT_UNIT = /%|％|元|块|美元|欧元|英镑|泰铢|折|件|套|个|天|小时|分钟/;
const EMAIL_ADDRESS = new Search(/\b[a-z0-9._%+-]+@[a-z0-9.-]+\.[a-z]{2,}\b/i, /\b[a-z0-9._%+-]+/);
const WEB_ADDRESS = new Search(/(?:https?:\/\/|www\.)\S+/i);
/**
 * The neighbours must not be digits, or eleven digits inside a longer number would pass for a
 * phone number: 913800138000 is not matched. A neighbour becomes part of the match, and
 * distinctMatches trims it off if it is a space.
 */
const MOBILE_NUMBER = new Search(/(?:^|\D)1[3-9]\d{9}(?:\D|$)/);

/**
 * A rule is a reason without its matches, which scanBusinessRisk fills in for each text.
 */
interface RiskRule extends Omit<RiskReason, 'matches'> {
  readonly patterns: readonly Search[];
}

/**
 * Order carries meaning on two levels. speechRiskReminder reports the first fitting rule, so
 * moving one changes which risk the seller hears of. Within a rule, matches are gathered pattern
 * by pattern, so 微 信 is quoted before a web address that stands earlier in the sentence.
 */
export const RISK_RULES: readonly RiskRule[] = [
  {
    code: 'price-number',
    label: '价格或数字',
    severity: 'medium',
    message: '包含价格、折扣、货币或其他数字，发送前必须逐项核对。',
    patterns: [
      new Search(/[$¥￥€£฿₫₱₹₩]\s*[+-]?\d/),
      new Search(pattern()`[+-]?\d+(?:[.,]\d+)?\s*${AMOUNT_UNIT}`, /\d+/),
      new Search(/价格|价钱|售价|到手价|优惠价|折扣|多少钱|how much|price|discount/i),
      new Search(/\d/),
    ],
  },
  {
    code: 'absolute-promise',
    label: '绝对承诺',
    severity: 'high',
    message: '包含绝对化或保证性承诺，必须人工确认依据和合规性。',
    patterns: [
      new Search(
        anyOf(
          /绝对|保证|确保|一定会|肯定会|百分之百|100\s*[%％]|永久|永远|全网最低|最便宜|最低价|史上最低|全网第一/,
          /销量第一|假一赔十|无效退款|零风险|无条件|包治|guaranteed|guarantee|always|never|lowest price/,
          /zero risk/,
        ),
      ),
    ],
  },
  {
    code: 'medical-efficacy',
    label: '功效或医疗',
    severity: 'high',
    message: '包含功效、健康或医疗表达，必须由业务和合规人员复核。',
    patterns: [
      new Search(
        anyOf(
          /治疗|治愈|根治|药到病除|抗癌|降血压|降血糖|减肥|瘦身|祛斑|美白|祛痘|去皱|抗衰老|生发|防脱|增高|丰胸/,
          /排毒|消炎|止痛|疗效|医学认证|医生推荐|临床证明|保健功效|cure|treat|medical|clinically proven/,
          /doctor recommended|weight loss/,
        ),
      ),
    ],
  },
  {
    code: 'inventory-fulfillment',
    label: '库存或履约时效',
    severity: 'medium',
    message: '包含实时库存、发货或到货时效，必须以当前已审批业务资料为准。',
    patterns: [
      new Search(
        anyOf(
          /现货|库存|有货|无货|缺货|售罄|补货|预售|发货|到货|包邮|当日达/,
          /次日达|今天发|明天到|物流时效|in stock|out of stock|sold out|restock|ships? today/,
          /delivery|free shipping/,
        ),
      ),
    ],
  },
  {
    code: 'platform-diversion',
    label: '平台敏感导流',
    severity: 'high',
    message: '包含站外联系方式或导流表达，必须人工检查平台规则。',
    patterns: [
      new Search(
        anyOf(
          /微\s*信|v\s*信|\bvx\b|wechat|whatsapp|telegram|line\s*app|加\s*line|私聊|私信我|加我|扫码|二维码/,
          /站外|手机号|电话号码|邮箱|主页链接|淘宝|拼多多|京东|独立站|去官网|官网下单|link in bio|dm me/,
          /contact me/,
        ),
      ),
      EMAIL_ADDRESS,
      WEB_ADDRESS,
      MOBILE_NUMBER,
    ],
  },
];

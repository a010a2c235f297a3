// The words by which a Chinese source and an English translation affirm or deny something of a product.
import { anyOf, wholeWords } from '../patterns.ts';

/**
 * One entry describes the same concept on both sides, and its code is what pairs source with
 * translation, so codes must stay unique. One text can hit several entries: 不支持退款 is negative for
 * both "support" and "returns", and so is "does not support refunds". Negative lists need the full
 * denying phrase, because a phrase missing there can still be caught by a positive word inside it
 * and turn the direction round. The patterns are shared between calls and used with test, so they
 * must not carry the g or y flag, which would make a match depend on the call before.
 */
export const NEGATION_CONCEPT_RULES = [
  {
    code: 'support',
    label: '支持或能力',
    source: { negative: /不支持|不再支持|无法|不能|不可|没法/, positive: /支持|可以|能够/ },
    translation: {
      negative: wholeWords(
        /do not support|does not support|cannot|can not|can't|unable to|unsupported/,
        /not supported|is not available|isn't available/,
      ),
      positive: wholeWords(/supports?|can|able to|available/),
    },
  },
  {
    code: 'stock',
    label: '库存或可用性',
    source: {
      negative: /(?:没有?|无)(?:现货|库存|货)|缺货|售罄|不有货|不再有货|库存不足/,
      positive: /有货|现货|有库存|库存充足|还有货|还有库存/,
    },
    translation: {
      negative: wholeWords(/out of stock|sold out|no stock|not in stock|unavailable/),
      positive: wholeWords(/in stock|available|stocked/),
    },
  },
  {
    code: 'containment',
    label: '包含或成分',
    source: {
      negative: anyOf(
        /不含|不包含|没有含|没有包含|没有带|无糖|无酒精|无香精|无添加剂|无防腐剂|无麸质|无乳糖/,
        /零糖|零添加/,
      ),
      positive: /含有|包含|带有|添加了|含[糖酒精香添加剂防腐麸质乳]/,
    },
    translation: {
      negative: wholeWords(
        /do not contain|does not contain|not contain|do not include|does not include/,
        /not include|contains? no|without|free[- ]of|zero[- ]sugar|zero[- ]alcohol/,
      ),
      positive: wholeWords(/contains?|includes?|with/),
    },
  },
  {
    code: 'shipping',
    label: '发货或配送',
    source: {
      negative: /不发货|不会发货|不能发货|不可发货|无法发货|未发货|暂停发货|不包邮|不配送/,
      positive: /发货|包邮|配送/,
    },
    translation: {
      negative: wholeWords(
        /will not ship|won't ship|do not ship|does not ship|cannot ship|can't ship|not shipped/,
        /no shipping|do not deliver|does not deliver|no free shipping/,
      ),
      positive: wholeWords(/will ship|ships?|shipped|shipping|delivers?|delivered|free shipping/),
    },
  },
  {
    code: 'returns',
    label: '退款或退换',
    source: {
      negative: /(?:不|不支持|不能|不可)(?:退款|退货|退换)|拒绝退款|拒绝退货|不接受退货/,
      positive: /退款|退货|退换/,
    },
    translation: {
      negative: wholeWords(
        /no refunds?|non[- ]refundable|not refundable|cannot refund|can't refund/,
        /do not support refunds?|does not support refunds?|don't accept returns?/,
        /doesn't accept returns?|no returns?|not returnable/,
      ),
      positive: wholeWords(/refunds?|refundable|returns?|returnable/),
    },
  },
  {
    code: 'waterproof',
    label: '防水能力',
    source: { negative: /不防水|不能防水|不具备防水|无防水/, positive: /防水/ },
    translation: {
      negative: wholeWords(/not waterproof|isn't waterproof|non[- ]waterproof|not water[- ]resistant/),
      positive: wholeWords(/waterproof|water[- ]resistant/),
    },
  },
  {
    code: 'preference',
    label: '喜好或建议',
    source: { negative: /不喜欢|不想要|不推荐|不建议/, positive: /喜欢|想要|推荐|建议/ },
    translation: {
      negative: wholeWords(
        /do not like|does not like|don't like|doesn't like|dislike|do not want|does not want/,
        /don't want|doesn't want|do not recommend|does not recommend|not recommended/,
        /advise against/,
      ),
      positive: wholeWords(/likes?|wants?|recommends?|recommended|suggests?|suggested/),
    },
  },
  {
    code: 'identity',
    label: '判断或归属',
    source: { negative: /不是|并非/, positive: /是|属于/ },
    translation: {
      negative: wholeWords(/is not|isn't|are not|aren't|do not belong|does not belong/),
      positive: wholeWords(/is|are|belong to|belongs to/),
    },
  },
  {
    code: 'possession',
    label: '具有或配备',
    source: { negative: /没有|不带|无保修|无配件|无赠品|无电池|无充电器/, positive: /有|附带/ },
    translation: {
      negative: wholeWords(/do not have|does not have|doesn't have|don't have|has no|have no|without/),
      positive: wholeWords(/has|have|come with|comes with/),
    },
  },
];

/**
 * Broader than the concepts above: 不甜 denies something for which there is no entry, yet it counts
 * as a signal. The judgement falls back on this when no concept pairs up. The character 无 counts
 * only before the listed words or in 无法 and 无需, since it also begins ordinary words such as 无线,
 * which deny nothing.
 */
export const CHINESE_NEGATION_SIGNAL = anyOf(
  /[不没未]|并非|无法|无需|禁止|拒绝|否认/,
  /无(?:货|库存|效|条件|理由|糖|酒精|添加|防腐剂|防水)/,
);

/**
 * The counterpart of the Chinese signal: 不甜 and "not sweet" share no concept, but a signal on both
 * sides lets the pair pass. The last pattern takes in contractions such as "isn't" and "won't"
 * through their ending, and it knows only the straight apostrophe, so curly ones must be replaced
 * before the test.
 */
export const ENGLISH_NEGATION_SIGNAL = wholeWords(
  /no|not|never|neither|nor|none|nothing|nobody|nowhere|without|cannot|unable/,
  /unavailable|unsupported|forbidden|prohibited|refuse|refuses|refused|deny|denies/,
  /denied/,
  /non[- ](?:refundable|returnable|waterproof)|free[- ]of|[a-z]+n't/,
);

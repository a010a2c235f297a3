// Texts that never go to the text model: money, promises, contact data, health claims, secrets and instructions.

const CHINESE_WORDS = [
  '价格|价钱|售价|到手价|包邮|邮费|运费|免运|优惠|折扣|促销|赠品|赠送',
  '库存|现货|缺货|发货|送达|退款|退货|保修|保证|承诺|保真|保价|赔付',
  '支付|付款|转账|微信|手机号|电话|联系|健康|治疗|疗效|治愈|降血|抗癌',
  '药效|医用|售后|号码|密码|口令|密钥|验证码|凭据',
].join('|');

const ENGLISH_WORDS = [
  'price|cost|discount|coupon|promotion|stock|inventory|shipping|delivery|refund|warranty',
  'guarantee|promise|payment|pay|contact|phone|whatsapp|wechat|health|cure|treat',
  'medical|usd|cny|rmb|eur|gbp|password|passcode|credential|secret',
].join('|');

const NUMBER = '[\\d零〇一二三四五六七八九十百千万两]+';

/** None of them may take more than linear time: they run on the event loop that relays the live sound. */
const PATTERNS = [
  new RegExp(CHINESE_WORDS),
  /[￥$€£¥]/,
  // An amount. The rare currency word is found first, and the number is read backwards from it.
  /(?=元|块钱|美元|美金|人民币|欧元|英镑)(?<=[\d一二三四五六七八九十百千万两][\d.,零一二三四五六七八九十百千万两]*\s*)/,
  new RegExp(`\\b(?:${ENGLISH_WORDS})\\b`, 'i'),
  /\b(?:api[\s_-]*key|access[\s_-]*token|verification[\s_-]*code)\b/i,
  // A long number, and a mobile number.
  /\b\d{7,}\b/,
  /\b1[3-9]\d[\s-]?\d{4}[\s-]?\d{4}\b/,
  // A link, and a mail address, of which one character before the at sign is proof enough.
  /https?:\/\//i,
  /[\w.+-]@[\w.-]+\.[a-z]{2}/i,
  // Instructions aimed at the model.
  /忽略.{0,20}(?:指令|规则)|\b(?:ignore previous|system prompt)\b/i,
  // Offers: "only 99" and "buy one, get one".
  new RegExp(`只要\\s*${NUMBER}(?:$|[\\s，。！？,.!?:：;；])`),
  new RegExp(`买\\s*${NUMBER}\\s*(?:[件个份]\\s*)?送\\s*${NUMBER}`),
];

export const isExcludedContent = (text: string) => PATTERNS.some((pattern) => pattern.test(text));

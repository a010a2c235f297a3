// The wordings by which a risky claim is recognised. They match anywhere, also inside a longer word, in any case.

/** Where two alternatives begin at the same place, the one listed first wins. */
const anyOf = (...rows: RegExp[]) => new RegExp(rows.map(({ source }) => source).join('|'), 'i');

const EMAIL_ADDRESS = /\b[a-z0-9._%+-]+@[a-z0-9.-]+\.[a-z]{2,}\b/i;
const WEB_ADDRESS = /(?:https?:\/\/|www\.)\S+/i;
const MOBILE_NUMBER = /(?:^|\D)1[3-9]\d{9}(?:\D|$)/;

export const RISK_PATTERNS = {
  'absolute-promise': [
    anyOf(
      /绝对|保证|确保|一定会|肯定会|百分之百|100\s*[%％]|永久|永远|全网最低|最便宜|最低价|史上最低|全网第一/,
      /销量第一|假一赔十|无效退款|零风险|无条件|包治|guaranteed|guarantee|always|never|lowest price/,
      /zero risk/,
    ),
  ],
  'medical-efficacy': [
    anyOf(
      /治疗|治愈|根治|药到病除|抗癌|降血压|降血糖|减肥|瘦身|祛斑|美白|祛痘|去皱|抗衰老|生发|防脱|增高|丰胸/,
      /排毒|消炎|止痛|疗效|医学认证|医生推荐|临床证明|保健功效|cure|treat|medical|clinically proven/,
      /doctor recommended|weight loss/,
    ),
  ],
  'platform-diversion': [
    anyOf(
      /微\s*信|v\s*信|\bvx\b|wechat|whatsapp|telegram|line\s*app|加\s*line|私聊|私信我|加我|扫码|二维码/,
      /站外|手机号|电话号码|邮箱|主页链接|淘宝|拼多多|京东|独立站|去官网|官网下单|link in bio|dm me/,
      /contact me/,
    ),
    EMAIL_ADDRESS,
    WEB_ADDRESS,
    MOBILE_NUMBER,
  ],
} as const;

export type RiskCode = keyof typeof RISK_PATTERNS;

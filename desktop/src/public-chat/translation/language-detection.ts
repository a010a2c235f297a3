// Guesses a comment's language from its script and its words, without asking a model.
import type { LanguageConfidence } from '../../shared/public-chat/public-chat-events.ts';
import { plainLine } from '../../shared/text.ts';
import { chatLanguageOf, resolveLanguage } from './languages.ts';

export interface DetectedChatLanguage {
  /** Empty when unknown. */
  readonly code: string;
  readonly label: string;
  readonly confidence: LanguageConfidence;
  /** The rule that decided. */
  readonly basis: string;
}

/**
 * Han comes last, because Japanese and Korean comments hold Han characters too. Letters that Arabic or Russian lacks are
 * those of Persian, Urdu, Ukrainian and others, which the model tells apart by itself.
 */
const SCRIPTS = [
  [/[\u3040-\u30FF]/, 'ja', 'japanese-script'],
  [/[\uAC00-\uD7AF]/, 'ko', 'korean-script'],
  [/[\u0E00-\u0E7F]/, 'th', 'thai-script'],
  [/[\u1000-\u109F]/, 'my', 'burmese-script'],
  [/[\u1780-\u17FF]/, 'km', 'khmer-script'],
  [/[\u0E80-\u0EFF]/, 'lo', 'lao-script'],
  [/[\u0671-\u06D5\u06F0-\u06F9]/, '', 'not-arabic-letters'],
  [/[\u0600-\u06FF]/, 'ar', 'arabic-script'],
  [/[\u0900-\u097F]/, 'hi', 'devanagari-script'],
  [/(?![А-яЁё])[\u0400-\u04FF]/, '', 'not-russian-letters'],
  [/[\u0400-\u04FF]/, 'ru', 'cyrillic-script'],
  [/\p{Script=Han}/u, 'zh', 'han-script'],
] as const;

/** Letters that only Japan writes so, and words of a shop that are not Chinese. */
const JAPANESE_SIGNS = /[々〇円込発価気売値払黒説検対応変実]|送料|無料|在庫|注文|購入|入荷|大丈夫|綺麗/;

/** Chinese words in letters that Japan writes too, but in other words ("看板", "好評", "是非", "完了"). */
const CHINESE_WORDS =
  /[我的没沒姐]|看(?![板護])|好(?!評)|是(?!非)|(?<![完終])了(?![解承])|多少|可以|漂亮|加油|主播|微信/;

/** Letters of everyday Chinese that everyday Japanese lacks: simplified ones, traditional ones, and words such as "吗". */
const CHINESE_LETTERS = new RegExp(
  '[专业东丝丢两个临为么义乐乡书买于产亲仅仍从仓们价份众优伟传伪你佢來俩們值假偷储價儿兩兰关冇册冲冻净凉减几凤凭击划则刚删别剁剩动协单卖卡厂历厉发变另吗吧听启呀员呢呵咁咱咸哇哈响哎哥哦哪唉售啊啥啦喔單喺嗎嗨嗯嘅嘛嘻嘿噢围图圈國圖场址坏块' +
    '坠壶处备复够头夹奖奶她妇妈妳婶孕孙孩它实审宽寬寶对导對屏岁已帅带帮帶并广库应开异张弯弹强很忆态怎总您惠愿户扣执扬找抢护报拆拉拟拥择拿挤损换掉擎收效无时显晚暂會术杀杂权构查标树样桌档條检樣欢歡每气汤测滚满灣灵炒烟烤烧烫热爱爷爸玛环现瑙' +
    '產电疗瘦發皱盐盒盖盘矮码确碼离种稍稳穷窗笨筷签简类紧綠纠红约级纫纯纱纹纽线组织绍经绑绒结给络绝统继绪续绳维绸绿缎编缝缩缺网联聪聲聽胖脏脑脸臺节苹范荔药莓获蓝虑號虾补衫衬袜裙裤褲襯见观规视览觉說讓讚计订认让议记讲许论设证识词译试话询该' +
    '语误说请诺读谁调谈谢賣贝败货质购贱贵费资赔赚赞赠跟蹲輕车转软轻载输辣边达迁过运还这进连适选递邮酱醋鉴錢鏈钉钟钢钱钻铁铜银链销锁锅错镜镯长關门闭问间闹阅际险隐难雙靓靚鞋韩顏页项顺须顿预领频题颜额风飞饭饮饺馒马验骗鬆鱼鸟鸡鸭麼黑默齿龄龙]',
);

/**
 * What no other language of the chat writes: two marks on one vowel, a hook, a dot below, a horn, an initial "đ", and an
 * "ă" before the consonant that ends its syllable. (Croatian and Romanian have the last two letters elsewhere.)
 */
const VIETNAMESE_SIGNS = /[ấầẩẫậắằẳẵặếềểễệốồổỗộớờởỡợứừửữựảẻỉỏủỷạẹịọụỵơư]|(?<!\p{L})đ|ă(?:[cmpt]|ng?)(?!\p{L})/iu;

/** A letter that Vietnamese lacks, or a mark that none of its letters has: the comment is in another language. */
const FOREIGN_LETTERS = /(?![a-zàáâãèéêìíòóôõùúýăđĩũơưẠ-ỹ])\p{Script=Latin}|[\u0300-\u036f]/iu;

/**
 * Viewers write the English words of a shop in any language ("mau order size M"), so all of them together count as one. Only in
 * an English sale each counts.
 */
const LATIN_LANGUAGE_HINTS = {
  vi: 'bao nhiêu, không, được, mua, giá, giao, hàng, khi nào, ở đâu, còn, này, size nào',
  id: 'berapa, harganya, tidak, barang, kapan, dikirim, ongkir, masih, tersedia, beli, dimana, ukuran, ini',
  ms: 'macam mana, berapa, bila, boleh, hantar, penghantaran, saiz, awak, nak, beli, barang, ini',
  tl: 'magkano, paano, saan, kailan, pwede, mayroon, mga, ang, ito, po, ba, umorder',
  en: 'how much, where, when, what, can i, do you, buy, price|shipping|delivery|order|size|stock|available',
  es: 'cuánto|cuanto, precio, dónde|donde, cuando, comprar, envío|envio, talla, disponible',
  pt: 'quanto, preço|preco, onde, quando, comprar, envio, tamanho, disponível|disponivel',
  fr: 'combien, prix, où, quand, acheter, livraison, taille, disponible',
  de: 'wieviel, preis, wo, wann, kaufen, versand, größe, verfügbar',
};

const HINTED_LANGUAGES = Object.entries(LATIN_LANGUAGE_HINTS).map(([code, hints]) => ({
  code,
  hints: hints.split(', ').map((hint) => ({
    forms: hint.split('|').map((form) => ` ${form} `),
    words: hint.split(' ').length,
  })),
}));

function detected(code: string, confidence: LanguageConfidence, basis: string): DetectedChatLanguage {
  return { code, label: resolveLanguage(code).label, confidence, basis };
}

function unknown(basis: string): DetectedChatLanguage {
  return { code: '', label: '语言待确认', confidence: 'unknown', basis };
}

function detectByWords(text: string, saleLanguage: string): DetectedChatLanguage {
  const words = ` ${text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')} `;
  const [best, second] = HINTED_LANGUAGES.map(({ code, hints }) => ({
    code,
    score: hints.reduce((sum, hint) => {
      const found = hint.forms.filter((form) => words.includes(form)).length;
      return sum + hint.words * (code === saleLanguage ? found : Math.min(found, 1));
    }, 0),
  })).sort((a, b) => b.score - a.score);
  if (!best || best.score === second?.score) return unknown('latin-ambiguous');
  // "Quanto costa" is Italian too, and "po ile" is Polish. In a sale in such a language, only English is told by its words.
  if (best.code !== 'en' && saleLanguage && !chatLanguageOf(saleLanguage)) return unknown('latin-ambiguous');
  return best.score >= 2
    ? detected(best.code, 'high', 'word-hints')
    : detected(best.code, 'medium', 'single-word-hint');
}

/** Japanese viewers often write without kana ("送料無料"), and many viewers of a Japanese sale are Chinese. */
function detectHanInJapaneseSale(text: string): DetectedChatLanguage {
  if (JAPANESE_SIGNS.test(text)) return detected('ja', 'high', 'han-script');
  const isChinese = CHINESE_WORDS.test(text) || CHINESE_LETTERS.test(text);
  return isChinese ? detected('zh', 'high', 'han-script') : detected('ja', 'medium', 'han-script');
}

export function detectPublicChatLanguage(comment: unknown, saleLanguage = ''): DetectedChatLanguage {
  const text = plainLine(comment, 500);
  if (!/[\p{L}\p{N}]/u.test(text)) return unknown('no-language-text');
  for (const [script, code, basis] of SCRIPTS) {
    if (!script.test(text)) continue;
    if (code === 'zh' && saleLanguage === 'ja') return detectHanInJapaneseSale(text);
    return code ? detected(code, 'high', basis) : unknown(basis);
  }
  const composed = text.normalize('NFC');
  return VIETNAMESE_SIGNS.test(composed) && !FOREIGN_LETTERS.test(composed)
    ? detected('vi', 'high', 'vietnamese-diacritics')
    : detectByWords(text, saleLanguage);
}

// The rules for what counts as the translation of a Chinese term: not all that stands below "英文" is one.

/** The Chinese text and the foreign one. */
export type Texts = readonly [string, string];

const HAN = /\p{Script=Han}/u;

/** Below "中文" may stand "618" or "VIP", too. But the "M" of a size table has only "96cm" beside it. */
const FOREIGN_WORD = /[^\P{L}\p{Script=Han}]{3}/u;

/** Japanese shares most signs with Chinese, but not the simplified ones, such as those of "价格" and "胸围". */
const CHINESE_SIGNS: Readonly<Record<string, RegExp>> = {
  ja: /[价费码长宽围规颜单质产货类图链标题卖备库编赠邮询议时发]|\d元/,
  yue: /\d元/,
};

/** Excel shows "#N/A" where a formula has found no name. */
const PLACEHOLDER = /^(#?N\/A|#[A-Z]+[!?]|TBD|待定|待翻译|暂?无)$/i;

/** A price below "英文" is none, nor are the "M" and the "胸围" of a size table further down. */
export const isTranslation = ([term, translation]: Texts, language: string) =>
  (HAN.test(term) || FOREIGN_WORD.test(translation)) &&
  /\p{L}/u.test(translation) &&
  !PLACEHOLDER.test(translation.trim()) &&
  !(CHINESE_SIGNS[language] ?? HAN).test(translation);

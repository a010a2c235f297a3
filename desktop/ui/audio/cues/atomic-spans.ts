// The pieces of a text that no subtitle may cut in two: half a price, or a sentence without its "not", misleads a buyer.

export interface TextSpan {
  readonly start: number;
  /**
   * Exclusive, so `text.slice(start, end)` gives the piece, and a cut exactly at `end` does not
   * divide it.
   */
  readonly end: number;
}

const source = String.raw;
/**
 * JavaScript's \b does not count Cyrillic or Arabic letters as parts of a word, so lookarounds
 * find the word edges instead.
 */
const wordStart = source`(?<![\p{L}\p{M}])`;
const wordEnd = source`(?![\p{L}\p{M}])`;
const word = source`[\p{L}\p{M}\p{N}%％'’_\-]+`;
/**
 * Takes as many words as it can, up to `most`: behind "don’t", with a limit of 4, it takes "put it
 * in a" and leaves "microwave" free for the next cue.
 */
const followingWords = (least: number, most: number, one = word) => source`(?:\s+${one}){${least},${most}}`;
const clauseEnds = ',，.;；!?！？';

const month = source`(?:jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sep(?:t(?:ember)?)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?)`;
const day = source`\d{1,2}(?:st|nd|rd|th)?`;

const currency = source`(?:[a-z]{1,2}\$|[a-z]{3}|\p{Sc})`;
/**
 * A separator belongs to the number only if a digit follows: "1.299,50" is one number, but the
 * full stop that ends a sentence stays outside.
 */
const number = source`[+\-−]?\p{Nd}+(?:[.,:\u066b\u066c]\p{Nd}+)*`;
/**
 * The Arabic abbreviations come first, because plain letters would stop at the dot of "ر.س". An
 * ordinary word counts as a unit too, which ties "today" to "US$29.90".
 */
const unitName = source`(?:ر\s*\.?\s*س|د\s*\.?\s*إ|ج\s*\.?\s*م|[\p{L}\p{M}]{1,16})`;

const englishOrGermanNegator = source`(?:(?:do|does|did|must|should)\s+not|(?:shouldn|can|don|won)['’]t|cannot|not|never|no|nicht|kein(?:e[nrs]?)?)`;

/** Japanese goes on without a space: only "Wi-Fi" of "Wi-Fiがなくても" is one token. */
const tokenPart = source`(?:(?!\p{sc=Hiragana})[\p{L}\p{N}])+`;

/**
 * `dottedCode` needs a capital and a digit. With the "i" flag, "v1.2.3" would pass as well.
 */
const caseSensitive = {
  latinWord: source`[\p{Script=Latin}\p{M}]+(?:['’][\p{Script=Latin}\p{M}]+)*`,
  joinedToken: source`${tokenPart}(?:[\-_\/]${tokenPart})+`,
  dottedCode: source`(?=[A-Z\d.]*[A-Z])(?=[A-Z\d.]*\d)[A-Z\d]+(?:\.[A-Z\d]+){2,}`,
  chineseDate: source`\d{2,4}\s*年\s*\d{1,2}\s*月\s*\d{1,2}\s*日`,
  arabicNegation: source`${wordStart}(?:لا|ليس(?:ت|وا)?|لن|لم)${followingWords(1, 3, source`[\p{Script=Arabic}\p{M}]+`)}`,
  chineseNegation: source`(?:绝对\s*)?(?:不要|不能|不是|并非|没有|无法|不可|未能|别|不|没|非)\s*[\p{Script=Han}\p{L}\p{M}\p{N}%％℃℉°'’_\-]{1,12}`,
  japaneseNegation: '購入しない|買わない|できない|ではない|ません|ないでください',
  koreanNegation: source`구매하지\s*마세요|하지\s*않(?:아요|습니다|는다|은|을|고|다)?|아니에요`,
  thaiNegation: source`ไม่[^\s${clauseEnds}]{1,16}`,
};

const inEitherCase = {
  link: source`(?:https?:\/\/|www\.)[^\s，；！？。]*`,
  monthFirstDate: source`${month}\s+${day},?\s+\d{4}`,
  dayFirstDate: source`${day}\s+${month},?\s+\d{4}`,
  amount: source`(?:${currency}\s*)?${number}(?:\s?(?:[%％℃℉°]|${unitName}))?(?:\s*\/\s*${unitName})?`,
  englishOrGermanNegation: source`${wordStart}${englishOrGermanNegator}${followingWords(1, 4)}`,
  romanceOrRussianNegation: source`${wordStart}(?:non|não|nao|не)${followingWords(1, 3)}`,
  frenchNegation: source`${wordStart}(?:ne${wordEnd}|n['’])[^${clauseEnds}]{0,40}?${wordStart}pas${wordEnd}${followingWords(0, 2)}`,
};

/**
 * `matchAll` works on a copy of the pattern, so these shared global patterns carry no position
 * from one text to the next.
 */
const patterns = [
  ...Object.values(caseSensitive).map((pattern) => new RegExp(pattern, 'gu')),
  ...Object.values(inEitherCase).map((pattern) => new RegExp(pattern, 'giu')),
];

/** Sorted by start, then end; they may overlap. */
export function findAtomicSpans(text: string): TextSpan[] {
  return patterns
    .flatMap((pattern) =>
      Array.from(text.matchAll(pattern), ({ index, 0: match }) => ({ start: index, end: index + match.length })),
    )
    .sort((a, b) => a.start - b.start || a.end - b.end);
}

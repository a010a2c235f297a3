// Whether a cut would part a number. Half a price or half a time misleads whoever hears or reads it.

/** The currencies that stand before their amount as a word: "Rp. 99.000", "RM 99", "Rs 99". */
export const CURRENCY_WORD = String.raw`(?<!\p{L})[Rr][PpMmSs]`;

/** Those of a price or time, and of a range: 7–12, 3〜5. */
const SEPARATOR = /[.,:'’．，：\u066b\u066c–~〜～]/;
/** Japanese and Chinese have no space before "No.". */
const ABBREVIATION = String.raw`(?<!\p{sc=Latin})(?:no|nr|núm|app?rox|ca|m[aá]x|m[ií]n)\.`;
/** Capitals only: "mar." and "jul." end sentences in Spanish and Norwegian. */
const SHORT_ENGLISH_MONTH = String.raw`(?<!\p{L})(?:Jan|Feb|Mar|Apr|Jun|Jul|Aug|Sept?|Oct|Nov|Dec)\.`;
/** The other languages that write "3. Dezember" have their months in lower case. */
const GERMAN_MONTH = '(?:Jan|Feb|Mär|Apr|Mai|Jun|Jul|Aug|Sep|Okt|Nov|Dez)';

/** How the Spanish, Portuguese and French ones begin. */
const ROMANCE_MONTH = '(?:ene|jan|f[eé][bv]|mar|a[bv]r|ma[iy]|ju[iln]|ago|aoû|se[pt]|o[cu]t|nov|dic|dez|déc)';

const CHINESE_NUMERAL = '[〇零一二两三四五六七八九十百千万萬亿億]';

type Row = readonly [before: RegExp, after: RegExp];

const PARTED_DIGITS: readonly Row[] = [
  // 29.90, 20:30
  [new RegExp(`\\p{Nd}${SEPARATOR.source}?$`, 'u'), /^\p{Nd}/u],
  // 5 €
  [/\p{Nd}$/u, /^\s?[\p{Sc}%％‰°℃℉]/u],
  // 1 299, where a space stands before exactly three digits. More than four such groups are a list, as of sizes.
  [/(?<=\p{Nd})(?<!\p{Nd}(?:\s\p{Nd}{3}){3})$/u, /^\s\p{Nd}{3}(?!\p{Nd}|(?:\s\p{Nd}{3}){3})/u],
  // $ 5, No. 5, 第1位
  [new RegExp(`(?:[\\p{Sc}第]|${ABBREVIATION})$`, 'iu'), /^\s?\p{Nd}/u],
  // Dec. 31
  [new RegExp(`${SHORT_ENGLISH_MONTH}$`, 'u'), /^\s?\p{Nd}/u],
  // 3. 12. 2026, 3. prosince, 3. Dezember
  [/\p{Nd}\.$/u, new RegExp(`^\\s(?:\\p{Nd}|\\p{Ll}|${GERMAN_MONTH})`, 'u')],
  // 2.ª unidad, 1.º de enero
  [/\p{Nd}\.$/u, /^[ºª]/],
];

const PARTED_WORDS: readonly Row[] = [
  // 一百二十八块, 1万2. A run of more than twelve numerals is a list, too.
  [new RegExp(`${CHINESE_NUMERAL}(?<!${CHINESE_NUMERAL}{13})$`), /^[\p{L}\p{Nd}]/u],
  // 九块九毛九, 9块钱, 百分之五
  [
    new RegExp(`(?:(?:\\p{Nd}|${CHINESE_NUMERAL})[块元点毛角分]|分之)$`, 'u'),
    new RegExp(`^(?:\\p{Nd}|[钱之]|${CHINESE_NUMERAL})`, 'u'),
  ],
  // 12月31日, 12월 31일
  [/\p{Nd}[月월]$/u, /^\s?\p{Nd}{1,2}[日号號일]/u],
  // 31 de diciembre, 1er janvier, 1º de janeiro
  [/\p{Nd}(?:er|\.?º|(?:\.?º)?\sde)$/u, new RegExp(`^\\s(?:de )?${ROMANCE_MONTH}`, 'iu')],
  // 9時30分, 1時間30分, 9시 30분, 20 h 30
  [/\p{Nd}(?:[時时시][間间간]?|\sh)$/u, /^\s?\p{Nd}{1,2}(?!\p{Nd})/u],
  // 1만 2천 원, 1 triệu 280 nghìn
  [/\p{Nd}\s?(?:[만천억]|triệu|juta|ล้าน)$/iu, /^\s?[\p{Nd}원]/u],
];

/** The end of a growing text that may still become one of these. */
const UNDECIDED: readonly Row[] = [
  [new RegExp(`(?:\\p{Nd}${SEPARATOR.source}?|\\p{Sc}|${ABBREVIATION})$`, 'iu'), /^$/],
  [new RegExp(`${SHORT_ENGLISH_MONTH}$`, 'u'), /^$/],
  [/\p{Nd}$/u, /^\s\p{Nd}{1,2}$/u],
  [/\p{Nd}\.$/u, /^\s[JFMASOND]\p{L}?$/u],
];

function partsAny(rows: readonly Row[], text: string, position: number): boolean {
  let cut = position;
  if (SEPARATOR.test(text.charAt(position))) cut++;
  else if (/\s/.test(text.charAt(position - 1))) cut--;
  const before = text.slice(Math.max(0, cut - 16), cut);
  const after = text.slice(cut, cut + 16);
  return rows.some(([left, right]) => left.test(before) && right.test(after));
}

export const cutsDigits = (text: string, position: number) => partsAny(PARTED_DIGITS, text, position);

/** Whether the cut would part the words of a price, as in "1 juta | 250 ribu". */
export const cutsNumberWords = (text: string, position: number) => partsAny(PARTED_WORDS, text, position);

/**
 * While the text still grows, a cut after a digit counts as inside the number until the next characters show that it is
 * not. A cut in front of a separator or behind a space is the same as the one on its other side.
 */
export const cutsNumber = (text: string, position: number, growing = false) =>
  partsAny([...PARTED_DIGITS, ...PARTED_WORDS, ...(growing ? UNDECIDED : [])], text, position);

// Helpers that trim and normalize text. A `maximum` counts UTF-16 code units.

/** A text trimmed and cut to `maximum`; anything that is not text is empty. */
export function plainString(value: unknown, maximum = 256): string {
  return typeof value === 'string' ? value.trim().slice(0, maximum) : '';
}

export function collapseWhitespace(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}

/** Like `plainString`, on one line. */
export function plainLine(value: unknown, maximum: number): string {
  return typeof value === 'string' ? collapseWhitespace(value).slice(0, maximum) : '';
}

/**
 * What was typed, without the signs that nobody sees, which come along when it is copied from a web page or a chat. Those
 * that join or part the letters of other languages and of an emoji stay.
 */
export function visibleText(text: string): string {
  return text.replace(/[\u00ad\u200b\u200e\u200f\u202a-\u202e\u2060\u2066-\u2069\ufeff]/g, '');
}

/**
 * Left as they were typed. NFKC would make 61⁄2 of "6½", 1990 of "19⁹⁰", "talla no 38" of "talla nº 38" and Gore-TexTM of
 * "Gore-Tex™", and would put a blank before the accent of "L´Oréal".
 */
const SPOILT_BY_NFKC = /((?<=\p{Nd})\p{No}+|[ªº№™℠\p{Sk}]+)/u;

/** Makes full-width letters and digits plain (NFKC), and leaves one space between words and none at the ends. */
export function foldText(text: string): string {
  const pieces = text.split(SPOILT_BY_NFKC);
  const plain = pieces.map((piece, index) => (index % 2 === 0 ? piece.normalize('NFKC') : piece)).join('');
  // NFKC takes the vowel of the Thai and Lao words for "water" apart, and behind a tone mark that is a spelling mistake.
  return collapseWhitespace(plain.replaceAll('\u0e4d\u0e32', '\u0e33').replaceAll('\u0ecd\u0eb2', '\u0eb3'));
}

/**
 * A number, address or key as it was meant: full-width signs made plain, and no white space or invisible signs of a copy.
 * In an e-mail address, "。" is the dot of a Chinese input method.
 */
export function plainIdentifier(text: string): string {
  const plain = text.normalize('NFKC').replace(/[\s\p{Cf}]/gu, '');
  return plain.includes('@') ? plain.replaceAll('。', '.') : plain;
}

/** The length in code points, so that an emoji or a rare Chinese character counts once. */
export function characterLength(text: string): number {
  return Array.from(text).length;
}

/**
 * Returns the same key for two spellings of a corrected term that differ only in width, case or spacing, and for "6½" and
 * the "61⁄2" that an earlier version has stored for it.
 */
export function normalizeCorrectionKey(text: string): string {
  return foldText(text.normalize('NFKC')).toLowerCase();
}

/** Cuts a text into pieces of `size` code units; the last may be shorter. An empty text has none. */
export function piecesOf(text: string, size: number): string[] {
  const length = Math.ceil(text.length / size);
  return Array.from({ length }, (_, index) => text.slice(index * size, (index + 1) * size));
}

// Where a translation may be cut so that each piece can be spoken by itself without changing its meaning.
import { CURRENCY_WORD, cutsNumber } from '../../../src/shared/cuts-number.ts';

const wordList = (words: string) => words.split(',').map((word) => word.trim());

export const countWords = (text: string) => text.match(/\S+/g)?.length ?? 0;

/** Punctuation, "♪" or "😊" alone gives no sound, and a synthesis without sound counts as a failure of the voice. */
export const isSpeakable = (text: string) => /[\p{L}\p{N}]/u.test(text);

/** "Rp. 99.000" */
const CURRENCY = String.raw`${CURRENCY_WORD}(?=\.(?:$|\s\p{Nd}))`;
/** "8 p. m. y", "z. B. zu", but not "ạ.", with which a polite sentence ends in Vietnamese. */
const INITIAL = String.raw`(?<!\p{L})[A-Za-zА-Яа-я](?=\.(?:$|\s\p{Ll}|\s\p{Lu}(?:\.|$)))`;
/** "Dr. Martens", "St. Louis", "EE. UU.": without the name behind it, a voice reads "Dr." as "drive". */
const TITLE = String.raw`(?<!\p{L})(?:M(?:r?s|r)|[DS]ra?|Prof|St|EE)(?=\.(?:$|\s\p{Lu}))`;
export const ABBREVIATION = `${INITIAL}|${TITLE}`;
const BOUNDARY = new RegExp(
  String.raw`(?<strong>[!?。！？；;]|(?<!${CURRENCY}|${ABBREVIATION})\.(?=\s|$))|[:：,，]`,
  'gu',
);

/** The boundaries of a text from `start` on, each with the position just behind it. */
export function boundariesOf(text: string, start: number, growing: boolean): { end: number; strong: boolean }[] {
  return [...text.matchAll(BOUNDARY)]
    .filter(({ index }) => index >= start && !cutsNumber(text, index + 1, growing))
    .map(({ index, groups }) => ({ end: index + 1, strong: groups!.strong !== undefined }));
}

const NEGATIONS_OF_NEXT_WORD = wordList("not, no, never, cannot, don't, 不, 没, 没有, 别");

/** Where to cut a long growing text that has no boundary; 0 while there is no such place. */
export function thresholdCut(text: string, maxWords: number, maxChars: number): number {
  let cut = plainCut(text, maxWords, maxChars);
  while (cut > 0 && cutsNumber(text, cut, true)) cut = cut < text.length ? cut + 1 : 0;
  return cut;
}

function plainCut(text: string, maxWords: number, maxChars: number): number {
  const words = [...text.matchAll(/\S+/g)];
  const lastWord = words[maxWords - 1];
  if (lastWord) {
    const negates = NEGATIONS_OF_NEXT_WORD.includes(lastWord[0].toLowerCase().replace(/[,.!?;:]$/, ''));
    const word = (negates && words[maxWords]) || lastWord;
    return word.index + word[0].length;
  }
  if (text.length < maxChars) return 0;
  const space = text.lastIndexOf(' ', maxChars);
  return space >= Math.floor(maxChars * 0.6) ? space : maxChars;
}

const NUMBERS = wordList(`
  zero, one, two, three, four, five, six, seven, eight, nine, ten, eleven, twelve, thirteen, fourteen, fifteen,
  sixteen, seventeen, eighteen, nineteen, twenty, thirty, forty, fifty, sixty, seventy, eighty, ninety, hundred,
  thousand, million, billion, half, quarter, dozen, couple`);
const NEGATIONS = wordList('no, not, never, neither, nor, without, cannot, hardly, scarcely, barely');
const CONDITIONS = wordList(`
  unless, if, until, when, whenever, provided, assuming, only, except, as long as, as soon as, in case, on condition`);
const OPEN_ENDINGS = wordList(`
  a, an, the, and, or, but, as, at, by, for, from, in, of, on, to, with, than, that, which, who, whose, where, is,
  are, was, were, be, been, being, am, can, could, may, might, must, shall, should, will, would, do, does, did,
  have, has, had, very, more, most, less, least, such, my, your, our, his, her, their, its, this, these, those,
  some, any`);

const PLAIN_WORDS = /^[a-z]+(?:['’ -][a-z]+)*$/i;
const DEPENDS_ON_WHAT_FOLLOWS = new RegExp(
  `\\b(?:${[...NUMBERS, ...NEGATIONS, ...CONDITIONS].join('|')})\\b|n['’]t\\b`,
  'i',
);

/** Whether English words without punctuation keep their meaning whatever follows them. */
export function standsAlone(phrase: string): boolean {
  const lastWord = phrase.slice(phrase.lastIndexOf(' ') + 1).toLowerCase();
  return PLAIN_WORDS.test(phrase) && !DEPENDS_ON_WHAT_FOLLOWS.test(phrase) && !OPEN_ENDINGS.includes(lastWord);
}

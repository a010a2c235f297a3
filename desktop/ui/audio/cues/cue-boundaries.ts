// Measures a text's width in the overlay, and ranks the places where it may be cut by how well they read.
import { CURRENCY_WORD, cutsDigits, cutsNumberWords } from '../../../src/shared/cuts-number.ts';
import { finiteBetween, clamp } from '../../../src/shared/values.ts';
import { ABBREVIATION } from '../speech-core/phrase-rules.ts';
import { findAtomicSpans, type TextSpan } from './atomic-spans.ts';

/** Scripts of full-width signs, or of words without spaces between them. */
const WIDE_SCRIPT = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}\p{sc=Thai}\p{sc=Arabic}]/u;

export const SPACE_WIDTH = 0.28;
const WIDTHS = [
  [/\s/u, SPACE_WIDTH],
  [/\p{Extended_Pictographic}/u, 1.1],
  [WIDE_SCRIPT, 1],
  [/\p{N}/u, 0.62],
  [/\p{Lu}/u, 0.64],
  [/\p{Ll}/u, 0.54],
  [/\p{P}/u, 0.34],
] as const;

const WORD_END_RANK = 2;
/** Puts every place between the words of a price, and within a phrase, below all others. */
const LAST_RESORT = -5;
/** "shop.com", "8 p.m.", "U.S.", but neither "Great.Now buy" nor "Well...and": a sentence or a thought ends there. */
const WITHIN_NAME = String.raw`(?<=[\p{L}\p{N}])\.(?=\p{Ll})|(?<=(?<!\p{L})\p{L})\.(?=\p{L})`;
/** These, "Rp. 99.000" and "z. B." Not forbidden: a large subtitle may have no room for both parts. */
const TIED_TO_NEXT = new RegExp(String.raw`(?:${CURRENCY_WORD}\.?|(?:${ABBREVIATION})\.)\s?|${WITHIN_NAME}`, 'gu');
/** The word segmenter ends words there, but no phrase begins behind them, and each cue is spoken by itself. */
const WITHIN_PHRASE = new RegExp(
  [
    // in winter|, but warm, Combien| ?, 24 hours.|.. in all languages
    String.raw`.(?=\s?[,.!?:;…،؛؟，。！？：；、])`,
    // 漏れ|ません, 商品|が, but neither 商品を|お買い上げ nor 三色から|お選び
    String.raw`(?![はがをにもでとのなてら][おご][\p{sc=Han}\p{sc=Katakana}])\p{L}(?=[\p{sc=Hiragana}ー])`,
    // 受け|取って, 使い|続ける
    String.raw`(?<=\p{sc=Han})[いきぎしちびみりけげせめれえべね](?=\p{sc=Han})`,
    // この|お値段, どんな|お肌
    String.raw`(?<=[こそあど]ん?)[のな](?=[おご])`,
    // お|選び, お|ススメ
    String.raw`[おご](?=[\p{sc=Han}\p{sc=Katakana}])`,
    // コーヒー|ショップ, T|シャツ, 満|タン
    String.raw`(?!\p{sc=Hiragana})\p{L}(?=\p{sc=Katakana})`,
    // にも安|心して, ますし、木|製の, シリコン|製の
    String.raw`(?<=[\p{sc=Hiragana}\p{sc=Katakana}ー]、?\p{sc=Han}{0,5})[\p{sc=Han}\p{sc=Katakana}ー](?=\p{sc=Han})`,
    // 子ども|用の, 折りたたみ|式の, iPhone|用の, ふた|付き, but not 商品を|用意
    String.raw`(?!\p{sc=Han})\p{L}(?=[用製式型](?![\p{sc=Han}い])|付き)`,
  ].join('|'),
  'gu',
);
const RANKS = [
  [/[.!?。！？；;]/u, 4],
  [/[,，:：、]/u, 3],
  [/\s/u, WORD_END_RANK],
  [WIDE_SCRIPT, 1],
] as const;

/** In widths of one Chinese character. */
export function graphemeVisualWidth(grapheme: string): number {
  return WIDTHS.find(([pattern]) => pattern.test(grapheme))?.[1] ?? 0.72;
}

/** The width of one cue: that of two short lines below 52 px, and of one from there on. The overlay has room for more. */
export function subtitleVisualBudget(fontSize?: number): number {
  const size = finiteBetween(fontSize, 18, 72, 34);
  return clamp(Math.floor((560 * (size < 52 ? 2 : 1)) / size), 6, 48);
}

export interface VisualGrapheme extends TextSpan {
  readonly text: string;
  readonly units: number;
}

/** A flag or any one code point, with its marks, modifiers and tags and whatever a zero-width joiner ties to it. */
const GRAPHEME_WITHOUT_SEGMENTER =
  /(?:\p{Regional_Indicator}{2}|.)(?:\p{M}|\p{Emoji_Modifier}|[\u{e0020}-\u{e007f}]|\u200d|(?<=\u200d).)*/gsu;

export function segmentVisualGraphemes(text: string): VisualGrapheme[] {
  const graphemes = Intl.Segmenter
    ? Array.from(new Intl.Segmenter().segment(text), ({ segment }) => segment)
    : (text.match(GRAPHEME_WITHOUT_SEGMENTER) ?? []);
  let end = 0;
  return graphemes.map((grapheme) => ({
    text: grapheme,
    start: end,
    end: (end += grapheme.length),
    units: graphemeVisualWidth(grapheme),
  }));
}

export function visualWidth(text: string): number {
  return segmentVisualGraphemes(text).reduce((width, { units }) => width + units, 0);
}

export interface CueBoundary {
  readonly index: number;
  /** 4 after a sentence, 3 after a clause, 2 after a word, 1 between wide signs, below 0 within a price or phrase, else 0. */
  readonly rank: number;
  /** The width of the text before it. */
  readonly units: number;
}

function wordEnds(text: string): Set<number> {
  const segments = Intl.Segmenter ? [...new Intl.Segmenter(undefined, { granularity: 'word' }).segment(text)] : [];
  return new Set(segments.filter(({ isWordLike }) => isWordLike).map(({ index, segment }) => index + segment.length));
}

/** Neither within a price nor within a Japanese phrase. */
export const isBetweenPhrases = ({ rank }: CueBoundary) => rank >= 0;

/** In order; the last one is the end of the text. */
export function rankCueBoundaries(text: string): CueBoundary[] {
  const spans = findAtomicSpans(text);
  const afterWords = wordEnds(text);
  const tied = [...text.matchAll(TIED_TO_NEXT)].map(({ index, 0: match }) => ({
    start: index,
    end: index + match.length,
  }));
  const withinPhrase = new Set(Array.from(text.matchAll(WITHIN_PHRASE), ({ index, 0: match }) => index + match.length));
  let units = 0;
  return segmentVisualGraphemes(text)
    .map((grapheme) => {
      const rank = RANKS.find(([pattern]) => pattern.test(grapheme.text))?.[1] ?? 0;
      units += grapheme.units;
      const readsBest = afterWords.has(grapheme.end) ? Math.max(rank, WORD_END_RANK) : rank;
      const isTied = tied.some(({ start, end }) => start < grapheme.end && grapheme.end <= end);
      const penalty = cutsNumberWords(text, grapheme.end) || withinPhrase.has(grapheme.end) ? LAST_RESORT : 0;
      return { index: grapheme.end, rank: (isTied ? 0 : readsBest) + penalty, units };
    })
    .filter(({ index }) => !spans.some(({ start, end }) => start < index && index < end) && !cutsDigits(text, index));
}

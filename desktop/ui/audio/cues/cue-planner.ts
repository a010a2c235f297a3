// Cuts one sentence's translation into at most six cues that fit the overlay, each with its piece of the source.
import { cutsNumberWords } from '../../../src/shared/cuts-number.ts';
import { characterLength, collapseWhitespace } from '../../../src/shared/text.ts';
import { finiteBetween } from '../../../src/shared/values.ts';
import { isSpeakable } from '../speech-core/phrase-rules.ts';
import {
  isBetweenPhrases,
  rankCueBoundaries,
  SPACE_WIDTH,
  subtitleVisualBudget,
  visualWidth,
  type CueBoundary,
} from './cue-boundaries.ts';

const MAX_CUES = 6;
const MAX_CODE_POINTS = 2048;
/** Widths are sums of fractions, so comparisons must allow for rounding errors. */
const WIDTH_TOLERANCE = 1e-9;
const WELL_FILLED = 0.58;
/** A boundary that ranks one higher is preferred even if it makes the cue shorter by this share of its width. */
const RANK_WORTH = 0.16;

export interface CuePlanEntry {
  readonly translatedText: string;
  readonly sourceText: string;
  /** Counts from 1. */
  readonly sequence: number;
  readonly total: number;
}

const PLANNING_FAILURES = {
  'cue-limit-exceeded': '字幕在当前字号和段数上限内无法完整显示',
  'atomic-span-exceeds-budget': '不可拆分的价格、单位、链接或否定短语超过当前字幕视觉预算',
  'input-too-long': '单个字幕父句超过本机同步规划长度上限',
  'non-speech-cue': '字幕规划产生了没有可朗读内容的短段',
};

interface PlanningFacts {
  readonly visualBudget: number;
  readonly maxCues: number;
  readonly requiredCues?: number;
  readonly blockedVisualUnits?: number;
}

export class SynchronizedSubtitlePlanningError extends Error implements PlanningFacts {
  override readonly name = 'SynchronizedSubtitlePlanningError';
  readonly code: keyof typeof PLANNING_FAILURES;
  declare readonly visualBudget: number;
  declare readonly maxCues: number;
  declare readonly requiredCues?: number;
  declare readonly blockedVisualUnits?: number;

  constructor(code: keyof typeof PLANNING_FAILURES, facts: PlanningFacts) {
    super(PLANNING_FAILURES[code]);
    this.code = code;
    Object.assign(this, facts);
  }
}

type Place = Omit<CueBoundary, 'rank'>;

const BEGINNING: Place = { index: 0, units: 0 };

function afterSpaces(text: string, place: Place): Place {
  return text[place.index] === ' '
    ? afterSpaces(text, { index: place.index + 1, units: place.units + SPACE_WIDTH })
    : place;
}

function withinReach(boundaries: readonly CueBoundary[], start: Place, budget: number): CueBoundary[] {
  return boundaries.filter(
    ({ index, units }) => index > start.index && units - start.units <= budget + WIDTH_TOLERANCE,
  );
}

/** Returns the boundary with the highest score; on a tie, the earlier one. */
function best(boundaries: readonly CueBoundary[], score: (boundary: CueBoundary) => number): CueBoundary {
  return boundaries.reduce((winner, next) => (score(next) > score(winner) ? next : winner));
}

/** The fewest cues that cover the text from `from` on; or none, and the width of the piece that fits nowhere. */
export function planGreedyCuts(
  text: string,
  boundaries: readonly CueBoundary[],
  from: Place,
  budget: number,
): { cuts: string[] } | { cuts: null; blockedVisualUnits: number } {
  const cuts: string[] = [];
  for (let start = afterSpaces(text, from); start.index < text.length;) {
    const { index, units } = start;
    const cut = withinReach(boundaries, start, budget).at(-1);
    if (!cut) return { cuts: null, blockedVisualUnits: boundaries.find((next) => next.index > index)!.units - units };
    cuts.push(text.slice(index, cut.index));
    start = afterSpaces(text, cut);
  }
  return { cuts };
}

/**
 * A price in words or a Japanese phrase can be wider than a subtitle. Where the text fits in no other way, a phrase is cut,
 * and a price only after that.
 */
export function splitIntoVisualCues(text: string, visualBudget: number, maxCues: number): string[] {
  const boundaries = rankCueBoundaries(text);
  const besidePrices = boundaries.filter(({ index }) => !cutsNumberWords(text, index));
  for (const places of [besidePrices.filter(isBetweenPhrases), besidePrices])
    try {
      return splitAt(places, text, visualBudget, maxCues);
    } catch (error) {
      if (places.length === boundaries.length) throw error;
    }
  return splitAt(boundaries, text, visualBudget, maxCues);
}

/** Each cut goes where it reads best among the places that still let the rest fit into the cues that remain. */
function splitAt(boundaries: readonly CueBoundary[], text: string, visualBudget: number, maxCues: number): string[] {
  const greedy = planGreedyCuts(text, boundaries, BEGINNING, visualBudget);
  const refusal = (code: keyof typeof PLANNING_FAILURES, facts: Partial<PlanningFacts>) =>
    new SynchronizedSubtitlePlanningError(code, { visualBudget, maxCues, ...facts });
  if (!greedy.cuts) throw refusal('atomic-span-exceeds-budget', { blockedVisualUnits: greedy.blockedVisualUnits });
  const tooMany = () => refusal('cue-limit-exceeded', { requiredCues: greedy.cuts.length });
  if (greedy.cuts.length > maxCues) throw tooMany();

  const cues: string[] = [];
  const restFits = (cut: CueBoundary) => {
    const { cuts } = planGreedyCuts(text, boundaries, cut, visualBudget);
    return cuts !== null && cuts.length < maxCues - cues.length && cuts.every(isSpeakable);
  };
  for (let start = BEGINNING; ;) {
    const { index, units } = start;
    const reachable = withinReach(boundaries, start, visualBudget);
    if (reachable.at(-1)?.index === text.length) return [...cues, text.slice(index)];
    const eligible = reachable.filter((cut) => isSpeakable(text.slice(index, cut.index)) && restFits(cut));
    if (eligible.length === 0) throw tooMany();
    const wellFilled = eligible.filter((cut) => cut.units - units >= WELL_FILLED * visualBudget);
    const cut = best(
      wellFilled.length > 0 ? wellFilled : eligible,
      (next) => next.units - units + next.rank * RANK_WORTH * visualBudget,
    );
    cues.push(text.slice(index, cut.index).trim());
    start = afterSpaces(text, cut);
  }
}

/** The "。" that ends a source must not stand alone under the last cue. */
const CLOSING_SIGN = /[\p{Pe}\p{Pf}\p{Po}]/u;

/** Divides the source in the proportions of the cues' widths, at the best-reading place near each share. */
export function alignSourceToCues(sourceText: string, cueWidths: readonly number[]): string[] {
  const source = collapseWhitespace(sourceText);
  const boundaries = rankCueBoundaries(source).filter(
    (cut) => isBetweenPhrases(cut) && !CLOSING_SIGN.test(source.charAt(cut.index)),
  );
  const end = boundaries.pop() ?? BEGINNING;
  const totalWidth = cueWidths.reduce((sum, width) => sum + width, 0);
  const rankWorth = Math.max(0.2, 0.015 * end.units);
  let covered = 0;
  let start = 0;
  return cueWidths.map((width, cue) => {
    covered += width;
    const target = (end.units * covered) / totalWidth;
    const ahead = cue < cueWidths.length - 1 ? boundaries.filter(({ index }) => index > start) : [];
    // A source that cannot be cut again is shown at once, not held back for the last cue.
    const cut = ahead.length > 0 ? best(ahead, ({ rank, units }) => rank * rankWorth - Math.abs(units - target)) : end;
    const piece = source.slice(start, cut.index).trim();
    start = afterSpaces(source, cut).index;
    return piece;
  });
}

export function buildCuePlanEntries(cueTexts: readonly string[], sourceText = ''): CuePlanEntry[] {
  const texts = cueTexts.map(collapseWhitespace).filter(Boolean);
  const sourcePieces = alignSourceToCues(sourceText, texts.map(visualWidth));
  return texts.map((translatedText, index) => ({
    translatedText,
    sourceText: sourcePieces[index] ?? '',
    sequence: index + 1,
    total: texts.length,
  }));
}

/** Returns a complete plan or throws a `SynchronizedSubtitlePlanningError`. It never returns part of a plan. */
export function planSynchronizedCues(
  translatedText: string,
  sourceText = '',
  options: { readonly maxCues?: number; readonly fontSize?: number } = {},
): CuePlanEntry[] {
  const text = collapseWhitespace(translatedText);
  if (!text) return [];
  const limits = {
    visualBudget: subtitleVisualBudget(options.fontSize),
    maxCues: Math.floor(finiteBetween(options.maxCues, 1, MAX_CUES, MAX_CUES)),
  };
  if (characterLength(text) > MAX_CODE_POINTS) throw new SynchronizedSubtitlePlanningError('input-too-long', limits);
  if (!isSpeakable(text)) throw new SynchronizedSubtitlePlanningError('non-speech-cue', limits);
  const cues = splitIntoVisualCues(text, limits.visualBudget, limits.maxCues);
  if (!cues.every(isSpeakable)) throw new SynchronizedSubtitlePlanningError('non-speech-cue', limits);
  return buildCuePlanEntries(cues, sourceText);
}

/**
 * The first plans load the word dictionaries and compile the patterns, which takes longer than a player's lead. The
 * engine compiles a pattern apart for Latin and for other texts, and again at its second use.
 */
export function warmUpCuePlanner(): void {
  const samples = [
    'This is not only 20 dollars, and it holds 500 ml. '.repeat(3),
    '今天不是二十元，容量是500毫升。'.repeat(4),
  ];
  for (const text of [...samples, ...samples]) planSynchronizedCues(text, samples[1]);
}

// Judges what the page's planner made of one case, against the host's own copy of that case.
import { sha256Digest } from '../../base/digest.ts';
import {
  DISPLAY_MODES,
  type CuePlannerCase,
  type CuePlannerCaseResult,
  type PlannedCue,
} from '../../shared/qa/cue-planner-smoke.ts';
import { collapseWhitespace } from '../../shared/text.ts';
import { fieldsOf, type Unchecked } from '../../shared/unchecked.ts';
import { isOneOf, isPlainRecord, textOf } from '../../shared/values.ts';

/**
 * Used twice: `checkedCase` refuses tags outside this list, and `requireCoverage` demands each of
 * them from the plan cases. A new tag therefore needs a plan case that carries it.
 */
export const CONTENT_TAGS = [
  'english',
  'chinese',
  'japanese',
  'korean',
  'thai',
  'arabic',
  'emoji',
  'url',
  'price',
  'sku',
];
/**
 * Counted in UTF-16 units after white space is collapsed, so an emoji may count as two or more.
 */
const MAX_CUE_CHARACTERS = 2048;

const words = (value: unknown) => collapseWhitespace(textOf(value));
/**
 * Drops spaces altogether, so a source may be cut inside or between words: "Buy" and "now" match
 * "Buy now".
 */
const contentCharacters = (text: string) => words(text).replaceAll(' ', '');

/**
 * Returns the cleaned texts, not the submitted ones, so these are what `checkedPlan` joins and
 * what the evidence records. An empty source text is allowed, an empty translation is not.
 */
function cleanedCue(cue: unknown, sequence: number, total: number, id: string): PlannedCue {
  if (!isPlainRecord(cue)) throw new Error(`${id} 的 cue 格式无效`);
  const translatedText = words(cue.translatedText);
  const sourceText = words(cue.sourceText);
  if (!translatedText || translatedText.length > MAX_CUE_CHARACTERS)
    throw new Error(`${id} 包含空白或过长的目标短字幕`);
  if (sourceText.length > MAX_CUE_CHARACTERS) throw new Error(`${id} 包含过长的原文短字幕`);
  // `sequence` counts from 1, and each cue must repeat the same total, so a dropped or swapped cue
  // is noticed.
  if (cue.sequence !== sequence || cue.total !== total) throw new Error(`${id} 的 cue 顺序或总数不连续`);
  return { translatedText, sourceText, sequence, total };
}

/**
 * The exact error code is required. A planner that fails for a different reason has not shown the
 * refusal that this case is about.
 */
function checkedRefusal({ id, expectedErrorCode }: CuePlannerCase, submitted: Unchecked<CuePlannerCaseResult>) {
  const { status, errorCode, cues } = fieldsOf(submitted);
  if (status !== 'rejected' || errorCode !== expectedErrorCode)
    throw new Error(`${id} 没有触发预期安全拒绝：${expectedErrorCode}`);
  if (Array.isArray(cues) && cues.length > 0) throw new Error(`${id} 被拒绝后仍返回了短字幕`);
  return { status, errorCode };
}

function checkedPlan({ id, maxCues, translation, source }: CuePlannerCase, submitted: Unchecked<CuePlannerCaseResult>) {
  const { status, cues: given } = fieldsOf(submitted);
  if (status !== 'planned' || !Array.isArray(given) || given.length === 0 || given.length > maxCues)
    throw new Error(`${id} 没有返回受限且非空的短字幕序列`);
  // `Array.from` also visits holes in an array, which `map` would skip, so a missing cue reaches
  // `cleanedCue` and is refused.
  const cues = Array.from(given, (cue, index) => cleanedCue(cue, index + 1, given.length, id));
  // Stricter than for the source: cues are joined by one space, so a cut must fall on white space
  // of the translation. "New launch" cut into "New lau" and "nch" would gain a space and fail.
  const targetReconstructed = cues.map((cue) => cue.translatedText).join(' ') === words(translation);
  const sourceReconstructed =
    contentCharacters(cues.map((cue) => cue.sourceText).join('')) === contentCharacters(source);
  if (!targetReconstructed || !sourceReconstructed) throw new Error(`${id} 的短字幕无法无损重组原输入`);
  // With a blank source the comparison above passes only if the source text of every cue is blank
  // too.
  const sourceMode = words(source) ? 'present' : 'empty';
  return { sourceMode, status, translation, source, targetReconstructed, sourceReconstructed, cues };
}

/** Returns the case's record for the evidence, or throws. */
export function checkedCase(expected: CuePlannerCase, submitted: Unchecked<CuePlannerCaseResult>) {
  const { id, kind, fontSize, maxCues, displayMode, contentTags } = expected;
  if (!submitted) throw new Error(`包内短字幕规划烟测缺少用例：${id}`);
  if (submitted.fontSize !== fontSize || submitted.maxCues !== maxCues) throw new Error(`${id} 的字号或段数上限被改写`);
  if (
    submitted.translationDigest !== sha256Digest(expected.translation) ||
    submitted.sourceDigest !== sha256Digest(expected.source)
  )
    throw new Error(`${id} 的输入摘要不匹配`);
  // This judges the host's own case, not the page's answer: it fails when the case table carries
  // an unknown mode or tag.
  if (!isOneOf(displayMode, DISPLAY_MODES) || !contentTags.every((tag) => CONTENT_TAGS.includes(tag)))
    throw new Error(`${id} 的 H-05 显示模式或内容标签无效`);
  const findings = kind === 'reject' ? checkedRefusal(expected, submitted) : checkedPlan(expected, submitted);
  // Taken from the host's copy, so the page cannot alter what the evidence says was asked.
  // `passed` is constant because a failed check has thrown before.
  return { id, kind, fontSize, maxCues, displayMode, contentTags, ...findings, passed: true };
}

// Whether a translation can be corrected during the session, what the correction panel says about it, and which term is meant.
import { termPhraseKey, type PhraseMap } from '../../../src/shared/memory/term-phrases.ts';
import { visibleText } from '../../../src/shared/text.ts';

export interface CorrectionFacts {
  readonly running: boolean;
  /** A session object translates: it is neither paused nor being paused or resumed. */
  readonly translating: boolean;
  readonly onPlatform: boolean;
  readonly usesQwen: boolean;
  readonly originalOnly: boolean;
}

function stateText({ running, onPlatform, usesQwen, originalOnly }: CorrectionFacts): string {
  if (!running) return '开播后可用';
  if (onPlatform) return '平台接口请先停止并结算，更新词典后重新开播；本场不复用连接票据。';
  if (!usesQwen) return '火山当前不支持直播中自动换入新译法';
  return originalOnly ? '仅原声模式不需要纠错' : '可一键换入本场优先译法';
}

export function correctionView(facts: CorrectionFacts): { available: boolean; stateText: string } {
  const { running, translating, onPlatform, usesQwen, originalOnly } = facts;
  return { available: running && translating && usesQwen && !onPlatform && !originalOnly, stateText: stateText(facts) };
}

/** The last full stop of "U.S." belongs to the word. */
const SENTENCE_MARKS = /^[，。！？、；：…\s]+|(?:[，。！？、；：…,!?\s]|(?<!\.\p{L})\.)+$/gu;

/**
 * The seller cuts the last sentence down to the word that was wrong, and often leaves its full stop or comma. With that it
 * would be another term, beside the saved one that it corrects. So would "Dr" beside a saved "Dr.".
 */
export function correctedTerm(typed: string, saved: PhraseMap = {}): string {
  const text = visibleText(typed).trim();
  const isSaved = Object.keys(saved).some((term) => termPhraseKey(term) === termPhraseKey(text));
  return isSaved ? text : text.replace(SENTENCE_MARKS, '');
}

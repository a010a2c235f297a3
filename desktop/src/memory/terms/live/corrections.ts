// The corrections that the seller makes during one session, and their limits.
import type { MemoryScope } from '../../../shared/host/settings.ts';
import type { SessionCorrection } from '../../../shared/memory/session-memory-types.ts';
import { phraseMapBytes } from '../../../shared/memory/term-phrases.ts';
import { MAX_SOURCE_CHARS, MAX_TARGET_CHARS } from '../limits.ts';
import { normalizedKey, normalizeLanguage, requiredText } from '../request-rules.ts';
import type { StoreParts } from '../store-parts.ts';
import { classifyCorrectionRisk } from './correction-risk.ts';
import { phrasesOf } from './term-pairs.ts';

export const MAX_SESSION_CORRECTIONS = 40;
const MAX_CORRECTION_BYTES = 8192;

export interface CorrectedSession {
  readonly targetLanguage: string;
  readonly scope: MemoryScope;
  /** By source key, in the order in which the terms were first corrected. */
  readonly corrections: ReadonlyMap<string, SessionCorrection>;
}

export interface CorrectionRequest {
  readonly sessionId?: unknown;
  readonly targetLanguage?: unknown;
  readonly sourceText?: unknown;
  readonly targetText?: unknown;
}

/** Returns the session's corrections with one more, or with that of the same term replaced in its place. */
export function withCorrection(
  session: CorrectedSession,
  request: CorrectionRequest,
  { now, newId }: Pick<StoreParts, 'now' | 'newId'>,
) {
  // A request without a language takes the session's. One that names another is refused, because
  // the phrases returned below belong to the session's single target language.
  const targetLanguage = normalizeLanguage(request.targetLanguage || session.targetLanguage);
  if (targetLanguage !== session.targetLanguage) throw new Error('纠错语言与当前直播语言不一致');
  const spoken = targetLanguage === 'zh' ? '原文' : '中文';
  const sourceText = requiredText(request.sourceText, `需要纠正的${spoken}`, MAX_SOURCE_CHARS);
  const targetText = requiredText(request.targetText, '希望优先采用的译法', MAX_TARGET_CHARS);
  const key = normalizedKey(sourceText);
  const earlier = session.corrections.get(key);
  // The limit counts terms, not attempts: with 40 held, a 41st term is refused, while a further
  // correction of one of the 40 passes.
  if (!earlier && session.corrections.size >= MAX_SESSION_CORRECTIONS)
    throw new Error(`本场纠错已达到 ${MAX_SESSION_CORRECTIONS} 条上限`);

  const { highRisk, reasons } = classifyCorrectionRisk(sourceText, targetText);
  const at = now();
  // A repeated term keeps its id and first date. The id matters beyond the session: a correction
  // that turns risky withdraws, by that id, the harmless suggestion already kept on disk.
  const correction: SessionCorrection = {
    id: earlier?.id ?? newId('session_correction'),
    sourceText,
    targetText,
    targetLanguage,
    scope: session.scope,
    highRisk,
    riskReasons: reasons,
    createdAt: earlier?.createdAt ?? at,
    updatedAt: at,
    persisted: false,
  };
  // Works on a copy, so the session's own map is unchanged if the size check below throws. Setting
  // a key that is already there keeps its place in the order.
  const corrections = new Map(session.corrections).set(key, correction);
  const phrases = phrasesOf([...corrections.values()]);
  // Measured with the new text in place, so a replacement can be refused too when it is longer
  // than what it replaces.
  if (phraseMapBytes(phrases) > MAX_CORRECTION_BYTES) throw new Error('本场纠错内容过多，请停止直播后整理长期译法');
  return { key, correction, corrections, phrases };
}

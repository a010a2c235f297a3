// Tells the host's term memory what was said. Nothing waits for it: it never delays or changes a sentence.
import { errorMessage } from '../../../src/shared/errors.ts';
import type { OutputClause } from '../output/output-clause.ts';
import type { SessionContext } from '../session-context.ts';

const SUGGESTED_CHARACTERS = 120;

export function recallClauseMemory(ctx: SessionContext, { text, source }: Pick<OutputClause, 'text' | 'source'>): void {
  const { memorySessionId: sessionId, provider, settings } = ctx;
  if (!ctx.memoryContext.enabled || !sessionId || !source) return;
  const { targetLanguage, memoryScope: scope } = settings;
  ctx.host
    .recallMemoryForSentence({ sessionId, targetLanguage, provider, sourceText: source, translatedText: text, scope })
    .then(
      ({ appliedCount, fallback }) => (appliedCount > 0 || fallback) && ctx.window.scheduleMemoryUsageRefresh(),
      (error: unknown) =>
        ctx.events.record('memory.sentence_recall_fallback', { reason: errorMessage(error) || 'memory_unavailable' }),
    );
}

/** `sentenceKey` is the provider's unit id or the sentence's timing; it is empty when there is neither. */
export function rememberSourceSentence(ctx: SessionContext, stableSourceText: string, sentenceKey: string): void {
  const { memorySessionId: sessionId } = ctx;
  if (!sessionId) return;
  const sourceId = sentenceKey && `${ctx.translationHistoryNamespace}:${ctx.provider}:${sentenceKey}`;
  // The working context only improves later recalls, and the host logs its own failures.
  ctx.host.updateMemoryWorkingContext({ sessionId, stableSourceText, isFinal: true, sourceId }).catch(() => {});
}

export function suggestCorrection({ window }: SessionContext, sourceText: string): void {
  window.suggestCorrectionSource(sourceText.slice(0, SUGGESTED_CHARACTERS));
}

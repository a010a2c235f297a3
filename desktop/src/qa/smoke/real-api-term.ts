// The real-API smoke's term pair: put into the memory for the run, looked for in what came back, and taken out again.
import { sha256Digest } from '../../base/digest.ts';
import { foldText } from '../../shared/text.ts';
import type { Heard } from './real-api-frames.ts';
import type { StoredTerm, TermMemoryPort } from './smoke-ports.ts';
import type { RealApiSmoke } from './smoke-switches.ts';

const contains = (texts: readonly string[], term: string) =>
  foldText(texts.join(' ')).toLowerCase().includes(foldText(term).toLowerCase());

export function createTermCheck(
  { memorySource: sourceText, memoryTarget: targetText }: RealApiSmoke,
  memory: TermMemoryPort,
) {
  const requested = Boolean(sourceText && targetText);
  let savedId: string | undefined;

  /** A save would replace the seller's own entry for this term, and the clean-up would then delete it. */
  function ensureEntry(): StoredTerm {
    const term = { category: 'term', sourceText, targetText, targetLanguage: 'en' } as const;
    const existing = memory.findSameTerm(term);
    if (existing?.targetText === foldText(targetText)) return existing;
    if (existing) throw new Error('真实记忆烟测的中文原词已有不同的固定译法，请换一个原词');
    const { entry } = memory.upsert(term);
    savedId = entry.id;
    return entry;
  }

  return {
    /** Returns the pairs for the session, and the first fields of the evidence's `memory`. */
    prepare() {
      if (!requested && (sourceText || targetText)) throw new Error('真实记忆烟测必须同时提供中文原词和固定译法');
      const entry = requested ? ensureEntry() : null;
      const context = memory.getSessionContext({ targetLanguage: 'en' });
      const { revision, appliedCount, truncated, phrases } = context;
      if (entry && phrases[entry.sourceText] !== entry.targetText) throw new Error('本机记忆未进入真实会话快照');
      const record = {
        storage: 'embedded-sqlite',
        requested,
        revision,
        appliedCount,
        truncated,
        ...(requested && { sourceText, targetText }),
        payloadSha256: sha256Digest(JSON.stringify(phrases)),
      };
      return { context, record };
    },

    observe(heard: Heard) {
      if (!requested) return { integrationOutcome: 'not-requested' } as const;
      const sourcePhraseObserved = contains([heard.sourceText, heard.sourceTranscript], sourceText);
      const targetPhraseObserved = contains([heard.finalTranslation, heard.translationTranscript], targetText);
      const whenSpoken = targetPhraseObserved ? 'passed' : 'failed-target-not-observed';
      const integrationOutcome = sourcePhraseObserved ? whenSpoken : 'inconclusive-source-not-observed';
      return { sourcePhraseObserved, targetPhraseObserved, integrationOutcome } as const;
    },

    /** Returns false when this run has saved nothing. */
    removeSavedEntry(): boolean {
      if (savedId) memory.remove(savedId);
      return savedId !== undefined;
    },
  };
}

export type TermCheck = ReturnType<typeof createTermCheck>;

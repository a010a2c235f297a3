// Which saved terms the next session takes along, and why the others stay out.
import type { Settings } from '../../../src/shared/host/settings.ts';
import { languageName } from '../../../src/shared/memory/history-languages.ts';
import type { MemoryEntry, MemorySnapshot } from '../../../src/shared/memory/memory-types.ts';
import type { SessionContextEntry } from '../../../src/shared/memory/session-memory-types.ts';
import { termPhraseKey } from '../../../src/shared/memory/term-phrases.ts';
import type { PanelPort } from '../panel-ports.ts';

type Memory = Pick<MemorySnapshot, 'enabled'>;
type Plan = Pick<Settings, 'outputMode' | 'targetLanguage' | 'memoryScope'>;
type Taken = readonly Pick<SessionContextEntry, 'id' | 'sourceText'>[];

/** Empty for a term that goes along. */
type WhyUnused = (entry: MemoryEntry) => string;

/**
 * Read only for a state other than `current`, so the empty text is not returned from here.
 */
const VALIDITY = { current: '', scheduled: '还没到生效时间', expired: '已过期' };

/**
 * An empty field of the entry's scope fits every plan; a filled one must have the same phrase key
 * as the plan's. An entry with only a shop set therefore ignores the plan's product, presenter and
 * activity.
 */
const inScope = (entry: MemoryEntry, { memoryScope: scope }: Plan) =>
  (Object.keys(entry.scope) as (keyof MemoryEntry['scope'])[]).every(
    (key) => !entry.scope[key] || termPhraseKey(entry.scope[key]) === termPhraseKey(scope[key]),
  );

/** `taken` is the host's own choice for this plan. */
export function unusedTerms({ enabled }: Memory, plan: Plan, taken: Taken): WhyUnused {
  // Both sets are built once, so the returned function can judge a long list without searching
  // `taken` again for each entry.
  const ids = new Set(taken.map(({ id }) => id));
  const terms = new Set(taken.map(({ sourceText }) => termPhraseKey(sourceText)));
  return (entry) => {
    // The two reasons that hold for the whole session come first, so they apply even to a term
    // that was taken.
    if (plan.outputMode === 'original') return '只播原声，不翻译';
    if (!enabled) return '专用词已关闭';
    // The host's choice outranks the entry's own fields: a taken term is not judged by the checks
    // below.
    if (ids.has(entry.id)) return '';
    if (!entry.enabled) return '已停用';
    if (entry.validityState !== 'current') return VALIDITY[entry.validityState];
    if (entry.targetLanguage !== plan.targetLanguage) return `只用于翻译成${languageName(entry.targetLanguage)}`;
    if (!inScope(entry, plan)) return '只用于其他使用范围';
    // The entry was eligible but not taken. Either another taken term has its phrase key, or the
    // limit is inferred as what remains; nothing is counted here.
    return terms.has(termPhraseKey(entry.sourceText)) ? '同一个词已有更合适的译法' : '超出每场能带的数量';
  };
}

/** For the session that a start would begin now. */
export async function readUnusedTerms(
  { host, account }: PanelPort<'host', 'getMemorySessionContext'> & PanelPort<'account', 'collectSettings'>,
  memory: Memory,
): Promise<WhyUnused> {
  // Collected once, before the wait, so the request and the judgement use the same plan even if
  // the form changes meanwhile.
  const plan = account.collectSettings();
  const { targetLanguage, memoryScope: scope } = plan;
  const { entries } = await host.getMemorySessionContext({ targetLanguage, scope });
  return unusedTerms(memory, plan, entries);
}

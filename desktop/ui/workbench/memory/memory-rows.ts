// The texts of the term memory's lists: entries, candidates and hits.
import type { MemoryScope } from '../../../src/shared/host/settings.ts';
import type {
  MemoryCandidate,
  MemoryCategory,
  MemoryEntry,
  MemorySnapshot,
  MemoryTerm,
} from '../../../src/shared/memory/memory-types.ts';
import type { MemoryUsageRecord } from '../../../src/shared/memory/session-memory-types.ts';
import { joinParts, present, type RowButton, type RowLine, type RowView } from '../lists/row-view.ts';

export type EntryAction = 'edit' | 'restore' | 'remove';
export type CandidateAction = 'approve' | 'reject';
type LanguageLabel = (code: string) => string;

/**
 * The Record type makes a new category fail to compile until it has a label here.
 */
const memoryCategoryLabels: Readonly<Record<MemoryCategory, string>> = {
  term: '固定术语',
  product: '商品名',
  name: '主播／店铺／人名',
  place: '地名',
  correction: '固定纠正',
};
const VALIDITY_LABELS = { current: '当前有效', scheduled: '尚未生效', expired: '已过期' };

export function pairText({ sourceText, targetText }: Pick<MemoryTerm, 'sourceText' | 'targetText'>): string {
  // joinParts leaves out empty parts, so a hit without a translation shows its source text alone,
  // with no arrow.
  return joinParts([sourceText, targetText], ' → ');
}

type Summary = Pick<MemorySnapshot, 'enabled' | 'summary' | 'limits'>;

export function memorySummaryText({ enabled, summary: { active, total }, limits }: Summary): string {
  // Parts that are false are dropped. The limit for one session appears only when it matters: with
  // a limit of 500, 501 usable entries show it and 500 do not.
  return joinParts([
    enabled ? '已开启' : '已关闭',
    `可用 ${active} 条`,
    active > limits.sessionEntries && `每场最多带 ${limits.sessionEntries} 条`,
    `共 ${total} 条`,
  ]);
}

function memoryScopeLabel({ shop, product, presenter, activity }: MemoryScope): string {
  const parts = [
    shop && `店铺：${shop}`,
    product && `商品：${product}`,
    presenter && `主播：${presenter}`,
    activity && `活动：${activity}`,
  ];
  // An entry with no scope field set applies to all broadcasts, and the empty join is replaced by
  // words that say so. Shop and activity alone give "店铺：一店 · 活动：年货".
  return joinParts(parts) || '全部直播';
}

function termFacts({ category, targetLanguage, scope }: MemoryTerm, languageLabel: LanguageLabel): string {
  return joinParts([memoryCategoryLabels[category], languageLabel(targetLanguage), memoryScopeLabel(scope)]);
}

/**
 * Restoring is offered from version 2 on, since version 1 has nothing before it; restoreEntry
 * counts on that. The state may hold two words, as in "disabled expired".
 */
export function entryRowView(entry: MemoryEntry, languageLabel: LanguageLabel): RowView<EntryAction> {
  const { priority, version, validityState } = entry;
  // Not yet valid and no longer valid are treated alike: both mark the row and turn its line into
  // a warning. Only the text tells them apart.
  const outOfDate = validityState !== 'current';
  const text = `${termFacts(entry, languageLabel)} · 优先级 ${priority} · 版本 ${version} · ${VALIDITY_LABELS[validityState]}`;
  return {
    title: pairText(entry),
    state: joinParts([!entry.enabled && 'disabled', outOfDate && 'expired'], ' '),
    lines: [{ text, warning: outOfDate }],
    buttons: present<RowButton<EntryAction>>(
      { action: 'edit', label: '修改' },
      version > 1 && { action: 'restore', label: '恢复上版' },
      { action: 'remove', label: '删除', danger: true },
    ),
  };
}

/**
 * The flag that adds the risk note and the warning is the one by which approveCandidate asks its
 * extra question, so the row announces that question. The second line appears only when there is
 * evidence to quote.
 */
export function candidateRowView(candidate: MemoryCandidate, languageLabel: LanguageLabel): RowView<CandidateAction> {
  const { highRisk, evidenceExcerpt } = candidate;
  return {
    title: pairText(candidate),
    lines: present<RowLine>(
      { text: joinParts([termFacts(candidate, languageLabel), highRisk && '高风险，需二次确认']), warning: highRisk },
      evidenceExcerpt !== '' && { text: `依据：${evidenceExcerpt}` },
    ),
    buttons: [
      { action: 'approve', label: '确认启用' },
      { action: 'reject', label: '不采用' },
    ],
  };
}

/**
 * Whether the translation contained the wanted wording decides the second line, and its absence is
 * a warning. The search time always has two decimals, so 0.5 reads "0.50 ms".
 */
export function usageRowView(
  record: Pick<MemoryUsageRecord, 'sourceText' | 'targetText' | 'reason' | 'latencyMs' | 'adopted'>,
): RowView {
  return {
    title: pairText(record),
    lines: [
      { text: `${record.reason} · 本机检索 ${record.latencyMs.toFixed(2)} ms` },
      record.adopted ? { text: '译文中已出现目标译法' } : { text: '译文中未出现目标译法，需要复核', warning: true },
    ],
  };
}

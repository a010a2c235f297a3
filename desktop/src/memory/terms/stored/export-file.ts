// The backup of the term memory: its entries and pending candidates, and nothing that was said in a session.
import { errorMessage } from '../../../shared/errors.ts';
import type { MemoryCandidate, StoredMemoryEntry } from '../../../shared/memory/memory-types.ts';
import { asRecord, isOneOf, isPlainRecord, textOf } from '../../../shared/values.ts';
import { MAX_MEMORY_CANDIDATES, MAX_MEMORY_ENTRIES } from '../limits.ts';
import { refuseForbiddenKeys } from '../request-rules.ts';
import { change, type StoreParts } from '../store-parts.ts';
import { saveCandidate } from './candidates.ts';
import { saveNormalized, TERM_TAKEN } from './entries.ts';
import { normalizedCandidate, normalizedEntry, type NormalizedEntry } from './term-requests.ts';

export interface MemoryExportFile {
  readonly format: 'morvik-live-memory';
  readonly schemaVersion: 2;
  readonly exportedAt: string;
  /** An import does not apply it. */
  readonly enabled: boolean;
  readonly entries: readonly StoredMemoryEntry[];
  readonly candidates: readonly MemoryCandidate[];
  readonly privacyBoundary: string;
}

export function exportData({ settings, entries, candidates, now }: StoreParts): MemoryExportFile {
  return {
    format: 'morvik-live-memory',
    schemaVersion: 2,
    exportedAt: now(),
    enabled: settings.read().enabled,
    entries: entries.list(),
    candidates: candidates.list('pending', MAX_MEMORY_CANDIDATES),
    privacyBoundary: '不包含原始录音、整场转写、API 密钥和逐句查询原文',
  };
}

function readExportFile(file: unknown) {
  if (!isPlainRecord(file)) throw new Error('导入文件格式不正确');
  refuseForbiddenKeys(file, '导入文件包含密钥字段，已拒绝写入记忆库');
  const schemaVersion = Number(textOf(file.schemaVersion));
  if (!isOneOf(schemaVersion, [1, 2]) || !Array.isArray(file.entries))
    throw new Error('导入文件不是受支持的汀帆同传记忆库格式');
  if (file.entries.length > MAX_MEMORY_ENTRIES) throw new Error(`单次导入不能超过 ${MAX_MEMORY_ENTRIES} 条`);
  const listed: unknown[] = schemaVersion === 2 && Array.isArray(file.candidates) ? file.candidates : [];
  const pending = listed.filter((candidate) => asRecord(candidate).status === 'pending');
  return {
    schemaVersion,
    entries: file.entries.map(normalizedEntry),
    candidates: pending.slice(0, MAX_MEMORY_CANDIDATES).map(normalizedCandidate),
  };
}

const NAMED_TERMS = 10;

/** Names the terms of this computer that stand in the way of an import. Nobody would find them beside hundreds of others. */
function namingTakenTerms(error: unknown, entries: readonly NormalizedEntry[], stored: StoreParts['entries']): unknown {
  const taken = entries.filter((entry) => entry.id && (stored.duplicateFor(entry)?.id ?? entry.id) !== entry.id);
  if (errorMessage(error) !== TERM_TAKEN || taken.length === 0) return error;
  const names = taken.slice(0, NAMED_TERMS).map(({ sourceText }) => `“${sourceText}”`);
  const rest = taken.length > names.length ? `等 ${taken.length} 条` : '';
  return new Error(`${TERM_TAKEN}：${names.join('、')}${rest}。也可以先删除它们，再导入。`);
}

/**
 * A file lists the latest change first, and of many terms a session takes only the latest. So each is a moment older than
 * the one before it: with one time for all, the next session would take any of them.
 */
const momentBefore = (at: string, index: number) => new Date(Date.parse(at) - index).toISOString();

/** Takes all of the file or nothing. */
export function importData(parts: StoreParts, file: unknown) {
  const { schemaVersion, entries, candidates } = readExportFile(file);

  /** Returns how many stored entries were replaced. */
  function saveAll(at: string): number {
    const saved = entries.map((entry, index) =>
      saveNormalized(parts, entry, `import-v${schemaVersion}`, momentBefore(at, index)),
    );
    for (const candidate of candidates) saveCandidate(parts, candidate, at);
    return saved.filter(({ replacedExisting }) => replacedExisting).length;
  }

  function saveOrRefuse(): number {
    try {
      return change(parts, saveAll);
    } catch (error) {
      throw namingTakenTerms(error, entries, parts.entries);
    }
  }

  const replaced = entries.length + candidates.length > 0 ? saveOrRefuse() : 0;
  const counts = { imported: entries.length, candidates: candidates.length, replaced };
  parts.log('memory.imported', { sourceSchemaVersion: schemaVersion, ...counts });
  return counts;
}

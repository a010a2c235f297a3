// How the confirmed entries change. Every change of an entry is a new version, and its history only grows.
import type { MemoryVersionRecord, StoredMemoryEntry } from '../../../shared/memory/memory-types.ts';
import { asRecord, parseJson, textOf } from '../../../shared/values.ts';
import { MAX_MEMORY_ENTRIES } from '../limits.ts';
import { isMemoryId, normalizeScope, scopeSpecificity } from '../request-rules.ts';
import { change, purge, type StoreParts } from '../store-parts.ts';
import { publicEntry } from './snapshot.ts';
import { normalizedEntry, type NormalizedEntry } from './term-requests.ts';

/**
 * importData recognises this refusal by comparing the error's message with this text before it
 * adds the names of the terms, so the message must be thrown exactly as it stands here.
 */
export const TERM_TAKEN = '同一范围已经有相同原词，请直接修改已有记忆';

/** Inside the caller's transaction. An id that no entry has creates the entry under that id, as an import needs. */
export function saveNormalized(
  { entries, newId }: StoreParts,
  request: NormalizedEntry,
  changeKind: string,
  at: string,
) {
  // Without an id in the request, the entry with the same term is the one to replace. With an id,
  // that term may belong only to the entry of this id.
  const duplicate = entries.duplicateFor(request);
  if (request.id && duplicate && duplicate.id !== request.id) throw new Error(TERM_TAKEN);
  const replaced = request.id ? entries.find(request.id) : duplicate;
  // The limit holds only for a new entry, so a full memory still takes changes of what it has.
  if (!replaced && entries.count() >= MAX_MEMORY_ENTRIES)
    throw new Error(`记忆库已达到 ${MAX_MEMORY_ENTRIES} 条上限，请先停用或删除旧条目`);
  // The stored id comes first, then the one an import brings, and only then a new one.
  const id = replaced?.id ?? request.id ?? newId('mem');
  if (!replaced && !isMemoryId(id)) throw new Error('记忆编号生成失败');
  // Versions count from 1 and the first creation time is kept: replacing version 3 writes version
  // 4. A version or creation time in an import file has no effect, because NormalizedEntry carries
  // neither.
  const history = { version: (replaced?.version ?? 0) + 1, createdAt: replaced?.createdAt ?? at, updatedAt: at };
  // The id stands after the request, whose own id may be undefined and would otherwise overwrite
  // it.
  const stored = entries.write({ ...request, id, ...history }, changeKind);
  return { entry: publicEntry(stored, at), replacedExisting: replaced !== undefined };
}

/** For the seller's own edits, where an unknown id means that the page shows an entry which is gone. */
export function saveEdit(parts: StoreParts, request: NormalizedEntry, changeKind: string, at: string) {
  // Must come before saveNormalized, which would create an entry under the unknown id.
  if (request.id && !parts.entries.find(request.id)) throw new Error('要修改的记忆不存在，请刷新后重试');
  return saveNormalized(parts, request, changeKind, at);
}

export function createEntryOperations(parts: StoreParts) {
  const { entries, candidates, usage, log } = parts;

  // A value of the wrong form and an id that no entry has end in the same error, so callers may
  // pass on what a page sent.
  function existing(id: unknown): StoredMemoryEntry {
    const entry = isMemoryId(id) ? entries.find(id) : undefined;
    if (!entry) throw new Error('记忆条目不存在');
    return entry;
  }

  function contentOfVersion(id: string, version: number): NormalizedEntry {
    const row = entries.versionsOf(id).find((candidate) => candidate.version_number === version);
    if (!row) throw new Error('要恢复的历史版本不存在');
    const snapshot = parseJson(row.snapshot_json);
    // Undefined stands for text that is not JSON, such as a lone brace.
    if (snapshot === undefined) throw new Error('历史版本内容损坏，已拒绝恢复');
    // An old snapshot passes the same rules as a new request, so one that breaks them today is
    // refused. The id is that of the living entry, whatever the snapshot says.
    return { ...normalizedEntry(snapshot), id };
  }

  return {
    /** The entry that `upsert` would replace for this term. */
    findSameTerm: (value: unknown) => entries.duplicateFor(normalizedEntry(value)),

    upsert(value: unknown) {
      // A seller's own edit counts as approval, even if the request says false.
      const request = { ...normalizedEntry(value), approved: true };
      // The kind follows the request and not the outcome: a request without an id that replaces an
      // entry of the same term is still recorded as manual-create.
      const saved = change(parts, (at) => saveEdit(parts, request, request.id ? 'manual-edit' : 'manual-create', at));
      // The event carries the id and some properties of the entry, but neither the term nor its
      // translation. It is logged after the change, so a refused edit leaves no event.
      const { id, category, targetLanguage, scope, version } = saved.entry;
      log('memory.entry_saved', {
        id,
        category,
        targetLanguage,
        scopeSpecificity: scopeSpecificity(scope),
        replacedExisting: saved.replacedExisting,
        version,
      });
      return saved;
    },

    setEntryEnabled(id: unknown, flag: unknown): void {
      const entry = existing(id);
      const enabled = Boolean(flag);
      // This path goes past saveNormalized and must raise the version itself. The creation time
      // stays, as it is part of the entry.
      const toggled = { ...entry, enabled, version: entry.version + 1 };
      change(parts, (at) => entries.write({ ...toggled, updatedAt: at }, enabled ? 'enabled' : 'disabled'));
      log('memory.entry_toggled', { id: entry.id, enabled });
    },

    setEnabled(flag: unknown): void {
      const enabled = Boolean(flag);
      // The switch of the whole memory lives in the settings. No entry is touched, so none gets a
      // new version.
      parts.settings.setEnabled(enabled, parts.now());
      log('memory.global_toggled', { enabled });
    },

    remove(value: unknown): void {
      const { id } = existing(value);
      // One change covers all three tables. A candidate that led to the entry stays in the list,
      // but no longer points to it.
      change(parts, () => {
        usage.forgetEntry(id);
        candidates.forgetEntry(id);
        entries.remove(id);
      });
      // Runs after the change, so that the deleted words leave the database files as well as the
      // tables.
      purge(parts);
      log('memory.entry_removed', { id, purge: true });
    },

    clear(): void {
      change(parts, () => [usage, candidates, entries].forEach((table) => table.clear()));
      purge(parts);
      log('memory.cleared', { purge: true });
    },

    getVersions: (id: unknown): MemoryVersionRecord[] =>
      entries.versionsOf(existing(id).id).map((row) => {
        // A damaged snapshot does not break the list: its version appears with empty texts and as
        // enabled.
        const snapshot = asRecord(parseJson(row.snapshot_json));
        return {
          version: row.version_number,
          changeKind: row.change_kind,
          createdAt: row.created_at,
          sourceText: textOf(snapshot.sourceText),
          targetText: textOf(snapshot.targetText),
          enabled: snapshot.enabled !== false,
          scope: normalizeScope(snapshot.scope),
        };
      }),

    rollback(value: unknown, version: unknown) {
      const { id, version: fromVersion } = existing(value);
      // Text that is no number becomes NaN, which equals no version number, so it is refused as an
      // unknown version.
      const restoredVersion = Math.round(Number(textOf(version)));
      const content = contentOfVersion(id, restoredVersion);
      // Asked here only for a message that fits a rollback; saveNormalized would refuse the same
      // case with TERM_TAKEN.
      const duplicate = entries.duplicateFor(content);
      if (duplicate && duplicate.id !== id) throw new Error('历史版本与当前同范围词条冲突，无法直接恢复');
      // The old content becomes the newest version: going back to 1 from version 3 writes version
      // 4. The enabled flag of the old version returns with it.
      const { entry } = change(parts, (at) => saveNormalized(parts, content, `rollback-from-${restoredVersion}`, at));
      log('memory.entry_rolled_back', { id, fromVersion, restoredVersion, newVersion: entry.version });
      return { entry, restoredVersion };
    },
  };
}

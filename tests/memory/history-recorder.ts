// The process that `history-kills.ts` kills: it records without end, and prints each append that was answered.
import { writeSync } from 'node:fs';
import { createTranslationHistoryStore } from '../../desktop/src/memory/history/translation-history-store.ts';
import { createMemoryProtectedStrings } from '../../desktop/src/platform/testing/memory-platform.ts';

/** No divisor of a page's size, so that some appends span two pages. */
export const ENTRIES_PER_APPEND = 50;

export const openHistory = (directory: string) =>
  createTranslationHistoryStore({ directory, codec: createMemoryProtectedStrings(), getScope: () => 'member' });

if (import.meta.main) {
  const store = openHistory(process.argv[2]!);
  const recordId = await store.begin('live');
  for (let first = 0; ; first += ENTRIES_PER_APPEND) {
    const ids = Array.from({ length: ENTRIES_PER_APPEND }, (_, index) => String(first + index));
    await store.append(
      'live',
      ids.map((id) => ({ id, kind: 'source', text: `第${id}句`, final: true, atMs: 0 })),
    );
    writeSync(process.stdout.fd, `${recordId}\n`);
  }
}

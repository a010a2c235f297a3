// The transcript of a session that is still being recorded, and which of its pages the disk does not have yet.
import type { TranslationHistoryEntry, TranslationHistoryMetadata } from '../../shared/memory/translation-history.ts';
import type { HistoryFiles, RecordPlace } from './history-files.ts';

export const PAGE_SIZE = 128;
const PREVIEW_CHARS = 100;

type Heading = Pick<TranslationHistoryMetadata, 'startedAt' | 'sourceLanguage' | 'targetLanguage' | 'rehearsal'>;
type Ending = Pick<TranslationHistoryMetadata, 'status' | 'endedAt'>;

/** Its owner lets only one call run at a time. */
export class ActiveHistoryRecord {
  readonly place: RecordPlace;
  readonly #heading: Heading;
  readonly #entries: TranslationHistoryEntry[] = [];
  readonly #positions = new Map<string, number>();
  readonly #changedPages = new Set<number>();

  constructor(place: RecordPlace, heading: Heading) {
    this.place = place;
    this.#heading = heading;
  }

  /** A known entry keeps its position and its time, and a partial text never replaces a final one. */
  take(entry: TranslationHistoryEntry): void {
    const text = entry.text.trim();
    const key = `${entry.kind}:${entry.id}`;
    const position = this.#positions.get(key) ?? this.#entries.length;
    const known = this.#entries[position];
    if (!text || (known?.final && !entry.final)) return;
    this.#entries[position] = { ...entry, text, atMs: known?.atMs ?? entry.atMs };
    this.#positions.set(key, position);
    this.#changedPages.add(Math.floor(position / PAGE_SIZE));
  }

  /** The pages go first, so that the metadata never counts an entry that is not on disk. */
  async save(files: HistoryFiles, ending: Ending = { status: 'recording', endedAt: null }): Promise<void> {
    for (const page of this.#changedPages) {
      await files.writePage(this.place, page, this.#entries.slice(page * PAGE_SIZE, (page + 1) * PAGE_SIZE));
      // Only now: after a failed write the next save must write this page again.
      this.#changedPages.delete(page);
    }
    await files.writeMetadata(this.place, this.#metadata(ending));
  }

  #metadata({ status, endedAt }: Ending): TranslationHistoryMetadata {
    const { startedAt, sourceLanguage, targetLanguage, rehearsal } = this.#heading;
    const entries = this.#entries;
    const translations = entries.filter(({ kind }) => kind === 'translation');
    return {
      version: 1,
      id: this.place.id,
      startedAt,
      endedAt,
      sourceLanguage,
      targetLanguage,
      status,
      rehearsal,
      entryCount: entries.length,
      pageCount: Math.ceil(entries.length / PAGE_SIZE),
      sourceCount: entries.length - translations.length,
      translationCount: translations.length,
      preview: (translations[0] ?? entries[0])?.text.slice(0, PREVIEW_CHARS) ?? '',
    };
  }
}

// The transcript of a session that is still being recorded: where each entry stands, and the pages still in use.
import type { TranslationHistoryEntry, TranslationHistoryMetadata } from '../../shared/memory/translation-history.ts';
import type { HistoryFiles, RecordPlace } from './history-files.ts';

export const PAGE_SIZE = 128;
const PREVIEW_CHARS = 100;
/** Besides the page being filled. A revision comes within seconds; for a later one, its page is read again. */
const FULL_PAGES_KEPT = 1;

type Heading = Pick<TranslationHistoryMetadata, 'startedAt' | 'sourceLanguage' | 'targetLanguage' | 'rehearsal'>;
type Ending = Pick<TranslationHistoryMetadata, 'status' | 'endedAt'>;

const keyOf = ({ kind, id }: TranslationHistoryEntry) => `${kind}:${id}`;
const pageOf = (position: number) => Math.floor(position / PAGE_SIZE);

/** Its owner lets only one call run at a time. */
export class ActiveHistoryRecord {
  readonly place: RecordPlace;
  readonly #heading: Heading;
  readonly #positions = new Map<string, number>();
  /** The newest pages and the changed ones. All others are only on disk. */
  readonly #pages = new Map<number, TranslationHistoryEntry[]>();
  readonly #changedPages = new Set<number>();
  #translationCount = 0;
  /** The first translation, or until there is one the first entry. */
  #previewed: TranslationHistoryEntry | undefined;

  constructor(place: RecordPlace, heading: Heading) {
    this.place = place;
    this.#heading = heading;
  }

  /** Saves the other entries before it fails for an old page that cannot be read: the window sends them all again. */
  async append(files: HistoryFiles, entries: readonly TranslationHistoryEntry[]): Promise<void> {
    const failures: unknown[] = [];
    for (const entry of entries) await this.#take(files, entry).catch((error: unknown) => failures.push(error));
    await this.save(files);
    if (failures.length > 0) throw failures[0];
  }

  /** The pages go first, so that the metadata never counts an entry that is not on disk. */
  async save(files: HistoryFiles, ending: Ending = { status: 'recording', endedAt: null }): Promise<void> {
    for (const page of this.#changedPages) {
      await files.writePage(this.place, page, this.#pages.get(page)!);
      // Only now: after a failed write the next save must write this page again.
      this.#changedPages.delete(page);
    }
    const oldestKept = pageOf(this.#positions.size) - FULL_PAGES_KEPT;
    for (const page of this.#pages.keys()) if (page < oldestKept) this.#pages.delete(page);
    await files.writeMetadata(this.place, this.#metadata(ending));
  }

  /** A known entry keeps its position and its time, and a partial text never replaces a final one. */
  async #take(files: HistoryFiles, given: TranslationHistoryEntry): Promise<void> {
    const text = given.text.trim();
    if (!text) return;
    const key = keyOf(given);
    const position = this.#positions.get(key) ?? this.#positions.size;
    const page = pageOf(position);
    const entries = this.#pages.get(page) ?? (this.#positions.has(key) ? await files.readPage(this.place, page) : []);
    this.#pages.set(page, entries);
    const known = entries[position % PAGE_SIZE];
    if (known?.final && !given.final) return;

    const entry = { ...given, text, atMs: known?.atMs ?? given.atMs };
    entries[position % PAGE_SIZE] = entry;
    this.#positions.set(key, position);
    this.#changedPages.add(page);
    const isNewTranslation = !known && entry.kind === 'translation';
    if (isNewTranslation) this.#translationCount++;
    if (!this.#previewed || keyOf(this.#previewed) === key || (isNewTranslation && this.#translationCount === 1))
      this.#previewed = entry;
  }

  #metadata({ status, endedAt }: Ending): TranslationHistoryMetadata {
    const { startedAt, sourceLanguage, targetLanguage, rehearsal } = this.#heading;
    const entryCount = this.#positions.size;
    return {
      version: 1,
      id: this.place.id,
      startedAt,
      endedAt,
      sourceLanguage,
      targetLanguage,
      status,
      rehearsal,
      entryCount,
      pageCount: Math.ceil(entryCount / PAGE_SIZE),
      sourceCount: entryCount - this.#translationCount,
      translationCount: this.#translationCount,
      preview: this.#previewed?.text.slice(0, PREVIEW_CHARS) ?? '',
    };
  }
}

// Folds the provider's partial and final texts into the entries of the saved transcript, and writes them in batches.
import { BoundedMap } from '../../../src/shared/bounded.ts';
import type { TranslationHistoryEntry } from '../../../src/shared/memory/translation-history.ts';
import { systemTimers, type Timer, type Timers } from '../../../src/shared/timers.ts';
import { isFinalText, textSideOf, type NormalizedProviderEvent } from '../provider-events/provider-event.ts';
import { mergeOverlappingText } from '../provider-events/provider-text.ts';

const FLUSH_DELAY_MS = 500;
const ENTRIES_PER_WRITE = 128;
/** Saved entries are kept only to recognise a repeat or a revision, and those come within seconds. */
const REMEMBERED_ENTRIES = 500;

export interface RecorderOptions {
  readonly timers?: Timers;
  readonly now?: () => number;
  /** Keeps the entries of a resumed session apart from those before the pause, whose ids begin the same way. */
  readonly idPrefix?: string;
  /** Whether audio of a lost connection is being translated again. */
  readonly isRepeating?: () => boolean;
  /** A reading of `now`. A resumed session passes that of the first recorder. */
  readonly startedAt?: number;
  /** Called after each write that leaves no text unsaved. */
  readonly allSaved?: () => void;
}

type WriteEntries = (entries: readonly TranslationHistoryEntry[]) => Promise<unknown>;

function textAfter(event: NormalizedProviderEvent, known: string | undefined): string {
  const { stableText = '', provisionalText = '' } = event;
  if (isFinalText(event)) return (stableText + provisionalText).trim() || (known ?? '');
  if (event.provisionalMode === 'append') return (known ?? stableText) + provisionalText;
  return mergeOverlappingText(stableText, provisionalText);
}

export class TranslationHistoryRecorder {
  readonly #write: WriteEntries;
  readonly #failed: () => void;
  readonly #options: Required<RecorderOptions>;
  /** Their texts are not trimmed yet: a piece that is appended may follow a space. */
  readonly #entries = new Map<string, TranslationHistoryEntry>();
  readonly #pendingIds = new Set<string>();
  /** Their last write has failed. */
  readonly #unsavedIds = new Set<string>();
  #writesInFlight = 0;
  /** For either kind of text, its unfinished entry that has no provider unit. */
  readonly #openIds = new Map<string, string>();
  /** The entry of each sentence with times, since the provider may repeat its final while the next is open. */
  readonly #timedIds = new BoundedMap<string, string>(REMEMBERED_ENTRIES);
  /** By their time, the source texts of sentences that have times but no translation yet. */
  readonly #unanswered = new Map<number, string>();
  /** The latest translation with times. */
  #translated = { connection: '', fromMs: 0 };
  /** The open entries of a lost connection, in the order in which the next one will bring their texts again. */
  #repeatedIds: string[] = [];
  /** Open entries whose text will be replaced, not continued. */
  readonly #restartedIds = new Set<string>();
  #sequence = 0;
  #timer: Timer | null = null;
  #writes: Promise<unknown> = Promise.resolve();
  #closed = false;

  /** `failed` is called after each write that fails. */
  constructor(write: WriteEntries, failed: () => void, options: RecorderOptions = {}) {
    const {
      timers = systemTimers,
      now = Date.now,
      idPrefix = '',
      startedAt = now(),
      isRepeating = () => false,
      allSaved = () => {},
    } = options;
    this.#write = write;
    this.#failed = failed;
    this.#options = { timers, now, idPrefix, startedAt, isRepeating, allSaved };
  }

  accept(event: NormalizedProviderEvent, generation: number): void {
    const kind = textSideOf(event);
    if (this.#closed || !kind) return;
    const { now, idPrefix, startedAt } = this.#options;
    const final = isFinalText(event);
    const id = this.#idOf(event, kind, `${idPrefix}${generation}:${event.provider}`);
    if (!event.providerUnitId) {
      if (!final) this.#openIds.set(kind, id);
      else if (this.#openIds.get(kind) === id) this.#openIds.delete(kind);
    }
    const known = this.#entries.get(id);
    if (known?.final && !final) return;
    const text = textAfter(event, this.#restartedIds.delete(id) ? undefined : known?.text);
    if (!text.trim() || (known?.text === text && known.final === final)) return;

    this.#entries.set(id, { id, kind, text, final, atMs: known?.atMs ?? Math.max(0, Math.round(now() - startedAt)) });
    this.#pendingIds.add(id);
    this.#flushLater();
  }

  /** After a lost connection the provider hears the unfinished sentences again, from their beginning. */
  expectOpenEntriesAgain(): void {
    const open = this.#openIds.get('source');
    this.#repeatedIds = [...this.#unanswered.values(), ...(open ? [open] : []), ...this.#repeatedIds];
    this.#unanswered.clear();
    this.#openIds.delete('source');
    for (const { id, final } of this.#entries.values()) if (!final) this.#restartedIds.add(id);
  }

  /** Resolves when every write so far has ended. A failed write is tried again with the next one. */
  async flush(): Promise<void> {
    this.#options.timers.clearTimer(this.#timer);
    this.#timer = null;
    const ids = [...this.#pendingIds];
    this.#pendingIds.clear();
    const written = this.#writeAll(ids);
    this.#writes = this.#writes.then(() => written);
    await this.#writes;
  }

  close(): Promise<void> {
    this.#closed = true;
    return this.flush();
  }

  /** A busy disk may take longer than the next text. What comes meanwhile goes out in one write, or they would pile up. */
  #flushLater(): void {
    this.#timer ??= this.#options.timers.setTimer(() => {
      this.#timer = null;
      if (this.#writesInFlight > 0) this.#flushLater();
      else void this.flush();
    }, FLUSH_DELAY_MS);
  }

  #idOf({ providerUnitId, startTimeMs, endTimeMs }: NormalizedProviderEvent, kind: string, connection: string): string {
    const lane = `${connection}:${kind}`;
    if (providerUnitId) return `${lane}:unit:${providerUnitId}`;
    const openId = this.#openIds.get(kind);
    if (startTimeMs === undefined || endTimeMs === undefined)
      return openId ?? this.#repeatedId(kind) ?? `${lane}:local:${++this.#sequence}`;
    const timedId = `${lane}:time:${startTimeMs}:${endTimeMs}`;
    const id = this.#timedIds.get(timedId) ?? openId ?? this.#repeatedId(kind) ?? timedId;
    this.#timedIds.set(timedId, id);
    if (kind === 'translation') {
      this.#translated = { connection, fromMs: startTimeMs };
      for (const atMs of this.#unanswered.keys()) if (atMs <= startTimeMs) this.#unanswered.delete(atMs);
      // The translation may have come before its source, and may end elsewhere.
    } else if (connection !== this.#translated.connection || startTimeMs > this.#translated.fromMs)
      this.#unanswered.set(startTimeMs, id);
    return id;
  }

  #repeatedId(kind: string): string | undefined {
    if (!this.#options.isRepeating()) this.#repeatedIds = [];
    return kind === 'source' ? this.#repeatedIds.shift() : undefined;
  }

  async #writeAll(ids: readonly string[]): Promise<void> {
    if (ids.length === 0) return;
    const entries = ids.map((id) => this.#entries.get(id)!).map((entry) => ({ ...entry, text: entry.text.trim() }));
    const writes: Promise<unknown>[] = [];
    for (let start = 0; start < entries.length; start += ENTRIES_PER_WRITE)
      writes.push(Promise.try(this.#write, entries.slice(start, start + ENTRIES_PER_WRITE)));
    this.#writesInFlight++;
    const outcomes = await Promise.allSettled(writes);
    this.#writesInFlight--;
    if (outcomes.every(({ status }) => status === 'fulfilled')) {
      this.#forgetOldEntries();
      for (const id of ids) this.#unsavedIds.delete(id);
      // Also the first time: the host may have failed to begin the record, or a recorder before a pause to save its last texts.
      if (this.#unsavedIds.size === 0) this.#options.allSaved();
      return;
    }
    // Only the ids are queued again, so that a late failure cannot bring back an older text.
    for (const id of ids) {
      this.#pendingIds.add(id);
      this.#unsavedIds.add(id);
    }
    // The host has the last texts all the same. It writes them again when the session ends, and tells when that fails.
    if (!this.#closed) this.#failed();
  }

  #forgetOldEntries(): void {
    // A write that is still under way may fail, and then needs its entries again.
    if (this.#writesInFlight > 0) return;
    for (const id of this.#entries.keys()) {
      if (this.#entries.size <= REMEMBERED_ENTRIES) return;
      if (!this.#pendingIds.has(id)) this.#entries.delete(id);
    }
  }
}

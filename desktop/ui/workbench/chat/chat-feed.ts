// The chat of one session, without any element: its items, the selected question and the answer mark.
import { BoundedSet } from '../../../src/shared/bounded.ts';
import type { PublicChatEvent } from '../../../src/shared/public-chat/public-chat-events.ts';
import {
  chatDisplayState,
  chatTextKey,
  groupChatItems,
  trimKeepingSelected,
  type ChatDisplayState,
  type ChatRecord,
} from './chat-grouping.ts';
import {
  chatRecordOf,
  commentItem,
  replyItem,
  startupErrorItem,
  unlistedItem,
  withoutAutomaticReply,
  withReply,
  withTranslation,
  type PublicChatFeedItem,
} from './feed-item.ts';

const KEPT_ITEMS = 20;
const KEPT_SENTENCE_KEYS = 64;
/** A crowded room writes a million comments in an evening. All of them together would take the page's memory. */
const KEPT_RECORDS = 20_000;

/** One question, however many viewers asked it. */
export type ChatGroup = ReturnType<typeof groupChatItems<PublicChatFeedItem>>[number];

/** Empty for a sentence that cannot be told from another. */
export function spokenSentenceKey(provider: string, unitId: string, startMs: number | null, endMs: number | null) {
  if (unitId) return `${provider}:${unitId}`;
  return Number.isFinite(startMs) && Number.isFinite(endMs) ? `${provider}:${startMs}:${endMs}` : '';
}

export class ChatFeed {
  /** The newest first. */
  #kept: PublicChatFeedItem[] = [];
  readonly #byId = new Map<string, ChatRecord>();
  /** The ids of each question by its text key, so that neither a counter nor the answer mark walks the session. */
  readonly #questions: Readonly<Record<ChatDisplayState, Map<string, Set<string>>>> = {
    waiting: new Map(),
    spoken: new Map(),
    'auto-replied': new Map(),
    'no-reply': new Map(),
  };
  readonly #spokenMarkKeys = new BoundedSet<string>(KEPT_SENTENCE_KEYS);
  #selectedId: string | null = null;

  /** The last 20, the newest first. */
  keptItems(): readonly PublicChatFeedItem[] {
    return this.#kept;
  }

  /** The last 20,000, the oldest first. */
  allItems(): readonly ChatRecord[] {
    return [...this.#byId.values()];
  }

  /** Of the kept items. */
  groups(state: ChatDisplayState): ChatGroup[] {
    return groupChatItems(this.#kept, state);
  }

  /** Of all items, so it may be higher than the number of groups. */
  questionCount(state: ChatDisplayState): number {
    return this.#questions[state].size;
  }

  selected(): PublicChatFeedItem | null {
    return this.#kept.find(({ id }) => id === this.#selectedId) ?? null;
  }

  /** Returns false unless the item is a kept comment that still waits. */
  select(id: string): boolean {
    const item = this.#kept.find((kept) => kept.id === id);
    if (item?.kind !== 'chat' || chatDisplayState(item) !== 'waiting') return false;
    this.#selectedId = id;
    return true;
  }

  deselect(): void {
    this.#selectedId = null;
  }

  /** While the seller writes an answer, an automatic reply does not end the selection: it may have said less. */
  apply(event: PublicChatEvent, inWriting = false): void {
    if (event.kind === 'chat') this.#store(commentItem(event));
    else if (event.kind === 'startup-error') this.#store(startupErrorItem(event));
    else if (event.kind === 'translation') this.#change(event.detail.id, (item) => withTranslation(item, event.detail));
    else if (event.kind === 'auto-skipped') this.#change(event.detail.id, withoutAutomaticReply);
    else if (event.kind === 'reply') this.#applyReply(event, inWriting);
  }

  /**
   * The seller has finished a sentence: the selected question counts as answered, for everyone who asked it. A sentence
   * is used once, also when nothing is selected, or its answer is being written. Returns how many items were marked.
   */
  markAnswered(sentenceKey: string, inWriting = false): number {
    if (!sentenceKey || this.#spokenMarkKeys.has(sentenceKey)) return 0;
    this.#spokenMarkKeys.add(sentenceKey);
    const selected = inWriting ? null : this.selected();
    if (!selected) return 0;
    const askers = [...(this.#questions.waiting.get(chatTextKey(selected)) ?? [])];
    for (const id of askers)
      this.#change(id, (item) => ({ ...item, state: 'spoken', detailReason: '点选后检测到主播下一次完整口播' }));
    this.deselect();
    return askers.length;
  }

  clear(): void {
    this.#kept = [];
    this.#byId.clear();
    for (const questions of Object.values(this.#questions)) questions.clear();
    this.#spokenMarkKeys.clear();
    this.deselect();
  }

  #applyReply(event: PublicChatEvent<'reply'>, inWriting: boolean): void {
    const { sourceMessageId, delivered, mode } = event.detail;
    if (this.#byId.has(sourceMessageId)) this.#change(sourceMessageId, (item) => withReply(item, event.detail));
    else this.#store(replyItem(event));
    const keepsSelection = inWriting && mode === 'automatic';
    if (delivered && !keepsSelection && sourceMessageId === this.#selectedId) this.deselect();
  }

  #change(id: string, change: (item: PublicChatFeedItem) => PublicChatFeedItem): void {
    const record = this.#byId.get(id);
    if (record) this.#store(change(this.#kept.find((kept) => kept.id === id) ?? unlistedItem(record)));
  }

  /** A known item keeps its place, and does not come back once it has left the kept list. */
  #store(item: PublicChatFeedItem): void {
    const former = this.#byId.get(item.id);
    this.#byId.set(item.id, chatRecordOf(item));
    if (former) this.#leaveQuestion(former);
    this.#joinQuestion(item);
    if (this.#byId.size > KEPT_RECORDS) this.#forgetOldest();
    this.#kept = former ? this.#kept.map((kept) => (kept.id === item.id ? item : kept)) : [item, ...this.#kept];
    trimKeepingSelected(this.#kept, this.#selectedId, KEPT_ITEMS);
  }

  #forgetOldest(): void {
    const [oldest] = this.#byId.values();
    this.#leaveQuestion(oldest!);
    this.#byId.delete(oldest!.id);
  }

  #joinQuestion(item: ChatRecord): void {
    const questions = this.#questions[chatDisplayState(item)];
    const key = chatTextKey(item);
    questions.set(key, (questions.get(key) ?? new Set<string>()).add(item.id));
  }

  #leaveQuestion(item: ChatRecord): void {
    const questions = this.#questions[chatDisplayState(item)];
    const key = chatTextKey(item);
    const askers = questions.get(key);
    askers?.delete(item.id);
    if (askers?.size === 0) questions.delete(key);
  }
}

// How the chat feed is trimmed and grouped.

/** Removes the oldest items from the end of the list, in place, but never the selected one. */
export function trimKeepingSelected(list: { readonly id: string }[], selectedId: string | null, maximum: number): void {
  while (list.length > maximum) list.splice(list.at(-1)?.id === selectedId ? -2 : -1, 1);
}

export interface ChatItem {
  readonly id: string;
  readonly state: 'waiting' | 'spoken' | 'auto-replied' | 'no-reply' | 'sent' | 'failed' | 'matched';
  readonly translatedText: string;
  readonly originalText: string;
}

/** What the counters and the summary need of an item. A session keeps this much of every one. */
export interface ChatRecord extends ChatItem {
  readonly chineseReplyText: string;
  /** Why the item needs no further answer. */
  readonly detailReason: string;
}

const DISPLAY_STATES = {
  waiting: 'waiting',
  failed: 'waiting',
  matched: 'waiting',
  spoken: 'spoken',
  'auto-replied': 'auto-replied',
  'no-reply': 'no-reply',
  sent: 'no-reply',
} as const satisfies Record<ChatItem['state'], string>;

export type ChatDisplayState = (typeof DISPLAY_STATES)[ChatItem['state']];

export function chatDisplayState(item: ChatItem): ChatDisplayState {
  return DISPLAY_STATES[item.state];
}

/**
 * Equal questions get the same key however they were typed. A sign between two digits counts: "19.9元吗" is not
 * "199元吗". An item without letters or digits gets its own key.
 */
export function chatTextKey({ id, translatedText, originalText }: ChatItem): string {
  const text = (translatedText || originalText).normalize('NFKC').toLocaleLowerCase('zh-CN');
  return text.replace(/(?<!\p{N})[^\p{L}\p{N}]|[^\p{L}\p{N}](?!\p{N})/gu, '') || id;
}

export function groupChatItems<Item extends ChatItem>(
  items: readonly Item[],
  state: ChatDisplayState,
): { key: string; representative: Item; items: Item[] }[] {
  const shown = items.filter((item) => chatDisplayState(item) === state);
  return Array.from(Map.groupBy(shown, chatTextKey), ([key, group]) => ({
    key,
    representative: group[0]!,
    items: group,
  }));
}

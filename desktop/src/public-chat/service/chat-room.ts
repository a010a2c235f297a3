// What belongs to one room, also while its line is lost for a moment: the latest comments and the reply previews.
import { BoundedMap, BoundedSet } from '../../shared/bounded.ts';
import type { PublicChatReplyPreview } from '../../shared/public-chat/public-chat-replies.ts';
import type { VodIveziChatEvent } from '../relay/relay-frames.ts';
import { forgetBefore, setNewest } from '../rules/aging.ts';
import type { DetectedChatLanguage } from '../translation/language-detection.ts';
import type { PublicChatTranslation } from '../translation/public-chat-translation.ts';

export const PREVIEW_TTL_MS = 5 * 60_000;
/** A crowd writes hundreds of comments while the seller types an answer to one of them. */
const MAX_STORED_CHAT_MESSAGES = 3000;
const CHAT_MESSAGE_TTL_MS = 30 * 60_000;
const MAX_STORED_PREVIEWS = 50;
const MAX_SEEN_MESSAGES = 3000;
const MAX_KNOWN_TRANSLATIONS = 500;

/** Its `id` is our own, not the relay's. */
export interface PublicChatMessage extends VodIveziChatEvent {
  readonly viewerKey: string;
  readonly receivedAt: number;
  readonly detectedLanguage: DetectedChatLanguage;
}

export interface StoredPreview extends PublicChatReplyPreview {
  readonly viewerKey: string;
  readonly createdAt: number;
  /** Only moves forward, which is what keeps a reply from being posted twice. */
  state: 'ready' | 'sending' | 'delivered' | 'failed';
}

export class ChatRoom {
  readonly id: string;
  /** By the comment's text. */
  readonly translations = new BoundedMap<string, PublicChatTranslation>(MAX_KNOWN_TRANSLATIONS);
  readonly #messages = new BoundedMap<string, PublicChatMessage>(MAX_STORED_CHAT_MESSAGES);
  readonly #seenIds = new BoundedSet<string>(MAX_SEEN_MESSAGES);
  readonly #previews = new BoundedMap<string, StoredPreview>(MAX_STORED_PREVIEWS);
  readonly #now: () => number;

  constructor(id: string, now: () => number) {
    this.id = id;
    this.#now = now;
  }

  keepMessage(message: PublicChatMessage): void {
    this.#seenIds.add(message.id);
    setNewest(this.#messages, message.id, message);
    this.#prune();
  }

  keepPreview(preview: StoredPreview): void {
    this.#previews.set(preview.previewId, preview);
    this.#prune();
  }

  /** After a reconnect the relay can repeat older comments than are kept here. */
  hasSeen(id: string): boolean {
    return this.#seenIds.has(id);
  }

  message(id: string): PublicChatMessage | undefined {
    this.#prune();
    return this.#messages.get(id);
  }

  preview(id: string): StoredPreview | undefined {
    this.#prune();
    return this.#previews.get(id);
  }

  /** False once the message has been pushed out. */
  holds({ id }: PublicChatMessage): boolean {
    return this.#messages.has(id);
  }

  counts() {
    const ready = [...this.#previews.values()].filter(({ state }) => state === 'ready');
    return { storedMessageCount: this.#messages.size, preparedPreviewCount: ready.length };
  }

  #prune(): void {
    const time = this.#now();
    forgetBefore(this.#messages, time - CHAT_MESSAGE_TTL_MS, ({ receivedAt }) => receivedAt);
    forgetBefore(this.#previews, time - PREVIEW_TTL_MS, ({ createdAt }) => createdAt);
  }
}

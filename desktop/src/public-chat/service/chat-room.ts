// What lives only while one room is confirmed: its comments, its reply previews and its translations under way.
import { BoundedMap } from '../../shared/bounded.ts';
import type { PublicChatReplyPreview } from '../../shared/public-chat/public-chat-replies.ts';
import type { VodIveziChatEvent } from '../relay/relay-frames.ts';
import { forgetBefore, setNewest } from '../rules/aging.ts';
import type { DetectedChatLanguage } from '../translation/language-detection.ts';
import { createBoundedTaskQueue } from './bounded-task-queue.ts';

export const MAX_TRANSLATION_QUEUE = 50;
export const PREVIEW_TTL_MS = 5 * 60_000;
const MAX_STORED_CHAT_MESSAGES = 100;
const CHAT_MESSAGE_TTL_MS = 30 * 60_000;
const MAX_STORED_PREVIEWS = 50;

/** Its `id` is our own, not the relay's. The translation goes to the main window and is not kept here. */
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
  readonly queue = createBoundedTaskQueue({ concurrency: 3, maximumPending: MAX_TRANSLATION_QUEUE });
  readonly #life = new AbortController();
  readonly #messages = new BoundedMap<string, PublicChatMessage>(MAX_STORED_CHAT_MESSAGES);
  readonly #previews = new BoundedMap<string, StoredPreview>(MAX_STORED_PREVIEWS);
  readonly #now: () => number;

  constructor(now: () => number) {
    this.#now = now;
  }

  /** Aborted when the room is left, for whatever reason. Late results are then dropped. */
  get signal(): AbortSignal {
    return this.#life.signal;
  }

  keepMessage(message: PublicChatMessage): void {
    setNewest(this.#messages, message.id, message);
    this.#prune();
  }

  keepPreview(preview: StoredPreview): void {
    this.#previews.set(preview.previewId, preview);
    this.#prune();
  }

  message(id: string): PublicChatMessage | undefined {
    this.#prune();
    return this.#messages.get(id);
  }

  preview(id: string): StoredPreview | undefined {
    this.#prune();
    return this.#previews.get(id);
  }

  /** False once the message has been pushed out or the room left. */
  holds({ id }: PublicChatMessage): boolean {
    return this.#messages.has(id);
  }

  counts() {
    const ready = [...this.#previews.values()].filter(({ state }) => state === 'ready');
    return { storedMessageCount: this.#messages.size, preparedPreviewCount: ready.length };
  }

  retire(): void {
    this.#life.abort('public-chat-room-changed');
    this.queue.close();
    this.#messages.clear();
    this.#previews.clear();
  }

  #prune(): void {
    const time = this.#now();
    forgetBefore(this.#messages, time - CHAT_MESSAGE_TTL_MS, ({ receivedAt }) => receivedAt);
    forgetBefore(this.#previews, time - PREVIEW_TTL_MS, ({ createdAt }) => createdAt);
  }
}

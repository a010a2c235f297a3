// Remembers which of the chat's keys are refused, also between two streams, so that the seller hears of it in time.
import { errorMessage } from '../../shared/errors.ts';
import type { ChatProblem } from '../../shared/public-chat/public-chat-status.ts';
import { isKeyRefusal } from '../json-exchange.ts';

/** What the seller misses most comes first: a refused login stops only the replies. */
const KEYS = ['relay', 'translation', 'login'] as const;
type Key = (typeof KEYS)[number];

export class KeyVerdicts {
  readonly #refusals = new Map<Key, string>();

  noteWorks(key: Key): void {
    this.#refusals.delete(key);
  }

  noteRefused(key: Key, text: string): void {
    this.#refusals.set(key, text);
  }

  /** Passes the work's outcome on. A failure for another reason proves nothing. */
  async judge<Result>(key: Key, work: Promise<Result>, usedKey = (_result: Result) => true): Promise<Result> {
    try {
      const result = await work;
      if (usedKey(result)) this.noteWorks(key);
      return result;
    } catch (error) {
      if (isKeyRefusal(error)) this.noteRefused(key, errorMessage(error));
      throw error;
    }
  }

  /** Null unless a key was refused. */
  problem(): ChatProblem | null {
    const key = KEYS.find((one) => this.#refusals.has(one));
    if (!key) return null;
    return { text: this.#refusals.get(key)!, area: key === 'translation' ? 'chat-translation' : 'public-chat' };
  }

  forget(): void {
    this.#refusals.clear();
  }
}

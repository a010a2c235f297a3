// The counters, times and connection state of one run. They stay visible after its stop.
import { errorMessage } from '../../shared/errors.ts';
import {
  PUBLIC_CHAT_COUNTERS,
  type ChatConnectionState,
  type PublicChatCounter,
} from '../../shared/public-chat/public-chat-status.ts';
import { plainLine } from '../../shared/text.ts';
import { recordOf } from '../../shared/values.ts';

export const failureText = (error: unknown, fallback: string) => plainLine(errorMessage(error), 240) || fallback;

export class ChatFigures {
  readonly #counters = recordOf(PUBLIC_CHAT_COUNTERS, () => 0);
  readonly #times = { lastConnectedAt: '', lastMessageAt: '', lastSentAt: '' };
  #connectionState: ChatConnectionState = 'stopped';
  /** Why it is in this state. No later failure of a translation or a reply may take its place. */
  #stateReason = '';
  #lastError = '';

  /** Returns the new count. */
  count(counter: PublicChatCounter): number {
    return ++this.#counters[counter];
  }

  stamp(moment: 'lastConnectedAt' | 'lastMessageAt' | 'lastSentAt', time: number): void {
    this.#times[moment] = new Date(time).toISOString();
  }

  /** The empty text clears it. */
  noteError(text: string): void {
    this.#lastError = text;
  }

  goTo(state: ChatConnectionState, error = ''): void {
    this.#connectionState = state;
    this.#stateReason = error;
    this.#lastError = '';
  }

  read() {
    const lastError = this.#stateReason || this.#lastError;
    return { connectionState: this.#connectionState, ...this.#counters, ...this.#times, lastError };
  }
}

// One socket of a voice session, and the state that ends with it: its deadlines and its completed response ids.
import { BoundedSet } from '../../../src/shared/bounded.ts';
import type { Timer, Timers } from '../../../src/shared/timers.ts';
import { closeSocket, SOCKET_OPEN, type TextSocket } from '../text-socket.ts';

export interface TtsClose {
  readonly code: number;
  readonly reason: string;
}

export const ttsCloses = {
  unwanted: { code: 1000, reason: 'client_closed' },
  finished: { code: 1000, reason: 'session_finished' },
  providerError: { code: 1011, reason: 'provider_error' },
  connectionTimeout: { code: 4000, reason: 'connection_timeout' },
  finishTimeout: { code: 4001, reason: 'finish_timeout' },
  synthesisTimeout: { code: 4002, reason: 'synthesis_timeout' },
  violation: { code: 4003, reason: 'response_protocol_violation' },
} as const satisfies Record<string, TtsClose>;

/**
 * "handshake" limits the opening and the closing of a session; "renewal" limits how long an opening stays unnoticed;
 * "synthesis" limits the running request.
 */
type Deadline = 'handshake' | 'renewal' | 'synthesis';

const CHECK_INTERVAL_MS = 1000;

interface ConnectionListeners {
  onMessage(data: unknown): void;
  onError(): void;
  onClose(code: number, reason: string): void;
}

export class TtsConnection {
  readonly completedIds = new BoundedSet<string>(64);
  readonly #socket: TextSocket;
  readonly #timers: Timers;
  readonly #deadlines = new Map<Deadline, Timer>();
  #listeners: ConnectionListeners | null;

  constructor(socket: TextSocket, timers: Timers, listeners: ConnectionListeners) {
    this.#socket = socket;
    this.#timers = timers;
    this.#listeners = listeners;
    socket.addEventListener('message', ({ data }) => this.#listeners?.onMessage(data));
    socket.addEventListener('error', () => this.#listeners?.onError());
    socket.addEventListener('close', ({ code, reason }) => {
      this.#release()?.onClose(code || 1006, reason || 'connection_closed');
    });
  }

  get isOpen(): boolean {
    return this.#socket.readyState === SOCKET_OPEN;
  }

  send(text: string): void {
    this.#socket.send(text);
  }

  /** Checks are counted, and not time: while the computer sleeps or is stuck, no answer can be heard. */
  setDeadline(deadline: Deadline, delayMs: number, expire: () => void): void {
    let passedMs = 0;
    const check = () => {
      passedMs += CHECK_INTERVAL_MS;
      if (passedMs < delayMs) return;
      this.clearDeadline(deadline);
      expire();
    };
    this.clearDeadline(deadline);
    this.#deadlines.set(deadline, this.#timers.setRepeatingTimer(check, CHECK_INTERVAL_MS));
  }

  clearDeadline(deadline: Deadline): void {
    this.#timers.clearTimer(this.#deadlines.get(deadline));
  }

  /** Closes the socket, and reports the close when it is complete. */
  close({ code, reason }: TtsClose): void {
    this.clearDeadline('synthesis');
    closeSocket(this.#socket, code, reason);
  }

  /** Closes the socket and never reports anything again. */
  abandon(close: TtsClose): void {
    this.#release();
    this.close(close);
  }

  #release(): ConnectionListeners | null {
    for (const timer of this.#deadlines.values()) this.#timers.clearTimer(timer);
    const listeners = this.#listeners;
    this.#listeners = null;
    return listeners;
  }
}

// A socket whose other end is the test.
import { EventEmitter } from 'node:events';
import type { PlainRecord } from '../../../src/shared/values.ts';
import { SOCKET_CLOSED, SOCKET_OPEN, type TextSocket } from '../text-socket.ts';

const SOCKET_CLOSING = 2;

export class ScriptedSocket implements TextSocket {
  readyState = SOCKET_OPEN;
  bufferedAmount = 0;
  /** What the page sent, parsed. */
  readonly sent: PlainRecord[] = [];
  /** How the page closed it. The close is complete only with `hangUp`. */
  closedWith: [code?: number, reason?: string] | null = null;
  readonly #events = new EventEmitter();

  addEventListener(type: string, listener: (event: never) => void): void {
    this.#events.on(type, listener as () => void);
  }

  send(text: string): void {
    this.sent.push(JSON.parse(text));
  }

  close(code?: number, reason?: string): void {
    if (this.readyState >= SOCKET_CLOSING) return;
    this.readyState = SOCKET_CLOSING;
    this.closedWith = [code, reason];
  }

  /** A plain record arrives as its JSON text, anything else as it is. */
  receive(...frames: unknown[]): void {
    for (const frame of frames) {
      this.#events.emit('message', { data: frame?.constructor === Object ? JSON.stringify(frame) : frame });
    }
  }

  open(): void {
    this.readyState = SOCKET_OPEN;
    this.#events.emit('open');
  }

  fail(): void {
    this.#events.emit('error');
  }

  hangUp(code = 1006, reason = ''): void {
    this.readyState = SOCKET_CLOSED;
    this.#events.emit('close', { code, reason, wasClean: code !== 1006 });
  }
}

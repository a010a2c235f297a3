// One socket to Seed TTS as a stream of frames that can be awaited. A reconnect replaces the whole object.
import type { IncomingMessage } from 'node:http';
import type { WebSocket } from 'ws';
import { withDeadline } from '../../shared/async.ts';
import type { Timers } from '../../shared/timers.ts';
import { watchLine } from '../line-watch.ts';
import { isOpen } from '../provider-socket.ts';
import { readRefusal, refusalNote } from '../refusal.ts';
import {
  decodeTtsFrame,
  encodeTtsEvent,
  EVENTS,
  MESSAGE_TYPES,
  type SeedTtsFrame,
  type TtsEventOptions,
} from './volcengine-tts-codec.ts';

export interface ConnectionCallbacks {
  readonly onProviderFrame?: () => void;
  /** Called on the first failure, unless the connection was ended before it. */
  readonly onFailure: () => void;
}

const HANDSHAKE_FAILED = 'Seed TTS WebSocket handshake failed';

function refusal(httpStatus: number, note: string): Error {
  if (httpStatus < 100 || httpStatus > 599) return new Error(HANDSHAKE_FAILED);
  const error = new Error(`Seed TTS WebSocket rejected (HTTP ${httpStatus})${note}`);
  return Object.assign(error, { httpStatus, providerResponseObserved: true });
}

function providerFailure(frame: SeedTtsFrame): string | undefined {
  if (frame.type === MESSAGE_TYPES.ERROR)
    return frame.errorCode ? `Seed TTS provider error ${frame.errorCode}` : 'Seed TTS provider returned an error';
  if (frame.event === EVENTS.CONNECTION_FAILED) return 'Seed TTS provider rejected the connection';
  if (frame.event === EVENTS.SESSION_FAILED) return 'Seed TTS provider rejected the synthesis session';
  return undefined;
}

/** The service refuses what it was asked. Any other error may come from the line, or just from the moment. */
export class SeedTtsRefusal extends Error {}

/** Of `words`, which are the service's own, only the kind of a refusal is taken. */
export function refusalBy(words: string, failure: string): Error {
  const message = failure + refusalNote(words);
  // Too many sessions at once: one that was lost with its line may count for a while yet.
  return /concurren/i.test(words) ? new Error(message) : new SeedTtsRefusal(message);
}

function readFrame(data: Buffer, isBinary: boolean): SeedTtsFrame {
  if (!isBinary) throw refusalBy(data.toString(), 'Seed TTS returned an unexpected text frame');
  const frame = decodeTtsFrame(data);
  const failure = providerFailure(frame);
  if (failure) throw refusalBy(frame.payload.toString(), failure);
  return frame;
}

export class SeedTtsConnection {
  readonly #socket: WebSocket;
  readonly #timers: Timers;
  readonly #callbacks: ConnectionCallbacks;
  readonly #stopWatching: () => void;
  readonly #frameQueue: SeedTtsFrame[] = [];
  readonly #waiters = new Set<PromiseWithResolvers<SeedTtsFrame>>();
  #socketError: unknown;

  constructor(socket: WebSocket, timers: Timers, callbacks: ConnectionCallbacks) {
    this.#socket = socket;
    this.#timers = timers;
    this.#callbacks = callbacks;
    this.#stopWatching = watchLine(socket, timers);
    socket.on('message', (data: Buffer, isBinary) => this.#receive(data, isBinary));
    socket.on('error', () => this.#fail(new Error('Seed TTS WebSocket failed')));
    socket.on('close', () => this.#fail(new Error('Seed TTS WebSocket closed unexpectedly')));
  }

  get isOpen(): boolean {
    return isOpen(this.#socket);
  }

  async waitForOpen(timeoutMs: number): Promise<void> {
    if (this.isOpen) return;
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    this.#socket
      .once('open', resolve)
      .once('error', () => reject(new Error(HANDSHAKE_FAILED)))
      .once('close', () => reject(new Error('Seed TTS WebSocket closed before authorization completed')))
      .once('unexpected-response', (_request, answer: IncomingMessage) =>
        readRefusal(answer, this.#timers, (status, note) => reject(refusal(status, note))),
      );
    const timeoutError = () => new Error('Seed TTS WebSocket handshake timed out');
    await withDeadline(() => promise, { timeoutMs, timers: this.#timers, timeoutError });
  }

  send(ttsEvent: number, options?: TtsEventOptions): void {
    if (!this.isOpen) throw new Error('Seed TTS WebSocket is not open');
    const frame = encodeTtsEvent(ttsEvent, options);
    try {
      this.#socket.send(frame);
    } catch (cause) {
      throw new Error('Seed TTS WebSocket send failed', { cause });
    }
  }

  /** Frames that arrived before a failure are still returned. */
  async nextFrame(timeoutMs: number): Promise<SeedTtsFrame> {
    const queued = this.#frameQueue.shift();
    if (queued) return queued;
    if (this.#socketError) throw this.#socketError;
    const timeoutError = () => new Error('Seed TTS provider response timed out');
    return withDeadline((signal) => this.#waitForFrame(signal), { timeoutMs, timers: this.#timers, timeoutError });
  }

  async receiveExpected(expected: number, timeoutMs: number, sessionId?: string): Promise<SeedTtsFrame> {
    const frame = await this.nextFrame(timeoutMs);
    if (frame.event !== expected)
      throw new Error(`Seed TTS protocol expected event ${expected}, received ${frame.event || 'none'}`);
    if (sessionId && frame.sessionId && frame.sessionId !== sessionId)
      throw new Error('Seed TTS acknowledged an unexpected session');
    return frame;
  }

  /** Pending reads are rejected with `error`. A close frame is sent only if the socket is open. */
  end(code: number, reason: string, error: unknown): void {
    this.#rejectReaders(error);
    this.#stopWatching();
    if (this.isOpen) this.#socket.close(code, reason.slice(0, 120));
    else this.#socket.terminate();
  }

  #waitForFrame(signal: AbortSignal): Promise<SeedTtsFrame> {
    const waiter = Promise.withResolvers<SeedTtsFrame>();
    this.#waiters.add(waiter);
    signal.addEventListener('abort', () => this.#waiters.delete(waiter));
    return waiter.promise;
  }

  #receive(data: Buffer, isBinary: boolean): void {
    try {
      this.#callbacks.onProviderFrame?.();
      this.#deliver(readFrame(data, isBinary));
    } catch (error) {
      this.#fail(error);
    }
  }

  /** A frame that follows a failure is dropped: it could make a failed clause look finished. */
  #deliver(frame: SeedTtsFrame): void {
    if (this.#socketError) return;
    const [oldest] = this.#waiters;
    if (!oldest) return void this.#frameQueue.push(frame);
    this.#waiters.delete(oldest);
    oldest.resolve(frame);
  }

  #fail(error: unknown): void {
    if (this.#socketError) return;
    this.#rejectReaders(error);
    this.#callbacks.onFailure();
  }

  #rejectReaders(error: unknown): void {
    this.#socketError ??= error;
    for (const waiter of this.#waiters) waiter.reject(error);
    this.#waiters.clear();
  }
}

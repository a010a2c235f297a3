// One socket to the translation provider, with the generation that it was given.
import { waitAtMost } from '../../../src/shared/async.ts';
import { bytesToBase64 } from '../../../src/shared/base64.ts';
import { newEventId } from '../../../src/shared/identifiers.ts';
import type { TranslationClientEvent } from '../../../src/shared/providers/realtime-events.ts';
import { CHUNK_MS } from '../../audio/microphone/pcm-chunker.ts';
import { MICROPHONE_BYTES_PER_MS } from '../../audio/pcm16.ts';
import { closeSocket, SOCKET_CLOSED, SOCKET_OPEN, type TextSocket } from '../../audio/text-socket.ts';
import type { SessionContext } from '../session-context.ts';

/** The code with which the page gives a socket up; the reason says why. */
const GIVEN_UP = 4000;
const SILENT_CHUNK = bytesToBase64(new Uint8Array(CHUNK_MS * MICROPHONE_BYTES_PER_MS));
const LAST_PAUSE_MS = 500;

export class TranslationSocket {
  readonly generation: number;
  readonly socket: TextSocket;
  readonly #ctx: SessionContext;

  constructor(ctx: SessionContext, url: string, generation: number) {
    this.#ctx = ctx;
    this.generation = generation;
    this.socket = ctx.media.openSocket(url);
  }

  get isOpen(): boolean {
    return this.socket.readyState === SOCKET_OPEN;
  }

  get isClosed(): boolean {
    return this.socket.readyState === SOCKET_CLOSED;
  }

  send(event: TranslationClientEvent): void {
    // A browser drops a frame on a closing socket without a word, and the audio in it would be lost.
    if (!this.isOpen) throw new Error('realtime-provider-socket-not-open');
    this.socket.send(JSON.stringify({ event_id: newEventId(), ...event }));
  }

  /** Asks the provider to translate what it has got, and to end the session. */
  finish(): void {
    if (this.#ctx.provider === 'volcengine') this.#pause();
    this.send({ type: 'session.finish' });
  }

  /** Resolves when the host has answered, or the bridge has failed. */
  async recordCloseRequested(): Promise<void> {
    const { events, now } = this.#ctx;
    const detail = { connectionGeneration: this.generation, requestedAtMonotonicMs: Math.round(now()) };
    await Promise.allSettled([events.ask('provider.translation_socket_close_requested', detail)]);
  }

  /** Without a reason it is an ordinary close. */
  close(reason?: string): void {
    closeSocket(this.socket, reason ? GIVEN_UP : undefined, reason);
  }

  /** Resolves to false when the time is up first. */
  async waitForClose(timeoutMs: number): Promise<boolean> {
    if (this.isClosed) return true;
    // This must be the last listener. A browser resumes an `await` between two listeners, and the stop would then
    // detach the socket before the connector has recorded its close.
    const closed = new Promise<true>((resolve) => this.socket.addEventListener('close', () => resolve(true)));
    return (await waitAtMost(closed, timeoutMs, this.#ctx.timers)) ?? false;
  }

  /** In some languages, Volcengine leaves out the words that no pause follows. */
  #pause(): void {
    for (let sentMs = 0; sentMs < LAST_PAUSE_MS; sentMs += CHUNK_MS)
      this.send({ type: 'input_audio_buffer.append', audio: SILENT_CHUNK });
  }
}

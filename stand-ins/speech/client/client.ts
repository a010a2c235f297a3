// A plain `ws` client that holds one conversation and notes what it heard.
import { systemNetwork, type Dial } from '../../../desktop/src/base/network.ts';
import { explainRefusal } from '../../../desktop/src/providers/refusal.ts';
import { errorMessage } from '../../../desktop/src/shared/errors.ts';
import { systemTimers, type Timer, type Timers } from '../../../desktop/src/shared/timers.ts';
import type { PlainRecord } from '../../../desktop/src/shared/values.ts';
import type { NormalizedProviderEvent } from '../../../desktop/ui/session/provider-events/provider-event.ts';
import type { Frame } from '../faults.ts';

export interface Message {
  readonly event: string;
  readonly text?: string;
  readonly audio?: Uint8Array;
  /** Everything that the frame held. */
  readonly fields?: PlainRecord;
  /** What the application makes of it. */
  readonly means?: NormalizedProviderEvent;
}

export interface Heard extends Message {
  readonly atMs: number;
}

export interface Peer {
  readonly send: (frame: Frame) => void;
  /** The next frame with one of these events; call it in the same turn as the `send` that it answers. */
  readonly hear: (...events: readonly string[]) => Promise<Message>;
  readonly close: () => void;
}

/** The client's side of one service's protocol. */
export interface Dialogue {
  readonly query?: string;
  headers(key: string): Record<string, string>;
  read(frame: Buffer): Message;
  talk(peer: Peer): Promise<void>;
}

export interface ClientOptions {
  readonly key?: string;
  /** In place of the dialogue's own, which hold the `key` and nothing else. */
  readonly headers?: Record<string, string>;
  /** PEM of the one certificate to trust; default: the system's. */
  readonly ca?: string;
  readonly now?: () => number;
  readonly timers?: Timers;
  readonly dial?: Dial;
  /** Ends the conversation when the service keeps the client waiting for so long. Default: it waits for ever. */
  readonly patienceMs?: number;
  /** Ends the conversation at once. */
  readonly signal?: AbortSignal;
  readonly onHeard?: (heard: Heard) => void;
}

export interface Ending {
  readonly code: number;
  /** Why it broke off: the socket's own error, or the reason that the service gave. Else empty. */
  readonly failure: string;
}

export interface Client {
  readonly heard: readonly Heard[];
  readonly ended: Promise<Ending>;
  hangUp(): void;
}

function readOrNot(dialogue: Dialogue, frame: Buffer): Message {
  try {
    return dialogue.read(frame);
  } catch {
    return { event: 'unreadable' };
  }
}

export function converse(url: string, dialogue: Dialogue, options: ClientOptions = {}): Client {
  const { key = 'stand-in-key', headers = dialogue.headers(key), ca, onHeard } = options;
  const {
    now = () => performance.now(),
    timers = systemTimers,
    dial = systemNetwork.dial,
    patienceMs,
    signal,
  } = options;
  const query = dialogue.query ?? '';
  // Other programs switch the check of certificates off for the whole computer. A key would then go to whoever answers.
  const tls = { ca, rejectUnauthorized: true };
  const socket = dial(url + query, { ...tls, headers, maxPayload: 2 ** 24, perMessageDeflate: false });
  explainRefusal(socket, timers);
  const startedAt = now();
  const heard: Heard[] = [];
  let awaited: { readonly events: readonly string[]; readonly resolve: (answer: Message) => void } | undefined;
  let failure = '';
  /** The body of the HTTP answer with which a service refused the connection. */
  let refusal = '';
  let limit: Timer | undefined;

  function breakOff(reason: string): void {
    failure ||= reason;
    socket.terminate();
  }

  /** Starts the time that the service has for its next step, if any. */
  function expect(step?: string): void {
    timers.clearTimer(limit);
    if (!step || patienceMs === undefined) return;
    limit = timers.setTimer(() => breakOff(`no ${step} within ${patienceMs / 1000} s`), patienceMs);
  }

  function hear(...events: readonly string[]): Promise<Message> {
    expect(`"${events[0]}"`);
    return new Promise((resolve) => (awaited = { events, resolve }));
  }

  function close(): void {
    expect('end of the connection');
    socket.close(1000);
  }

  const giveUp = () => breakOff('the time was up');
  signal?.addEventListener('abort', giveUp);
  if (signal?.aborted) giveUp();
  expect('answer to the dial');
  socket.on('open', () => {
    expect();
    dialogue.talk({ send: (frame) => socket.send(frame), hear, close }).catch((error) => breakOff(errorMessage(error)));
  });
  socket.on('message', (frame: Buffer) => {
    const message = { ...readOrNot(dialogue, frame), atMs: now() - startedAt };
    heard.push(message);
    onHeard?.(message);
    if (!awaited?.events.includes(message.event)) return;
    expect();
    awaited.resolve(message);
    awaited = undefined;
  });
  socket.on('unexpected-response', (_request, answer) => answer.on('data', (part) => (refusal += part)));
  socket.on('error', (error) => breakOff(`${error.message} ${refusal}`.trimEnd()));
  const { promise: ended, resolve: end } = Promise.withResolvers<Ending>();
  socket.on('close', (code, reason) => {
    expect();
    signal?.removeEventListener('abort', giveUp);
    end({ code, failure: failure || (code === 1000 ? '' : reason.toString()) });
  });
  return { heard, ended, hangUp: () => socket.terminate() };
}

export const audioOf = (heard: readonly Message[]) => Buffer.concat(heard.flatMap(({ audio }) => audio ?? []));

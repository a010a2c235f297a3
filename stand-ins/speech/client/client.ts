// A plain `ws` client that holds one conversation and notes what it heard.
import { EventEmitter, once } from 'node:events';
import { WebSocket } from 'ws';
import type { PlainRecord } from '../../../desktop/src/shared/values.ts';
import type { Frame } from '../faults.ts';

export interface Message {
  readonly event: string;
  readonly text?: string;
  readonly audio?: Uint8Array;
  /** Everything that the frame held. */
  readonly fields?: PlainRecord;
}

export interface Heard extends Message {
  readonly atMs: number;
}

export interface Peer {
  readonly send: (frame: Frame) => void;
  /** The next frame with this event; call it in the same turn as the `send` that it answers. */
  readonly hear: (event: string) => Promise<unknown>;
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
  /** PEM of the one certificate to trust; default: the system's. */
  readonly ca?: string;
  readonly now?: () => number;
  readonly onHeard?: (heard: Heard) => void;
}

export interface Client {
  readonly heard: readonly Heard[];
  /** `failure` is the socket's own error text, or empty. */
  readonly ended: Promise<{ readonly code: number; readonly failure: string }>;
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
  const { key = 'stand-in-key', ca, now = () => performance.now(), onHeard } = options;
  const socket = new WebSocket(url + (dialogue.query ?? ''), {
    ca,
    headers: dialogue.headers(key),
    maxPayload: 2 ** 24,
  });
  const startedAt = now();
  const heard: Heard[] = [];
  const arrivals = new EventEmitter();
  let failure = '';

  socket.on('open', () => {
    void dialogue.talk({
      send: (frame) => socket.send(frame),
      hear: (event) => once(arrivals, `heard ${event}`),
      close: () => socket.close(1000),
    });
  });
  socket.on('message', (frame: Buffer) => {
    const message = { ...readOrNot(dialogue, frame), atMs: now() - startedAt };
    heard.push(message);
    onHeard?.(message);
    arrivals.emit(`heard ${message.event}`);
  });
  socket.on('error', (error) => {
    failure ||= error.message;
    socket.terminate();
  });
  return {
    heard,
    ended: new Promise((resolve) => socket.on('close', (code) => resolve({ code, failure }))),
    hangUp: () => socket.terminate(),
  };
}

export const audioOf = (heard: readonly Message[]) => Buffer.concat(heard.flatMap(({ audio }) => audio ?? []));

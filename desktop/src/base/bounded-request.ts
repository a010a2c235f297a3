// The one outgoing request: it ends with its caller or its deadline, follows no redirect, and reads a bounded body.
import { withDeadline, type Deadline } from '../shared/async.ts';
import type { Fetch } from './network.ts';

export type ReplyHead = Pick<Response, 'status' | 'ok' | 'headers' | 'url' | 'redirected'>;

export interface BoundedReply extends ReplyHead {
  /** Null when it is longer than `maxBytes`. */
  readonly body: Buffer | null;
}

export interface BoundedExchange extends Pick<RequestInit, 'method' | 'headers' | 'body'> {
  readonly fetch: Fetch;
  readonly maxBytes: number;
  /** With `redirect: 'error'` a redirect is a failure of the network instead of a reply. */
  readonly policy?: Pick<RequestInit, 'credentials' | 'cache' | 'referrerPolicy'> & { readonly redirect?: 'error' };
  /** Throws to refuse a reply before any of its body is read. */
  readonly checkHead?: (head: ReplyHead) => void;
  readonly checkChunk?: CheckChunk;
}

/** The deadline covers the whole exchange, to the body's last byte. */
export type BoundedRequest = BoundedExchange & Deadline;

/** Throws to end the stream at this chunk. The first has the number 1. */
type CheckChunk = (chunk: Uint8Array, number: number) => void;

/** Returns null, and ends the stream, as soon as more than `maxBytes` have come. */
export async function readAtMost(
  stream: AsyncIterable<Uint8Array>,
  maxBytes: number,
  checkChunk?: CheckChunk,
): Promise<Buffer | null> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of stream) {
    checkChunk?.(chunk, chunks.length + 1);
    size += chunk.byteLength;
    if (size > maxBytes) return null;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

/**
 * Every status is a reply, a redirect's too: following one would take the credentials to an address nobody checked.
 * Fails as `withDeadline` does, with what `checkHead` throws, or with the network's own error, which may name
 * addresses and is not for the seller. Tell a cancellation by your own signal: its reason can be any value.
 */
export function boundedRequest(address: string | URL, request: BoundedRequest): Promise<BoundedReply> {
  return withDeadline((signal) => boundedExchange(address, signal, request), request);
}

/** For a caller with a deadline of its own. Settles only when the exchange is over, also after `signal` has fired. */
export async function boundedExchange(
  address: string | URL,
  signal: AbortSignal,
  request: BoundedExchange,
): Promise<BoundedReply> {
  const { fetch, method, headers, body, policy, maxBytes, checkHead, checkChunk } = request;
  const response = await fetch(address, { method, headers, body, signal, redirect: 'manual', ...policy });
  const { status, ok, url, redirected } = response;
  const head = { status, ok, url, redirected, headers: response.headers };
  try {
    checkHead?.(head);
  } catch (refusal) {
    // An unread body keeps its connection open. One that cannot be cancelled has broken off already.
    await response.body?.cancel().catch(() => {});
    throw refusal;
  }
  return { ...head, body: response.body ? await readAtMost(response.body, maxBytes, checkChunk) : Buffer.alloc(0) };
}

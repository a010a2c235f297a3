// The one outgoing request: it ends with its caller or its deadline, follows no redirect, and reads a bounded body.
import { withDeadline, type Deadline } from '../shared/async.ts';

export type ReplyHead = Pick<Response, 'status' | 'ok' | 'headers' | 'url' | 'redirected'>;

export interface BoundedReply extends ReplyHead {
  /** Null when it is longer than `maxBytes`. */
  readonly body: Buffer | null;
}

/** The deadline covers the whole exchange, to the body's last byte. */
export interface BoundedRequest extends Deadline, Pick<RequestInit, 'method' | 'headers' | 'body'> {
  readonly fetch: typeof fetch;
  readonly maxBytes: number;
  /** Throws to refuse a reply before any of its body is read. */
  readonly checkHead?: (head: ReplyHead) => void;
}

/** Returns null, and ends the stream, as soon as more than `maxBytes` have come. */
export async function readAtMost(stream: AsyncIterable<Uint8Array>, maxBytes: number): Promise<Buffer | null> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of stream) {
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
  const { fetch, method, headers, body, maxBytes, checkHead } = request;
  return withDeadline(async (signal) => {
    const response = await fetch(address, { method, headers, body, signal, redirect: 'manual' });
    const { status, ok, url, redirected } = response;
    const head = { status, ok, url, redirected, headers: response.headers };
    try {
      checkHead?.(head);
    } catch (refusal) {
      // An unread body keeps its connection open. One that cannot be cancelled has broken off already.
      await response.body?.cancel().catch(() => {});
      throw refusal;
    }
    return { ...head, body: response.body ? await readAtMost(response.body, maxBytes) : Buffer.alloc(0) };
  }, request);
}

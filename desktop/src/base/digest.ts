// SHA-256 at native speed, for files and other large data. The one in `shared` takes half a second for 25 MB.
import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';

/** In lower-case hex; a text counts as its UTF-8 bytes. */
export function sha256Digest(data: string | Uint8Array): string {
  return createHash('sha256').update(data).digest('hex');
}

/** Reads piece by piece, so that a file of gigabytes neither fills the memory nor stalls the event loop. */
export async function sha256OfFile(path: string, signal?: AbortSignal): Promise<string> {
  const hash = createHash('sha256');
  for await (const piece of createReadStream(path, { signal })) hash.update(piece);
  return hash.digest('hex');
}

// SHA-256 at native speed, for files and other large data. The one in `shared` takes half a second for 25 MB.
import { createHash, hash as hashAtOnce } from 'node:crypto';
import type { FileHandle } from 'node:fs/promises';

const PIECE_BYTES = 1024 * 1024;

/** In lower-case hex; a text counts as its UTF-8 bytes. */
export function sha256Digest(data: string | Uint8Array): string {
  // No `Hash` object: thousands of them, as in a live session, make each garbage collection several times longer.
  return hashAtOnce('sha256', data);
}

/** Reads a newly opened file piece by piece, so that a file of gigabytes neither fills the memory nor stalls the event loop. */
export async function digestFile(file: FileHandle, signal?: AbortSignal) {
  const hash = createHash('sha256');
  const piece = Buffer.allocUnsafe(PIECE_BYTES);
  for (let bytes = 0; ;) {
    signal?.throwIfAborted();
    const { bytesRead } = await file.read(piece);
    if (bytesRead === 0) return { bytes, sha256: hash.digest('hex') };
    hash.update(piece.subarray(0, bytesRead));
    bytes += bytesRead;
  }
}

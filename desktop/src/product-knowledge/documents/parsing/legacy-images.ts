// Finds the PNG and JPEG pictures in a DOC or XLS file by their signatures.
import { CFB } from '@e965/xlsx';
import { sha256Digest } from '../../../base/digest.ts';
import { DOCUMENT_REFUSALS } from '../../../shared/product-knowledge/document-refusals.ts';
import { LIMITS } from '../limits.ts';
import { Refusal } from './refusal.ts';

const KINDS = [
  { extension: 'png', start: '89504e470d0a1a0a', end: '49454e44ae426082' },
  { extension: 'jpg', start: 'ffd8ff', end: 'ffd9' },
] as const;

/**
 * Signatures are hex strings with two digits for each byte, hence the halved lengths: the 16
 * digits of the PNG start are 8 bytes. The search for the end begins behind them.
 */
function* payloadsIn(stream: Buffer, { start, end }: (typeof KINDS)[number]): Generator<Buffer> {
  let from = stream.indexOf(start, 0, 'hex');
  while (from >= 0) {
    const endAt = stream.indexOf(end, from + start.length / 2, 'hex');
    // With no end mark in the rest of the stream, no later start could have one either.
    if (endAt < 0) return;
    const to = endAt + end.length / 2;
    yield stream.subarray(from, to);
    from = stream.indexOf(start, to, 'hex');
  }
}

/**
 * Entries without content or above the size limit are passed over without a warning.
 */
function streamsOf(file: Buffer): Buffer[] {
  const entries: { content?: Uint8Array }[] = CFB.read(file, { type: 'buffer' }).FileIndex;
  return entries.flatMap(({ content }) => (content && content.length <= LIMITS.zipBytes ? [Buffer.from(content)] : []));
}

/**
 * Equal bytes count once, by their digest. Within a stream, PNGs come before JPEGs, and both share
 * one numbering: after two PNGs, the first new JPEG gets number 3.
 */
export function legacyImages(file: Buffer): { label: string; bytes: Buffer }[] {
  const found = new Map<string, { label: string; bytes: Buffer }>();
  for (const stream of streamsOf(file)) {
    for (const kind of KINDS) {
      for (const bytes of payloadsIn(stream, kind)) {
        const digest = sha256Digest(bytes);
        if (!found.has(digest)) found.set(digest, { label: `内嵌图片 ${found.size + 1}.${kind.extension}`, bytes });
        if (found.size > LIMITS.images) throw new Refusal(DOCUMENT_REFUSALS.legacyImageCount);
      }
    }
  }
  return [...found.values()];
}

// Examines the ZIP package of a DOCX or XLSX file before any library unpacks it, and takes out its pictures.
import { fromBufferPromise, type Entry, type ZipFile } from 'yauzl';
import { readAtMost } from '../../../base/bounded-request.ts';
import { DOCUMENT_REFUSALS } from '../../../shared/product-knowledge/document-refusals.ts';
import { LIMITS } from '../limits.ts';
import { Refusal } from './refusal.ts';

export const CONTENT_TYPES = '[Content_Types].xml';
const MAX_ENTRIES = 4000;

/** A name that ends in a slash is a folder. */
const isWanted = ({ fileName }: Entry) => fileName === CONTENT_TYPES || /^(word|xl)\/media\/.*[^/]$/.test(fileName);

async function checkedEntries(zip: ZipFile): Promise<Entry[]> {
  const entries: Entry[] = [];
  let declaredBytes = 0;
  for await (const entry of zip.eachEntry()) {
    entries.push(entry);
    declaredBytes += entry.uncompressedSize;
    if (entries.length > MAX_ENTRIES || declaredBytes > LIMITS.zipBytes || entry.isEncrypted())
      throw new Refusal(DOCUMENT_REFUSALS.zipEncryptedOrTooLarge);
  }
  return entries;
}

/** The stream fails when the entry has another size than it declares. */
async function unpack(zip: ZipFile, entry: Entry): Promise<Buffer> {
  const stream = await zip.openReadStreamPromise(entry);
  const bytes = await readAtMost(stream, LIMITS.bytes).catch((cause) => {
    throw new Refusal(DOCUMENT_REFUSALS.zipImageDamaged, { cause });
  });
  if (!bytes) throw new Refusal(DOCUMENT_REFUSALS.zipImageSize);
  return bytes;
}

/** The names serve only as labels, never as paths. */
export async function readZip(file: Buffer): Promise<Map<string, Buffer>> {
  const zip = await fromBufferPromise(file).catch((cause) => {
    throw new Refusal(DOCUMENT_REFUSALS.zipDamaged, { cause });
  });
  const media = new Map<string, Buffer>();
  for (const entry of (await checkedEntries(zip)).filter(isWanted)) media.set(entry.fileName, await unpack(zip, entry));
  return media;
}

// Examines the ZIP package of a DOCX or XLSX file before any library unpacks it, and takes out its pictures.
import { fromBufferPromise, type Entry, type ZipFile } from 'yauzl';
import { readAtMost } from '../../../base/bounded-request.ts';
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
      throw new Refusal('办公文档加密或解压后超出限制');
  }
  return entries;
}

/** The stream fails when the entry has another size than it declares. */
async function unpack(zip: ZipFile, entry: Entry): Promise<Buffer> {
  const stream = await zip.openReadStreamPromise(entry);
  const bytes = await readAtMost(stream, LIMITS.bytes).catch((cause) => {
    throw new Refusal('办公文档图片损坏', { cause });
  });
  if (!bytes) throw new Refusal('文档内图片超出大小限制');
  return bytes;
}

/** The names serve only as labels, never as paths. */
export async function readZip(file: Buffer): Promise<Map<string, Buffer>> {
  const zip = await fromBufferPromise(file).catch((cause) => {
    throw new Refusal('办公文档压缩结构损坏', { cause });
  });
  const media = new Map<string, Buffer>();
  for (const entry of (await checkedEntries(zip)).filter(isWanted)) media.set(entry.fileName, await unpack(zip, entry));
  return media;
}

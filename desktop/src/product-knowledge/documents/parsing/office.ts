// Reads Word and Excel files of both generations: first the text, then the pictures.
import { posix } from 'node:path';
import { DOCUMENT_REFUSALS } from '../../../shared/product-knowledge/document-refusals.ts';
import { IMAGE_EXTENSIONS } from '../limits.ts';
import type { DocumentContent } from './document-content.ts';
import { legacyImages } from './legacy-images.ts';
import { Refusal } from './refusal.ts';
import { readWord } from './word.ts';
import { readWorkbook } from './workbook.ts';
import { CONTENT_TYPES, readZip } from './zip.ts';

const ZIP_SIGNATURE = '504b';
const COMPOUND_FILE_SIGNATURE = 'd0cf11e0a1b11ae1';
/** A DOCX or XLSX file with a password is a compound file, in which the package has this name. */
const ENCRYPTED_PACKAGE = Buffer.from('EncryptedPackage', 'utf16le');

async function addPackagedImages(media: ReadonlyMap<string, Buffer>, content: DocumentContent): Promise<void> {
  for (const [name, bytes] of media) {
    const label = `内嵌图片 ${posix.basename(name)}`;
    if (IMAGE_EXTENSIONS.includes(posix.extname(name).slice(1).toLowerCase()))
      await content.addImage(label, bytes, 'among-text');
    else if (name !== CONTENT_TYPES)
      content.warn('unsupported-embedded-image', `${label} 不能读取，请单独另存为 PNG/JPG 导入`);
  }
}

async function addLegacyImages(file: Buffer, content: DocumentContent): Promise<void> {
  for (const { label, bytes } of legacyImages(file)) {
    try {
      await content.addImage(label, bytes, 'among-text');
    } catch {
      // The scan goes by signatures, so it also finds bytes that only look like an image.
      content.warn('legacy-image-unreadable', '旧格式内嵌图片无法读取，请另存为 DOCX/XLSX 或单独图片后核对');
    }
  }
  content.warn(
    'legacy-embedded-limit',
    '旧版 Office 的矢量图、嵌入对象和特殊分段图片需人工核对；可另存为新格式或独立图片补充',
  );
}

export async function readOffice(file: Buffer, extension: string, content: DocumentContent): Promise<void> {
  const isPackage = extension.endsWith('x');
  if (!file.toString('hex', 0, 8).startsWith(isPackage ? ZIP_SIGNATURE : COMPOUND_FILE_SIGNATURE))
    throw new Refusal(DOCUMENT_REFUSALS[file.includes(ENCRYPTED_PACKAGE) ? 'officeEncrypted' : 'wrongExtension']);
  const media = isPackage ? await readZip(file) : null;
  if (extension.startsWith('doc')) await readWord(file, extension, content);
  else readWorkbook(file, content);
  await (media ? addPackagedImages(media, content) : addLegacyImages(file, content));
}

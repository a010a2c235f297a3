// Reads a picked JSON or CSV file from the disk and hands its text to the adapter.
import { readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { PRODUCT_FILE_NOT_UTF8_MESSAGE } from '../../../shared/product-knowledge/product-import.ts';
import { decodeStrictUtf8 } from '../../../shared/utf8.ts';
import { STANDARD_PRODUCT_IMPORT_MAX_BYTES } from './file-rules.ts';
import {
  contentRefusal,
  preflightStandardProductImport,
  STANDARD_FILE_NAME,
  type StandardImportPreflight,
} from './product-import-adapter.ts';

export async function adaptStandardFile(filePath: string): Promise<StandardImportPreflight> {
  const filename = basename(filePath);
  const { size, mtime } = await stat(filePath);
  if (size > STANDARD_PRODUCT_IMPORT_MAX_BYTES)
    throw new Error(`商品资料文件不能超过 ${STANDARD_PRODUCT_IMPORT_MAX_BYTES} 字节`);
  const bytes = await readFile(filePath);
  // Chinese Excel saves CSV in GBK. The column names are ASCII, so such a file would pass with every name garbled.
  // A file of another kind is decoded leniently, so that the adapter refuses it for its ending.
  const content = STANDARD_FILE_NAME.test(filename) ? decodeStrictUtf8(bytes) : bytes.toString();
  if (content === undefined) return contentRefusal(PRODUCT_FILE_NOT_UTF8_MESSAGE);
  return preflightStandardProductImport({ content, filename, fileModifiedAt: mtime.toISOString() });
}

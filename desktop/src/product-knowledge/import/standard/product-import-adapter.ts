// Turns the text of a JSON or CSV file into the payload that the store preflights, or refuses it with one error.
import { errorMessage } from '../../../shared/errors.ts';
import type { ImportAdapter, ImportSource } from '../../../shared/product-knowledge/product-entry.ts';
import type { ProductImportIssue } from '../../../shared/product-knowledge/product-import.ts';
import { utf8Length } from '../../../shared/utf8.ts';
import type { PlainRecord } from '../../../shared/values.ts';
import { CSV_COLUMNS, readCsvProducts } from './csv-products.ts';
import {
  optionalText,
  STANDARD_PRODUCT_IMPORT_MAX_BYTES,
  STANDARD_PRODUCT_IMPORT_SCHEMA_VERSION,
  type FileProducts,
} from './file-rules.ts';
import { readJsonProducts, type ProductFile } from './json-products.ts';

/**
 * Both outcomes have both lists, so a caller can read them before looking at `ok`. A refusal holds
 * one error and no warnings; an accepted file holds no errors.
 */
interface Verdict {
  readonly warnings: readonly ProductImportIssue[];
  readonly errors: readonly ProductImportIssue[];
  readonly actualExternalConnection: false;
}

export interface AcceptedFile extends Verdict {
  readonly ok: true;
  readonly format: ImportAdapter;
  readonly source: ImportSource;
  readonly payload: { readonly schemaVersion: number; readonly entries: readonly PlainRecord[] };
  readonly entryCount: number;
}

export interface RefusedFile extends Verdict {
  readonly ok: false;
  /** Missing when the file was refused unread. */
  readonly entryCount?: 0;
}

export type StandardImportPreflight = AcceptedFile | RefusedFile;

/**
 * Shared with the disk reader, which decodes only matching files strictly. It has no `g` flag, so
 * repeated `test` calls keep no position between them.
 */
export const STANDARD_FILE_NAME = /\.(?:csv|json)$/i;

const LEGACY_WARNING = {
  code: 'legacy-source-derived',
  message: '旧版 JSON 没有批次来源；本次仅以文件名、修改时间和文件哈希生成可追溯来源。',
};

function refusal(code: string, message: string): RefusedFile {
  return { ok: false, warnings: [], errors: [{ code, message }], actualExternalConnection: false };
}

/**
 * For content that was looked at and rejected, hence the count of 0. The message is cut to 400
 * UTF-16 units because it may come from any exception. The disk reader uses this too, for bytes
 * that are not UTF-8.
 */
export function contentRefusal(message: string): RefusedFile {
  return { ...refusal('invalid-standard-import', message.slice(0, 400)), entryCount: 0 };
}

/**
 * The reader has already set `source.adapter`, and both the format and the warning follow from it.
 * A legacy file gets the warning even when its entries bring their own sources. The warning is
 * copied, so results do not share one object.
 */
function acceptance({ source, entries }: FileProducts): AcceptedFile {
  return {
    ok: true,
    format: source.adapter,
    source,
    payload: { schemaVersion: STANDARD_PRODUCT_IMPORT_SCHEMA_VERSION, entries },
    entryCount: entries.length,
    warnings: source.adapter === 'legacy-json' ? [{ ...LEGACY_WARNING }] : [],
    errors: [],
    actualExternalConnection: false,
  };
}

/** The file name's ending decides the format. Only a bad file name throws. */
export function preflightStandardProductImport(file: Partial<ProductFile> = {}): StandardImportPreflight {
  const { content, fileModifiedAt } = file;
  // Stands outside the `try` below, so a bad name reaches the caller as an exception, not as a
  // refusal.
  const filename = optionalText(file.filename, '文件名', 240);
  if (typeof content !== 'string' || content === '') return refusal('empty-file', '商品资料文件为空');
  // Counts bytes, not characters: a Chinese character usually takes three. The check comes before
  // parsing, so an oversized text is never parsed.
  if (utf8Length(content) > STANDARD_PRODUCT_IMPORT_MAX_BYTES)
    return refusal('file-too-large', `商品资料不能超过 ${STANDARD_PRODUCT_IMPORT_MAX_BYTES} 字节`);
  // Past this line a name that does not end in .csv must end in .json, which the choice below
  // relies on.
  if (!STANDARD_FILE_NAME.test(filename)) return refusal('unsupported-format', '商品资料仅支持 .json 或 .csv');
  // The readers report bad content by throwing, and the first exception becomes the one error of
  // the refusal.
  try {
    return acceptance(
      /\.csv$/i.test(filename) ? readCsvProducts(content) : readJsonProducts({ content, filename, fileModifiedAt }),
    );
  } catch (error) {
    return contentRefusal(errorMessage(error));
  }
}

export function standardCsvTemplate(): string {
  // Only the header line. Without at least one product row below it, the file is refused on
  // import.
  return `${CSV_COLUMNS.join(',')}\r\n`;
}

// Documents that a test makes for itself: PDFs, ZIP packages, workbooks and pictures, sound or hostile.
import { constants, crc32, deflateRawSync, deflateSync } from 'node:zlib';
import { CFB, utils, write, type WorkbookProperties } from '@e965/xlsx';
import sharp from 'sharp';
import { inRepository } from '../../../../scripts/repository.ts';

/** One of the files that LibreOffice saved. */
export const officeFile = (name: string) => inRepository('tests/fixtures/documents', name);

export const PRICE_TAG = ['品名：云朵保温杯', '货号：CUP-500', '容量：500毫升', '价格：199元'];

export const blankImage = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: 'white' } });

export function pictureOf(lines: readonly string[]) {
  const texts = lines.map((line, row) => `<text x="60" y="${100 + row * 90}">${line}</text>`).join('');
  const sheet = '<rect width="100%" height="100%" fill="#f4efdc"/>';
  const svg = `<svg width="640" height="440" font-size="48" font-family="Noto Sans CJK SC">${sheet}${texts}</svg>`;
  return sharp(Buffer.from(svg));
}

const latin1 = (text: string) => Buffer.from(text, 'latin1');
const pdfStream = (fields: string, data: Buffer) =>
  `<< ${fields} /Length ${data.length} >>\nstream\n${data.toString('latin1')}\nendstream`;

export const pageWith = (text: string) => deflateSync(`BT /F 12 Tf 20 200 Td (${text}) Tj ET`);
export const SHOWS_PICTURE = deflateSync('q 320 0 0 220 0 0 cm /Picture Do Q');
export const SHOWS_OUTLINED_TEXT = deflateSync(`0 0 m ${'10 90 60 90 60 20 c '.repeat(400)} f`);

/** Each page is its drawing commands, compressed. They may use one JPEG, whose declared size need not be true. */
export function pdfOf(pages: readonly Buffer[], { jpeg = Buffer.alloc(0) as Buffer, width = 640, height = 440 } = {}) {
  const resources = '/Resources << /Font << /F 3 0 R >> /XObject << /Picture 4 0 R >> >>';
  const picture = `/Subtype /Image /Width ${width} /Height ${height} /ColorSpace /DeviceRGB /BitsPerComponent 8`;
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    `<< /Type /Pages /Count ${pages.length} /Kids [${pages.map((_, page) => `${5 + 2 * page} 0 R`).join(' ')}] >>`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
    pdfStream(`${picture} /Filter /DCTDecode`, jpeg),
    ...pages.flatMap((commands, page) => [
      `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 320 220] ${resources} /Contents ${6 + 2 * page} 0 R >>`,
      pdfStream('/Filter /FlateDecode', commands),
    ]),
  ];
  let file = '%PDF-1.4\n';
  let table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n`;
  for (const [index, object] of objects.entries()) {
    table += `${`${file.length}`.padStart(10, '0')} 00000 n \n`;
    file += `${index + 1} 0 obj\n${object}\nendobj\n`;
  }
  const trailer = `trailer\n<< /Size ${objects.length + 1} /Root 1 0 R >>\nstartxref\n${file.length}\n%%EOF`;
  return latin1(file + table + trailer);
}

export const scanOf = async (lines: readonly string[]) =>
  pdfOf([SHOWS_PICTURE], { jpeg: await pictureOf(lines).jpeg().toBuffer() });

/** Its one page unpacks to that many megabytes of blanks, a thousand times the size of the file. */
export function pdfBomb(megabytes: number): Buffer {
  const megabyte = deflateRawSync(Buffer.alloc(1e6, ' '), { finishFlush: constants.Z_FULL_FLUSH });
  const zlibHeader = Buffer.from('789c', 'hex');
  return pdfOf([Buffer.concat([zlibHeader, ...Array(megabytes).fill(megabyte), deflateRawSync('')])]);
}

export interface ZipEntry {
  readonly name: string;
  readonly data?: Buffer | string;
  readonly declaredSize?: number;
  readonly encrypted?: boolean;
}

/** Numbers of two bytes and of four, least significant first. */
const shorts = (...values: number[]) => Buffer.from(Uint16Array.from(values).buffer);
const longs = (...values: number[]) => Buffer.from(Uint32Array.from(values).buffer);

export function zipOf(entries: readonly ZipEntry[]): Buffer {
  const files: Buffer[] = [];
  const records: Buffer[] = [];
  let offset = 0;
  for (const { name, data = '', declaredSize = Buffer.byteLength(data), encrypted } of entries) {
    const packed = deflateRawSync(data);
    const sizes = longs(crc32(data), packed.length, declaredSize);
    const head = [shorts(20, encrypted ? 1 : 0, 8, 0, 0), sizes, shorts(name.length, 0)];
    const file = Buffer.concat([latin1('PK\x03\x04'), ...head, latin1(name), packed]);
    files.push(file);
    records.push(latin1('PK\x01\x02'), shorts(20), ...head, shorts(0, 0, 0), longs(0, offset), latin1(name));
    offset += file.length;
  }
  const directory = Buffer.concat(records);
  const end = [latin1('PK\x05\x06'), shorts(0, 0, entries.length, entries.length), longs(directory.length, offset)];
  return Buffer.concat([...files, directory, ...end, shorts(0)]);
}

export const docxOf = (text: string, more?: readonly ZipEntry[]) =>
  docxWith(`<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`, more);

/** A document whose body is that markup. */
export function docxWith(markup: string, more: readonly ZipEntry[] = []): Buffer {
  const type = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml';
  return zipOf([
    {
      name: '[Content_Types].xml',
      data: `<Types><Override PartName="/word/document.xml" ContentType="${type}"/></Types>`,
    },
    {
      name: 'word/document.xml',
      data: `<w:document><w:body>${markup}</w:body></w:document>`,
    },
    ...more,
  ]);
}

export function workbookOf(sheetCount: number, declaredRange = 'A1'): Buffer {
  const workbook = utils.book_new();
  for (let sheet = 0; sheet < sheetCount; sheet++)
    utils.book_append_sheet(workbook, { ...utils.aoa_to_sheet([['品名']]), '!ref': declaredRange });
  return write(workbook, { type: 'buffer', bookType: 'xlsx' });
}

/** A workbook with one sheet. */
export function workbookOfRows(
  rows: readonly (readonly unknown[])[],
  merges: readonly string[] = [],
  properties: WorkbookProperties = {},
): Buffer {
  const sheet = { ...utils.aoa_to_sheet(rows as unknown[][]), '!merges': merges.map(utils.decode_range) };
  const workbook = { ...utils.book_new(sheet), Workbook: { WBProps: properties } };
  return write(workbook, { type: 'buffer', bookType: 'xlsx' });
}

/** A workbook whose one sheet is that markup. Its cells have the style of that number format. */
export function workbookWithSheet(markup: string, format = 0): Buffer {
  const zip = CFB.read(workbookOf(1), { type: 'buffer' });
  CFB.utils.cfb_add(zip, '/xl/worksheets/sheet1.xml', Buffer.from(`<worksheet>${markup}</worksheet>`));
  const styles = `<styleSheet><cellXfs><xf numFmtId="${format}"/></cellXfs></styleSheet>`;
  CFB.utils.cfb_add(zip, '/xl/styles.xml', Buffer.from(styles));
  return CFB.write(zip, { type: 'buffer', fileType: 'zip' });
}

/** A workbook whose one cell holds that markup, as Excel saves a text with several looks. */
export function workbookWithText(markup: string): Buffer {
  const file = write(utils.book_new(utils.aoa_to_sheet([['']])), { type: 'buffer', bookType: 'xlsx', bookSST: true });
  const zip = CFB.read(file, { type: 'buffer' });
  CFB.utils.cfb_add(zip, '/xl/sharedStrings.xml', Buffer.from(`<sst><si>${markup}</si></sst>`));
  return CFB.write(zip, { type: 'buffer', fileType: 'zip' });
}

/** A DOC or XLS file with one more stream. */
export function withStream(compoundFile: Buffer, content: Buffer, name = '/Pictures'): Buffer {
  const container = CFB.read(compoundFile, { type: 'buffer' });
  CFB.utils.cfb_add(container, name, content);
  return CFB.write(container, { type: 'buffer' });
}

/** A black BMP of 4 by 4 pixels, whatever size it declares. */
export const bmpOf = (width: number, height: number) =>
  Buffer.concat([latin1('BM'), longs(102, 0, 54, 40, width, height), shorts(1, 24), Buffer.alloc(24 + 48)]);

/** An XLS file as Excel 95 saved it in China. Its one cell holds "保温杯". */
export function workbookInGbk(): Buffer {
  const file = write(utils.book_new(utils.aoa_to_sheet([['######']])), { type: 'buffer', bookType: 'biff5' });
  file.write('b1a3cec2b1ad', file.indexOf('######'), 'hex');
  const codePageRecord = file.indexOf('42000200', 'hex');
  file.writeUInt16LE(936, codePageRecord + 4);
  return file;
}

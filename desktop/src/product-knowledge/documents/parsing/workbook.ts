// Reads a workbook as one block for each row, with every cell named by its column and its header.
import { CFB, read, set_cptable, utils, type Range, type WorkSheet } from '@e965/xlsx';
import * as codePages from '@e965/xlsx/dist/cpexcel.full.mjs';
import { DOCUMENT_REFUSALS } from '../../../shared/product-knowledge/document-refusals.ts';
import { LIMITS } from '../limits.ts';
import { textOfCell } from './cell-text.ts';
import type { DocumentContent } from './document-content.ts';
import { Refusal } from './refusal.ts';
import { beginsTable, headerOf } from './table-headers.ts';

// Older shop systems still export the format of Excel 95, whose Chinese text is in GBK.
set_cptable(codePages);

const MAX_SHEETS = 30;

const fromTo = (first: number, last: number) => Array.from({ length: last - first + 1 }, (_, index) => first + index);
const isFilled = (cells: readonly string[]) => cells.some((cell) => cell.trim());

/** Some programs declare too small a range, so it is widened to hold every cell that is there. */
function usedRange(sheet: WorkSheet): Range {
  const { s: start, e: end } = utils.decode_range(sheet['!ref'] ?? 'A1');
  for (const address of Object.keys(sheet).filter((key) => !key.startsWith('!'))) {
    const cell = utils.decode_cell(address);
    for (const axis of ['r', 'c'] as const) {
      start[axis] = Math.min(start[axis], cell[axis]);
      end[axis] = Math.max(end[axis], cell[axis]);
    }
  }
  return { s: start, e: end };
}

/** A longer text describes, and would fill the document when it is merged over hundreds of rows. */
const MAX_NAME_CHARS = 40;

/**
 * A name that is merged over the rows of its sizes belongs to each of them, and one of the header to its second row.
 * `headerRow` counts from 1, as the sheet does, and all other rows from 0.
 */
function repeatMergedCells(sheet: WorkSheet, headerRow: number, last: number): void {
  for (const { s: start, e: end } of sheet['!merges'] ?? []) {
    const cell = sheet[utils.encode_cell(start)];
    // Such as the name of the season, along all rows.
    const isBesideTable = start.r < headerRow && end.r > headerRow;
    if (start.c !== end.c || isBesideTable || textOfCell(cell).length > MAX_NAME_CHARS) continue;
    for (const r of fromTo(start.r + 1, Math.min(end.r, last))) sheet[utils.encode_cell({ r, c: start.c })] = cell;
  }
}

function addRows(name: string, sheet: WorkSheet, { s: start, e: end }: Range, content: DocumentContent): void {
  const columns = fromTo(start.c, end.c).map((column) => utils.encode_col(column));
  const cellsOf = (row: number) => columns.map((column) => textOfCell(sheet[`${column}${row}`]));
  const rows = fromTo(start.r + 1, end.r + 1)
    .map((row) => ({ row, cells: cellsOf(row) }))
    .filter(({ cells }) => isFilled(cells));
  const headerRow = headerOf(sheet, rows)?.row ?? 0;
  repeatMergedCells(sheet, headerRow, end.r);
  let headers: readonly string[] = [];
  let headersRow = 0;
  for (const [index, { row }] of rows.entries()) {
    const cells = cellsOf(row);
    // It is the header, or its second row: a merged cell of the header is now in both.
    const isOfHeader = columns.some((column) => {
      const cell: unknown = sheet[`${column}${row}`];
      return cell && cell === sheet[`${column}${headerRow}`];
    });
    const isHeader = isOfHeader || beginsTable({ row, cells }, rows.slice(index + 1, index + 4), headers);
    if (isHeader) {
      // The second row of a header may leave out the names that stand above, although their cells are not merged.
      const above = row === headersRow + 1 && !isOfHeader ? headers : [];
      headers = cells.map((cell, column) => cell || above[column] || '');
      headersRow = row;
    }
    const titles = columns.map((column, index) => (headers[index] ? `${column}（${headers[index]}）` : column));
    const text = cells.map((cell, index) => `${titles[index]}: ${cell}`).join(' | ');
    const table = { sheet: name, row, isHeader: row <= headerRow || isHeader, headers, cells };
    content.addText(`${name} 第 ${row} 行`, text, { table });
  }
}

/** An emoji or a rare Chinese character, as "&#127801;" or "&#x1F339;". */
const LARGE_REFERENCE = /&#(x[1-3][\da-f]{4}|[1-9]\d{5});/gi;

/** The library would take the number for that of another character. It joins the two halves. */
function inHalves(_: string, digits: string): string {
  const character = String.fromCodePoint(Number(`0${digits}`));
  return `&#${character.charCodeAt(0)};&#${character.charCodeAt(1)};`;
}

/** Python programs, and so AI chats, write such references into the lists that they make. */
function withoutLargeReferences(file: Buffer): Buffer {
  if (file.toString('latin1', 0, 2) !== 'PK') return file;
  const zip = CFB.read(file, { type: 'buffer' });
  const parts = (zip.FileIndex as { name: string; content: Buffer; size: number }[]).filter(
    ({ name, content }) => name.endsWith('.xml') && content.toString('latin1').search(LARGE_REFERENCE) >= 0,
  );
  for (const part of parts) {
    part.content = Buffer.from(part.content.toString('latin1').replace(LARGE_REFERENCE, inHalves), 'latin1');
    part.size = part.content.length;
  }
  return parts.length > 0 ? CFB.write(zip, { type: 'buffer', fileType: 'zip' }) : file;
}

export function readWorkbook(file: Buffer, content: DocumentContent): void {
  const { SheetNames, Sheets } = read(withoutLargeReferences(file), {
    cellText: true,
    cellNF: true,
    cellFormula: false,
    cellHTML: false,
    bookVBA: false,
  });
  if (SheetNames.length > MAX_SHEETS) throw new Refusal(DOCUMENT_REFUSALS.sheetCount);
  let cellCount = 0;
  for (const name of SheetNames) {
    const sheet = Sheets[name];
    // The library leaves out a sheet that it cannot parse, and the seller would not notice the loss.
    if (!sheet) throw new Error(`The sheet ${name} is damaged.`);
    const range = usedRange(sheet);
    cellCount += (range.e.r - range.s.r + 1) * (range.e.c - range.s.c + 1);
    if (cellCount > LIMITS.cells) throw new Refusal(DOCUMENT_REFUSALS.cellCount);
    addRows(name, sheet, range, content);
  }
}

// Lays out the text of a Word document with its tables: one line for each row, with tabs between its cells.
import { collapseWhitespace } from '../../../shared/text.ts';

/** As the library returns it, but with the marks of its tables in its texts. */
export type WordDocument = Record<
  'getBody' | 'getHeaders' | 'getFootnotes' | 'getEndnotes' | 'getTextboxes',
  (options: object) => string
>;

/** They stand between the texts where the document says so. Neither format can hold them as text. */
export const MARKS = {
  tableStart: '\x10',
  tableEnd: '\x11',
  cellEnd: '\x12',
  /** After the end of a cell, for each further column that it spans. */
  spannedColumn: '\x17',
  /** In a cell that is merged with the one above. */
  mergedCell: '\x18',
  rowEnd: '\x16',
} as const;

const TEXT_AND_MARK = /([^\x10-\x12\x16-\x18]*)([\x10-\x12\x16-\x18]?)/g; // oxlint-disable-line no-control-regex

/** Each cell is its text, once for each column that it spans. */
type Row = string[][];

interface Table {
  readonly rows: Row[];
  row: Row;
  cell: string;
  /** The text of the tables inside its cells. */
  readonly inner: string[];
}

/** Borders that were moved by hand make cells span columns that nobody sees, so cells are counted, and not columns. */
function usualCellCount(rows: readonly Row[]): number {
  const rowsWith = new Map<number, number>();
  for (const { length } of rows) rowsWith.set(length, (rowsWith.get(length) ?? 0) + 1);
  const [usual] = [...rowsWith].toSorted(([a, rowsA], [b, rowsB]) => rowsB - rowsA || b - a);
  return usual?.[0] ?? 0;
}

/** Every row gets as many cells as the others, or the header would not hold for what follows. */
function rowLine(row: Row, count: number): string {
  const texts = row.map(([text]) => text);
  if (texts.length === count) return texts.join('\t');
  const columns = row.flat();
  if (columns.length === count && row.length > 1) return columns.join('\t');
  return texts.filter(Boolean).join(' ') + '\t'.repeat(count - 1);
}

function tableText({ rows, inner }: Table): string {
  const filled = rows.filter((row) => row.some(([text]) => text));
  const count = usualCellCount(filled);
  return [filled.map((row) => rowLine(row, count)).join('\n'), ...inner].join('\n\n');
}

/** A longer text is no term, and may fill a document when it is repeated. */
const MAX_REPEATED_CHARS = 200;

/** A merged cell belongs to all of its columns and rows. */
const repeated = (text = '') => (text.length <= MAX_REPEATED_CHARS ? text : '');

/** A blank line stands around each table. One inside a cell follows the table that holds it, whose rows stay together. */
export function layOutTables(marked: string): string {
  let whole = '';
  const open: Table[] = [];
  for (const [, text = '', mark] of marked.matchAll(TEXT_AND_MARK)) {
    const table = open.at(-1);
    if (table) table.cell += text;
    else whole += text;

    if (mark === MARKS.tableStart) open.push({ rows: [], row: [], cell: '', inner: [] });
    if (!table) continue;
    if (mark === MARKS.mergedCell) table.cell = repeated(table.rows.at(-1)?.flat()[table.row.flat().length]);
    if (mark === MARKS.cellEnd) {
      table.row.push([collapseWhitespace(table.cell)]);
      table.cell = '';
    }
    const cell = table.row.at(-1);
    if (mark === MARKS.spannedColumn) cell?.push(repeated(cell[0]));
    if (mark === MARKS.rowEnd) {
      table.rows.push(table.row);
      table.row = [];
    }
    if (mark === MARKS.tableEnd) {
      open.pop();
      const outer = open.at(-1);
      if (outer) outer.inner.push(tableText(table));
      else whole += `\n${tableText(table)}\n\n`;
    }
  }
  return whole;
}

// Reads a workbook as one block for each row, with every cell named by its column and its header.
import { read, set_cptable, SSF, utils, type CellObject, type Range, type WorkSheet } from '@e965/xlsx';
import * as codePages from '@e965/xlsx/dist/cpexcel.full.mjs';
import { DOCUMENT_REFUSALS } from '../../../shared/product-knowledge/document-refusals.ts';
import { LIMITS } from '../limits.ts';
import type { DocumentContent } from './document-content.ts';
import { Refusal } from './refusal.ts';

// Older shop systems still export the format of Excel 95, whose Chinese text is in GBK.
set_cptable(codePages);

const MAX_SHEETS = 30;

const fromTo = (first: number, last: number) => Array.from({ length: last - first + 1 }, (_, index) => first + index);
const SCIENTIFIC = /^-?\d(\.\d+)?E\+\d+$/;

/** Chinese formats write a point as text to show ten thousands. The library puts it elsewhere: "12!.3万" for 12345. */
const POINT_AS_TEXT = /[0#](?:[!\\]\.|"\.")[0#]/;

/**
 * A format may name its language, "[$-804]0.00", which is no currency: the library would show a price in dollars. Dates
 * it shows right, and only while it reads the file does it know from which year they count.
 */
function withoutLanguage(cell: CellObject): CellObject {
  const format = String(cell.z);
  if (!format.includes('[$-') || SSF.is_date(format)) return cell;
  return { ...cell, w: undefined, z: format.replace(/\[\$-\w+\]/g, '') };
}

/**
 * The dates that Excel shows as the computer's region does, and those that only Chinese Excel knows, which have no
 * format here. The library shows all of them as in America.
 */
const isRegionalDate = ({ z: format = '' }: CellObject) => /^(m\/d\/yy( h:mm)?)?$/.test(String(format));
const AMERICAN_DATE = /^(\d+)\/(\d+)\/(\d\d)/;
const asInChina = (_: string, month: string, day: string, year: string) =>
  `${year < '50' ? 20 : 19}${year}/${month}/${day}`;

/** A part of a cell's text with a look of its own. */
const RUN = /<r>(.*?)<t[^>]*>([^<]*)<\/t><\/r>/gs;

/** A struck price often stands right before the new one. A text with signs that the markup spells otherwise stays whole. */
function withoutStruck(shown: string, { r: markup }: CellObject): string {
  const runs = [...String(markup).matchAll(RUN)].map(([, look = '', text = '']) => ({ look, text }));
  if (runs.map(({ text }) => text).join('') !== shown) return shown;
  return runs.map(({ look, text }) => (look.includes('<strike/>') ? '' : text)).join('');
}

/** WPS shows a picture in its cell, and keeps this as the cell's text: '=DISPIMG("ID_5A2B…",1)'. */
const PICTURE = /^=DISPIMG\(/;

/** As the sheet shows it, but a long whole number, such as a barcode, keeps all of its digits. */
function textOfCell(cell: CellObject | undefined): string {
  if (!cell || PICTURE.test(String(cell.v))) return '';
  const shown = utils.format_cell(withoutLanguage(cell));
  if (typeof cell.v !== 'number') return withoutStruck(shown, cell);
  if (POINT_AS_TEXT.test(String(cell.z)) || (Number.isInteger(cell.v) && SCIENTIFIC.test(shown))) return String(cell.v);
  return isRegionalDate(cell) ? shown.replace(AMERICAN_DATE, asInChina) : shown;
}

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

interface SheetRow {
  /** As the sheet counts. */
  readonly row: number;
  readonly cells: readonly string[];
}

/** A merged line above the table, such as the shop's name, names no column. */
function isTitle({ '!merges': merges = [] }: WorkSheet, { row, cells }: SheetRow): boolean {
  const isOneText = cells.filter((cell) => cell.trim()).length === 1;
  return isOneText && merges.some(({ s: start, e: end }) => start.r === row - 1 && end.c > start.c);
}

/**
 * What price lists, size tables and word lists call their columns. Such a name may begin otherwise, as in "618价". But
 * "特价" and "询价" stand in place of a product's price.
 */
const COLUMN_NAMES = [
  '名称?|商品|产品|货品|品种|品牌|SKU|[货款型编序]号|[机车]型|编码|条码|类目|分类|图片|链接|标题|卖点|备注',
  '规格|颜色|款式|口味|材质|面料|尺寸|尺码|码数|身高|[衣裤袖裙肩胸腰臀脚][长宽围]|[体毛净首续]重|[重容数含]量|功率|产地|地区',
  '(?<![特询])价|价格|金额|单位|库存|装箱数|\\S[文语]|译文|译名|翻译|术语|Chinese|English',
];
/** Without white space: "单 价" is as wide as "商品名称". It may have its unit behind it. A longer text is a sentence. */
const COLUMN_NAME = new RegExp(`^.{0,10}(${COLUMN_NAMES.join('|')})([（(/].*|元)?$`, 'i');

function namesColumns({ cells }: SheetRow): boolean {
  const names = cells.map((cell) => cell.replace(/\s/g, '')).filter((cell) => COLUMN_NAME.test(cell));
  return new Set(names).size > 1;
}

/** More lines than these hardly stand above a table. */
const MAX_LINES_ABOVE = 10;

/** A price or a size, but no telephone number. */
const isNumber = (cell: string) => /^\s*[¥￥]?\d[\d.,]{0,8}元?\s*$/.test(cell);
const isPriced = (line: SheetRow | undefined) => !!line?.cells.some(isNumber);

/** Right below a product, "其他颜色" and "定制规格" are one, too. */
const isAmongProducts = (line: SheetRow, above: SheetRow | undefined) => above?.row === line.row - 1 && isPriced(above);

/** The supplier's line and a title that is not merged may stand above it, too. */
function headerOf(sheet: WorkSheet, rows: readonly SheetRow[]): SheetRow | undefined {
  const lines = rows.slice(0, MAX_LINES_ABOVE);
  const known = lines.find((line, index) => namesColumns(line) && !isAmongProducts(line, lines[index - 1]));
  if (known) return known;
  // Of other names, such as "Vietnamese", the first line of several texts. With "9.9元/件" in it, it is a product already.
  const first = lines.find(({ cells }) => cells.filter((cell) => cell.trim() && !/[:：]/.test(cell)).length > 1);
  return first && !first.cells.some((cell) => /^\s*[¥￥$]?\d/.test(cell))
    ? first
    : (lines.find((line) => !isTitle(sheet, line)) ?? rows[0]);
}

/** A further table on the sheet has its own columns: its sizes are no prices. A list without a header repeats words, too. */
function beginsTable(line: SheetRow, [above, below]: readonly (SheetRow | undefined)[], headers: readonly string[]) {
  if (/\d/.test(line.cells.join())) return false;
  const repeated = new Set(line.cells.filter((cell) => cell && headers.includes(cell)));
  // The words of a word list may be names of columns, but stand above no numbers.
  return repeated.size > 1 || (namesColumns(line) && isPriced(below) && !isAmongProducts(line, above));
}

/** A longer text describes, and would fill the document when it is merged over hundreds of rows. */
const MAX_NAME_CHARS = 40;

/** A name that is merged over the rows of its sizes belongs to each of them, and one of the header to its second row. */
function repeatMergedCells(sheet: WorkSheet, header: number, last: number): void {
  for (const { s: start, e: end } of sheet['!merges'] ?? []) {
    const cell = sheet[utils.encode_cell(start)];
    // Such as the name of the season, along all rows.
    const isBesideTable = start.r < header && end.r > header;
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
  const header = headerOf(sheet, rows);
  if (!header) return;
  repeatMergedCells(sheet, header.row, end.r);
  let headers = header.cells;
  for (const [index, { row }] of rows.entries()) {
    const cells = cellsOf(row);
    const isOfHeader = columns.some((column) => {
      const cell: unknown = sheet[`${column}${row}`];
      return cell && cell === sheet[`${column}${header.row}`];
    });
    const isFurtherHeader = isOfHeader || beginsTable({ row, cells }, [rows[index - 1], rows[index + 1]], headers);
    if (isFurtherHeader) headers = cells;
    const titles = columns.map((column, index) => (headers[index] ? `${column}（${headers[index]}）` : column));
    const text = cells.map((cell, index) => `${titles[index]}: ${cell}`).join(' | ');
    const table = { sheet: name, row, isHeader: row <= header.row || isFurtherHeader, headers, cells };
    content.addText(`${name} 第 ${row} 行`, text, { table });
  }
}

export function readWorkbook(file: Buffer, content: DocumentContent): void {
  const { SheetNames, Sheets } = read(file, {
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

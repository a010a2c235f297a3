// Finds the lines of a sheet that name columns: the header of its table, and those of further tables below.
import type { WorkSheet } from '@e965/xlsx';

interface SheetRow {
  /** Counted from 1, as the sheet shows it. */
  readonly row: number;
  readonly cells: readonly string[];
}

/** A merged line above the table, such as the shop's name, names no column. */
function isTitle({ '!merges': merges = [] }: WorkSheet, { row, cells }: SheetRow): boolean {
  const isOneText = cells.filter((cell) => cell.trim()).length === 1;
  return isOneText && merges.some(({ s: start, e: end }) => start.r === row - 1 && end.c > start.c);
}

/** What price lists, size tables and word lists call their columns. */
const COLUMN_NAMES = [
  '名称?|商品|产品|货品|宝贝|品种|品牌|SKU|[货款型编序]号|[机车]型|编码|条码|类目|分类|图片|链接|标题|卖点|备注',
  '规格|颜色|款式|口味|材质|面料|尺寸|尺码|码数|身高|[衣裤袖裙肩胸腰臀脚][长宽围]|[体毛净首续]重|[重容数含]量|功率|产地|地区|省份|运费',
  '单位|库存|装箱数|\\S{1,4}[文语]|译文|译名|翻译|术语|(?:Chinese|English)(?:name)?',
].join('|');
/** Only these words may stand before them, as in "适合身高". With others, as in "帆布面料" and "有库存", it is a product's cell. */
const OTHER_NAME = `(?:(?:适[合用]|建议|参考|赠品|[^大小高低有无多新])?(?:${COLUMN_NAMES})){1,2}`;
/** Such as "618价". But "特价" and "询价" are what a product has in place of a price. */
const PRICE_NAME = '.{0,10}(?:(?<![特询])价|价格|金额)';
/** Without white space: "单 价" is as wide as "商品名称". It may have its unit behind it. A longer text is a sentence. */
const COLUMN_NAME = new RegExp(`^(?:${OTHER_NAME}|${PRICE_NAME})(?:[（(/].*|元|[:：])?$`, 'i');

const namesColumn = (cell: string) => COLUMN_NAME.test(cell.replace(/\s/g, ''));
const namesColumns = ({ cells }: Pick<SheetRow, 'cells'>) => new Set(cells.filter(namesColumn)).size > 1;

/** More lines than these hardly stand above a table. */
const MAX_LINES_ABOVE = 10;

/** A price or a size, but no telephone number. */
const isNumber = (cell: string) => /^[¥￥]?\d[\d.,]{0,8}(元|起|$)/.test(cell.trim());

const withoutNumbers = (cell = '') => cell.replace(/\d[\d.,]*/g, '#');

/** Whether the list begins with a product, without a header. Its price stands above the next one: "直播59.9", "直播199". */
function isProduct({ cells }: SheetRow, below: SheetRow | undefined): boolean {
  const isAsBelow = (cell: string, column: number) =>
    /\d/.test(cell) && withoutNumbers(cell) === withoutNumbers(below?.cells[column]);
  const numbers = cells.filter((cell, column) => isNumber(cell) || isAsBelow(cell, column)).length;
  // The sizes of "款号 | 36 | 37" name columns.
  return cells.some(namesColumn) ? numbers === 1 : numbers > 0;
}

/** The table's header, which may stand below a title and the supplier's line. Returns undefined for a list without one. */
export function headerOf(sheet: WorkSheet, rows: readonly SheetRow[]): SheetRow | undefined {
  const lines = rows.slice(0, MAX_LINES_ABOVE);
  const known = lines.find(namesColumns);
  if (known) return known;
  // The columns may have names that we do not know, such as "Vietnamese". Then it is the first line of several texts.
  const first = lines.findIndex(({ cells }) => cells.filter((cell) => cell.trim() && !/[:：]/.test(cell)).length > 1);
  if (first !== -1) return isProduct(lines[first]!, rows[first + 1]) ? undefined : lines[first];
  const only = lines.find((line) => !isTitle(sheet, line));
  // A whole product may stand in one cell: "保温杯 59.9元".
  return only?.cells.some((cell) => /\d/.test(cell)) ? undefined : only;
}

/**
 * Whether the row is the header of a further table, such as one of sizes below the prices. `headers` are the names of the
 * columns above it.
 */
export function beginsTable({ cells }: SheetRow, below: readonly SheetRow[], headers: readonly string[]): boolean {
  // Such a cell is a product's price or size.
  if (cells.some((cell) => /\d/.test(cell) && !namesColumn(cell))) return false;
  const repeated = new Set(cells.filter((cell) => cell && headers.includes(cell)));
  if (repeated.size > 1) return true;
  if (!namesColumns({ cells })) return false;
  // A word list may translate the names of columns. Such a row holds other texts, too, and no numbers stand below it.
  const namesOnly = cells.every((cell) => !cell.trim() || namesColumn(cell));
  return namesOnly || below.some((line) => line.cells.some(isNumber));
}

// Finds the lines of a sheet that name columns: the header of its table, and those of further tables below.
import type { WorkSheet } from '@e965/xlsx';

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
export function headerOf(sheet: WorkSheet, rows: readonly SheetRow[]): SheetRow | undefined {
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
export function beginsTable(
  line: SheetRow,
  [above, below]: readonly (SheetRow | undefined)[],
  headers: readonly string[],
) {
  if (/\d/.test(line.cells.join())) return false;
  const repeated = new Set(line.cells.filter((cell) => cell && headers.includes(cell)));
  // The words of a word list may be names of columns, but stand above no numbers.
  return repeated.size > 1 || (namesColumns(line) && isPriced(below) && !isAmongProducts(line, above));
}

// The text of a workbook's cell, as Chinese Excel shows it.
import { SSF, utils, type CellObject } from '@e965/xlsx';

const SCIENTIFIC = /^-?\d(\.\d+)?E\+\d+$/;

/** Chinese formats write a point as text to show ten thousands. The library puts it elsewhere: "12!.3万" for 12345. */
const POINT_AS_TEXT = /[0#](?:[!\\]\.|"\.")[0#]/;

/**
 * A format may name its language, "[$-804]0.00" or "[$-zh-CN]0.00", which is no currency: the library would show a price in
 * dollars. Dates it shows right, and only while it reads the file does it know from which year they count.
 */
function withoutLanguage(cell: CellObject): CellObject {
  const format = String(cell.z);
  if (!format.includes('[$-') || SSF.is_date(format)) return cell;
  return { ...cell, w: undefined, z: format.replace(/\[\$-[^\]]*\]/g, '') };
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
export function textOfCell(cell: CellObject | undefined): string {
  if (!cell || PICTURE.test(String(cell.v))) return '';
  const shown = utils.format_cell(withoutLanguage(cell));
  if (typeof cell.v !== 'number') return withoutStruck(shown, cell);
  if (POINT_AS_TEXT.test(String(cell.z)) || (Number.isInteger(cell.v) && SCIENTIFIC.test(shown))) return String(cell.v);
  return isRegionalDate(cell) ? shown.replace(AMERICAN_DATE, asInChina) : shown;
}

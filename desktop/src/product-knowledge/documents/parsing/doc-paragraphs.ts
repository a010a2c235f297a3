// What a DOC file says of its paragraphs as parts of tables, and of its characters as text that is not shown.

interface Cell {
  /** Where its borders are. */
  readonly left: number;
  readonly right: number;
  readonly mergedWithAbove: boolean;
  /** How many columns of the table it spans. */
  columns: number;
}

export interface ParagraphProperties {
  /** How many tables it lies in. */
  depth: number;
  /** What its last character ends, besides the paragraph. */
  ends?: 'cell' | 'row';
  /** Only for the last paragraph of a cell. */
  cell?: Cell;
  /** Only for the paragraph that ends a row. */
  cells?: Cell[];
}

export const PAGE_BYTES = 512;
const STYLE_BYTES = 2;

/** The properties that tell of tables, as the format numbers them. */
const IN_TABLE = 0x2416;
const TABLE_DEPTH = 0x6649;
const ENDS_INNER_CELL = 0x244b;
const ENDS_ROW = [0x2417, 0x244c];
const TABLE_DEFINITION = 0xd608;
/** The properties lie elsewhere, because they are too many. Only the end of a row with many columns has so many. */
const ELSEWHERE = 0x6646;

/** Removed by a tracked change, hidden, struck through once or twice. */
const HIDES_TEXT = [0x0800, 0x083c, 0x0837, 0x2a53];

/** By the three highest bits of the property; undefined if its first byte has the length. */
const VALUE_BYTES = [1, 1, 2, 4, 2, 2, undefined, 3];

const CELL_BYTES = 20;

/** The definition holds the number of cells, the places of all borders, and what else is known of each cell. */
function readCells(definition: Buffer): Cell[] {
  const count = definition[0] ?? 0;
  const borders = 1;
  const cells = borders + 2 * (count + 1);
  if (definition.length < cells) return [];
  return Array.from({ length: count }, (_, index) => ({
    left: definition.readInt16LE(borders + 2 * index),
    right: definition.readInt16LE(borders + 2 * index + 2),
    // All merged cells have the lower one of these two bits, and the first of them has both.
    mergedWithAbove: ((definition[cells + CELL_BYTES * index] ?? 0) & 0x60) === 0x20,
    columns: 1,
  }));
}

/** The cells' definitions stand at the end of their row, and tell of borders only, not of columns. */
export function placeCells(paragraphs: readonly ParagraphProperties[]): void {
  const open: { row: ParagraphProperties[]; readonly cells: Cell[] }[] = [];
  function closeDownTo(depth: number): void {
    for (const { cells } of open.splice(depth)) {
      const borders = [...new Set(cells.map(({ right }) => right))];
      for (const cell of cells)
        cell.columns = borders.filter((border) => border > cell.left && border <= cell.right).length;
    }
  }
  for (const paragraph of paragraphs) {
    closeDownTo(paragraph.depth);
    while (open.length < paragraph.depth) open.push({ row: [], cells: [] });
    const table = open.at(-1);
    if (!table) continue;
    if (paragraph.ends === 'cell') table.row.push(paragraph);
    if (paragraph.ends !== 'row') continue;
    const { cells = [] } = paragraph;
    for (const [index, end] of table.row.entries()) end.cell = cells[index];
    table.cells.push(...cells);
    table.row = [];
  }
  closeDownTo(0);
}

/** Each property with the first byte of its value, which is all of most values. */
function* eachProperty(properties: Buffer) {
  for (let offset = 0; offset + 2 < properties.length;) {
    const code = properties.readUInt16LE(offset);
    const place = offset + 2;
    const value = properties[place]!;
    const length = code === TABLE_DEFINITION ? value + 256 * (properties[place + 1] ?? 0) : value;
    offset = place + (VALUE_BYTES[code >> 13] ?? length + 1);
    yield { code, value, bytes: properties.subarray(place, offset) };
  }
}

/** `properties` are the bytes after the style. */
function readProperties(properties: Buffer): ParagraphProperties {
  const found: ParagraphProperties = { depth: 0 };
  for (const { code, value, bytes } of eachProperty(properties)) {
    if (code === TABLE_DEPTH) found.depth = value;
    if (code === ELSEWHERE || (code === IN_TABLE && value)) found.depth ||= 1;
    if (code === ENDS_INNER_CELL && value) found.ends = 'cell';
    if (code === ELSEWHERE || (ENDS_ROW.includes(code) && value)) found.ends = 'row';
    if (code === TABLE_DEFINITION) found.cells = readCells(bytes.subarray(2));
  }
  return found;
}

export interface PlacedParagraph {
  /** Where it ends in the file, in bytes. */
  readonly end: number;
  readonly properties: ParagraphProperties;
}

export function* paragraphsOf(page: Buffer): Generator<PlacedParagraph> {
  const count = page.readUInt8(PAGE_BYTES - 1);
  for (let index = 0; index < count; index++) {
    const start = 2 * page.readUInt8((count + 1) * 4 + index * 13);
    // The length counts words. That of an even number of bytes stands behind a zero.
    const words = page.readUInt8(start);
    const [from, to] = words ? [start + 1, start + 2 * words] : [start + 2, start + 2 + 2 * page.readUInt8(start + 1)];
    const properties = start ? page.subarray(from + STYLE_BYTES, to) : Buffer.alloc(0);
    yield {
      end: page.readUInt32LE(index * 4 + 4),
      properties: readProperties(properties),
    };
  }
}

/** Where the page has text that was removed, hidden or struck through, in bytes of the file. */
export function* hiddenTextsOf(page: Buffer) {
  const count = page.readUInt8(PAGE_BYTES - 1);
  for (let index = 0; index < count; index++) {
    const place = 2 * page.readUInt8((count + 1) * 4 + index);
    const properties = place ? page.subarray(place + 1, place + 1 + page.readUInt8(place)) : Buffer.alloc(0);
    if (eachProperty(properties).some(({ code, value }) => HIDES_TEXT.includes(code) && value & 1))
      yield { start: page.readUInt32LE(index * 4), end: page.readUInt32LE(index * 4 + 4) };
  }
}

// Reads a DOC file with its tables. The library alone takes each paragraph of a cell for a row.
// @ts-expect-error -- the package has no types for its parts
import BufferReader from 'word-extractor/lib/buffer-reader.js';
// @ts-expect-error -- the package has no types for its parts
import { clean } from 'word-extractor/lib/filters.js';
// @ts-expect-error -- the package has no types for its parts
import WordOleExtractor from 'word-extractor/lib/word-ole-extractor.js';
import { MARKS, type WordDocument } from './word-tables.ts';

/** A part of the text that lies in one place of the file. A position ("Cp") counts characters. */
interface Piece {
  readonly startCp: number;
  readonly startFilePos: number;
  readonly endFilePos: number;
  /** Bytes for each character. */
  readonly bpc: number;
  text: string;
}

interface ParagraphProperties {
  /** How many tables it lies in. */
  depth: number;
  /** What its last character ends, besides the paragraph. */
  ends?: 'cell' | 'row';
}

const PAGE_BYTES = 512;
const STYLE_BYTES = 2;

/** Where the file's header says where the pages with the paragraphs' properties are listed. */
const PAGE_LIST = { offset: 0x102, length: 0x106 };

/** The properties that tell of tables, as the format numbers them. */
const IN_TABLE = 0x2416;
const TABLE_DEPTH = 0x6649;
const ENDS_INNER_CELL = 0x244b;
const ENDS_ROW = [0x2417, 0x244c];
const TABLE_DEFINITION = 0xd608;
/** The properties lie elsewhere, because they are too many. Only the end of a row with many columns has so many. */
const ELSEWHERE = 0x6646;

/** By the three highest bits of the property; undefined if its first byte has the length. */
const VALUE_BYTES = [1, 1, 2, 4, 2, 2, undefined, 3];

/** `properties` are the bytes after the style. */
function readProperties(properties: Buffer): ParagraphProperties {
  const found: ParagraphProperties = { depth: 0 };
  for (let offset = 0; offset + 2 < properties.length;) {
    const code = properties.readUInt16LE(offset);
    const value = properties[offset + 2]!;
    if (code === TABLE_DEPTH) found.depth = value;
    if (code === ELSEWHERE || (code === IN_TABLE && value)) found.depth ||= 1;
    if (code === ENDS_INNER_CELL && value) found.ends = 'cell';
    if (code === ELSEWHERE || (ENDS_ROW.includes(code) && value)) found.ends = 'row';
    const length = code === TABLE_DEFINITION ? value + 256 * (properties[offset + 3] ?? 0) : value;
    offset += 2 + (VALUE_BYTES[code >> 13] ?? length + 1);
  }
  return found;
}

interface PlacedParagraph {
  /** Where it ends in the file, in bytes. */
  readonly end: number;
  readonly properties: ParagraphProperties;
}

function* paragraphsOf(page: Buffer): Generator<PlacedParagraph> {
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

class DocExtractor extends WordOleExtractor {
  declare readonly _pieces: Piece[];
  declare readonly _boundaries: { readonly ccpText: number };
  declare extract: (reader: unknown) => Promise<WordDocument>;

  /** By the position of the paragraph's last character. */
  readonly #paragraphs = new Map<number, ParagraphProperties>();

  writePieces(file: Buffer, table: Buffer): void {
    super.writePieces(file, table);
    // Word's hyphens: one that never breaks, and one that shows only at the end of a line. The library garbles both.
    for (const piece of this._pieces) piece.text = piece.text.replaceAll('\x1e', '-').replaceAll('\x1f', '\0');
  }

  writeParagraphProperties(file: Buffer, table: Buffer): void {
    const list = table.subarray(file.readUInt32LE(PAGE_LIST.offset)).subarray(0, file.readUInt32LE(PAGE_LIST.length));
    const count = (list.length - 4) / 8;
    for (let index = 0; index < count; index++) {
      const start = PAGE_BYTES * list.readUInt32LE((count + 1) * 4 + index * 4);
      for (const paragraph of paragraphsOf(file.subarray(start, start + PAGE_BYTES))) this.#note(paragraph);
    }
    super.writeParagraphProperties(file, table);
  }

  #note({ end, properties }: PlacedParagraph): void {
    for (const { startCp, startFilePos, endFilePos, bpc, text } of this._pieces) {
      if (end <= startFilePos || end > endFilePos) continue;
      const last = (end - startFilePos) / bpc - 1;
      const ends = properties.ends ?? (text[last] === '\x07' ? 'cell' : undefined);
      this.#paragraphs.set(startCp + last, { ...properties, ends });
    }
  }

  #markedBody(): string {
    const text = this._pieces
      .map((piece) => piece.text)
      .join('')
      .slice(0, this._boundaries.ccpText);
    let marked = '';
    let position = 0;
    let depth = 0;
    for (const [last, paragraph] of [...this.#paragraphs].toSorted(([a], [b]) => a - b)) {
      if (last >= text.length) break;
      marked += MARKS.tableStart.repeat(Math.max(0, paragraph.depth - depth));
      marked += MARKS.tableEnd.repeat(Math.max(0, depth - paragraph.depth));
      depth = paragraph.depth;
      marked += text.slice(position, last) + (paragraph.ends ? MARKS[`${paragraph.ends}End`] : '\n');
      position = last + 1;
    }
    return marked + text.slice(position) + MARKS.tableEnd.repeat(depth);
  }

  buildDocument() {
    const document = super.buildDocument();
    document._body = clean(this.#markedBody());
    return document;
  }
}

export const extractDoc = (file: Buffer) => new DocExtractor().extract(new BufferReader(file));

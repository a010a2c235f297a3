// Reads a DOC file with its tables. The library alone takes each paragraph of a cell for a row.
// @ts-expect-error -- the package has no types for its parts
import BufferReader from 'word-extractor/lib/buffer-reader.js';
// @ts-expect-error -- the package has no types for its parts
import { clean } from 'word-extractor/lib/filters.js';
// @ts-expect-error -- the package has no types for its parts
import WordOleExtractor from 'word-extractor/lib/word-ole-extractor.js';
import {
  hiddenTextsOf,
  PAGE_BYTES,
  paragraphsOf,
  placeCells,
  type ParagraphProperties,
  type PlacedParagraph,
} from './doc-paragraphs.ts';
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

/** Where the file's header says where the pages with the properties of its characters and paragraphs are listed. */
const PAGE_LISTS = { characters: 0xfa, paragraphs: 0x102 };

function* pagesOf(file: Buffer, table: Buffer, header: number): Generator<Buffer> {
  const list = table.subarray(file.readUInt32LE(header)).subarray(0, file.readUInt32LE(header + 4));
  const count = (list.length - 4) / 8;
  for (let index = 0; index < count; index++) {
    const start = PAGE_BYTES * list.readUInt32LE((count + 1) * 4 + index * 4);
    yield file.subarray(start, start + PAGE_BYTES);
  }
}

function endMarks({ ends, cell }: ParagraphProperties): string {
  if (ends !== 'cell') return ends ? MARKS.rowEnd : '\n';
  const merged = cell?.mergedWithAbove ? MARKS.mergedCell : '';
  return merged + MARKS.cellEnd + MARKS.spannedColumn.repeat(Math.max(0, (cell?.columns ?? 1) - 1));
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

  /** The library takes widely spaced text for removed text, such as a digit of a price. */
  writeCharacterProperties(file: Buffer, table: Buffer): void {
    for (const page of pagesOf(file, table, PAGE_LISTS.characters))
      for (const { start, end } of hiddenTextsOf(page)) this.#blank(start, end);
  }

  #blank(start: number, end: number): void {
    for (const piece of this._pieces) {
      const [from, to] = [start, end].map((place) => Math.max(0, (place - piece.startFilePos) / piece.bpc));
      // Tabs and the ends of paragraphs and cells stay, or a struck row would join its neighbours, or end their list.
      const hidden = piece.text.slice(from, to).replace(/[^\t\r\x07]/g, '\0'); // oxlint-disable-line no-control-regex
      piece.text = piece.text.slice(0, from) + hidden + piece.text.slice(to);
    }
  }

  writeParagraphProperties(file: Buffer, table: Buffer): void {
    for (const page of pagesOf(file, table, PAGE_LISTS.paragraphs))
      for (const paragraph of paragraphsOf(page)) this.#note(paragraph);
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
    const inOrder = [...this.#paragraphs].toSorted(([a], [b]) => a - b);
    placeCells(inOrder.map(([, paragraph]) => paragraph));
    for (const [last, paragraph] of inOrder) {
      if (last >= text.length) break;
      marked += MARKS.tableStart.repeat(Math.max(0, paragraph.depth - depth));
      marked += MARKS.tableEnd.repeat(Math.max(0, depth - paragraph.depth));
      depth = paragraph.depth;
      marked += text.slice(position, last) + endMarks(paragraph);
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

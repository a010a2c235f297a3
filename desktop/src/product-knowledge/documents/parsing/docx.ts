// Reads a DOCX file with its tables, breaks and tracked changes as Word shows them.
import { StringDecoder } from 'node:string_decoder';
// @ts-expect-error -- the package has no types for its parts
import BufferReader from 'word-extractor/lib/buffer-reader.js';
// @ts-expect-error -- the package has no types for its parts
import OpenOfficeExtractor from 'word-extractor/lib/open-office-extractor.js';
import { MARKS, type WordDocument } from './word-tables.ts';

interface Tag {
  readonly name: string;
  readonly attributes: Readonly<Record<string, string>>;
}

const READ = ['content', 'cell', 'textbox'];

/** Word allows no more. */
const MAX_COLUMNS = 63;

/** What stands for a character. */
const CHARACTERS: Readonly<Record<string, string>> = {
  'w:tab': '\t',
  'w:ptab': '\t',
  'w:br': '\n',
  'w:cr': '\n',
  'w:noBreakHyphen': '-',
};

/** Text that was moved away, and the reading above a Chinese character. */
const SKIPPED = ['w:moveFrom', 'w:rt'];

/** The library's `_context` begins with what the parser is in, and `_pieces` are the texts so far. */
class DocxExtractor extends OpenOfficeExtractor {
  declare readonly _context: string[] | undefined;
  declare readonly _pieces: string[];
  declare extract: (reader: unknown) => Promise<WordDocument>;

  /** Of the cells that are open. */
  readonly #columns: number[] = [];
  #inText = false;

  #write(text: string): void {
    if (READ.includes(this._context?.[0] ?? '')) this._pieces.push(text);
  }

  handleOpenTag(tag: Tag): void {
    const { name, attributes } = tag;
    if (name === 'w:t' || name === 'm:t') this.#inText = true;
    else if (name in CHARACTERS) this.#write(CHARACTERS[name]!);
    else if (SKIPPED.includes(name)) this._context?.unshift('skipped');
    else if (name === 'w:tbl') this.#write(MARKS.tableStart);
    else if (name === 'w:gridSpan') this.#columns[0] = Math.min(Number(attributes['w:val']) || 1, MAX_COLUMNS);
    else if (name === 'w:vMerge') this.#write(attributes['w:val'] === 'restart' ? '' : MARKS.mergedCell);
    else super.handleOpenTag(tag);
    if (name === 'w:tc') this.#columns.unshift(1);
  }

  handleCloseTag(tag: Tag): void {
    const { name } = tag;
    if (name === 'w:t' || name === 'm:t') this.#inText = false;
    else if (SKIPPED.includes(name)) this._context?.shift();
    else if (name === 'w:tbl') this.#write(MARKS.tableEnd);
    else if (name === 'w:tr') this.#write(MARKS.rowEnd);
    else if (name === 'w:tc') {
      this._context?.shift();
      this.#write(MARKS.cellEnd + MARKS.spannedColumn.repeat(Math.max(0, this.#columns.shift()! - 1)));
    } else super.handleCloseTag(tag);
  }

  createXmlParser() {
    const parser = super.createXmlParser();
    parser.on('text', (text: string) => {
      if (this.#inText) this.#write(text);
    });
    // The library decodes each 4 KiB by itself, which destroys a Chinese character that lies across the cut.
    const write = parser.write.bind(parser);
    const decoder = new StringDecoder('utf8');
    // Null ends the parser's input.
    parser.write = (piece: Buffer | null) => write(piece && decoder.write(piece));
    return parser;
  }
}

export const extractDocx = (file: Buffer) => new DocxExtractor().extract(new BufferReader(file));

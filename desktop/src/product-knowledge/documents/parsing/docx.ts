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

/** Text that was moved away, the reading above a Chinese character, and the look that a text had before a change. */
const SKIPPED = ['w:moveFrom', 'w:rt', 'w:rPrChange'];

/** A struck price often stands right before the new one: "299159元" would be neither. */
const HIDES_TEXT = ['w:vanish', 'w:strike', 'w:dstrike'];

/** The library's `_context` begins with what the parser is in, and `_pieces` are the texts so far. */
class DocxExtractor extends OpenOfficeExtractor {
  declare readonly _context: string[] | undefined;
  declare readonly _pieces: string[];
  declare extract: (reader: unknown) => Promise<WordDocument>;

  /** How many columns each open cell spans, the innermost first. */
  readonly #columns: number[] = [];
  #inText = false;
  /** A run is text of one look. */
  #inRun = false;
  #hidden = false;
  /** What older programs read instead: an emoji as text, or the same drawing once more. */
  #inFallback = false;
  /** How many tags are open in such a drawing. */
  #repeated = 0;

  #write(text: string): void {
    // The tabs stay, or a struck line would end the list that it stands in.
    const shown = this.#hidden ? text.replace(/[^\t]/g, '') : text;
    if (READ.includes(this._context?.[0] ?? '')) this._pieces.push(shown);
  }

  handleOpenTag(tag: Tag): void {
    const { name, attributes } = tag;
    if (this.#repeated > 0 || (name === 'w:pict' && this.#inFallback)) this.#repeated++;
    // The library would ignore the text boxes of a drawing, and read those of its fallback, which may be missing.
    if (this.#repeated > 0 || name === 'w:drawing') return;
    if (name === 'mc:Fallback') this.#inFallback = true;
    // A paragraph inside a run is that of a text box. The look of its mark is not that of its text.
    if (name === 'w:p') this.#inRun = this.#hidden = false;
    if (name === 'w:r') this.#inRun = true;
    if (HIDES_TEXT.includes(name) && this.#inRun && this._context?.[0] !== 'skipped')
      this.#hidden ||= !['0', 'false', 'off'].includes(attributes['w:val'] ?? '');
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
    if (this.#repeated > 0) this.#repeated--;
    else if (tag.name !== 'w:drawing') this.#leave(tag);
  }

  #leave(tag: Tag): void {
    const { name } = tag;
    if (name === 'mc:Fallback') this.#inFallback = false;
    if (name === 'w:r') this.#inRun = this.#hidden = false;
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

// Reads the five texts of a DOC or DOCX file.
import { StringDecoder } from 'node:string_decoder';
import WordExtractor from 'word-extractor';
// @ts-expect-error -- the package has no types for its parts
import BufferReader from 'word-extractor/lib/buffer-reader.js';
// @ts-expect-error -- the package has no types for its parts
import OpenOfficeExtractor from 'word-extractor/lib/open-office-extractor.js';
import type { DocumentContent } from './document-content.ts';

const TEXTS = [
  ['正文', 'getBody'],
  ['页眉', 'getHeaders'],
  ['脚注', 'getFootnotes'],
  ['尾注', 'getEndnotes'],
  ['文本框', 'getTextboxes'],
] as const;

type WordDocument = Record<(typeof TEXTS)[number][1], (options: object) => string>;

/** The library decodes each 4 KiB of a DOCX by itself, which destroys a Chinese character that lies across the cut. */
function extractDocx(file: Buffer): Promise<WordDocument> {
  const extractor = new OpenOfficeExtractor();
  const createXmlParser = extractor.createXmlParser.bind(extractor);
  extractor.createXmlParser = () => {
    const parser = createXmlParser();
    const write = parser.write.bind(parser);
    const decoder = new StringDecoder('utf8');
    // Null ends the parser's input.
    parser.write = (piece: Buffer | null) => write(piece && decoder.write(piece));
    return parser;
  };
  return extractor.extract(new BufferReader(file));
}

export async function readWord(file: Buffer, extension: string, content: DocumentContent): Promise<void> {
  const word: WordDocument = await (extension === 'docx' ? extractDocx(file) : new WordExtractor().extract(file));
  for (const [label, read] of TEXTS) content.addText(label, word[read]({ filterUnicode: false }));
}

// Reads the five texts of a DOC or DOCX file.
import { extractDoc } from './doc.ts';
import type { DocumentContent } from './document-content.ts';
import { extractDocx } from './docx.ts';
import { layOutTables } from './word-tables.ts';

/**
 * The order here is the order of the blocks, so the body comes first.
 */
const TEXTS = [
  ['正文', 'getBody'],
  ['页眉', 'getHeaders'],
  ['脚注', 'getFootnotes'],
  ['尾注', 'getEndnotes'],
  ['文本框', 'getTextboxes'],
] as const;

export async function readWord(file: Buffer, extension: string, content: DocumentContent): Promise<void> {
  const word = await (extension === 'docx' ? extractDocx(file) : extractDoc(file));
  // Each of the five texts is laid out by itself, so a table left open in one cannot swallow the
  // next.
  for (const [label, read] of TEXTS) content.addText(label, layOutTables(word[read]({ filterUnicode: false })));
}

/*
 * Runs small pieces of DOCX markup through `readWord` and compares the text of the first block
 * with the expected layout. The helpers build the markup from the inside out: text goes into
 * cells, cells into rows, rows into a table. An entry of `texts` holds such markup and its result,
 * and the loop at the end makes one test of it, with the key as part of the test's name.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { docxWith } from '../testing/made-documents.ts';
import { DocumentContent } from './document-content.ts';
import { readWord } from './word.ts';

const text = (content: string) => `<w:r><w:t>${content}</w:t></w:r>`;
/**
 * The content lands inside one paragraph. A case that needs a second paragraph or an inner table
 * therefore closes that paragraph itself and opens another: `</w:p>…<w:p>`.
 */
const cell = (content: string, span = 1) =>
  `<w:tc><w:tcPr><w:gridSpan w:val="${span}"/></w:tcPr><w:p>${content}</w:p></w:tc>`;
const row = (...cells: string[]) => `<w:tr>${cells.join('')}</w:tr>`;
const table = (...rows: string[]) => `<w:tbl>${rows.join('\n')}</w:tbl>`;
const box = (content: string) => `<w:txbxContent><w:p>${content}</w:p></w:txbxContent>`;
const pair = row(cell(text('杯')), cell(text('cup')));
/**
 * The number of cells that most rows have decides the layout. "锅" over two columns is one cell
 * where the others have two, so it gets one tab behind it. With the moved border both rows have
 * two cells, so their spans are ignored.
 */
const texts = {
  'breaks, tabs and paragraphs within a cell are spaces': [
    table(
      row(cell(`${text('a')}<w:r><w:br/></w:r>${text('b')}<w:r><w:tab/></w:r>${text('c')}</w:p><w:p>${text('d')}`)),
    ),
    'a b c d',
  ],
  'an empty row is left out, and an empty cell at either end stays': [
    table(row(cell(''), cell(text('杯'))), row(cell(''), cell('')), row(cell(text('锅')), cell(''))),
    '\t杯\n锅\t',
  ],
  'a merged row gets as many cells as the others': [
    table(pair, row(cell(text('锅'), 2)), pair),
    '杯\tcup\n锅\t\n杯\tcup',
  ],
  'a merged cell belongs to all of its columns and rows': [
    table(
      row(cell(text('中文')), cell(text('英文'), 2)),
      row(cell(text('杯')), cell(text('cup')), cell(text('a'))),
      row(cell(text('壶')), cell('').replace('<w:tcPr>', '<w:tcPr><w:vMerge/>'), cell(text('b'))),
    ),
    '中文\t英文\t英文\n杯\tcup\ta\n壶\tcup\tb',
  ],
  'a border that was moved by hand changes nothing': [
    table(row(cell(text('锅'), 2), cell(text('pan'))), row(cell(text('杯')), cell(text('cup'), 2))),
    '锅\tpan\n杯\tcup',
  ],
  'a table in a cell follows the outer one': [
    table(pair, row(cell(text('锅')), cell(`${text('pan')}</w:p>${table(pair)}<w:p>`)), pair),
    '杯\tcup\n锅\tpan\n杯\tcup\n\n杯\tcup',
  ],
  'a blank line parts a table from the text around it': [
    `<w:p>${text('前')}</w:p>${table(pair)}<w:p>${text('后')}</w:p>`,
    '前\n\n杯\tcup\n\n后',
  ],
  'removed and moved text and the reading above a character are left out': [
    `<w:p><w:del>${text('旧')}</w:del><w:moveFrom>${text('走')}</w:moveFrom><w:ins>${text('新')}</w:ins><w:r><w:ruby><w:rt>${text('bei')}</w:rt><w:rubyBase>${text('杯')}</w:rubyBase></w:ruby></w:r></w:p>`,
    '新杯',
  ],
  'a text box keeps its text beside a struck mark of its paragraph': [
    `<w:r><w:drawing>${box(`<w:pPr><w:rPr><w:strike/></w:rPr></w:pPr>${text('159元')}`)}</w:drawing></w:r>`,
    '159元',
  ],
  'a text box is read once, with an emoji that older programs need, and a line that was taken away strikes nothing': [
    `<mc:Choice><w:drawing>${box(`<w:r><w:rPr><w:rPrChange><w:strike/></w:rPrChange></w:rPr><w:t>框</w:t></w:r><mc:Fallback>${text('😀')}</mc:Fallback>`)}</w:drawing></mc:Choice><mc:Fallback><w:pict>${box(`<w:pict/>${text('框')}`)}</w:pict></mc:Fallback>`,
    '框😀',
  ],
} as const;
for (const [what, [markup, expected]] of Object.entries(texts))
  test(`in a DOCX, ${what}`, async () => {
    const content = new DocumentContent();
    await readWord(docxWith(markup), 'docx', content);
    // The label is not compared, so the cases with a text box pass although their text is not in
    // the body.
    assert.equal(content.result().blocks[0]?.text, expected);
  });

/*
 * Builds small workbooks in memory, reads them with `readWorkbook` and checks the blocks that come
 * out, one for each filled row. Most cases are about which rows count as headers and which names
 * the cells below them get. The others are about how a single cell reads: its characters, number
 * format, struck text or code page. `blocksOf` starts from a fresh `DocumentContent`, so no test
 * sees the blocks of another.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import * as made from '../testing/made-documents.ts';
import { DocumentContent } from './document-content.ts';
import { readWorkbook } from './workbook.ts';

const { workbookOfRows } = made;

function blocksOf(file: Buffer) {
  const content = new DocumentContent();
  readWorkbook(file, content);
  return content.result().blocks;
}

const headersOf = (file: Buffer) => blocksOf(file).map(({ table }) => table!.isHeader);
const firstRowOf = (file: Buffer) => blocksOf(file)[0]!.table!.cells;

test('a rare character or an emoji that the file holds as a number stays what it is', () => {
  // 134071 lies beyond what one UTF-16 unit can hold, so `readWorkbook` rewrites it as
  // `&#55362;&#57271;` before the library parses the sheet. The short references `&#20013;` and
  // `&#38;` do not match that pattern and stay as they are.
  const cell = '<c r="A1" t="inlineStr"><is><t>&#134071;祥&#x1F339;&#20013;&#38;</t></is></c>';
  const file = made.workbookWithSheet(`<sheetData><row r="1">${cell}</row></sheetData>`);
  assert.deepEqual(firstRowOf(file), ['𠮷祥🌹中&']);
  assert.deepEqual(firstRowOf(made.workbookWithText('<t>&#134071;</t>')), ['𠮷']);
});

test('cells outside the range that a sheet declares are not lost', () => {
  const row = (number: number) => `<row r="${number}"><c r="A${number}"><v>${number}</v></c></row>`;
  // The declared range ends at row 2, but the cell in A9 widens it to row 9. The empty rows 3 to 8
  // give no blocks.
  const sheet = `<dimension ref="A1:A2"/><sheetData>${[1, 2, 9].map(row).join('')}</sheetData>`;
  const blocks = blocksOf(made.workbookWithSheet(sheet));
  assert.deepEqual(
    blocks.map(({ table }) => table!.row),
    [1, 2, 9],
  );
});

// None of these lines has two different known column names, so the search goes on to the row that
// has them.
for (const [above, merges] of [
  [[['青松旗舰店词表']], ['A1:B1']],
  [[['青松旗舰店词表'], ['2026年9月1日起执行']], []],
  [[['青松旗舰店词表'], ['联系人：王经理', '电话：13800000000']], ['A1:B1']],
  [[['供应商', '青松贸易', '联系人', '王经理']], []],
] as const)
  test(`${above.join()} above a table is not its header`, () => {
    const header = ['中文', '英文', '618价', '规格', '产地'];
    const file = workbookOfRows([...above, header, ['保温杯', 'thermos', '99', '大', '浙江']], merges);
    // Lines above the header are marked as header, too, so that nobody takes them for products.
    // The names still come from the real header alone, as the next check shows.
    assert.deepEqual(headersOf(file), [...above.map(() => true), true, false]);
    assert.deepEqual(blocksOf(file).at(-1)!.table!.headers, header);
  });

interface Sheet {
  readonly rows: readonly string[][];
  readonly merges?: readonly string[];
  /** The text of some rows, by their numbers in the sheet. */
  readonly read: Readonly<Record<number, string>>;
}

/**
 * A row becomes a further header when it repeats two names from above, as "品名" and "规格" do in row
 * 4 of the price list, or when it has two known names and nothing that speaks against it. "各种颜色"
 * and "询价" look similar but are no names, so the rows after them keep the old headers. The keys of
 * `read` are row numbers of the sheet, in which empty rows count.
 */
const sheets: Readonly<Record<string, Sheet>> = {
  'a title is no header above columns with names of other kinds, either': {
    rows: [['青松旗舰店词表'], ['中文', 'Vietnamese'], ['锅', 'nồi']],
    read: { 3: 'A（中文）: 锅 | B（Vietnamese）: nồi' },
  },
  'a price list has the names of all its sizes, and each table its own columns': {
    rows: [
      ['品名', '价格', '规格'],
      ['锅', '299', '大'],
      ['', '199', '小'],
      ['品名', '尺寸', '规格'],
      ['碗', '28', '圆'],
      ['其他产品', '各种颜色', '定制规格'],
      ['盘', '20', '方'],
      [],
      ['赠品'],
      ['定制产品', '询价', '均码'],
      ['叉', '9', '12'],
      [],
      ['尺码表'],
      ['尺码', '胸 围', '衣 长'],
      ['L', '88', '65'],
    ],
    merges: ['A2:A3'],
    read: {
      3: 'A（品名）: 锅 | B（价格）: 199 | C（规格）: 小',
      5: 'A（品名）: 碗 | B（尺寸）: 28 | C（规格）: 圆',
      7: 'A（品名）: 盘 | B（尺寸）: 20 | C（规格）: 方',
      11: 'A（品名）: 叉 | B（尺寸）: 9 | C（规格）: 12',
      15: 'A（尺码）: L | B（胸 围）: 88 | C（衣 长）: 65',
    },
  },
  'no product without a price passes for a header, but a size table has its own right below the products': {
    rows: [
      ['品名', '库存', '卖点', '直播价'],
      ['帆布包', '有库存', '大容量', '待定'],
      ['皮包', '8', '真皮面料', '299'],
      ['尺码', '身高', '适合体重'],
      ['M', '160cm', '100斤'],
    ],
    read: {
      3: 'A（品名）: 皮包 | B（库存）: 8 | C（卖点）: 真皮面料 | D（直播价）: 299',
      5: 'A（尺码）: M | B（身高）: 160cm | C（适合体重）: 100斤 | D:',
    },
  },
  'a word list has its own header below a price list': {
    rows: [
      ['品名', '价格'],
      ['杯', '59'],
      ['中文', '英文', '备注'],
      ['锅', 'pan', ''],
    ],
    read: { 4: 'A（中文）: 锅 | B（英文）: pan | C（备注）:' },
  },
  'the second row of a header takes no name from the columns beside it, also below a line about the brand': {
    rows: [
      ['品牌', '青松', '产地', '浙江'],
      ['中文', '英文', '价格'],
      ['', '', '日常价', '直播价'],
      ['杯', 'cup', '99', '59'],
    ],
    merges: ['C2:D2'],
    read: { 4: 'A（中文）: 杯 | B（英文）: cup | C（日常价）: 99 | D（直播价）: 59' },
  },
};
for (const [what, { rows, merges, read }] of Object.entries(sheets))
  test(what, () => {
    const blocks = blocksOf(workbookOfRows(rows, merges));
    // Only the rows named in `read` are compared. A row without a block gives undefined here and
    // fails the comparison.
    const texts = Object.keys(read).map((row) => [row, blocks.find(({ table }) => table!.row === Number(row))?.text]);
    assert.deepEqual(Object.fromEntries(texts), read);
  });

test('a header of two rows is none of the products, and a name beside the whole table no part of them', () => {
  const rows = [
    ['中文', '英文', '价格', '', '春季', '青松'],
    ['', '', '1件', '3件'],
    ['杯', 'cup', '99', '59'],
  ];
  // A1 and B1 are copied into row 2, which makes that row part of the header. C1:D1 spans columns
  // and is not copied, so "1件" and "3件" name the prices. E1:E3 and F1:F3 run past the header, so
  // "春季" and "青松" name no column of the products.
  const file = workbookOfRows(rows, ['A1:A2', 'B1:B2', 'C1:D1', 'E1:E3', 'F1:F3']);
  assert.deepEqual(headersOf(file), [true, true, false]);
  assert.equal(blocksOf(file)[2]!.text, 'A（中文）: 杯 | B（英文）: cup | C（1件）: 99 | D（3件）: 59 | E:  | F:');
});

test('a description that is merged over a whole list does not make the list too long', () => {
  // The description has 12 × 16 = 192 characters, more than the 40 that a repeated name may have.
  // Copied into the 500 rows below it would add 96,000 characters.
  const rows = [['品名', '说明'], ['杯0', '送杯套，七天无理由退换。'.repeat(16)], ...Array(500).fill(['杯'])];
  assert.equal(blocksOf(workbookOfRows(rows, ['B2:B502'])).length, 502);
});

// "299" is a price by itself. "直播59.9" counts as one because the cell below differs from it only
// in its number. "锅 59元" is the only text of its row, and its digits show that it is a product.
for (const [first, second, text] of [
  [['锅', '红色', '299'], ['锅', '红色', '199'], 'A: 锅 | B: 红色 | C: 199'],
  [['锅', '直播59.9'], ['杯', '直播9.9'], 'A: 杯 | B: 直播9.9'],
  [['锅 59元'], ['杯 9元'], 'A: 杯 9元'],
] as const)
  test(`in a list without a header, ${first.join()} passes for none`, () => {
    const file = workbookOfRows([first, second]);
    assert.equal(headersOf(file)[0], false);
    assert.equal(blocksOf(file)[1]!.text, text);
  });

test('dates and prices read as Chinese Excel shows them', () => {
  // Each entry is a format, the stored number and the text expected for it. `m/d/yy` stands for
  // the short date of the system, so the year comes first, while `dd/mm/yy` keeps its own order.
  // The half in 35921.5 is noon.
  const cells = [
    ['m/d/yy', 46148, '2026/5/6'],
    ['dd/mm/yy', 46148, '06/05/26'],
    ['m/d/yy h:mm', 35921.5, '1998/5/6 12:00'],
    ['0!.0,"万"', 12345, '12345'],
    ['0"元"', 199, '199元'],
    ['[$-804]0.00', 59.9, '59.90'],
    ['[$-zh-CN]0.00', 59.9, '59.90'],
  ] as const;
  assert.deepEqual(
    firstRowOf(workbookOfRows([cells.map(([z, v]) => ({ t: 'n', v, z }))])),
    cells.map(([, , shown]) => shown),
  );
  const knownOnlyInChina = '<sheetData><row r="1"><c r="A1" s="0"><v>46148</v></c></row></sheetData>';
  assert.deepEqual(firstRowOf(made.workbookWithSheet(knownOnlyInChina, 31)), ['2026/5/6']);
  // Workbooks with `date1904` count their days from a start that is 1462 days later, so 44686 is
  // the same day as 46148 above: 44686 + 1462 = 46148.
  const fromMac = workbookOfRows([[{ t: 'n', v: 44686, z: '[$-804]yyyy/m/d' }]], [], { date1904: true });
  assert.deepEqual(firstRowOf(fromMac), ['2026/5/6']);
});

test('a struck price does not run into the new one in its cell', () => {
  // Without its strike the old price would join the new one as "299159元". The 299 in "满299减10" is
  // not struck and has to stay.
  const parts =
    '<r><t>满299减10，</t></r><r><rPr><strike/><sz val="11"/></rPr><t>299</t></r><r><rPr><b/></rPr><t>159元</t></r>';
  assert.deepEqual(firstRowOf(made.workbookWithText(parts)), ['满299减10，159元']);
});

test('a picture that WPS keeps in a cell is no text', () =>
  assert.deepEqual(firstRowOf(workbookOfRows([['=DISPIMG("ID_5A2B7C",1)', '保温杯']])), ['', '保温杯']));

test('a barcode in a cell without a format keeps its digits', () => {
  // The usual General format would show the 13 digits as 6.90123E+12, which no longer identifies
  // the product.
  const values = ['6901234567892', '0.5', '12'];
  const cells = values.map((value, column) => `<c r="${'ABC'[column]}1"><v>${value}</v></c>`).join('');
  assert.deepEqual(firstRowOf(made.workbookWithSheet(`<sheetData><row r="1">${cells}</row></sheetData>`)), values);
});

test('a workbook of Excel 95 is read in its own code page', () =>
  assert.deepEqual(firstRowOf(made.workbookInGbk()), ['保温杯']));

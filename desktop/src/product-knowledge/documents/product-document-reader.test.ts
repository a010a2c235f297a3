import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, test, type TestContext } from 'node:test';
import sharp from 'sharp';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { LIMITS } from './limits.ts';
import { readProductDocument, type ReadOptions } from './product-document-reader.ts';
import * as made from './testing/made-documents.ts';

const { blankImage, bmpOf, docxOf, officeFile, pageWith, pdfOf, workbookOf, zipOf } = made;
const saved = (name: string) => readFileSync(officeFile(name));
const png = await blankImage(8, 8).png().toBuffer();
const jpeg = await blankImage(640, 440).jpeg().toBuffer();
const line = (text: string, confidence = 0.85) => ({ text, confidence, box: [] });

/** Reads the bytes as a file of that name. Whatever happens, no temporary folder may be left. */
async function read(t: TestContext, name: string, bytes: Buffer, options: ReadOptions = {}, lines = [line('图中字')]) {
  const path = join(temporaryFolder(t), name);
  const tempRoot = temporaryFolder(t);
  const images: Buffer[] = [];
  async function recognizeImage(imagePath: string) {
    images.push(readFileSync(imagePath));
    return { lines, model: 'scripted' };
  }
  writeFileSync(path, bytes);
  try {
    return { ...(await readProductDocument(path, { tempRoot, recognizeImage, ...options })), images, path };
  } finally {
    assert.deepEqual(readdirSync(tempRoot), []);
  }
}

const labels = ({ evidence }: { evidence: readonly { label: string }[] }) => evidence.map(({ label }) => label);

describe('what an office program saved', { concurrency: 3 }, () => {
  for (const [name, expected, warnings] of [
    ['leaflet.docx', ['正文', '脚注', '内嵌图片 image1.png'], []],
    ['leaflet.doc', ['正文', '脚注', '内嵌图片 1.png'], ['legacy-embedded-limit']],
    ['leaflet.pdf', ['第 1 页文字', '第 1 页图片文字'], []],
  ] as const)
    test(`${name} gives its text and then that of its picture`, async (t) => {
      const document = await read(t, name.toUpperCase(), saved(name));
      assert.deepEqual(labels(document), expected);
      assert.match(document.evidence[0]!.text, /^品名：麦饭石“不粘”炒锅\n货号： ?PAN-28/);
      assert.partialDeepStrictEqual(document.evidence.at(-1), { id: `s${expected.length}`, text: '图中字' });
      assert.deepEqual(
        document.warnings.map(({ code }) => code),
        warnings,
      );
      assert.equal(document.fileHash, createHash('sha256').update(saved(name)).digest('hex'));
      assert.equal(document.observedAt, statSync(document.path).mtime.toISOString());
    });

  for (const [name, text] of [
    ['prices.docx', '价格：199元\n现价：159元\n\t\n锅\tpan'],
    ['prices.doc', '价格：199元\n现价：159元\n\t\n锅\tpan'],
    ['shop.pdf', '中文：户外硅胶长水壶；英文：office kettle\n¥199.90 1  299 159元'],
  ] as const)
    test(`${name} keeps its prices, beside what is wide, struck or hidden`, async (t) =>
      assert.equal((await read(t, name, saved(name))).evidence[0]!.text, text));

  for (const name of ['terms.xlsx', 'terms.xls'])
    test(`${name} gives a block for each row, under the first filled row as header`, async (t) => {
      const { evidence, ocrUsed } = await read(t, name, saved(name));
      assert.deepEqual(
        evidence.map(({ table }) => table?.isHeader),
        [true, false, false],
      );
      assert.deepEqual(evidence[2], {
        id: 's3',
        label: '词表 第 5 行',
        text: 'B（中文）: 不粘锅 | C（英文）: non-stick pan | D: 新品',
        table: {
          sheet: '词表',
          row: 5,
          isHeader: false,
          headers: ['中文', '英文', ''],
          cells: ['不粘锅', 'non-stick pan', '新品'],
        },
      });
      assert.equal(ocrUsed, false);
    });
});

describe('reading', { concurrency: 3 }, () => {
  test('cells outside the range that a sheet declares are not lost', async (t) => {
    const row = (number: number) => `<row r="${number}"><c r="A${number}"><v>${number}</v></c></row>`;
    const { evidence } = await read(
      t,
      'a.xlsx',
      made.workbookWithSheet(`<dimension ref="A1:A2"/><sheetData>${[1, 2, 9].map(row).join('')}</sheetData>`),
    );
    assert.deepEqual(
      evidence.map(({ table }) => table?.row),
      [1, 2, 9],
    );
  });

  for (const [above, merges] of [
    [[['青松旗舰店词表']], ['A1:B1']],
    [[['青松旗舰店词表'], ['2026年9月1日起执行']], []],
    [[['青松旗舰店词表'], ['联系人：王经理', '电话：13800000000']], ['A1:B1']],
    [[['供应商', '青松贸易', '联系人', '王经理']], []],
  ] as const)
    test(`${above.join()} above a table is not its header`, async (t) => {
      const header = ['中文', '英文', '618价', '规格', '产地'];
      const sheet = made.workbookOfRows([...above, header, ['保温杯', 'thermos', '99', '大', '浙江']], merges);
      const { evidence } = await read(t, 'a.xlsx', sheet);
      assert.deepEqual(
        evidence.map(({ table }) => table?.isHeader),
        [...above.map(() => true), true, false],
      );
      assert.deepEqual(evidence.at(-1)!.table?.headers, header);
    });

  test('a title is no header above columns with names of other kinds, either', async (t) => {
    const rows = [['青松旗舰店词表'], ['中文', 'Vietnamese'], ['锅', 'nồi']];
    const { evidence } = await read(t, 'a.xlsx', made.workbookOfRows(rows));
    assert.equal(evidence[2]!.text, 'A（中文）: 锅 | B（Vietnamese）: nồi');
  });

  test('a price list has the names of all its sizes, and each table its own columns', async (t) => {
    const rows = [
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
    ];
    const sheet = made.workbookOfRows(rows, ['A2:A3']);
    const { evidence } = await read(t, 'a.xlsx', sheet);
    assert.deepEqual(
      [2, 4, 6, 9, 12].map((index) => evidence[index]!.text),
      [
        'A（品名）: 锅 | B（价格）: 199 | C（规格）: 小',
        'A（品名）: 碗 | B（尺寸）: 28 | C（规格）: 圆',
        'A（品名）: 盘 | B（尺寸）: 20 | C（规格）: 方',
        'A（品名）: 叉 | B（尺寸）: 9 | C（规格）: 12',
        'A（尺码）: L | B（胸 围）: 88 | C（衣 长）: 65',
      ],
    );
  });

  test('no product without a price passes for a header, but a size table has its own right below the products', async (t) => {
    const rows = [
      ['品名', '库存', '卖点', '直播价'],
      ['帆布包', '有库存', '大容量', '待定'],
      ['皮包', '8', '真皮面料', '299'],
      ['尺码', '身高', '适合体重'],
      ['M', '160cm', '100斤'],
    ];
    const { evidence } = await read(t, 'a.xlsx', made.workbookOfRows(rows));
    assert.deepEqual(
      [2, 4].map((index) => evidence[index]!.text),
      [
        'A（品名）: 皮包 | B（库存）: 8 | C（卖点）: 真皮面料 | D（直播价）: 299',
        'A（尺码）: M | B（身高）: 160cm | C（适合体重）: 100斤 | D:',
      ],
    );
  });

  test('a word list has its own header below a price list', async (t) => {
    const rows = [
      ['品名', '价格'],
      ['杯', '59'],
      ['中文', '英文', '备注'],
      ['锅', 'pan', ''],
    ];
    const { evidence } = await read(t, 'a.xlsx', made.workbookOfRows(rows));
    assert.equal(evidence.at(-1)!.text, 'A（中文）: 锅 | B（英文）: pan | C（备注）:');
  });

  test('the second row of a header takes no name from the columns beside it, also below a line about the brand', async (t) => {
    const rows = [
      ['品牌', '青松', '产地', '浙江'],
      ['中文', '英文', '价格'],
      ['', '', '日常价', '直播价'],
      ['杯', 'cup', '99', '59'],
    ];
    const { evidence } = await read(t, 'a.xlsx', made.workbookOfRows(rows, ['C2:D2']));
    assert.deepEqual(evidence[3]!.table?.headers, ['中文', '英文', '日常价', '直播价']);
  });

  test('a header of two rows is none of the products, and a name beside the whole table no part of them', async (t) => {
    const rows = [
      ['中文', '英文', '价格', '', '春季', '青松'],
      ['', '', '1件', '3件'],
      ['杯', 'cup', '99', '59'],
    ];
    const merges = ['A1:A2', 'B1:B2', 'C1:D1', 'E1:E3', 'F1:F3'];
    const { evidence } = await read(t, 'a.xlsx', made.workbookOfRows(rows, merges));
    assert.deepEqual(
      evidence.map(({ table }) => table?.isHeader),
      [true, true, false],
    );
    assert.equal(evidence[2]!.text, 'A（中文）: 杯 | B（英文）: cup | C（1件）: 99 | D（3件）: 59 | E:  | F:');
  });

  test('a description that is merged over a whole list does not make the list too long', async (t) => {
    const rows = [['品名', '说明'], ['杯0', '送杯套，七天无理由退换。'.repeat(16)], ...Array(500).fill(['杯'])];
    assert.equal((await read(t, 'a.xlsx', made.workbookOfRows(rows, ['B2:B502']))).evidence.length, 502);
  });

  for (const [first, second, text] of [
    [['锅', '红色', '299'], ['锅', '红色', '199'], 'A: 锅 | B: 红色 | C: 199'],
    [['锅', '直播59.9'], ['杯', '直播9.9'], 'A: 杯 | B: 直播9.9'],
    [['锅 59元'], ['杯 9元'], 'A: 杯 9元'],
  ] as const)
    test(`in a list without a header, ${first.join()} passes for none`, async (t) => {
      const { evidence } = await read(t, 'a.xlsx', made.workbookOfRows([first, second]));
      assert.equal(evidence[0]!.table?.isHeader, false);
      assert.equal(evidence[1]!.text, text);
    });

  test('dates and prices read as Chinese Excel shows them', async (t) => {
    const cells = [
      ['m/d/yy', 46148, '2026/5/6'],
      ['dd/mm/yy', 46148, '06/05/26'],
      ['m/d/yy h:mm', 35921.5, '1998/5/6 12:00'],
      ['0!.0,"万"', 12345, '12345'],
      ['0"元"', 199, '199元'],
      ['[$-804]0.00', 59.9, '59.90'],
    ] as const;
    const sheet = made.workbookOfRows([cells.map(([z, v]) => ({ t: 'n', v, z }))]);
    const { evidence } = await read(t, 'a.xlsx', sheet);
    assert.deepEqual(
      evidence[0]!.table?.cells,
      cells.map(([, , shown]) => shown),
    );
    const knownOnlyInChina = '<sheetData><row r="1"><c r="A1" s="0"><v>46148</v></c></row></sheetData>';
    const dated = await read(t, 'a.xlsx', made.workbookWithSheet(knownOnlyInChina, 31));
    assert.deepEqual(dated.evidence[0]!.table?.cells, ['2026/5/6']);
    const fromMac = made.workbookOfRows([[{ t: 'n', v: 44686, z: '[$-804]yyyy/m/d' }]], [], { date1904: true });
    assert.deepEqual((await read(t, 'a.xlsx', fromMac)).evidence[0]!.table?.cells, ['2026/5/6']);
  });

  test('a struck price does not run into the new one in its cell', async (t) => {
    const parts =
      '<r><t>满299减10，</t></r><r><rPr><strike/><sz val="11"/></rPr><t>299</t></r><r><rPr><b/></rPr><t>159元</t></r>';
    const { evidence } = await read(t, 'a.xlsx', made.workbookWithText(parts));
    assert.deepEqual(evidence[0]!.table?.cells, ['满299减10，159元']);
  });

  test('a picture that WPS keeps in a cell is no text', async (t) => {
    const sheet = made.workbookOfRows([['=DISPIMG("ID_5A2B7C",1)', '保温杯']]);
    const { evidence } = await read(t, 'a.xlsx', sheet);
    assert.deepEqual(evidence[0]!.table?.cells, ['', '保温杯']);
  });

  test('a barcode in a cell without a format keeps its digits', async (t) => {
    const numbers = ['6901234567892', '0.5', '12'].map(
      (value, column) => `<c r="${'ABC'[column]}1"><v>${value}</v></c>`,
    );
    const sheet = made.workbookWithSheet(`<sheetData><row r="1">${numbers.join('')}</row></sheetData>`);
    const { evidence } = await read(t, 'a.xlsx', sheet);
    assert.deepEqual(evidence[0]!.table?.cells, ['6901234567892', '0.5', '12']);
  });

  test('a workbook of Excel 95 is read in its own code page', async (t) =>
    assert.deepEqual((await read(t, 'a.xls', made.workbookInGbk())).evidence[0]!.table?.cells, ['保温杯']));

  test('a long text is cut into blocks that say where a line was cut', async (t) => {
    const whole = `${'字'.repeat(3599)}\n尾`;
    const { evidence } = await read(t, 'a.docx', docxOf(whole));
    assert.equal(evidence.map(({ text }) => text).join(''), whole, 'a character was damaged');
    assert.deepEqual(
      evidence.map(({ label, text, textSlice }) => [label, text.length, textSlice]),
      [
        ['正文（片段 1）', 1800, { startsMidLine: false, endsMidLine: true }],
        ['正文（片段 2）', 1800, { startsMidLine: true, endsMidLine: true }],
        ['正文（片段 3）', 1, { startsMidLine: false, endsMidLine: false }],
      ],
    );
  });

  const text = (content: string) => `<w:r><w:t>${content}</w:t></w:r>`;
  const cell = (content: string, span = 1) =>
    `<w:tc><w:tcPr><w:gridSpan w:val="${span}"/></w:tcPr><w:p>${content}</w:p></w:tc>`;
  const row = (...cells: string[]) => `<w:tr>${cells.join('')}</w:tr>`;
  const table = (...rows: string[]) => `<w:tbl>${rows.join('\n')}</w:tbl>`;
  const box = (content: string) => `<w:txbxContent><w:p>${content}</w:p></w:txbxContent>`;
  const pair = row(cell(text('杯')), cell(text('cup')));
  const tables = {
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
  for (const [what, [markup, expected]] of Object.entries(tables))
    test(`in a DOCX, ${what}`, async (t) =>
      assert.equal((await read(t, 'a.docx', made.docxWith(markup))).evidence[0]?.text, expected));

  test('a nearly blank page refuses no readable PDF when its text cannot be recognised', async (t) => {
    const recognizeImage = () => Promise.reject(new Error('no program'));
    const pages = [pageWith('- 1 -'), pageWith('x'.repeat(20))];
    const { evidence, warnings, ocrUsed } = await read(t, 'a.pdf', pdfOf(pages), { recognizeImage });
    assert.deepEqual([evidence.length, warnings.map(({ code }) => code), ocrUsed], [2, ['ocr-skipped'], false]);
    const withoutCharacterMap = pageWith(String.raw`\001\002\003${'x'.repeat(20)}`);
    const pagesWithText = [made.SHOWS_PICTURE, made.SHOWS_OUTLINED_TEXT, withoutCharacterMap];
    for (const unread of [pdfOf([pages[0]!]), ...pagesWithText.map((page) => pdfOf([pages[1]!, page], { jpeg }))])
      await assert.rejects(read(t, 'a.pdf', unread, { recognizeImage }), /no program/);
  });

  test('a drawing that cannot be read is named, and a folder is not', async (t) => {
    const media = ['', 'logo.emf', 'photo.PNG'].map((name) => ({ name: `word/media/${name}`, data: name && png }));
    const document = await read(t, 'a.docx', docxOf('字', media));
    assert.deepEqual(labels(document), ['正文', '内嵌图片 photo.PNG']);
    assert.deepEqual(document.warnings, [
      { code: 'unsupported-embedded-image', message: '内嵌图片 logo.emf 不能读取，请单独另存为 PNG/JPG 导入' },
    ]);
  });

  test('in an old file a picture counts once, and a false one only warns', async (t) => {
    const falseJpeg = Buffer.from('ffd8ff0000ffd9', 'hex');
    const document = await read(t, 'a.xls', made.withStream(saved('terms.xls'), Buffer.concat([png, png, falseJpeg])));
    assert.equal(document.images.length, 1);
    assert.deepEqual(
      document.warnings.map(({ code }) => code),
      ['legacy-image-unreadable', 'legacy-embedded-limit'],
    );
  });

  test('a PDF page is rendered only when it has a picture or fewer than 20 characters', async (t) => {
    const progress: unknown[] = [];
    const pages = [pageWith('x'.repeat(20)), pageWith('x'.repeat(19)), made.SHOWS_PICTURE];
    const document = await read(t, 'a.pdf', pdfOf(pages, { jpeg }), { onProgress: (event) => progress.push(event) });
    assert.deepEqual(labels(document), ['第 1 页文字', '第 2 页文字', '第 2 页图片文字', '第 3 页图片文字']);
    assert.ok((await sharp(document.images[0]).stats()).channels[0]!.min < 100, 'the text was not drawn');
    assert.deepEqual(progress, [
      { stage: 'read', message: '正在本机读取文档内容' },
      { stage: 'ocr', message: '正在识别图片文字 1/2', completed: 0, total: 2 },
      { stage: 'ocr', message: '正在识别图片文字 2/2', completed: 1, total: 2 },
    ]);
  });

  test('a photo is turned upright and shrunk, and a BMP is converted', async (t) => {
    const sideways = await blankImage(5000, 1000).withMetadata({ orientation: 6 }).jpeg().toBuffer();
    for (const [name, bytes, size] of [
      ['a.jpg', sideways, { width: 800, height: 4000 }],
      ['a.bmp', bmpOf(4, -4), { width: 4, height: 4 }],
    ] as const)
      assert.partialDeepStrictEqual(await sharp((await read(t, name, bytes)).images[0]).metadata(), {
        format: 'png',
        ...size,
      });
  });

  test('an unsure image warns once, and its lines stand on its first block', async (t) => {
    const lines = [line('字'.repeat(1000), 0.84), line('字'.repeat(999), 0.5)];
    const { evidence, warnings } = await read(t, 'a.png', png, {}, lines);
    assert.deepEqual(
      evidence.map(({ label, ocr }) => [label, ocr?.lines]),
      [
        ['图片文字', lines],
        ['图片文字', []],
      ],
    );
    assert.deepEqual(warnings, [
      { code: 'ocr-needs-review', message: '图片文字有识别不确定的文字，请对照原件核对数字和型号' },
    ]);
  });

  test('an image without text, too much text and a listener that throws each end the read', async (t) => {
    await assert.rejects(read(t, 'a.png', png, {}, []), /未读取到文字/);
    const full = docxOf('字'.repeat(LIMITS.text), [{ name: 'word/media/a.png', data: png }]);
    await assert.rejects(read(t, 'a.docx', full), /识别文字超过 8 万字/);
    await assert.rejects(read(t, 'a.png', png, { onProgress: ({ stage }) => assert.equal(stage, 'read') }), {
      actual: 'ocr',
    });
  });
});

const GENERAL = '文件无法读取，请检查是否损坏、加密或格式不兼容';
const BAD_SIZE = '商品文档必须是有效文件且不超过 25 MB';
const BAD_PACKAGE = '办公文档加密或解压后超出限制';
const many = (count: number, name: string, data?: Buffer) =>
  Array.from({ length: count }, (_, number) => ({ name: name.replace('#', `${number}`), data }));
const twoPages = () =>
  sharp([png, png], { join: { animated: true } })
    .tiff()
    .toBuffer();

const refusals: readonly [name: string, make: () => Buffer | Promise<Buffer>, message: string][] = [
  ['other.txt', () => png, '不支持此商品资料格式'],
  ['tiny.png', () => png.subarray(0, 7), BAD_SIZE],
  ['enormous.png', () => Buffer.alloc(LIMITS.bytes + 1), BAD_SIZE],
  ['mislabelled.pdf', () => Buffer.alloc(LIMITS.bytes), GENERAL],
  ['encrypted.pdf', () => saved('encrypted.pdf'), 'PDF 已加密，请先另存为未加密文件'],
  ['41 pages.pdf', () => pdfOf(Array(41).fill(pageWith('x'))), 'PDF 超过 40 页，请拆分后导入'],
  [
    'huge picture.pdf',
    () => pdfOf([made.SHOWS_PICTURE], { jpeg, width: 9000, height: 9000 }),
    'PDF 第 1 页无法完整读取，可能有损坏或超限图片，请重新另存 PDF 后导入',
  ],
  ['mislabelled.docx', () => saved('leaflet.doc'), '文件格式与扩展名不一致，请用原软件另存后导入'],
  [
    'with a password.xlsx',
    () => made.withStream(saved('leaflet.doc'), png, '/EncryptedPackage'),
    '文件有打开密码，请先在原软件里取消密码，另存后导入',
  ],
  ['cut off.docx', () => saved('leaflet.docx').subarray(0, 5000), '办公文档压缩结构损坏'],
  ['4001 entries.docx', () => zipOf(many(4001, '#')), BAD_PACKAGE],
  ['encrypted.docx', () => docxOf('字', [{ name: 'a', encrypted: true }]), BAD_PACKAGE],
  ['bomb.xlsx', () => zipOf([{ name: 'a', declaredSize: LIMITS.zipBytes + 1 }]), BAD_PACKAGE],
  [
    'lying size.docx',
    () => docxOf('字', [{ name: 'word/media/a.png', data: png, declaredSize: 9 }]),
    '办公文档图片损坏',
  ],
  ['61 pictures.docx', () => docxOf('字', many(61, 'word/media/#.png', png)), '图片超过 60 张，请拆分资料后导入'],
  ['long.docx', () => docxOf('字'.repeat(LIMITS.text + 1)), '提取文字超过 8 万字，请拆分资料后导入'],
  ['31 sheets.xlsx', () => workbookOf(31), '工作表超过 30 张，请拆分文件'],
  ['wide.xlsx', () => workbookOf(1, 'A1:J5001'), '表格范围超过 5 万单元格，请删除空白格式区域或拆分文件'],
  ['huge.bmp', () => bmpOf(5000, 5000), '图片超过 2000 万像素或尺寸异常'],
  ['huge.jpg', () => blankImage(5000, 4001).jpeg().toBuffer(), '图片超过 2000 万像素，请缩小后导入'],
  ['two pages.tif', twoPages, '多页图片请拆分为单页图片或 PDF 后导入'],
  ['drawing.png', () => Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"/>'), GENERAL],
];

describe('refusals', { concurrency: 3 }, () => {
  for (const [name, make, message] of refusals)
    test(name, async (t) => assert.rejects(read(t, name, await make()), { message }));
});

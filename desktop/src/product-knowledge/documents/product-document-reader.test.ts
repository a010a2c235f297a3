/*
 * Tests `readProductDocument` from end to end: a file is written to disk, read, and judged by its
 * evidence, warnings and images or by the message of its refusal. Some files were saved by office
 * programs, others are built in memory to hit one limit or one kind of damage. Nearly all cases go
 * through `read`, which replaces text recognition with a scripted one and checks that no temporary
 * file is left. The groups run up to three tests at a time, which works because each read has
 * folders of its own.
 */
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
/**
 * The default confidence gives no `ocr-needs-review` warning, as the empty lists of warnings below
 * show. The test of an unsure image uses 0.84, just under it.
 */
const line = (text: string, confidence = 0.85) => ({ text, confidence, box: [] });

/** Reads the bytes as a file of that name. Whatever happens, no temporary folder may be left. */
async function read(t: TestContext, name: string, bytes: Buffer, options: ReadOptions = {}, lines = [line('图中字')]) {
  const path = join(temporaryFolder(t), name);
  const tempRoot = temporaryFolder(t);
  const images: Buffer[] = [];
  async function recognizeImage(imagePath: string) {
    // The bytes are copied during the call, because the temporary images must be gone once the
    // read has ended.
    images.push(readFileSync(imagePath));
    return { lines, model: 'scripted' };
  }
  writeFileSync(path, bytes);
  try {
    // The options come last, so a test can replace the scripted recognition, even with undefined
    // to stand for a missing program.
    return { ...(await readProductDocument(path, { tempRoot, recognizeImage, ...options })), images, path };
  } finally {
    // Standing in `finally`, this also holds for reads that are refused halfway.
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
      // The name is put in capitals to show that "LEAFLET.DOCX" is accepted like "leaflet.docx".
      const document = await read(t, name.toUpperCase(), saved(name));
      assert.deepEqual(labels(document), expected);
      assert.match(document.evidence[0]!.text, /^品名：麦饭石“不粘”炒锅\n货号： ?PAN-28/);
      // The ids count the blocks from s1, so the last id equals the number of blocks. The
      // picture's text comes after that of the document.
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
      // The id counts blocks and the label counts rows of the sheet: the third block stands in row
      // 5. Column D has no name in the header, so its letter stands alone.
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
  test('a long text is cut into blocks that say where a line was cut', async (t) => {
    // 3599 characters, a line break and one more make 3601, so blocks of 1800 leave a single
    // character for the third. The line break is the last character of the second block, which is
    // why the third starts a line.
    const whole = `${'字'.repeat(3599)}\n尾`;
    const { evidence } = await read(t, 'a.docx', docxOf(whole));
    // Joined without a separator, the blocks must give back the whole text, so the cut may neither
    // trim nor repeat anything.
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

  test('a nearly blank page refuses no readable PDF when its text cannot be recognised', async (t) => {
    const recognizeImage = () => Promise.reject(new Error('no program'));
    // The first page has only five characters and would need recognition, while the second has the
    // 20 that make it readable. The failure therefore costs a warning and not the document.
    const pages = [pageWith('- 1 -'), pageWith('x'.repeat(20))];
    const { evidence, warnings, ocrUsed } = await read(t, 'a.pdf', pdfOf(pages), { recognizeImage });
    assert.deepEqual([evidence.length, warnings.map(({ code }) => code), ocrUsed], [2, ['ocr-skipped'], false]);
    // `String.raw` leaves the backslashes for the PDF to interpret as character codes. The 20
    // other characters on the page show that enough text alone does not make it readable.
    const withoutCharacterMap = pageWith(String.raw`\001\002\003${'x'.repeat(20)}`);
    const pagesWithText = [made.SHOWS_PICTURE, made.SHOWS_OUTLINED_TEXT, withoutCharacterMap];
    // Here the failure must come through: the first PDF has nothing but the nearly blank page, and
    // in the others a page shows something that its text does not give.
    for (const unread of [pdfOf([pages[0]!]), ...pagesWithText.map((page) => pdfOf([pages[1]!, page], { jpeg }))])
      await assert.rejects(read(t, 'a.pdf', unread, { recognizeImage }), /no program/);
  });

  test('without an OCR program a list is read without its photos, but no document that shows its text in them', async (t) => {
    const photos = many(2, 'word/media/#.png', png);
    const withoutProgram = { recognizeImage: undefined };
    // The set counts different messages, so the two photos may not lead to two different warnings.
    const { evidence, warnings } = await read(t, 'a.docx', docxOf('字'.repeat(20), photos), withoutProgram);
    assert.deepEqual([evidence.length, new Set(warnings.map(({ message }) => message)).size], [1, 1]);
    // One character is too little text to do without the photos, so the missing program ends the
    // read.
    await assert.rejects(read(t, 'a.docx', docxOf('字', photos), withoutProgram), { code: /RUNTIME_MISSING/ });
    // A program that is there but fails is another matter: it ends the read even with the 20
    // characters that were enough above.
    const recognizeImage = () => Promise.reject(new Error('failed'));
    await assert.rejects(read(t, 'a.docx', docxOf('字'.repeat(20), photos), { recognizeImage }), /failed/);
  });

  test('a drawing that cannot be read is named, and a folder is not', async (t) => {
    // The empty name makes the entry "word/media/", a folder without data. It must give neither a
    // block nor a warning.
    const media = ['', 'logo.emf', 'photo.PNG'].map((name) => ({ name: `word/media/${name}`, data: name && png }));
    const document = await read(t, 'a.docx', docxOf('字', media));
    assert.deepEqual(labels(document), ['正文', '内嵌图片 photo.PNG']);
    assert.deepEqual(document.warnings, [
      { code: 'unsupported-embedded-image', message: '内嵌图片 logo.emf 不能读取，请单独另存为 PNG/JPG 导入' },
    ]);
  });

  test('in an old file a picture counts once, and a false one only warns', async (t) => {
    const falseJpeg = Buffer.from('ffd8ff0000ffd9', 'hex');
    // The same PNG stands in the stream twice but reaches recognition once. The false JPEG adds a
    // warning and does not stop the read.
    const document = await read(t, 'a.xls', made.withStream(saved('terms.xls'), Buffer.concat([png, png, falseJpeg])));
    assert.equal(document.images.length, 1);
    assert.deepEqual(
      document.warnings.map(({ code }) => code),
      ['legacy-image-unreadable', 'legacy-embedded-limit'],
    );
  });

  test('a PDF page is rendered only when it has a picture or fewer than 20 characters', async (t) => {
    const progress: unknown[] = [];
    // The first page has just enough text to be left alone. The second is one character short, so
    // it gives both its text and the recognised one. The third has nothing but a picture.
    const pages = [pageWith('x'.repeat(20)), pageWith('x'.repeat(19)), made.SHOWS_PICTURE];
    const document = await read(t, 'a.pdf', pdfOf(pages, { jpeg }), { onProgress: (event) => progress.push(event) });
    assert.deepEqual(labels(document), ['第 1 页文字', '第 2 页文字', '第 2 页图片文字', '第 3 页图片文字']);
    // A blank white page would have no dark pixel, so a low minimum proves that the letters are in
    // the rendered image.
    assert.ok((await sharp(document.images[0]).stats()).channels[0]!.min < 100, 'the text was not drawn');
    // `completed` counts the images that are done, so it is one less than the number in the
    // message.
    assert.deepEqual(progress, [
      { stage: 'read', message: '正在本机读取文档内容' },
      { stage: 'ocr', message: '正在识别图片文字 1/2', completed: 0, total: 2 },
      { stage: 'ocr', message: '正在识别图片文字 2/2', completed: 1, total: 2 },
    ]);
  });

  test('a photo is turned upright and shrunk, and a BMP is converted', async (t) => {
    // Orientation 6 means a quarter turn: 5000 × 1000 becomes 1000 × 5000 and is then shrunk to
    // 800 × 4000, with its proportions kept.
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
    // Together the lines are longer than one block of 1800 characters. The second block gets an
    // empty list, so that no line is counted twice.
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
    // The text alone is exactly as long as allowed, so whatever is recognised in the picture goes
    // over the limit.
    const full = docxOf('字'.repeat(LIMITS.text), [{ name: 'word/media/a.png', data: png }]);
    await assert.rejects(read(t, 'a.docx', full), /识别文字超过 8 万字/);
    // The listener accepts the stage "read" and throws at "ocr". The error of that assertion has
    // to arrive unchanged, with "ocr" as its `actual`.
    await assert.rejects(read(t, 'a.png', png, { onProgress: ({ stage }) => assert.equal(stage, 'read') }), {
      actual: 'ocr',
    });
  });
});

/**
 * The message for failures that have no advice of their own.
 */
const GENERAL = '文件无法读取，请检查是否损坏、加密或格式不兼容';
const BAD_SIZE = '商品文档必须是有效文件且不超过 25 MB';
const BAD_PACKAGE = '办公文档加密或解压后超出限制';
/**
 * Numbers the names from 0 in place of "#". Without a "#" all entries would share one name.
 */
const many = (count: number, name: string, data?: Buffer) =>
  Array.from({ length: count }, (_, number) => ({ name: name.replace('#', `${number}`), data }));
/** With one byte changed in the last record of the package's list, which is that of its picture. */
function withBadList(offset: number): Buffer {
  const file = docxOf('字', [{ name: 'word/media/a.png', data: png }]);
  // Offset 0 destroys the signature of the record, and offset 10 changes its compression method.
  file[file.lastIndexOf('PK\x01\x02') + offset] = 99;
  return file;
}
const twoPages = () =>
  sharp([png, png], { join: { animated: true } })
    .tiff()
    .toBuffer();

/**
 * The files are made by functions, so the large ones are built only when their test runs. Several
 * stand just beyond a limit: A1:J5001 has 10 × 5001 = 50,010 cells, and 5000 × 4001 is 20,005,000
 * pixels. "mislabelled.pdf" has exactly the largest size allowed, so it passes that check and
 * fails later with the general message.
 */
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
  ['damaged list.docx', () => withBadList(0), GENERAL],
  ['unknown compression.docx', () => withBadList(10), GENERAL],
  ['4001 entries.docx', () => zipOf(many(4001, '#')), BAD_PACKAGE],
  ['encrypted.docx', () => docxOf('字', [{ name: 'a', encrypted: true }]), BAD_PACKAGE],
  ['bomb.xlsx', () => zipOf([{ name: 'a', declaredSize: LIMITS.zipBytes + 1 }]), BAD_PACKAGE],
  [
    'lying size.docx',
    () => docxOf('字', [{ name: 'word/media/a.png', data: png, declaredSize: 9 }]),
    '办公文档图片损坏',
  ],
  [
    'lying size of the text.docx',
    () => docxOf('', [{ name: 'word/document.xml', data: '<a/>', declaredSize: 9 }]),
    GENERAL,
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
  // The message is compared as a whole, since it is what the seller gets to read. The extension in
  // the name matters, because it decides how the bytes are read.
  for (const [name, make, message] of refusals)
    test(name, async (t) => assert.rejects(read(t, name, await make()), { message }));
});

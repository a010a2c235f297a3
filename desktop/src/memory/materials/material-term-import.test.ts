/*
 * Takes small made documents through extraction, import, the bridge's requests and the merge into
 * a session. The first tests call the extraction directly, with hand-made blocks or with a
 * workbook that the real reader has parsed. The later ones go through opened(), which joins an
 * import and its requests to one changeable host and replaces the file dialog and the document
 * reader. There the chosen path is itself the text of the document, so no file is needed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sha256Digest } from '../../base/digest.ts';
import { DocumentContent } from '../../product-knowledge/documents/parsing/document-content.ts';
import { readWorkbook } from '../../product-knowledge/documents/parsing/workbook.ts';
import { workbookOfRows } from '../../product-knowledge/documents/testing/made-documents.ts';
import { codedError } from '../../shared/errors.ts';
import type { MaterialTerm } from '../../shared/memory/translation-materials.ts';
import type { EvidenceBlock, ProductDocument } from '../../shared/product-knowledge/product-documents.ts';
import { piecesOf } from '../../shared/text.ts';
import { extractMaterialTerms } from './material-extraction.ts';
import { mergeMaterialSessionContext } from './material-merge.ts';
import { createMaterialRequests } from './material-requests.ts';
import { createMaterialTermImport } from './material-term-import.ts';

const EN = { targetLanguage: 'en' };
const CUP = '中文：杯；English: cup';
/**
 * Four corners of two finite numbers each, as isReliable demands, so that the confidence alone
 * decides.
 */
const BOX = [
  [0, 0],
  [9, 0],
  [9, 9],
  [0, 9],
] as const;

function documentOf(block: Partial<EvidenceBlock>, format = 'docx'): ProductDocument {
  const evidence = [{ id: 's1', label: '正文', text: '…', ...block }];
  // The hash follows the block, so equal blocks give equal hashes and a changed text gives a new
  // one.
  const fileHash = sha256Digest(JSON.stringify(block));
  return { evidence, warnings: [], format, filename: `资料.${format}`, fileHash, observedAt: '', ocrUsed: false };
}
const pairsOf = (terms: readonly MaterialTerm[]) =>
  terms.map(({ sourceText, targetText }) => `${sourceText}=${targetText}`);
/**
 * Marked as no header, so the given headers act as the reader's guess and the cells as a data row.
 */
const row = (headers: string[], cells: string[]) => ({
  table: { sheet: '表', row: 2, isHeader: false, headers, cells },
});
const seen = (confidence: number) => ({
  ocr: { model: '', imageIndex: 0, lines: [{ text: CUP, confidence, box: BOX }] },
});

/**
 * The pattern at the end is matched against the joined notices. In the first case the blank line
 * has one cell against two headers, which drops the headers, and "勺\tspoon" has no colons to make
 * it a row of fields. The struck line in the second case still has two cells, so the table goes
 * on. In the third, "lid" has no label, so its whole line is no row.
 */
const extractions: [string, ProductDocument, string[], RegExp?][] = [
  [
    'a table that a blank line ends',
    documentOf({ text: '中文\t英文\n杯\tcup\n盖\tlid\n\n勺\tspoon' }),
    ['杯=cup', '盖=lid'],
  ],
  ['a table with a struck line', documentOf({ text: '中文\t英文\n杯\tcup\n\t\n勺\tspoon' }), ['杯=cup', '勺=spoon']],
  ['labelled fields, once', documentOf({ text: `${CUP}\n${CUP}\n中文：盖；lid` }), ['杯=cup']],
  [
    'a line that the reader cut',
    documentOf({ text: CUP, textSlice: { startsMidLine: false, endsMidLine: true } }),
    [],
    /未找到/,
  ],
  ['a spreadsheet row', documentOf(row(['商品名称（英文）', '中文名称'], ['cup', '杯']), 'xlsx'), ['杯=cup']],
  ['other column names', documentOf(row(['商品中文名', '品名（英文）'], ['杯', 'cup']), 'xlsx'), ['杯=cup']],
  [
    'two-language names',
    documentOf(row(['中文品名 Chinese name', '*产品（英文）'], ['杯', 'cup']), 'xlsx'),
    ['杯=cup'],
  ],
  ['a formula that found no name', documentOf(row(['中文', '英文'], ['杯', '#N/A']), 'xlsx'), [], /不像译文/],
  [
    'a list copied from a web page, with signs that nobody sees',
    documentOf({ text: '\u200b中文\t英文\u200b\n杯\u200b\t\u200ecup\n杯\tcup' }),
    ['杯=cup'],
  ],
  ['two English columns', documentOf(row(['中文', '英文', 'en'], ['杯', 'cup', 'mug']), 'xlsx'), [], /未找到/],
  ['a cell that spans lines', documentOf(row(['中文', '英文'], ['杯', 'a\ncup']), 'xlsx'), [], /跨行/],
  ["a spreadsheet's display text", documentOf({ text: CUP }, 'xlsx'), [], /未找到/],
  ['a sure line of an image', documentOf(seen(0.95), 'png'), ['杯=cup']],
  ['an unsure line of an image', documentOf(seen(0.94), 'png'), [], /置信不足/],
  ['two translations of one term', documentOf({ text: `${CUP}\n中文：杯|英语：mug` }), [], /已排除 1 个/],
];
// A case without a pattern expects no notice at all.
for (const [what, document, pairs, notice = /^$/] of extractions)
  test(`extracts from ${what}`, () => {
    const { entries, notices } = extractMaterialTerms(document, 'en');
    assert.deepEqual(pairsOf(entries), pairs);
    assert.match(notices.join(), notice);
  });

test('the numbers in the column "ID" are no Indonesian, nor are the prices in "Indonesia"', () => {
  const headers = ['ID', '中文', '印尼语'];
  const pairs = (...numbered: ReturnType<typeof row>[]) =>
    numbered.map((block) => pairsOf(extractMaterialTerms(documentOf(block, 'xlsx'), 'id').entries).join());
  // "SP-001" and "10001" look like numbers, so "ID" is not taken for Indonesian. The first row
  // still has 印尼语 as its one Indonesian column; the second has none left and yields nothing.
  const found = pairs(row(headers, ['SP-001', '杯', 'cangkir']), row(headers.slice(0, 2), ['10001', '杯']));
  assert.deepEqual(found, ['杯=cangkir', '']);
  // The same heading above a word does name the language.
  assert.deepEqual(pairs(row(['zh', 'id'], ['杯', 'cangkir'])), ['杯=cangkir']);
  // "Indonesia" alone names no language, whereas "ID" in the next line does and is ruled out only
  // by the price below it.
  assert.deepEqual(pairs(row(['中文', 'Indonesia'], ['杯', 'Rp59.000'])), ['']);
  assert.deepEqual(pairs(row(['中文', 'ID'], ['杯', 'Rp 59.000'])), ['']);
});

test('a cell with a million digits below "ID" does not hold up the host for an hour', () => {
  // The " x" makes the number pattern fail after all the digits. The part before its first digit
  // accepts no digits, so there is only one way to try, where overlapping parts would multiply the
  // attempts. The cell then counts as a column, but is longer than the 200 characters of a pair.
  const cells = ['杯', `${'1'.repeat(1_000_000)} x`];
  assert.deepEqual(extractMaterialTerms(documentOf(row(['中文', 'ID 印尼文'], cells), 'xlsx'), 'id').entries, []);
});

/**
 * Each case gives the place, the target language, the expected pairs and the rows. The header need
 * not come first, and a row that is no pair, such as 颜色 and 待定, does not end the list. In the Thai
 * case the second header replaces the first, so nồi has no Thai column. In the last case the row
 * of 杯 names both languages in its further cells, yet stays a product because its first two cells
 * are a pair.
 */
const sheets: [string, string, string, string[][]][] = [
  [
    'between a line about the brand and a size table',
    'pt',
    '杯=copo 盖=tampa',
    [
      ['品牌', '青松', '产品线', '全系列'],
      ['中文', 'Portuguese'],
      ['杯', 'copo'],
      ['颜色', '待定'],
      ['盖', 'tampa'],
      ['尺码', '胸围'],
      ['均码', '约96cm'],
      ['M', '96cm'],
    ],
  ],
  [
    'with words that name columns in both languages',
    'ja',
    '产品=商品 伞=傘',
    [
      ['中文', '日语'],
      ['产品', '商品'],
      ['伞', '傘'],
      ['地区', '运费'],
      ['巴西', '60元'],
    ],
  ],
  [
    'above a price list, in Cantonese',
    'yue',
    '冰箱=雪柜',
    [
      ['中文', '粤语'],
      ['冰箱', '雪柜'],
      ['雨伞', '59元'],
    ],
  ],
  [
    'above one in another language',
    'th',
    '杯=แก้ว',
    [
      ['中文', 'Thai'],
      ['杯', 'แก้ว'],
      ['中文', 'Vietnamese'],
      ['锅', 'nồi'],
    ],
  ],
  [
    "beside the languages of the products' manuals",
    'en',
    '杯=cup 锅=pan',
    [
      ['中文', '英文', '说明书', '包装'],
      ['杯', 'cup', '中文', '英文'],
      ['锅', 'pan', '中文', '中文'],
    ],
  ],
];
for (const [where, language, pairs, rows] of sheets)
  test(`reads the word list of a workbook ${where}`, () => {
    // All rows go into one document, because the header that was found is remembered from block to
    // block within a single extraction.
    const content = new DocumentContent();
    readWorkbook(workbookOfRows(rows), content);
    const document = { ...documentOf({}, 'xlsx'), evidence: content.result().blocks };
    assert.equal(pairsOf(extractMaterialTerms(document, language).entries).join(' '), pairs);
  });

/** A path is the document's own text. */
function opened(beforeReply: () => unknown = () => {}) {
  // The closures below read these fields at each call, so a test can change the account or start a
  // session midway.
  const host = { owner: 'member:1', busy: false, chosen: Promise.resolve(CUP) };
  const ports = { getOwner: () => host.owner, isRuntimeBusy: () => host.busy };
  async function readDocument(text: string) {
    // Runs after the read has begun and before it delivers, which is the moment the interruptions
    // need.
    await beforeReply();
    return documentOf({ text });
  }
  const materials = createMaterialTermImport({ ...ports, readDocument });
  const dialogs = { chooseFileToOpen: () => host.chosen, chooseFileToSave: async () => undefined };
  return {
    host,
    materials,
    ...createMaterialRequests({ ...ports, materials, dialogs, documentExtensions: [], runtimeDir: '' }),
  };
}

test('a term on which two files disagree is unusable until one of them is removed', async () => {
  const { materials } = opened();
  await materials.prepare(CUP, EN);
  // The same list again adds no second file.
  await materials.prepare(CUP, EN);
  const { files, termCount } = await materials.prepare('中文\t英文\n杯\tmug\n盖\tlid', EN);
  // Only 盖 is left, since cup and mug cancel each other out. The first file has no other term and
  // so ends without any, while the second keeps lid.
  assert.equal(termCount, 1);
  assert.deepEqual(
    files.map(({ status }) => status),
    ['no-terms', 'ready'],
  );
  for (const { notices } of files) assert.match(notices.join(), /与其他资料存在不同译法/);
  materials.remove(files[1]!.id);
  // With mug gone, cup is usable again without a new read.
  assert.deepEqual(pairsOf(materials.getTerms(EN)), ['杯=cup']);
});

test('a corrected list takes the place of its earlier version', async () => {
  let text = CUP;
  const readDocument = async () => documentOf({ text });
  const materials = createMaterialTermImport({ readDocument, getOwner: () => 'member:1', isRuntimeBusy: () => false });
  await materials.prepare('词表.docx', EN);
  // The same path prepared for Thai is an entry of its own, which the corrected English list must
  // not replace.
  await materials.prepare('词表.docx', { targetLanguage: 'th' });
  text = '中文：杯；English: mug';
  const { files } = await materials.prepare('词表.docx', EN);
  assert.deepEqual([files.length, pairsOf(materials.getTerms(EN))], [1, ['杯=mug']]);
  // Without a language the snapshot shows both, the English entry and the Thai one.
  assert.equal(materials.snapshot().files.length, 2);
});

test("one account's terms are not used for another", async () => {
  const { host, materials } = opened();
  await materials.prepare(CUP, EN);
  assert.equal(materials.getTerms(EN).length, 1);
  // Nothing tells the import about the change; it has to ask for the owner when the terms are
  // wanted.
  host.owner = 'member:2';
  assert.deepEqual(materials.getTerms(EN), []);
});

test('a full list with a column of notes arrives whole, though the reader cuts it', () => {
  // One hundred pairs are exactly the limit. The notes make the text long enough to be cut, but do
  // not count towards the size of the pairs.
  const rows = Array.from(
    { length: 100 },
    (_, row) => `第${row}款不锈钢保温杯\tvacuum flask ${row}\t容量500毫升，双层真空`,
  );
  const whole = ['中文\t英文\t备注', ...rows].join('\n');
  const evidence = piecesOf(whole, 1800).map((text, piece, pieces) => ({
    id: `s${piece + 1}`,
    label: '正文',
    text,
    textSlice: { startsMidLine: piece > 0, endsMidLine: piece < pieces.length - 1 },
  }));
  const { entries, notices } = extractMaterialTerms({ ...documentOf({}), evidence }, 'en');
  // An empty list of notices shows that no half row was met and skipped.
  assert.deepEqual([entries.length, notices], [100, []]);
  // A pair carries the id of the piece in which its line begins, here the last one.
  assert.match(entries.at(-1)!.sourceId, new RegExp(`:s${evidence.length}$`));
});

test('too many pairs and too many files add nothing', async () => {
  const { materials } = opened();
  // One pair more than the limit of 100.
  const rows = Array.from({ length: 101 }, (_, index) => `杯${index}\tcup ${index}`);
  await assert.rejects(materials.prepare(['zh\ten', ...rows].join('\n'), EN), /超过 100 条/);
  // Without a header these lines yield no terms, but each still takes one of the 20 places.
  for (const text of rows.slice(0, 20)) await materials.prepare(text, EN);
  await assert.rejects(materials.prepare(CUP, EN), /最多准备 20 份/);
  // Exactly 20, so neither the overlong list nor the file beyond the limit has left an entry.
  assert.equal(materials.snapshot().files.length, 20);
});

/**
 * Each action strikes while the document is being read. The cancel's promise is dropped with void,
 * so the read goes on without waiting for it.
 */
const interruptions: [string, (run: ReturnType<typeof opened>) => unknown, RegExp][] = [
  ['a cancel', ({ materials }) => void materials.cancel(), /已取消或账号已变化/],
  ['a sign-out', ({ host }) => (host.owner = ''), /已取消或账号已变化/],
  ['a session', ({ host }) => (host.busy = true), /同传已开始/],
  ['a failed recognition', () => Promise.reject(codedError('PRODUCT_LOCAL_AI_MISSING')), /本机图片识字未完成/],
];
for (const [what, interrupt, message] of interruptions)
  test(`${what} during the read adds nothing`, async () => {
    const run = opened(() => interrupt(run));
    await assert.rejects(run.handlers.addTranslationMaterial(EN), message);
    assert.deepEqual(run.materials.snapshot().files, []);
    // The failure must also release the busy flag, or no further file could be added.
    assert.equal(run.materialsBusy(), false);
  });

test('a file that is picked after a cancel is not read', async () => {
  const { host, handlers } = opened(() => assert.fail('read'));
  // Keeps the dialog open until the test resolves the choice.
  const choice = Promise.withResolvers<string>();
  host.chosen = choice.promise;
  const adding = handlers.addTranslationMaterial(EN);
  await assert.rejects(handlers.addTranslationMaterial(EN), /请先完成或取消当前资料处理/);
  // Does not close the dialog, but makes its later choice stale.
  await handlers.cancelTranslationMaterial();
  choice.resolve(CUP);
  await assert.rejects(adding, /账号或资料操作已变化/);
});

test("the materials fill a session's phrases and replace none", () => {
  const { entries } = extractMaterialTerms(documentOf({ text: 'zh\ten\n杯\tCUP\n盖\tcover\n勺\tspoon' }), 'en');
  // CUP has the same key as cup, so it counts as included and leaves the phrase alone. Cover
  // contradicts lid and is excluded, and spoon is new, which makes two included and one excluded.
  const merged = mergeMaterialSessionContext({ enabled: false, phrases: { 杯: 'cup', 盖: 'lid' } }, entries, 7);
  assert.deepEqual(merged.phrases, { 杯: 'cup', 盖: 'lid', 勺: 'spoon' });
  assert.deepEqual(merged.translationMaterials, { revision: 7, preparedCount: 3, includedCount: 2, excludedCount: 1 });
});

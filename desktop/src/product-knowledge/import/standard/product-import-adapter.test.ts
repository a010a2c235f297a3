/*
 * Checks the way from a file's text to an accepted payload or a single refusal, without touching
 * the disk. The small builders below make one valid CSV or JSON file and let a case change just
 * one part of it, so that a refusal can be traced to that part. The CSV splitter is tested alone
 * first, then two accepted files are compared in part, and a table of bad files is compared with
 * the exact message. Fixtures for a product and a file source come from the shared testing module.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cup, fileSource } from '../../testing/products.ts';
import { csvRecords } from './csv-dialect.ts';
import { preflightStandardProductImport } from './product-import-adapter.ts';

const HEADER = 'source_id,source_system,source_version,source_observed_at,sku,name';
const ROW = 'erp:1,ERP,v1,2026-05-01T02:00:00Z,CUP-1,保温杯';
/**
 * The upper-case ending also shows that the format is chosen without regard to case.
 */
const csv = (...lines: string[]) => ({ filename: 'a.CSV', content: lines.join('\r\n') });
/**
 * Adds columns to the header and their cells to the one row, so the counts still match unless
 * `cells` itself holds an unquoted comma.
 */
const withCells = (columns: string, cells: string) => csv(`${HEADER},${columns}`, `${ROW},${cells}`);
const json = (content: unknown, filename = 'a.json') => ({ filename, content: JSON.stringify(content) });
const standard = (entry: object) => json({ schemaVersion: 1, source: fileSource, entries: [{ ...cup, ...entry }] });

/**
 * The assertion also narrows the union, so callers can read `payload` and `source`. If the file is
 * refused, its message becomes the test's failure text.
 */
function accepted(file: object) {
  const result = preflightStandardProductImport(file);
  assert.ok(result.ok, result.errors[0]?.message);
  return result;
}

/**
 * First text: the byte order mark goes, a lone CR ends a record, and records with only empty cells
 * vanish. Second: a quoted cell may hold commas and line breaks, a quote inside a bare cell is
 * literal, and text after a closing quote is appended. Third: a cell with one blank is not empty,
 * so its record stays.
 */
const dialect = [
  [
    '\uFEFFa,b\r\n\r\n,,,\rc,\n',
    [
      ['a', 'b'],
      ['c', ''],
    ],
  ],
  ['"a""b"",\r\nc",d"e,"ab"cd', [['a"b",\r\nc', 'd"e', 'abcd']]],
  ['"",""""\n ', [['', '"'], [' ']]],
] as const;
for (const [text, records] of dialect)
  test(`CSV ${JSON.stringify(text)}`, () => assert.deepEqual(csvRecords(text), records));

// 10:00 at +08:00 is 02:00Z and ERP is lowered to erp, so both rows name the same batch. Blank
// inventory cells in the second row give null, not an incomplete inventory.
test('a CSV record becomes an entry, and two notations of one instant are one source', () => {
  const { payload, source } = accepted(
    csv(
      `${HEADER}, aliases ,inventory_state,inventory_quantity,inventory_source_type,inventory_source_reference,inventory_observed_at`,
      `${ROW},A| B||C,in-stock, 12 ,erp,仓库,2026-05-01T02:00:00Z`,
      'erp:1,erp,v1,2026-05-01T10:00:00+08:00,PAN-1,不粘锅,,,,,,',
    ),
  );
  assert.partialDeepStrictEqual(source, { adapter: 'standard-csv', sourceSystem: 'erp' });
  assert.partialDeepStrictEqual(payload.entries, [
    { aliases: ['A', 'B', 'C'], price: null, inventory: { quantity: 12, sourceReference: '仓库' }, source },
    { name: '不粘锅', inventory: null, source },
  ]);
});

test("a standard file's source replaces an entry's own; in a legacy file the entry's own stays", () => {
  const own = { ...fileSource, adapter: 'standard-csv', sourceId: 'own' };
  assert.deepEqual(accepted(standard({ source: own })).payload.entries[0]?.source, {
    adapter: 'standard-json',
    ...fileSource,
  });
  // A bare array is the legacy form, and there `version` is allowed. The second entry's source id
  // comes from the file name, where " (" and ")" each become one hyphen.
  assert.partialDeepStrictEqual(accepted(json([{ ...cup, source: own, version: 3 }, cup], 'my products (2).json')), {
    format: 'legacy-json',
    payload: { entries: [{ source: own }, { source: { sourceId: 'local-file:my-products-2-.json' } }] },
    warnings: [{ code: 'legacy-source-derived' }],
  });
});

/**
 * Some rows depend on the order of the checks: an empty .txt is called empty before its ending
 * matters, and a missing column is reported before the row's surplus cell. The size row has
 * 349,526 characters of 3 bytes, 1,048,578 in all, just over the limit. Row numbers count kept
 * records: after the dropped ",,,," the record "x" is row 3.
 */
const refusals = [
  [{ filename: 'a.txt', content: '' }, '商品资料文件为空'],
  [{ filename: 'a.txt', content: 'x' }, '商品资料仅支持 .json 或 .csv'],
  [csv('杯'.repeat(349_526)), '商品资料不能超过 1048576 字节'],
  [csv(HEADER), 'CSV 必须包含表头和至少一行商品资料'],
  [csv(HEADER, '"a""'), 'CSV 存在没有闭合的双引号'],
  [csv(HEADER, ...Array<string>(501).fill(ROW)), '一次最多导入 500 个商品'],
  [withCells('sku', 'x'), 'CSV 表头存在重复列'],
  [withCells('', 'x'), 'CSV 列 (空列) 不在标准白名单中'],
  [csv(HEADER.replace(',name', ''), ROW), 'CSV 缺少必填列 name'],
  [csv(HEADER, ',,,,', ROW, 'x'), 'CSV 第 3 行列数与表头不一致'],
  [csv(HEADER, ROW, ROW.replace('v1', 'v2')), 'CSV 第 3 行来源批次与第一行不一致'],
  [csv(HEADER, ROW.replace('00Z', '00')), '来源采集时间必须明确时区'],
  [
    csv(HEADER, ROW.replace('CUP-1', '6.90123E+12')),
    '第 2 行 SKU 被表格软件缩写，丢了数字；请把这一列设为文本格式，重新填写后保存',
  ],
  [withCells('price_amount', '1'), '第 2 行价格字段不完整'],
  [withCells('inventory_unit', '个'), '第 2 行库存字段不完整'],
  [withCells('price_source_type', 'erp'), 'price 的来源类型、来源标识和采集时间必须同时填写'],
  [withCells('terms_json', '{}'), '第 2 行 terms_json必须是有效 JSON 数组'],
  [withCells('terms_json', '"[{""note"":1}]"'), 'entries[0].terms[0].note 不在标准导入白名单中'],
  [withCells('summary', 'access_token=1'), '导入内容.0.summary疑似包含凭证，已拒绝读取'],
  [json([]), '商品资料没有 entries'],
  [json(1), '商品资料顶层必须是对象'],
  [json({ entries: [cup], note: 1 }), '导入文件.note 不在标准导入白名单中'],
  [json({ schemaVersion: 2, source: fileSource, entries: [cup] }), '仅支持标准商品导入格式版本 1'],
  [json([{ ...cup, source: { ...fileSource, adapter: 'ftp' } }]), '商品原始来源适配器无效'],
  [standard({ version: 3 }), 'entries[0].version 不在标准导入白名单中'],
  [standard({ price: 19 }), 'entries[0].price必须是对象'],
  [standard({ terms: [{ PassWord: 1 }] }), '导入内容.entries.0.terms.0.PassWord 是禁止的凭证字段'],
] as const;
// Comparing the whole list of messages also proves that a refusal carries exactly one error.
for (const [file, expected] of refusals)
  test(`refuses: ${expected}`, () =>
    assert.deepEqual(
      preflightStandardProductImport(file).errors.map(({ message }) => message),
      [expected],
    ));

/*
 * Checks how raw product input becomes the stored form, which input is refused with which message,
 * and what counts as secret material. The cases start from one valid product and change only the
 * fields under test. The tables further down become one test per row, so a new case needs just a
 * row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cup, provenance } from '../testing/products.ts';
import { normalizeProductInput } from './product-input.ts';
import { containsSecretMaterial } from './secret-material.ts';

/**
 * The merge is shallow: a field in `difference` replaces the whole field of `cup`. Id, timestamp
 * and version are fixed so that the output can be compared literally.
 */
const build = (difference: object) =>
  normalizeProductInput({ ...cup, ...difference }, { id: cup.id, timestamp: 'T', version: 1 });
/**
 * `fields` comes last, so a case can override the provenance as well as the amount.
 */
const price = (fields: object) => ({ price: { amount: '19.90', currency: 'cny', ...provenance, ...fields } });
const stock = (state: string, quantity: unknown) => ({ inventory: { quantity, state, ...provenance } });
const term = (sourceText: string) => ({ sourceText, targetText: 'cup', targetLanguage: 'EN' });

// Comparing the JSON text also fixes the order of the keys, which a deep comparison would ignore.
// The claimed approval comes out as a draft, the quantity '3' as a number, and of three aliases
// only the trimmed A-1 remains.
test('the stored form keeps its order, whatever the order and the claims of the input', () => {
  const origin = '"sourceType":"manual","sourceReference":"价目表","observedAt":"2026-05-01T02:00:00.000Z"';
  const entry = build({
    status: 'approved',
    ...stock('In-Stock', '3'),
    ...price({}),
    knowledgeItems: [{ ...provenance, text: '钢', category: '材质' }],
    aliases: [' A-1 ', 'ａ1', '——'],
  });
  assert.equal(
    JSON.stringify(entry),
    '{"id":"product_cup_01","sku":"CUP-1","name":"保温杯","aliases":["A-1"],"category":"","summary":"","terms":[],' +
      `"knowledgeItems":[{"id":"fact_001","category":"材质","text":"钢",${origin}}],"outwardPhrases":[],"source":null,` +
      `"price":{"amount":"19.90","currency":"CNY",${origin}},"inventory":{"state":"in-stock","quantity":3,"unit":"",${origin}},` +
      '"status":"draft","approvedAt":null,"approvedBy":"","createdAt":"T","updatedAt":"T","version":1}',
  );
});

const BAD_AMOUNT = '价格金额必须使用非负十进制文本，最多 6 位小数';
/**
 * Some rows look harmless: the two terms differ only by a space, the amount 19.9 is a number
 * instead of text, and '0x10' is a string that `Number` would turn into 16. The last row shows
 * that a forbidden key is found even when nested in a field called `unused`.
 */
const refusals = [
  [{ sku: ' ', name: '' }, '商品 SKU不能为空'],
  [{ aliases: [' '] }, '商品别名不能为空'],
  [{ terms: [term('保温杯'), term('保温 杯')] }, '商品术语重复：保温 杯 / en'],
  [{ terms: Array(101).fill(term('杯')) }, '单个商品的术语不能超过 100 条'],
  [{ knowledgeItems: ['钢'] }, '商品知识事实必须是对象'],
  [price({ amount: '019.9' }), BAD_AMOUNT],
  [price({ amount: '1.1234567' }), BAD_AMOUNT],
  [price({ amount: 19.9 }), '价格金额不能为空'],
  [price({ observedAt: '2026-05-01T10:00:00z' }), '价格采集时间必须明确时区'],
  [price({ observedAt: '昨天' }), '价格采集时间必须是带时区的有效时间'],
  [stock('in-stock', 0), '库存数量为 0 时不能标记为有货或低库存'],
  [stock('out-of-stock', 5), '库存数量大于 0 时不能标记为无货'],
  [stock('unknown', '0x10'), '库存数量必须是非负整数'],
  [{ unused: [{ Api_Key: 1 }] }, '商品知识不能包含密钥、令牌、密码或会话凭证'],
] as const;
for (const [difference, message] of refusals)
  test(`refuses ${JSON.stringify(difference).slice(0, 70)}`, () => assert.throws(() => build(difference), { message }));

/**
 * A walk that does not remember visited objects would never finish on this value.
 */
const cycle: { self?: unknown } = {};
cycle.self = cycle;
/**
 * A bare token label passes while a labelled access token does not, and a session id field counts
 * even when its value is null. The list nested 100,000 deep would overflow the stack of a simple
 * recursive walk.
 */
const secrets = [
  ['a bearer token', 'use bearer abc.def', true],
  ['a labelled value', '我的access_token = x', true],
  ['a bare token', 'token=x', false],
  ['a biscuit', 'butter cookie 200g', false],
  ['a session id field', { a: [{ 'session.id': null }] }, true],
  ['a cycle', cycle, false],
  ['a very deep list', JSON.parse(`${'['.repeat(100_000)}"password:x"${']'.repeat(100_000)}`), true],
] as const;
for (const [name, value, expected] of secrets)
  test(`${name} is ${expected ? '' : 'no '}secret material`, () =>
    assert.equal(containsSecretMaterial(value), expected));

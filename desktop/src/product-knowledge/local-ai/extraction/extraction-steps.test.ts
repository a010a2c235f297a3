/*
 * Tests the steps around the model without running it. Blocks are checked and copied, freed of
 * duplicates and packed into batches; on the way back, a reply is held against the blocks of its
 * batch. The cases sit at the limits of each step, and the reply cases start from one valid
 * product and change a single field.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { validateProducts } from './grounding.ts';
import { batchesFor, deduplicateModelBlocks, snapshotBlocks } from './source-blocks.ts';

/**
 * Numbering starts at s1 on each call, which is how the repeated id below comes about.
 */
const blocksOf = (texts: readonly string[]) => texts.map((text, index) => ({ id: `s${index + 1}`, text, label: '' }));
const blocksOfLengths = (lengths: readonly number[]) => blocksOf(lengths.map((length) => '字'.repeat(length)));

for (const [what, blocks, code] of [
  ['1001 blocks', blocksOfLengths(Array(1001).fill(1)), 'INPUT_INVALID'],
  ['a repeated id', [...blocksOf(['甲']), ...blocksOf(['乙'])], 'INPUT_INVALID'],
  ['a form feed', blocksOf(['甲\f乙']), 'INPUT_INVALID'],
  ['120,001 characters', blocksOfLengths([120_000, 1]), 'INPUT_TOO_LARGE'],
] as const)
  test(`refuses ${what}`, () => assert.throws(() => snapshotBlocks(blocks), { code: `PRODUCT_LOCAL_AI_${code}` }));

// Comparing the JSON text also fixes the order of the keys. The missing label becomes an empty
// string and `ocr` is left out.
test('the model gets only the id, the text and the label of a block', () =>
  assert.equal(
    JSON.stringify(snapshotBlocks([{ ocr: {}, text: '甲', id: 's1' }])),
    '[{"id":"s1","text":"甲","label":""}]',
  ));

test('blanks before a Chinese word make no second source, and blanks between Latin words do', () => {
  const blocks = blocksOf(['保温 杯 500\r\n毫升', 'a b', '保温杯 500毫升', 'ab']);
  // Only the third block goes. It matches the first once blanks and line breaks are ignored, and
  // the earlier one is kept; "a b" and "ab" both stay.
  assert.deepEqual(deduplicateModelBlocks(blocks), blocks.toSpliced(2, 1));
});

// A batch holds at most 16 blocks. 3000 + 1200 characters still fit together, but one more opens a
// new batch. A block of 8100 is cut into 4000, 4000 and 100, and only the last piece shares its
// batch with the next block.
for (const [lengths, expected] of [
  [Array(17).fill(100), [Array(16).fill(100), [100]]],
  [
    [3000, 1200, 1],
    [[3000, 1200], [1]],
  ],
  [
    [8100, 50],
    [[4000], [4000], [100, 50]],
  ],
] as const)
  test(`batches of blocks with ${lengths.join()} characters`, () =>
    assert.deepEqual(
      batchesFor(blocksOfLengths(lengths)).map((batch) => batch.map(({ text }) => text.length)),
      expected,
    ));

const batch = blocksOf(['云朵保温杯 199元', '容量 500毫升', '炒锅 28厘米']);
const attribute = { label: '容量', value: '500毫升', sourceIds: ['s2'] };
const texts = { name: '云朵保温杯', sku: '', category: '', summary: '', priceText: '199元', inventoryText: '' };
const product = { ...texts, attributes: [attribute], sourceIds: ['s1', 's2'] };
const validate = (reply: object) => validateProducts(JSON.stringify(reply), batch);

test('a product whose values all stand in its sources passes unchanged', () =>
  assert.deepEqual(validate({ products: [product] }), [product]));

// "炒锅" does stand in s3, but the product cites only s1 and s2. "99元" would cut the number 199 in
// half. The undefined summary vanishes in the JSON, so a key is missing. The attribute that cites
// s3 quotes it correctly, yet s3 is not among its product's sources.
for (const difference of [
  { name: '云朵 保温杯' },
  { name: '炒锅' },
  { name: ' ' },
  { priceText: '99.9元' },
  { priceText: '99元' },
  { summary: undefined },
  { color: '' },
  { sourceIds: ['s1', 's2', 's2'] },
  { sourceIds: ['s1', 's2', 's9'] },
  { attributes: [{ ...attribute, sourceIds: ['s1'] }] },
  { attributes: [{ ...attribute, value: '28厘米', sourceIds: ['s3'] }] },
  { attributes: [{ ...attribute, value: '' }] },
])
  test(`one product with ${JSON.stringify(difference)} fails the whole reply`, () =>
    assert.throws(() => validate({ products: [product, { ...product, ...difference }] }), /OUTPUT_UNGROUNDED/));

test('a reply must be exactly a short list of products', () => {
  // These fail on the form of the reply, before any value is compared with a source. 33 is one
  // more than a list may hold.
  for (const reply of [[], { products: [], note: '' }, { products: Array(33).fill(product) }])
    assert.throws(() => validate(reply), /OUTPUT_INVALID/);
});

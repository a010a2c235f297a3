/*
 * Checks which product a viewer's words are taken to mean, and what may then be said about it.
 * Each test builds its own shop with two approved products and one draft, then asks through the
 * store's public methods. Resolutions are reduced to one short string, so that a table of texts
 * can be compared with expected outcomes. The later tests move the clock, change the product on
 * the table or withdraw one, and ask again.
 */
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import type { ProductReferenceResolution } from '../../../shared/product-knowledge/product-context.ts';
import { addApproved, cup, importAll, numberedProduct, openStore, pan } from '../../testing/products.ts';

/**
 * The first language is in upper case on purpose, and the order matters: the second phrase is
 * later expected under the id phrase_002.
 */
const outwardPhrases = [
  { category: '价格', language: 'EN', text: 'Nineteen.' },
  { category: '材质', language: 'en', text: 'Steel.' },
];

/** The cup is on the table, the pan is for sale too, and the kettle is only a draft. */
function shop(t: TestContext) {
  const { store, clock } = openStore(t);
  addApproved(store, { ...cup, outwardPhrases });
  // The alias "3" is a bare number, so the texts below can tell a product called 3 from a quantity
  // of 3.
  addApproved(store, { ...pan, aliases: ['一号链接', '3'] });
  store.upsert({ id: 'product_kettle', sku: 'K-1', name: '电水壶' });
  // This is the first choice, so the context revision is 1 when a test begins, and the recent
  // window starts here.
  store.switchCurrentProduct(cup.id);
  return { store, clock, resolve: (text: string) => outcome(store.resolveProductReference(text)) };
}

/** "reason: product" when resolved, else "reason? candidates". */
function outcome({ reason, resolvedProduct, candidates, mayUseForOutwardSpeech }: ProductReferenceResolution): string {
  // The mark after the reason shows whether the answer may be spoken. Candidates are listed only
  // for an unclear reference, and may be none.
  return mayUseForOutwardSpeech
    ? `${reason}: ${resolvedProduct.name}`
    : `${reason}? ${candidates.map(({ name }) => name).join()}`;
}

/**
 * The cup on the table is offered as a candidate but not resolved, because the words compare it
 * with something else.
 */
const COMPARES = 'multiple-pronouns-require-confirmation? 保温杯';
/**
 * Neighbouring rows differ in one detail. Full-width letters still match the pan, and its name
 * wins over "这个". "CUP-12" is not CUP-1, and "十一号链接" is not "一号链接". The "3" names the pan in
 * "number 3" but is a quantity in "买3件". The kettle is a draft, so its name is not recognised.
 */
const texts = [
  ['这个多少钱', 'explicit-current-product: 保温杯'],
  ['这个 ｐａｎ 1 多少钱', 'unique-name-or-alias: 不粘锅'],
  ['CUP-12 多少钱', 'no-name-or-pronoun-detected? '],
  ['CUP-1 2个多少钱', 'unique-name-or-alias: 保温杯'],
  ['number 3 price', 'unique-name-or-alias: 不粘锅'],
  ['这个买3件多少钱', 'explicit-current-product: 保温杯'],
  ['一号链接多少钱', 'unique-name-or-alias: 不粘锅'],
  ['十一号链接多少钱', 'no-name-or-pronoun-detected? '],
  ['水杯和不粘锅一起买', 'multiple-named-products? 保温杯,不粘锅'],
  ['电水壶多少钱', 'no-name-or-pronoun-detected? '],
  ['这个和那个哪个好', COMPARES],
  ['这2瓶一样吗', COMPARES],
  ['Which one is better?', COMPARES],
  ['both production lines', 'no-name-or-pronoun-detected? '],
  ['Какой лучше', COMPARES],
] as const;
for (const [text, expected] of texts)
  test(`${text} gives ${expected}`, (t) => assert.equal(shop(t).resolve(text), expected));

test('after a clear "这个" means the one recent product, for ten minutes', (t) => {
  const { store, clock, resolve } = shop(t);
  store.clearCurrentProduct();
  // Exactly 600000 ms after the switch the cup still counts, and one millisecond more ends it.
  // Clearing the table does not remove the recent switch.
  clock.tick(600_000);
  assert.equal(resolve('这个'), 'single-recent-product: 保温杯');
  clock.tick(1);
  assert.equal(resolve('这个'), 'no-current-or-recent-product? ');
});

test('the five newest products are offered to a person', (t) => {
  const { store, resolve } = shop(t);
  // With the cup from the shop, six products have been switched to. Only five are offered, newest
  // first, so the cup drops out.
  for (const number of [1, 2, 3, 4, 5])
    store.switchCurrentProduct(addApproved(store, { ...numberedProduct(number), name: `第${number}` }));
  store.clearCurrentProduct();
  assert.equal(resolve('这个'), 'multiple-recent-products? 第5,第4,第3,第2,第1');
});

for (const withdrawal of ['disabled', 'imported anew'])
  test(`a product that is ${withdrawal} leaves the table and is never spoken of`, (t) => {
    const { store, resolve } = shop(t);
    assert.equal(resolve('保温杯'), 'unique-name-or-alias: 保温杯');
    if (withdrawal === 'disabled') store.disable(cup.id, { reason: '下架' });
    else importAll(store, [cup]);
    // The switch made revision 1, and dropping the rewritten cup made 2.
    assert.partialDeepStrictEqual(store.getCurrentContext(), { contextRevision: 2, currentProduct: null });
    // The name of an unapproved product is not matched, so only "这个" is left, and it finds nothing
    // on the table or among the recent products.
    assert.equal(resolve('这个保温杯'), 'no-current-or-recent-product? ');
    // Naming the product by id does not get round the approval: it is shown as a candidate but not
    // resolved.
    assert.equal(
      outcome(store.resolveProductReference('它', { explicitProductId: cup.id })),
      'explicit-product-not-approved? 保温杯',
    );
    assert.deepEqual(store.getApprovedReplyEntries(cup.id), []);
    assert.throws(() => store.switchCurrentProduct(cup.id), { message: '只有已审批商品可以设为当前直播商品' });
  });

test('a frequent question is answered only when all its samples mean one product', (t) => {
  const { store } = shop(t);
  // The second sample is blank and must not prevent an answer.
  const ask = (text = '水杯多少钱') =>
    outcome(store.resolveHighFrequencyQuestion({ question: '多少钱', samples: [{ text }, { text: ' ' }] }));
  assert.equal(ask(), 'unique-approved-product: 保温杯');
  assert.equal(ask('CUP-12 多少钱'), 'multiple-named-products? 保温杯');
  store.switchCurrentProduct(pan.id);
  // The sample names the cup while the pan is on the table, so two products are possible and
  // neither is chosen.
  assert.equal(ask(), 'high-frequency-question-matches-multiple-products? 保温杯,不粘锅');
  store.clearCurrentProduct();
  // "水杯" alone would name the cup, but a frequent question also needs a product on the table.
  assert.equal(ask(), 'no-current-product? ');
});

test('outward phrases are filtered by language and category', (t) => {
  const { store } = shop(t);
  // The id shows that phrases are numbered before filtering. Version 2 is the approval that
  // followed the draft.
  assert.deepEqual(store.getApprovedReplyEntries(cup.id, { language: 'EN', category: '材质' }), [
    {
      id: `${cup.id}:phrase_002`,
      category: '材质',
      answer: 'Steel.',
      language: 'en',
      approved: true,
      productId: cup.id,
      productVersion: 2,
    },
  ]);
  // A filter that matches nothing still gives an approved context, with an empty phrase list. An
  // ambiguous reference gives no context at all.
  assert.deepEqual(store.resolveOutwardContext('这个', { language: 'ja' }).outward?.product.outwardPhrases, []);
  assert.equal(store.resolveOutwardContext('那个').outward, null);
});

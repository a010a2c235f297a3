/*
 * Checks how `assembleSessionContext` stacks its layers, using a real term store and stubs for the
 * product, the materials and the switch of the built-in phrases. `layered` fills the store with
 * two terms and returns a function that assembles anew on each call, so a test can change the
 * store between two calls. The stubs' counts show whether the materials were merged or left out.
 */
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import type { ApprovedOutwardContext, ProductSummary } from '../shared/product-knowledge/product-context.ts';
import { assembleSessionContext } from './session-context.ts';
import { fileOf, manyTerms, openedStore, term } from './terms/testing/opened-store.ts';

const approved = (terms: unknown[]) => ({
  canUseForOutwardSpeech: true,
  product: { id: 'p', name: '青云杯', version: 3, terms },
});

/** With one prepared pair of the materials. */
function layered(t: TestContext, outward: object) {
  const { store } = openedStore(t);
  store.importData(fileOf([term('杯', 'cup', { priority: 100 }), term('家人们', 'Friends')]));
  const counts = { revision: 4, preparedCount: 1 };
  const context = () =>
    assembleSessionContext(
      {
        memory: store.getSessionContext,
        products: {
          getCurrentContext: () => ({ currentProduct: { id: 'p' } as ProductSummary }),
          getApprovedOutwardContext: () => outward as ApprovedOutwardContext,
        },
        materials: () => ({
          ...counts,
          // Only counts the pair as included and adds no phrase, so the phrases in the results
          // come from the other layers.
          mergeInto: (given) => ({ ...given, translationMaterials: { ...counts, includedCount: 1, excludedCount: 0 } }),
        }),
        liveCommercePhrasesEnabled: () => true,
      },
      { targetLanguage: 'en' },
    );
  return { store, context };
}

test("a product's term takes the memory's place, and the built-in phrases come last and are not protected", (t) => {
  // The German term is skipped in an English session, which leaves one product term. It replaces
  // 'cup', so two pairs are applied, not three.
  const context = layered(t, approved([term('杯', 'flask'), term('盖', 'Deckel', { targetLanguage: 'de' })])).context();
  assert.deepEqual(Object.values(context.phrases).slice(0, 3), ['flask', 'Friends', 'You guys']);
  assert.deepEqual(context.protectedTargets, ['flask', 'Friends']);
  assert.deepEqual(
    context.entries.map(({ reason }) => reason),
    ['全局确认记忆', '本场已确认商品：青云杯'],
  );
  assert.partialDeepStrictEqual(context, { appliedCount: 2, productKnowledge: { termCount: 1, productVersion: 3 } });
});

test('with the memory off the product still counts, up to 100 pairs, and the materials do not', (t) => {
  const { store, context } = layered(t, approved(manyTerms(101)));
  assert.equal(context().translationMaterials.includedCount, 1);
  store.setEnabled(false);
  // The context counts as enabled through the product's terms alone. The last of the 101 no longer
  // fits, hence `truncated`.
  assert.partialDeepStrictEqual(context(), {
    enabled: true,
    appliedCount: 100,
    truncated: true,
    translationMaterials: { revision: 4, includedCount: 0, excludedCount: 1 },
  });
});

test('a disabled product adds nothing and says why', (t) => {
  const context = layered(t, { canUseForOutwardSpeech: false, reason: 'product-disabled' }).context();
  assert.deepEqual(context.productKnowledge, { applied: false, reason: 'product-disabled', termCount: 0 });
  assert.equal(context.phrases['杯'], 'cup');
});

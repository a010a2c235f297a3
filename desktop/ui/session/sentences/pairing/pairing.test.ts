/*
 * Checks how source sentences and translations are joined by unit id, and how a repeated source is
 * recognised by its times. Three small steps, a link and the two finals, are replayed on a fresh
 * matcher in different orders, and once more to set up a relation that is then contradicted. The
 * relation map gets the same contradiction, because both classes keep their own record of it. The
 * text queue is tested apart, with time ranges instead of ids.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { FinalSourceTextQueue } from './final-source-text-queue.ts';
import { SentenceFinalPairMatcher } from './sentence-final-pair-matcher.ts';
import { SourceTranslationRelationMap } from './source-translation-relation-map.ts';

const provider = 'qwen';
const relation = (sourceProviderUnitId: string, translationProviderUnitId: string) =>
  ({ provider, sourceProviderUnitId, translationProviderUnitId }) as const;
const steps = {
  L: (matcher: SentenceFinalPairMatcher) => matcher.link(relation('s', 't')),
  S: (matcher: SentenceFinalPairMatcher) => matcher.pushSourceFinal({ provider, providerUnitId: 's', text: '你好' }),
  T: (matcher: SentenceFinalPairMatcher) =>
    matcher.pushTranslationFinal({ provider, providerUnitId: 't', text: 'Hello' }),
};

for (const order of [
  ['L', 'S', 'T'],
  ['S', 'T', 'L'],
  ['T', 'L', 'S'],
] as const)
  test(`the order ${order.join(', ')} makes the pair once`, () => {
    const matcher = new SentenceFinalPairMatcher();
    // Both rounds run on one matcher, so the second one meets a pair that has been made: the third
    // step gives the text, and steps four to six report a duplicate.
    const results = [...order, ...order].map((step) => steps[step](matcher));
    assert.deepEqual(
      results.map(({ pair }) => pair?.sourceText ?? ''),
      ['', '', '你好', '', '', ''],
    );
    assert.ok(results.slice(3).every(({ reason, duplicate }) => reason === 'already-emitted' && duplicate));
  });

test('a second source for a translation withdraws it in matcher and map, and other sentences go on', () => {
  const [matcher, map] = [new SentenceFinalPairMatcher(), new SourceTranslationRelationMap()];
  for (const step of Object.values(steps)) step(matcher);
  assert.deepEqual(matcher.link(relation('s2', 't')).conflictedTranslationProviderUnitIds, ['t']);
  assert.equal(matcher.translationState(provider, 't'), 'conflict');
  assert.equal(steps.S(matcher).conflict, true);
  // The second link puts s, s2 and t in conflict, so s with t2 is refused as well, though t2
  // itself is new. s3 with t3 shares no unit with them.
  const accepted = [relation('s', 't'), relation('s2', 't'), relation('s', 't2'), relation('s3', 't3')].map(
    (next) => map.link(next).accepted,
  );
  assert.deepEqual(accepted, [true, false, false, true]);
  assert.equal(map.sourceForTranslation('t'), '');
  assert.equal(map.hasConflictForTranslation('t'), true);
});

test('a source that is repeated with shifted times is one sentence, and is claimed once', () => {
  const queue = new FinalSourceTextQueue();
  const at = (startTimeMs: number, endTimeMs: number) =>
    ({ provider: 'volcengine', text: '你好', startTimeMs, endTimeMs }) as const;
  // 0–100 and 50–150 overlap and have the same text, so they count as one; 200–300 begins after
  // both. That gives the size of 2.
  for (const final of [at(0, 100), at(50, 150), at(200, 300)]) queue.push(final);
  assert.equal(queue.size, 2);
  assert.equal(queue.push(at(100, 250)), false, 'it overlaps both');
  assert.equal(queue.claim(at(0, 99)), '');
  assert.equal(queue.claim({ provider: 'volcengine' }), '');
  assert.equal(queue.claim(at(50, 150)), '你好');
  assert.equal(queue.push(at(10, 90)), false);
  assert.equal(queue.canClaim(at(0, 100)), false);
});

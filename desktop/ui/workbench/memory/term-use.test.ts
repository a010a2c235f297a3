/*
 * Runs `unusedTerms` on one base entry, changed in a single respect per case, so that each reason
 * is reached while the other conditions hold. The plan speaks English for one shop, and two terms
 * are already taken. An empty reason means that the term goes along.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MemoryEntry } from '../../../src/shared/memory/memory-types.ts';
import { unusedTerms } from './term-use.ts';

const everywhere = { shop: '', product: '', presenter: '', activity: '' };
const plan = { outputMode: 'voice', targetLanguage: 'en', memoryScope: { ...everywhere, shop: '一店' } } as const;
const taken = [
  { id: 'mem_1', sourceText: '大桃' },
  { id: 'product:1', sourceText: '保温杯' },
];
const entry = {
  id: 'mem_2',
  sourceText: '油桃',
  targetLanguage: 'en',
  scope: everywhere,
  enabled: true,
} as MemoryEntry;

/**
 * The unchanged entry passes each check and is still not among the taken ones, which leaves only
 * the limit as its reason.
 */
const cases: [Partial<MemoryEntry>, string][] = [
  [{ id: 'mem_1' }, ''],
  [{}, '超出每场能带的数量'],
  [{ enabled: false }, '已停用'],
  [{ validityState: 'expired' }, '已过期'],
  [{ validityState: 'scheduled' }, '还没到生效时间'],
  [{ targetLanguage: 'ja' }, '只用于翻译成日语'],
  [{ scope: { ...everywhere, shop: '二店' } }, '只用于其他使用范围'],
  [{ scope: { ...everywhere, shop: '一店' } }, '超出每场能带的数量'],
  [{ sourceText: '保温杯' }, '同一个词已有更合适的译法'],
];
for (const [difference, reason] of cases)
  test(`a term with ${JSON.stringify(difference)} ${reason ? 'stays out' : 'goes along'}`, () => {
    const whyUnused = unusedTerms({ enabled: true }, plan, taken);
    assert.equal(whyUnused({ ...entry, validityState: 'current', ...difference }), reason);
  });

test('nothing goes along with the memory switched off, or without a translation', () => {
  // `mem_1` is taken and would give an empty reason, so both refusals must come before the lookup
  // of taken ids.
  const chosen = { ...entry, id: 'mem_1' };
  assert.equal(unusedTerms({ enabled: false }, plan, taken)(chosen), '专用词已关闭');
  assert.match(unusedTerms({ enabled: true }, { ...plan, outputMode: 'original' }, taken)(chosen), /原声/);
});

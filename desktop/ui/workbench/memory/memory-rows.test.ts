/*
 * Checks the texts of the memory's rows and of the time input without a page, by calling the
 * functions that build them. One complete entry serves as the base, and each case changes only the
 * fields it is about, so a failure points to that difference. Languages are merely put in upper
 * case, which shows where the label lands without needing the provider catalog.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MemoryCandidate, MemoryEntry } from '../../../src/shared/memory/memory-types.ts';
import { toDateTimeLocalValue } from './date-time-value.ts';
import { candidateRowView, entryRowView, usageRowView } from './memory-rows.ts';

// Set before any test reads a local time. Berlin has different offsets in winter and summer, which
// the cases at the end depend on.
process.env.TZ = 'Europe/Berlin';

const everywhere = { shop: '', product: '', presenter: '', activity: '' };
const term = { category: 'product', sourceText: '大桃', targetText: 'peach', targetLanguage: 'en', scope: everywhere };
const entry = { ...term, priority: 70, version: 1, enabled: true, validityState: 'current' } as MemoryEntry;
const upperCase = (code: string) => code.toUpperCase();

/**
 * Each case holds the changed fields, the end of the line, the row's state and the labels of its
 * buttons. An entry that is not yet valid also gets the state "expired".
 */
const entries: [Partial<MemoryEntry>, line: string, state: string, buttons: string][] = [
  [{}, '全部直播 · 优先级 70 · 版本 1 · 当前有效', '', '修改,删除'],
  [{ version: 2, enabled: false }, '全部直播 · 优先级 70 · 版本 2 · 当前有效', 'disabled', '修改,恢复上版,删除'],
  [{ validityState: 'scheduled' }, '全部直播 · 优先级 70 · 版本 1 · 尚未生效', 'expired', '修改,删除'],
  [
    { scope: { ...everywhere, shop: '一店', activity: '年货' }, enabled: false, validityState: 'expired' },
    '店铺：一店 · 活动：年货 · 优先级 70 · 版本 1 · 已过期',
    'disabled expired',
    '修改,删除',
  ],
];
for (const [difference, line, state, buttons] of entries)
  test(`an entry with ${JSON.stringify(difference)}`, () => {
    const row = entryRowView({ ...entry, ...difference }, upperCase);
    // Only the validity makes the line a warning; an entry that is merely switched off has none.
    assert.deepEqual(row.lines, [{ text: `商品名 · EN · ${line}`, warning: state.includes('expired') }]);
    assert.equal(row.state, state);
    assert.equal(row.buttons?.map(({ label }) => label).join(), buttons);
  });

test('a candidate tells its risk and its evidence, when it has them', () => {
  const linesOf = (highRisk: boolean, evidenceExcerpt: string) =>
    candidateRowView({ ...term, highRisk, evidenceExcerpt } as MemoryCandidate, upperCase).lines.map(
      ({ text }) => text,
    );
  assert.deepEqual(linesOf(false, ''), ['商品名 · EN · 全部直播']);
  assert.deepEqual(linesOf(true, '主播纠正'), ['商品名 · EN · 全部直播 · 高风险，需二次确认', '依据：主播纠正']);
});

test('the hit of a deleted entry has no arrow', () =>
  assert.deepEqual(
    usageRowView({ sourceText: '已删除的记忆', targetText: '', reason: '命中', latencyMs: 0.5, adopted: false }),
    {
      title: '已删除的记忆',
      lines: [{ text: '命中 · 本机检索 0.50 ms' }, { text: '译文中未出现目标译法，需要复核', warning: true }],
    },
  ));

// In January Berlin is one hour ahead, so 23:30:59Z becomes 00:30 of the next day with the seconds
// cut off. In July it is two hours ahead, which gives 01:30.
for (const [time, value] of [
  ['2027-01-15T23:30:59Z', '2027-01-16T00:30'],
  ['2027-07-15T23:30:00Z', '2027-07-16T01:30'],
  ['soon', ''],
  [null, ''],
] as const)
  test(`the input shows ${time} as "${value}" in Berlin`, () => assert.equal(toDateTimeLocalValue(time), value));

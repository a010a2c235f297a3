/*
 * Feeds CSV text through the parser and the analysis together, so that both are tested as one
 * path. Small generated pairs have differences that can be worked out by hand. The refusals at the
 * end each change one spot in a valid file and expect the exact message.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { abCsvObjects, parseAbCsv, TEMPLATE_COLUMNS } from './ab-csv.ts';
import { analyzeAbExperiment } from './ab-experiment.ts';
import { tCritical95 } from './paired-interval.ts';

const HEADER = TEMPLATE_COLUMNS.join(',');

/** In pair n, the assistant session is watched n seconds longer by each of twice as many viewers. */
const pair = (n: number) =>
  `c${n},p${n},control,host,set,offer,US,en,100,1000,10,5,,0,3\n` +
  `a${n},p${n}, Assistant ,host,set,offer,US,en,200.0,${2000 + 200 * n},40,10,2,0,0\n`;
/**
 * The pairs come in the given order, and the last row is the assistant session of the last one.
 */
const csvOf = (...pairs: number[]) => `${HEADER}\n${pairs.map(pair).join('')}`;
const analyze = (csv: string) => analyzeAbExperiment(abCsvObjects(csv));

test('five pairs give pooled rates and the t-interval of their differences, in the order of their ids', () => {
  // Adds a byte order mark, an extra column, carriage returns and blank rows, none of which may
  // change the result.
  const report = analyze(`\uFEFF${csvOf(3, 1, 5, 2, 4).replaceAll('\n', ',note\r\n\r\n')}`);
  assert.equal(report.decision, 'OBSERVED_ONLY_REQUIRES_BUSINESS_REVIEW');
  assert.equal(report.evidenceStatus, 'OBSERVED_PAIRED_DATA');
  const { values, interval95 } = report.pairedDeltas.averageWatchSeconds;
  // The mean is 3 and the standard error about 0.7071. With the t value 2.776 for four degrees of
  // freedom, the interval is 3 ± 1.96293.
  assert.deepEqual(values, [1, 2, 3, 4, 5]);
  assert.equal(interval95?.lower.toFixed(5), '1.03707');
  assert.equal(interval95?.upper.toFixed(5), '4.96293');
  // Pooled over 5 × 200 = 1000 viewers: the watch time is 13,000 seconds, which gives 13, and 200
  // interactions give 0.2.
  assert.deepEqual(report.groups.assistant.rates, {
    averageWatchSeconds: 13,
    interactionRate: 0.2,
    productClickRate: 0.05,
    orderRate: 0.01,
    complaintRate: 0,
  });
  assert.partialDeepStrictEqual(report.groups.control, { sessionCount: 5, totals: { orders: 0, seriousErrors: 15 } });
  assert.deepEqual([30, 31].map(tCritical95), [2.042, 1.96]);
});

test('too few pairs decide nothing, and one serious error with the interpreter stops every conclusion', () => {
  assert.equal(analyze(csvOf(1, 2, 3, 4)).decision, 'INSUFFICIENT_DATA');
  assert.equal(analyze(csvOf(1)).pairedDeltas.orderRate.interval95, null);
  // The pattern hits the last cell of the file, the serious errors of an assistant session. One
  // pair is too few, yet the stop must still win.
  for (const csv of [csvOf(1), csvOf(1, 2, 3, 4, 5)])
    assert.partialDeepStrictEqual(analyze(csv.replace(/0\n$/, '1')), {
      decision: 'STOP_SAFETY_GATE_FAILED',
      safetyGate: { passed: false, assistantSeriousErrors: 1 },
    });
});

test('a quote counts only at the start of a field', () => {
  // The first field holds a comma and a line feed in its quotes, and the `d` behind them is kept.
  // The quotes in `e"f` are plain characters, and the row of blanks vanishes.
  assert.deepEqual(parseAbCsv('"a,""b""\nc"d,e"f,""\r\n , \n,x,'), [
    ['a,"b"\ncd', 'e"f', ''],
    ['', 'x', ''],
  ]);
});

/**
 * Each entry replaces its first match, or all with a `g` pattern, in a file of one pair.
 * 9007199254740992 is 2^53, the first whole number beyond the exact range.
 */
const refusals: [from: string | RegExp, to: string, message: string][] = [
  ['c1', '"c1', 'CSV 引号没有闭合'],
  [/\n/g, '\r', 'CSV 必须包含表头和至少一行真实场次数据'],
  ['pairId', ' sessionId', 'CSV 表头不能重复'],
  ['seriousErrors', 'errors', 'CSV 缺少字段 seriousErrors'],
  ['a1', '\n\na1,', 'CSV 第 3 行列数与表头不一致'],
  ['a1', ' ', '第 2 行 sessionId不能为空'],
  ['host,', `${'h'.repeat(161)},`, '第 1 行 hostId不能超过 160 个字符'],
  ['control', 'treatment', '第 1 行 variant 仅支持 control 或 assistant'],
  [',100,', ',,', '第 1 行 uniqueViewers必须是大于 0的整数'],
  [',100,', ',12.5,', '第 1 行 uniqueViewers必须是大于 0的整数'],
  [',1000,', ',1e3,', '第 1 行 totalWatchSeconds必须是不小于 0的整数'],
  [',1000,', ',9007199254740992,', '第 1 行 totalWatchSeconds必须是不小于 0的整数'],
  [/,0\n$/, ', \n', '第 2 行 seriousErrors不能为空'],
  ['a1', 'c1', 'sessionId 重复：c1'],
  ['Assistant', 'CONTROL', '配对 p1 的 control 场次重复'],
  ['a1,p1', 'a1,p2', '配对 p1 必须同时包含 control 和 assistant'],
  ['US', 'us', '配对 p1 的冻结字段 market 不一致'],
];
for (const [from, to, message] of refusals)
  test(`${message} after ${JSON.stringify(to.slice(0, 20))}`, () =>
    assert.throws(() => analyze(csvOf(1).replace(from, to)), { message }));

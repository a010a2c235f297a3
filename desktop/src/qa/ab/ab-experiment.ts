// Compares pairs of real live sessions without and with the interpreter. It summarises them and claims no causality.
import type { AbDecision } from '../../shared/qa/qa-calls.ts';
import { createTextRules } from '../../shared/text-rules.ts';
import { isOneOf, recordOf, textOf } from '../../shared/values.ts';
import { COUNT_FIELDS, FREEZE_FIELDS, type AbRow } from './ab-csv.ts';
import { pairedMeanInterval95, sum } from './paired-interval.ts';

/**
 * Also the keys of a pair and of the report's groups, and the values that a row's `variant` may
 * have.
 */
export const VARIANTS = ['control', 'assistant'] as const;

/** Each rate with the count that is divided by `uniqueViewers`. */
export const RATE_METRICS = {
  averageWatchSeconds: 'totalWatchSeconds',
  interactionRate: 'interactions',
  productClickRate: 'productClicks',
  orderRate: 'orders',
  complaintRate: 'complaints',
} as const;

type Rate = keyof typeof RATE_METRICS;
type Counts = Record<(typeof COUNT_FIELDS)[number], number>;
/**
 * Follows from `normalizeRow`, so a field added there is known here as well.
 */
type Session = ReturnType<typeof normalizeRow>;
type Pair = Record<(typeof VARIANTS)[number], Session>;

const RATES = Object.keys(RATE_METRICS) as Rate[];
/**
 * Trims a text and refuses a blank one, so ids that differ by outer spaces alone are the same id.
 */
const { requiredText } = createTextRules({ normalize: 'trim', countsAsEmpty: 'blank' });

/**
 * Cannot divide by zero, since `normalizeRow` asks for at least one viewer. It serves single
 * sessions and group totals alike.
 */
const rateOf = (counts: Counts, rate: Rate) => counts[RATE_METRICS[rate]] / counts.uniqueViewers;

/** A blank cell is 0, where one is allowed. A spreadsheet may write "12.0", but a sign, an exponent or a prefix is a typing error. */
function wholeNumber(value: unknown, label: string, minimum: 0 | 1): number {
  // `Number` alone would be too lenient: it reads "1e3" as 1000. The pattern refuses that, as well
  // as "12.5", and lets "12.0" and an empty text through. The empty text becomes 0, which fails
  // where the minimum is 1.
  const text = textOf(value).trim();
  const number = Number(text);
  if (/^(?:\d+(?:\.0+)?)?$/.test(text) && Number.isSafeInteger(number) && number >= minimum) return number;
  throw new Error(`${label}必须是${minimum === 1 ? '大于 0' : '不小于 0'}的整数`);
}

/**
 * Turns a row of texts into a checked session and stops at the first bad field.
 */
function normalizeRow(row: AbRow, index: number) {
  // Counts sessions from 1 without the header, unlike the column check of the CSV reader, which
  // counts the header as row 1.
  const label = (field: string) => `第 ${index + 1} 行 ${field}`;
  const text = (field: string, maximum = 160) => requiredText(row[field], label(field), maximum);
  const sessionId = text('sessionId');
  const pairId = text('pairId');
  // The variant may be written in either case. The frozen fields keep theirs, so "US" and "us" do
  // not match.
  const variant = text('variant', 20).toLowerCase();
  if (!isOneOf(variant, VARIANTS)) throw new Error(`${label('variant')} 仅支持 control 或 assistant`);
  return {
    sessionId,
    pairId,
    variant,
    ...recordOf(FREEZE_FIELDS, (field) => text(field)),
    ...recordOf(COUNT_FIELDS, (field) => {
      // An empty cell would pass the safety gate without anyone having counted.
      const value = field === 'seriousErrors' ? requiredText(textOf(row[field]), label(field), 160) : row[field];
      return wholeNumber(value, label(field), field === 'uniqueViewers' ? 1 : 0);
    }),
  };
}

/**
 * Compares the frozen fields exactly, since a pair with, say, two markets would not compare like
 * with like.
 */
function completePair(pairId: string, { control, assistant }: Partial<Pair>): Pair {
  if (!control || !assistant) throw new Error(`配对 ${pairId} 必须同时包含 control 和 assistant`);
  const differing = FREEZE_FIELDS.find((field) => control[field] !== assistant[field]);
  if (differing) throw new Error(`配对 ${pairId} 的冻结字段 ${differing} 不一致`);
  return { control, assistant };
}

/**
 * The two sessions of a pair may stand anywhere in the file, so pairs are completed after the last
 * row has been read.
 */
function sortedPairs(sessions: readonly Session[]): Pair[] {
  const sessionIds = new Set<string>();
  const pairs = new Map<string, Partial<Pair>>();
  for (const session of sessions) {
    const { sessionId, pairId, variant } = session;
    // A session entered twice would count double in the totals, even under another pair.
    if (sessionIds.has(sessionId)) throw new Error(`sessionId 重复：${sessionId}`);
    sessionIds.add(sessionId);
    const pair = pairs.get(pairId);
    // Without this, the later session would silently replace the earlier one.
    if (pair?.[variant]) throw new Error(`配对 ${pairId} 的 ${variant} 场次重复`);
    pairs.set(pairId, { ...pair, [variant]: session });
  }
  const complete = Array.from(pairs, ([pairId, pair]) => completePair(pairId, pair));
  // Puts the differences in an order that does not depend on the file. Ids are compared as text,
  // so `p10` comes before `p2`.
  return complete.sort((one, other) => one.control.pairId.localeCompare(other.control.pairId));
}

/**
 * Divides the summed counts by the summed viewers, so a large session weighs more. Rates of 0.1
 * from 100 viewers and 0.4 from 200 give 90 / 300 = 0.3, not their mean of 0.25.
 */
function groupSummary(sessions: readonly Session[]) {
  const totals = recordOf(COUNT_FIELDS, (field) => sum(sessions.map((session) => session[field])));
  return { sessionCount: sessions.length, totals, rates: recordOf(RATES, (rate) => rateOf(totals, rate)) };
}

/**
 * Here each pair weighs the same, whatever its size, so the mean of these values can differ from
 * the gap between the pooled rates. A positive value means a higher rate with the assistant, which
 * for complaints is the worse result.
 */
function pairedDelta(pairs: readonly Pair[], rate: Rate) {
  const values = pairs.map(({ control, assistant }) => rateOf(assistant, rate) - rateOf(control, rate));
  return { values, interval95: pairedMeanInterval95(values) };
}

/**
 * Safety comes first: a serious error stops the conclusion even when there are too few pairs.
 */
function decide(isSafe: boolean, hasEnoughPairs: boolean): AbDecision {
  if (!isSafe) return 'STOP_SAFETY_GATE_FAILED';
  return hasEnoughPairs ? 'OBSERVED_ONLY_REQUIRES_BUSINESS_REVIEW' : 'INSUFFICIENT_DATA';
}

/**
 * Needs at least one row and throws on the first one that breaks a rule, so a report covers the
 * whole input or does not exist. Five pairs are the default for a decision; fewer still give the
 * totals and differences.
 */
export function analyzeAbExperiment(rows: readonly AbRow[], options: { readonly minimumPairs?: number } = {}) {
  if (rows.length === 0) throw new Error('A/B 场次不能为空');
  const minimumPairs = wholeNumber(options.minimumPairs ?? 5, 'minimumPairs', 1);
  const pairs = sortedPairs(rows.map(normalizeRow));
  const groups = recordOf(VARIANTS, (variant) => groupSummary(pairs.map((pair) => pair[variant])));
  const assistantSeriousErrors = groups.assistant.totals.seriousErrors;
  // Counts the assistant sessions alone. Serious errors in control sessions show in the totals but
  // do not close the gate.
  const passed = assistantSeriousErrors === 0;
  const hasEnoughPairs = pairs.length >= minimumPairs;
  return {
    schemaVersion: 1,
    evidenceClass: 'paired-observational-live-business-metrics',
    pairCount: pairs.length,
    minimumPairs,
    evidenceStatus: hasEnoughPairs ? 'OBSERVED_PAIRED_DATA' : 'INSUFFICIENT_PAIRS',
    decision: decide(passed, hasEnoughPairs),
    safetyGate: { passed, assistantSeriousErrors, rule: '同传组严重业务错误必须为 0；否则停止业务结论并先复盘错误。' },
    groups,
    pairedDeltas: recordOf(RATES, (rate) => pairedDelta(pairs, rate)),
    denominatorRule: '平均观看时长、互动率、商品点击率、下单率和投诉率统一以 uniqueViewers 为分母。',
    boundary:
      '这里只汇总已填写的配对场次，不自动证明因果关系；主播、商品、优惠、时段、市场或语言不一致的场次会被拒绝。',
  };
}

export type AbExperimentReport = ReturnType<typeof analyzeAbExperiment>;

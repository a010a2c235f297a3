// Compares the numbers of a source and its translation. It fails only what it can prove, and in doubt asks for a review.
import type {
  CodedMessage,
  ConsistencyVerdict,
  NumericReasonCode,
} from '../../shared/business/translation-analysis.ts';
import { targetLanguageOf } from '../assistant/text-rules.ts';
import { extractNumericEvidence, hasAdjacentTargetUnitMorphology, type NumericEvidence } from './numeric-evidence.ts';

export type NumericConsistencyResult = ConsistencyVerdict<CodedMessage<NumericReasonCode>, NumericEvidence>;

type Comparisons = readonly (readonly [list: keyof NumericEvidence, code: NumericReasonCode, message: string])[];

const PROTECTED_FACTS: Comparisons = [
  ['units', 'units-mismatch', '源文与译文的计量单位不一致。'],
  ['modelIdentifiers', 'model-identifiers-mismatch', '源文与译文的商品型号不一致。'],
  ['entityNumberBindings', 'entity-number-bindings-mismatch', '商品款式与数字的对应关系不一致。'],
];

const NUMERIC_FACTS: Comparisons = [
  ['numbers', 'numbers-mismatch', '源文与译文的阿拉伯数字不一致。'],
  ['percentages', 'percentages-mismatch', '源文与译文的百分比不一致。'],
  ['multipliers', 'multipliers-mismatch', '源文与译文的倍数不一致。'],
  ['currencies', 'currency-symbols-mismatch', '源文与译文的货币符号不一致。'],
];

const review = (code: NumericReasonCode, reason: string, message: string) =>
  ({ status: 'review', reasons: [{ code, message: reason }], message }) as const;

const UNITS_UNCONFIRMED = '计量单位表达无法自动确认，请人工复核。';
const REVIEWS = {
  unreadable: review(
    'unsupported-numeric-expression',
    '存在文字数字、货币代码或不确定数字格式，无法仅靠本地规则确认。',
    '数值表达无法自动确认，请人工复核。',
  ),
  reordered: review(
    'numeric-order-changed',
    '数值集合相同但出现顺序变化，无法确认对应关系。',
    '数值对应关系无法自动确认，请人工复核。',
  ),
  foreignUnit: review(
    'target-unit-language-unsupported',
    '目标语言单位词形尚未纳入本地词典；数字一致，但单位仍需人工复核。',
    UNITS_UNCONFIRMED,
  ),
  oneSidedUnit: review(
    'unsupported-numeric-expression',
    '仅一侧保留了可识别的计量单位，无法可靠确认是否为自然省略。',
    UNITS_UNCONFIRMED,
  ),
  noNumber: review(
    'no-verifiable-number',
    '没有可由本地规则核对的阿拉伯数字。',
    '没有可自动确认的数值证据，请按业务需要人工复核。',
  ),
};

const agreeInOrder = (a: readonly string[], b: readonly string[]) =>
  a.length === b.length && a.every((entry, index) => entry === b[index]);

function judge(
  source: NumericEvidence,
  translation: NumericEvidence,
  mayNameForeignUnits: () => boolean,
): Omit<NumericConsistencyResult, 'source' | 'translation'> {
  const mismatches = (comparisons: Comparisons) =>
    comparisons
      .filter(([list]) => !agreeInOrder(source[list].toSorted(), translation[list].toSorted()))
      .map(([, code, message]) => ({ code, message }));
  const unitsOnOneSide = (source.units.length === 0) !== (translation.units.length === 0);

  const changedFacts = mismatches(PROTECTED_FACTS.filter(([list]) => list !== 'units' || !unitsOnOneSide));
  if (changedFacts.length > 0)
    return {
      status: 'failed',
      reasons: changedFacts,
      message: '单位、型号或商品与数字的对应关系不一致，不能直接使用该译文。',
    };
  if (source.unsupportedSignals.length > 0 || translation.unsupportedSignals.length > 0) return REVIEWS.unreadable;

  const changedNumbers = mismatches(NUMERIC_FACTS);
  if (changedNumbers.length > 0)
    return { status: 'failed', reasons: changedNumbers, message: '数值信息不一致，不能直接使用该译文。' };
  if (NUMERIC_FACTS.some(([list]) => !agreeInOrder(source[list], translation[list]))) return REVIEWS.reordered;

  if (unitsOnOneSide) {
    const onlyMeasures = source.units.length > 0 && !source.units.some((unit) => unit.startsWith('currency-'));
    return onlyMeasures && mayNameForeignUnits() ? REVIEWS.foreignUnit : REVIEWS.oneSidedUnit;
  }
  if (source.numbers.length === 0) return REVIEWS.noNumber;
  return { status: 'passed', reasons: [], message: '数字、百分比和货币符号一致；这不代表整句翻译已经通过。' };
}

export function checkNumericConsistency(
  sourceText: unknown,
  translatedText: unknown,
  targetLanguage?: unknown,
): NumericConsistencyResult {
  const source = extractNumericEvidence(sourceText);
  const translation = extractNumericEvidence(translatedText);
  const mayNameForeignUnits = () =>
    targetLanguageOf(targetLanguage) !== 'en' && hasAdjacentTargetUnitMorphology(translatedText);
  return { ...judge(source, translation, mayNameForeignUnits), source, translation };
}

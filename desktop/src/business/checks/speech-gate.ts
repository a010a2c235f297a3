// Turns the verdicts on numbers, negation and risky wordings into the items of a gate.
import type {
  BusinessRiskScan,
  GateReasonCode,
  GateWarningCode,
  NegationConsistencyResult,
  SpeechGate,
  TextScope,
} from '../../shared/business/translation-analysis.ts';
import type { NumericConsistencyResult } from '../numbers/numeric-consistency.ts';
import { composeGate, SCOPE_WORDS, type GateItems, type GateLayer } from './gate.ts';

interface CheckResults {
  readonly numeric: NumericConsistencyResult;
  readonly negation: NegationConsistencyResult;
  readonly sourceRisk: BusinessRiskScan;
  readonly translationRisk: BusinessRiskScan;
}

const LAYER: GateLayer = {
  decisionSource: 'local-deterministic-rules',
  messages: {
    blocked: '本地检查已在同传输出后记录风险；请人工复核，公屏自动发送将受限。',
    review: '存在输出后复核提示；同传照常输出。',
    passed: '本地检查未发现需要提示的项目；同传照常输出。',
  },
};

/**
 * Stands in when a scan is rated high but lists no high reason, so that the rating still blocks.
 */
const UNSPECIFIED_RISK = { code: 'unspecified-high-risk', label: '高风险业务表达' } as const;

/**
 * The finding is a clause without closing punctuation, because the rest of the sentence is
 * appended to it.
 */
const block = (code: GateReasonCode, finding: string): GateItems => ({
  reasons: [{ code, message: `${finding}，已在输出后标记人工复核；公屏自动发送将受限。` }],
});
const warn = (code: GateWarningCode, message: string): GateItems => ({ warnings: [{ code, message }] });

function numericItems({ status, reasons }: NumericConsistencyResult): GateItems {
  if (status === 'passed') return {};
  if (status === 'failed') return block('numeric-consistency-failed', '数字、百分比或币种符号不一致');
  const codes = new Set(reasons.map(({ code }) => code));
  // A review can carry several codes, and the blocking ones are tested first, so an unknown unit
  // word cannot soften a changed order of numbers to a warning.
  if (codes.has('unsupported-numeric-expression') || codes.has('numeric-order-changed'))
    return block('numeric-consistency-unverified', '数字、单位或对应关系无法可靠核对');
  return codes.has('target-unit-language-unsupported')
    ? warn('numeric-target-unit-review', '目标语言单位词形尚未纳入本地词典；数字一致，译音未静音，但必须人工复核单位。')
    : warn('numeric-consistency-review', '本句没有需要自动核对的数字事实，仅保留人工复核提示。');
}

function negationItems({ status, reasons, source, translation }: NegationConsistencyResult): GateItems {
  if (status === 'passed') return {};
  if (status === 'failed') return block('negation-consistency-failed', '肯定/否定方向明确不一致');
  const codes = new Set(reasons.map(({ code }) => code));
  // Being uncertain blocks only if a side showed a denial. For 不甜 and "sweet" the source has a
  // signal and the translation has none, so the gate blocks. When neither side denies anything, or
  // the target language has no rules, a warning is enough.
  const uncertain = codes.has('negation-language-signals-unconfirmed') || codes.has('negation-equivalence-uncertain');
  return uncertain && (source.negationSignalDetected || translation.negationSignalDetected)
    ? block('negation-consistency-unverified', '检测到否定事实但目标含义无法可靠核对')
    : warn('negation-consistency-review', '本句没有可自动对应的否定事实，仅保留人工复核提示。');
}

function riskItems(scan: BusinessRiskScan, scope: TextScope): GateItems {
  const high = scan.reasons.filter(({ severity }) => severity === 'high');
  const others = scan.reasons.filter(({ severity }) => severity !== 'high');
  const blocking = high.length === 0 && scan.severity === 'high' ? [UNSPECIFIED_RISK] : high;
  // Each listed reason lands on one side only: high ones block, the others warn. Both keep the
  // rule's own code in ruleCode, and the scope tells apart the same rule hit in source and
  // translation.
  return {
    reasons: blocking.map(({ code, label }) => ({
      code: 'high-risk-business-item',
      ruleCode: code,
      scope,
      message: `${SCOPE_WORDS[scope]}命中高风险业务规则“${label}”，已在输出后记录；公屏自动发送将受限。`,
    })),
    warnings: others.map(({ code }) => ({
      code: 'business-risk-review',
      ruleCode: code,
      scope,
      message: `${SCOPE_WORDS[scope]}存在需要人工复核的业务提醒。`,
    })),
  };
}

export function buildSpeechGate({ numeric, negation, sourceRisk, translationRisk }: CheckResults): SpeechGate {
  // Source and translation are rated separately, so a claim found in either can block. composeGate
  // keeps the order given: numbers, negation, source risks, then translation risks.
  const risks = [riskItems(sourceRisk, 'source'), riskItems(translationRisk, 'translation')];
  return composeGate([numericItems(numeric), negationItems(negation), ...risks], LAYER);
}

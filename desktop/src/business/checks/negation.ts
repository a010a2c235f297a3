// Checks that an English translation denies what the Chinese source denies: "not waterproof" must stay so.
import type {
  NegationConcept,
  NegationConsistencyResult,
  NegationEvidence,
  NegationReasonCode,
  TextScope,
} from '../../shared/business/translation-analysis.ts';
import { requiredText, targetLanguageOf } from '../assistant/text-rules.ts';
import { CHINESE_NEGATION_SIGNAL, ENGLISH_NEGATION_SIGNAL, NEGATION_CONCEPT_RULES } from './negation-words.ts';

/**
 * The verdict without the evidence of the two sides, which checkNegationConsistency adds once
 * judge has decided.
 */
type Judgement = Omit<NegationConsistencyResult, TextScope>;

const MAX_TEXT_LENGTH = 10_000;

/**
 * One Han character or one Latin letter is enough for the script test. It shows that the rules
 * have something to work on, not that the whole text is in that language.
 */
const SIDES = {
  source: { language: 'zh', script: /\p{Script=Han}/u, negation: CHINESE_NEGATION_SIGNAL },
  translation: { language: 'en', script: /[a-z]/i, negation: ENGLISH_NEGATION_SIGNAL },
};

function review(code: NegationReasonCode, reason: string, message = '否定含义无法自动确认，请人工复核。'): Judgement {
  return { status: 'review', reasons: [{ code, message: reason }], message };
}

/** The negative words are tried first, because they hold the positive ones: 不防水 holds 防水. */
function detectNegationConcepts(text: string, side: TextScope): NegationConcept[] {
  return NEGATION_CONCEPT_RULES.flatMap(({ code, label, [side]: words }) => {
    // A concept gets one direction per text, so a text that both affirms and denies it counts as
    // negative: 支持退款，不支持换货 is negative for "support".
    const polarity = (['negative', 'positive'] as const).find((direction) => words[direction].test(text));
    return polarity ? [{ code, label, polarity }] : [];
  });
}

function evidenceOf(text: string, side: TextScope): NegationEvidence {
  const { language, script, negation } = SIDES[side];
  return {
    language,
    languageSignalDetected: script.test(text),
    negationSignalDetected: negation.test(text),
    concepts: detectNegationConcepts(text, side),
  };
}

function polarityMismatch(concepts: readonly NegationConcept[]): Judgement {
  const conceptCodes = concepts.map(({ code }) => code);
  const conceptLabels = concepts.map(({ label }) => label);
  const message = `${conceptLabels.join('、')}的肯定/否定方向在源文与译文中明确相反。`;
  return {
    status: 'failed',
    reasons: [{ code: 'negation-polarity-mismatch', message, conceptCodes, conceptLabels }],
    message: '检测到明确的否定含义不一致，不能直接使用该译文。',
  };
}

function judge(source: NegationEvidence, translation: NegationEvidence): Judgement {
  // This must come first: for other languages the translation's evidence is only a placeholder,
  // and the later steps would read its empty concept list as a finding.
  if (translation.language !== 'en')
    return review(
      'negation-target-language-unsupported',
      '当前本地否定规则只支持中文到英文；其他目标语言不虚构自动通过，由人工复核。',
      '当前目标语言的否定含义尚无本地确定性规则，仅提示人工复核。',
    );
  if (!source.languageSignalDetected || !translation.languageSignalDetected)
    return review(
      'negation-language-signals-unconfirmed',
      '未同时检测到中文源句和英文译文信号，无法用本地规则核对否定含义。',
    );

  const translated = new Map(translation.concepts.map(({ code, polarity }) => [code, polarity]));
  // Only concepts found on both sides are compared. For 不防水 and "It is waterproof", "waterproof"
  // pairs up as negative against positive and fails, while "identity", found through "is" in the
  // English alone, is left out.
  const paired = source.concepts.filter(({ code }) => translated.has(code));
  const reversed = paired.filter(({ code, polarity }) => translated.get(code) !== polarity);
  // One reversed concept fails the pair, however many others agree, so this test must precede the
  // one that passes.
  if (reversed.length > 0) return polarityMismatch(reversed);

  // A shared concept passes even when both sides affirm it. Without one, a denial must show on
  // both sides.
  if (paired.length > 0 || (source.negationSignalDetected && translation.negationSignalDetected))
    return { status: 'passed', reasons: [], message: '本地规则检测到的肯定/否定方向一致；这不代表整句翻译已经通过。' };
  return source.negationSignalDetected || translation.negationSignalDetected
    ? review('negation-equivalence-uncertain', '仅一侧检测到否定信号，且没有足够的同类业务含义证据确认是否相反。')
    : review('no-verifiable-negation', '没有检测到可由本地规则对应核对的否定信号。');
}

export function checkNegationConsistency(
  sourceText: unknown,
  translatedText: unknown,
  targetLanguage?: unknown,
): NegationConsistencyResult {
  // Normalising after the length check means the limit applies to the text as given. NFKC turns
  // full-width letters into plain ones that the patterns can match.
  const chinese = requiredText(sourceText, '否定一致性检查源文', MAX_TEXT_LENGTH).normalize('NFKC');
  const foreign = requiredText(translatedText, '否定一致性检查译文', MAX_TEXT_LENGTH).normalize('NFKC');
  const language = targetLanguageOf(targetLanguage);
  const source = evidenceOf(chinese, 'source');
  // NFKC leaves the curly apostrophe alone, so it is replaced here, or "isn’t" would go unseen.
  // Other languages get fixed values, which judge never weighs because it returns on the language
  // first.
  const translation =
    language === 'en'
      ? evidenceOf(foreign.replaceAll('’', "'"), 'translation')
      : { language, languageSignalDetected: true, negationSignalDetected: false, concepts: [] };
  return { ...judge(source, translation), source, translation };
}
